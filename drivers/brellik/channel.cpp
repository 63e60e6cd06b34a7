#include "channel.h"

#include <kiv/eventcontext.h>

#include <chrono>

namespace brellik {

using namespace std::chrono_literals;

Channel::Channel(t_audiodriver& driver, ChannelListener& listener, const std::string& device_name)
    : m_driver(driver)
    , m_listener(listener)
    , m_base(base_name(device_name))
{
    driver.invecs = m_inputs.vectors.data();
    driver.outvecs = m_outputs.vectors.data();
    driver.inuse_in = m_inputs.in_use.data();
    driver.inuse_out = m_outputs.in_use.data();
}

// ---- for other threads -----------------------------------------------------------------------------------------------------

bool Channel::open()
{
    auto run = [](void* channel) -> void* {
        static_cast<Channel*>(channel)->run();
        return nullptr;
    };
    auto watch = [](void* channel) -> void* {
        static_cast<Channel*>(channel)->watch();
        return nullptr;
    };
    if (systhread_create(watch, this, 0, 0, 0, &m_watchdog) != 0 || systhread_create(run, this, 0, 0, 0, &m_thread) != 0)
        return false;
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, 100ms, [this] { return m_has_tried; });
    return true;
}

void Channel::close()
{
    {
        std::lock_guard lock(m_mutex);
        m_is_closing = true;
        if (m_is_connected)
            m_link.commands_waiting.break_wait();
    }
    m_changed.notify_all();
    for (auto* thread : { &m_thread, &m_watchdog })
        if (*thread)
            systhread_join(std::exchange(*thread, 0), nullptr);
}

// A mixer wakes the thread at least once a second.
bool Channel::wait_for_request(std::unique_lock<std::mutex>& lock)
{
    return m_changed.wait_for(lock, 1200ms, [this] { return m_request == Request::NONE; });
}

Channel::Result Channel::start_audio()
{
    std::unique_lock lock(m_mutex);
    if (!is_linked())
        return Result::NO_LINK;
    if (!wait_for_request(lock))      // a stop that the mixer has left unanswered
        return Result::TIMED_OUT;
    if (m_frames > 0)
        return Result::DONE;
    m_request = m_is_connected ? Request::START : Request::NONE;
    if (wait_for_request(lock))
        return m_frames > 0 ? Result::DONE : Result::FAILED;
    m_request = Request::NONE;
    return Result::TIMED_OUT;
}

void Channel::stop_audio()
{
    std::unique_lock lock(m_mutex);
    m_is_started = false;
    if (m_frames == 0)
        return;
    m_request = Request::STOP;
    wait_for_request(lock);
}

void Channel::send(const Event& event)
{
    std::lock_guard lock(m_mutex);
    if (!m_is_connected || m_published + m_pending >= EventRing::size)
        return;
    m_outgoing->events[(m_start + m_published + m_pending) % EventRing::size] = event;
    m_outgoing->pending = ++m_pending;
}

std::optional<double> Channel::mixer_rate()
{
    std::lock_guard lock(m_mutex);
    double rate = m_transport ? m_transport->rate.load() : 0;
    return rate >= 1 && rate <= INT32_MAX ? std::optional(rate) : std::nullopt;
}

// ---- connecting ------------------------------------------------------------------------------------------------------------

// A mixer that has left has ten seconds to come back: its box may have been deleted by mistake.
void Channel::run()
{
    constexpr int32_t time_critical = 30, most_tries = 100;
    for (int32_t tries = most_tries; !m_is_closing;) {
        bool is_connected = connect();
        m_changed.notify_all();
        if (is_connected) {
            systhread_setpriority(systhread_self(), time_critical);
            serve_while_linked();
            systhread_setpriority(systhread_self(), 0);
            disconnect();
            tries = 0;
        } else if (tries < most_tries && ++tries == most_tries)
            m_listener.link_lost();
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, 100ms, [this] { return m_is_closing.load(); });
    }
}

// The semaphores are not set up before the server's word is written.
bool Channel::connect()
{
    std::lock_guard lock(m_mutex);
    m_has_tried = true;
    m_link_word = m_link.open(m_base) ? m_link.words->server.load() : 0;
    if (m_link_word != 0 && m_link.commands_waiting.is_intact() && m_link.client_slot.try_wait()) {
        m_is_connected = m_layout.create(m_base + "mc1") && m_outgoing.create(m_base + "mc6");
        if (!m_is_connected)
            m_link.client_slot.post();
    }
    if (!m_is_connected) {
        m_layout.close();
        m_link.close();
        return false;
    }
    m_outgoing->start = m_outgoing->published = m_outgoing->pending = m_start = m_published = m_pending = 0;
    m_outgoing->capacity = EventRing::size;
    m_is_new_link = m_is_alive = true;
    m_silent_rounds = 0;
    m_link.answers->append(CONNECTED);
    m_link.words->client = m_link_word;
    return true;
}

bool Channel::is_linked() const
{
    return m_is_connected && m_is_alive && m_link.words->server == m_link_word && m_link.words->client == m_link_word;
}

