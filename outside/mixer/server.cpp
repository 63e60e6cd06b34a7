#include "server.h"

#include <kiv/dsp.h>
#include <kiv/eventcontext.h>
#include <kiv/thread.h>

using namespace brellik;

// Also without audio the client is woken this often, since only then can it start, stop and send events.
static constexpr int32_t idle_milliseconds = 20;

Server::Server(const std::string& device_name, Describe describe_transport, Receive receive)
    : m_base(base_name(device_name))
    , m_describe_transport(std::move(describe_transport))
    , m_receive(std::move(receive))
{
    sem_init(&m_work_waiting, 0, 0);
    sem_init(&m_buffer_ready, 0, 0);
}

bool Server::open()
{
    if (m_claim.open(m_base + "mixer") || !m_claim.create(m_base + "mixer") || !m_link.create(m_base)
        || !m_transport.create(m_base + "mc2") || !m_outgoing.create(m_base + "mc5"))
        return false;
    m_thread = std::thread([this] { run(); });
    return true;
}

void Server::close()
{
    m_is_closing = true;
    sem_post(&m_work_waiting);
    if (m_thread.joinable())
        m_thread.join();
    m_outgoing.close();
    m_transport.close();
    m_link.close();
    m_claim.close();
}

void Server::send(const Event& event)
{
    std::lock_guard lock(m_events_mutex);
    if (m_events.size() < EventRing::size)
        m_events.push_back(event);
    if (m_events.size() == 1)
        sem_post(&m_work_waiting);
}

// ---- on the audio thread ---------------------------------------------------------------------------------------------------

void Server::read(float* left, float* right, int32_t frames, int32_t patience_milliseconds)
{
    int32_t done = 0;
    while (done < frames && (m_position < m_end || fetch_buffer(patience_milliseconds))) {
        int32_t count = std::min(frames - done, m_end - m_position);
        std::copy_n(&m_samples[0][m_position], count, left + done);
        std::copy_n(&m_samples[1][m_position], count, right + done);
        m_position += count;
        done += count;
    }
    set_zero(left + done, frames - done);
    set_zero(right + done, frames - done);
}

// A late buffer is waited for once; after that each vector only looks whether it has come.
bool Server::fetch_buffer(int32_t patience_milliseconds)
{
    if (m_buffer_state == Buffer::USED) {
        if (!m_has_audio)
            return false;
        while (sem_trywait(&m_buffer_ready) == 0) { }      // posts for buffers that came late
        m_buffer_state = Buffer::WANTED;
        sem_post(&m_work_waiting);
        while (m_buffer_state == Buffer::WANTED && wait_for_post(&m_buffer_ready, patience_milliseconds)) { }
    }
    if (m_buffer_state != Buffer::READY)
        return false;
    m_position = 0;
    m_end = m_filled;
    m_buffer_state = Buffer::USED;
    return m_end > 0;
}

// ---- clients come and go ---------------------------------------------------------------------------------------------------

// Whatever a client has left behind, killed or not, is set up anew for the next.
void Server::run()
{
    constexpr int32_t time_critical = 30;
    systhread_setpriority(systhread_self(), time_critical);
    m_link_word = m_link.words->server;      // a killed mixer's client may still hold the blocks
    withdraw_link();
    while (!m_is_closing) {
        offer_link();
        serve_client();
        close_audio();
        m_incoming.close();
        withdraw_link();
    }
}

void Server::offer_link()
{
    m_link.client_slot.reset(1);
    m_link.commands_waiting.reset(0);
    m_link.answers_waiting.reset(0);
    m_link.commands->count = m_link.answers->count = m_link.words->client = 0;
    m_outgoing->capacity = EventRing::size;
    m_link_word = (m_link_word & 0xFFFF) + 1;      // another than before, and never 0
    m_link.words->server = m_link_word;
}

void Server::withdraw_link()
{
    constexpr int32_t most_milliseconds = 200;
    m_link.words->server = 0;
    m_link.commands_waiting.post();
    for (int32_t waited = 0; waited < most_milliseconds && m_link.words->client != 0; waited += 2)
        systhread_sleep(2);
}

