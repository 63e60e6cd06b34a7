#include "session.h"

#include <utility>

#include "calls.h"

namespace devices {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

Session::Session(
    std::string device, const HostCallbacks& host, Format format, Buffers& buffers, std::function<bool()> can_be_opened)
    : format(format)
    , input_latency(format.frames)
    , output_latency(format.frames)
    , m_device(std::move(device))
    , m_host(host)
    , m_buffers(buffers)
    , m_can_be_opened(std::move(can_be_opened))
{
}

void Session::watch()
{
    m_watcher = start_thread([this] { run(); });
}

void Session::report_loss()
{
    std::lock_guard lock(m_wake_lock);
    m_is_lost = true;
    m_wake.notify_one();
}

Session::State Session::end()
{
    {
        std::lock_guard lock(m_host_lock);
        m_is_linked = false;
    }
    {
        std::lock_guard lock(m_wake_lock);
        m_is_over = true;
        m_wake.notify_one();
    }
    if (auto watcher = std::exchange(m_watcher, 0))
        systhread_join(watcher, nullptr);
    m_can_be_opened = nullptr;
    std::lock_guard lock(m_wake_lock);
    if (m_is_lost)
        return State::LOST;
    return m_was_called ? State::PLAYING : m_is_standing_in ? State::SILENT : m_is_idle ? State::IDLE : State::PLAYING;
}

void Session::switch_buffers()
{
    auto now = std::chrono::nanoseconds(Clock::now().time_since_epoch());
    m_host.switch_buffers_at(m_host.host, m_half, { uint64_t(now.count()), m_position, true, true });
    m_position += uint64_t(format.frames);
    m_half = 1 - m_half;
}

// ---- on the watcher's thread -------------------------------------------------------------------------------------------------

void Session::run()
{
    if (!waits_for_loss())
        return;
    {
        std::lock_guard lock(m_host_lock);
        m_is_linked = false;
    }
    m_is_standing_in = true;
    m_was_called = false;
    m_buffers.inputs.clear();
    stand_in();
}

// False when the session has ended before. Rounds are counted, not seconds: a program that was suspended has lost no device.
bool Session::waits_for_loss()
{
    constexpr int most_silent_rounds = 8, most_rounds_without_answer = 24;
    std::unique_lock lock(m_wake_lock);
    for (int silent_rounds = 0; silent_rounds < (m_is_idle ? most_rounds_without_answer : most_silent_rounds); ++silent_rounds) {
        if (m_wake.wait_for(lock, 250ms, [this] { return m_is_over || m_is_lost; }))
            break;
        if (silent_rounds == most_silent_rounds)
            *m_answer = NONE;      // to an earlier question
        if (m_was_called.exchange(false) || m_is_in_call || (silent_rounds >= most_silent_rounds && ask() != NONE))
            silent_rounds = -1;
        if (m_wants_reset.exchange(false))
            m_host.message(m_host.host, RESET_REQUEST, 0);
    }
    return !m_is_over;
}

void Session::stand_in()
{
    auto period = std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(format.frames / format.rate));
    auto due = Clock::now(), next_question = due + 500ms, last_question = due + 10s;
    auto is_over = [&] {
        std::unique_lock lock(m_wake_lock);
        return m_wake.wait_until(lock, due, [this] { return m_is_over; });
    };
    for (bool was_reset_requested = false; !is_over(); due = std::max(due + period, Clock::now() - 1s)) {
        switch_buffers();
        if (was_reset_requested || due < next_question)
            continue;
        next_question = due + 500ms;
        was_reset_requested = is_back() || due > last_question;
        if (was_reset_requested)
            m_host.message(m_host.host, RESET_REQUEST, 0);
    }
}

// A silent device is back when it brings a buffer, a lost one when it can be opened.
bool Session::is_back()
{
    std::lock_guard lock(m_wake_lock);
    return m_is_lost ? ask() == CAN_BE_OPENED : m_was_called.load();
}

// What the last question was answered with, if it was. Begins the next one.
Session::Answer Session::ask()
{
    auto answer = m_answer->exchange(NONE);
    if (answer != CAN_BE_OPENED)
        begin_call(m_device,
            [answer = m_answer, can_be_opened = m_can_be_opened] { *answer = can_be_opened() ? CAN_BE_OPENED : CANT_BE_OPENED; });
    return answer;
}

}