// A mixer that is silent for four seconds is gone. Rounds are counted, not seconds: a program that was suspended has lost none.
void Channel::watch()
{
    constexpr int32_t most_silent_rounds = 40;
    auto is_over = [this] { return m_is_closing && !m_is_connected; };
    for (std::unique_lock lock(m_mutex); !m_changed.wait_for(lock, 100ms, is_over);)
        if (m_is_connected && (++m_silent_rounds > most_silent_rounds || m_is_closing || !is_linked())) {
            m_is_alive = false;
            m_link.commands_waiting.break_wait();
        }
}

void Channel::serve_while_linked()
{
    auto goes_on = [this] { return !m_is_closing && is_linked(); };
    while (goes_on() && m_link.commands_waiting.is_intact())
        if (m_link.commands_waiting.wait() && goes_on()) {
            m_silent_rounds.store(0, std::memory_order_relaxed);
            serve();
        }
}

// The client's word goes last, since a server that sees it cleared may set everything up anew.
void Channel::disconnect()
{
    std::lock_guard lock(m_mutex);
    release_audio();
    m_layout.close();
    m_outgoing.close();
    m_transport.close();
    m_incoming.close();
    m_link.commands->count = 0;
    m_link.client_slot.post();
    m_link.answers_waiting.post();      // for a server that waits
    m_link.words->client = 0;
    m_link.close();
    m_is_connected = false;
    m_request = Request::NONE;
    m_changed.notify_all();
}

// ---- one wake-up -----------------------------------------------------------------------------------------------------------

void Channel::serve()
{
    bool has_context = eventcontext_begin(EVENTCONTEXT_AUDIO, 0, 0, nullptr) != nullptr;
    m_link.commands->drain([this](int32_t command) { obey(command); });
    if (has_context)
        eventcontext_end(0);
    if (m_request != Request::NONE)
        answer_request();
    if (m_listener.write_changed_ports(m_layout->ports, std::exchange(m_is_new_link, false)))
        send({ PORTS_CHANGED });
    publish_events();
    if (is_linked())
        m_link.answers_waiting.post();
}

void Channel::obey(int32_t command)
{
    if (command == GREETING)
        open_mixer_blocks();
    else if (command == PROCESS_BUFFER && m_is_started && m_listener.process_buffer(m_frames))
        m_link.answers->append(BUFFER_PROCESSED);
    else if (command == DELIVER_EVENTS && m_incoming)
        deliver_events();
    else if (command == COPY_TRANSPORT && m_transport)
        m_listener.take_transport(HostSync(m_transport->sync));
    else if (command == RESTART)
        m_listener.restart_needed();
}

void Channel::open_mixer_blocks()
{
    std::unique_lock lock(m_mutex);
    m_transport.open(m_base + "mc2");
    m_incoming.open(m_base + "mc5");
    lock.unlock();
    if (m_transport && m_incoming)
        m_listener.restart_needed();
}

void Channel::deliver_events()
{
    int32_t count = std::min({ m_incoming->published.load(), m_incoming->capacity.load(), EventRing::size });
    for (int32_t i = 0; i < count; ++i)
        if (Event event = m_incoming->events[i]; event.type == MIDI)
            m_listener.deliver_midi(event);
}

void Channel::publish_events()
{
    std::lock_guard lock(m_mutex);
    m_start = (m_start + m_published) % EventRing::size;
    m_published = std::exchange(m_pending, 0);
    m_outgoing->start.store(m_start, std::memory_order_release);
    m_outgoing->published.store(m_published, std::memory_order_release);
    m_outgoing->pending.store(0, std::memory_order_release);
}

// ---- the audio blocks ------------------------------------------------------------------------------------------------------

void Channel::answer_request()
{
    std::lock_guard lock(m_mutex);
    auto request = m_request.exchange(Request::NONE);
    if (request == Request::START && set_up_audio())
        m_link.answers->append(AUDIO_SET_UP);
    else if (request != Request::NONE)
        release_audio();
    if (request == Request::STOP)
        m_link.answers->append(AUDIO_RELEASED);
    m_changed.notify_all();
}

bool Channel::set_up_audio()
{
    m_layout->frames = m_driver.vs;
    m_layout->inputs = m_driver.inputs;
    m_layout->outputs = m_driver.outputs;
    size_t length = channel_length(m_driver.vs);
    if (!m_inputs.set_up(m_base + "mc3", m_layout->inputs_in_use, length)
        || !m_outputs.set_up(m_base + "mc4", m_layout->outputs_in_use, length))
        return false;
    m_frames = m_driver.vs;
    m_is_started = true;
    return true;
}

void Channel::release_audio()
{
    m_is_started = false;
    m_frames = 0;
    m_inputs.release();
    m_outputs.release();
    std::fill_n(m_layout->inputs_in_use, most_channels, 0);
    std::fill_n(m_layout->outputs_in_use, most_channels, 0);
}

bool Channel::Direction::set_up(const std::string& name, std::span<Word> shared_flags, size_t length)
{
    size_t count = in_use.size() - size_t(std::ranges::count(in_use, 0));
    if (count > 0 && !block.create(name, count * length))
        return false;
    for (size_t channel = 0, place = 0; channel < in_use.size(); ++channel) {
        shared_flags[channel] = in_use[channel];
        vectors[channel] = in_use[channel] ? block.get() + length * place++ : nullptr;
    }
    return true;
}

void Channel::Direction::release()
{
    vectors.fill(nullptr);
    block.close();
}

}