void Server::serve_client()
{
    bool is_greeted = false;
    while (!m_is_closing) {
        wait_for_post(&m_work_waiting, idle_milliseconds);
        if (has_client()) {
            if (!exchange(!std::exchange(is_greeted, true)))
                return;
        } else if (is_greeted || m_link.words->server != m_link_word) {
            return;
        } else {
            if (m_buffer_state == Buffer::WANTED) {
                m_filled = 0;
                hand_over_buffer();
            }
            std::lock_guard lock(m_events_mutex);
            m_events.clear();
        }
    }
}

// ---- one round -------------------------------------------------------------------------------------------------------------

// False when the client is gone.
bool Server::exchange(bool is_greeting)
{
    bool wants_buffer = m_buffer_state == Buffer::WANTED;
    if (wants_buffer)
        m_filled = 0;
    write_commands(is_greeting, wants_buffer);
    m_link.commands_waiting.post();
    bool is_answered = wait_for_answers();
    if (is_answered) {
        m_link.answers->drain([&](int32_t answer) { take_answer(answer, wants_buffer); });
        read_events();
    }
    if (wants_buffer)
        hand_over_buffer();
    return is_answered;
}

void Server::hand_over_buffer()
{
    m_buffer_state = Buffer::READY;
    sem_post(&m_buffer_ready);
}

void Server::write_commands(bool is_greeting, bool wants_buffer)
{
    double rate = sys_getsr();
    m_transport->rate = rate;
    if (std::exchange(m_rate, rate) != rate || is_greeting)
        m_link.commands->append(is_greeting ? GREETING : RESTART);

    bool has_context = eventcontext_begin(EVENTCONTEXT_AUDIO, 0, 0, nullptr) != nullptr;
    m_transport->sync = m_describe_transport(rate);
    if (has_context)
        eventcontext_end(0);
    m_link.commands->append(COPY_TRANSPORT);
    if (wants_buffer)
        m_link.commands->append(PROCESS_BUFFER);

    std::lock_guard lock(m_events_mutex);
    std::ranges::copy(m_events, m_outgoing->events);
    m_outgoing->published = int32_t(m_events.size());
    if (!m_events.empty())
        m_link.commands->append(DELIVER_EVENTS);
    m_events.clear();
}

bool Server::wait_for_answers()
{
    constexpr int32_t wait_milliseconds = 50, most_waits = 80;
    for (int32_t waits = 0; waits < most_waits && !m_is_closing && has_client(); ++waits)
        if (m_link.answers_waiting.wait(wait_milliseconds))
            return has_client();
    return false;
}

void Server::take_answer(int32_t answer, bool wants_buffer)
{
    if (answer == CONNECTED && m_incoming)      // it has left and come back unnoticed, and needs a new greeting
        m_link.words->server = 0;
    else if (answer == CONNECTED)
        m_incoming.open(m_base + "mc6");
    else if (answer == AUDIO_SET_UP)
        open_audio();
    else if (answer == AUDIO_RELEASED)
        close_audio();
    else if (answer == BUFFER_PROCESSED && wants_buffer)
        copy_buffer();
}

void Server::open_audio()
{
    close_audio();
    Block<const AudioLayout> layout;
    if (!layout.open(m_base + "mc1"))
        return;
    int32_t frames = layout->frames;
    bool has_left = layout->outputs_in_use[0] != 0, has_right = layout->outputs_in_use[1] != 0;
    size_t length = channel_length(frames), count = size_t(has_left) + has_right;
    if (frames < 1 || frames > most_frames || (count > 0 && !m_audio.open(m_base + "mc4", count * length)))
        return;
    m_channels = { has_left ? m_audio.get() : nullptr, has_right ? m_audio.get() + has_left * length : nullptr };
    m_frames = frames;
    m_has_audio = true;
}

void Server::close_audio()
{
    m_has_audio = false;
    m_frames = 0;
    m_channels = {};
    m_audio.close();
}

void Server::copy_buffer()
{
    for (size_t channel : { 0, 1 })
        if (m_channels[channel])
            std::copy_n(m_channels[channel], m_frames, m_samples[channel].begin());
        else
            set_zero(m_samples[channel].data(), m_frames);
    m_filled = m_frames;
}

void Server::read_events()
{
    if (!m_incoming)
        return;
    auto start = uint32_t(m_incoming->start);
    for (int32_t i = 0, count = std::min(m_incoming->published.load(), EventRing::size); i < count; ++i)
        m_receive(Event(m_incoming->events[(start + uint32_t(i)) % EventRing::size]));
}
