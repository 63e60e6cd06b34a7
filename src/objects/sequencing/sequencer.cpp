#include "objects/sequencing/sequencer.h"

#include <kiv/post.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "core/atoms/atom.h"
#include "system/scheduler/scheduler.h"

Sequencer::Sequencer(void (*put)(Sequencer* x, int32_t byte), void (*done)(Sequencer* x))
    : m_put(put)
    , m_done(done)
{
}

// ---- what Undo brings back ---------------------------------------------------------------------------------------

SequencerState Sequencer::state()
{
    std::lock_guard guard(m_lock);
    return at(now());
}

void Sequencer::set_state(SequencerState state)
{
    std::lock_guard guard(m_lock);
    std::swap(static_cast<SequencerState&>(*this), state);
    ++m_run;
    double time = now(), pause = time - m_kept_at;
    bool is_waiting = m_state == State::PLAYING && (m_tick_limit == 0 || m_due > m_kept_at);
    m_last_tick += pause;
    m_tick_limit += m_tick_limit > 0 ? pause : 0;
    if (is_waiting)
        play_at(m_due + pause);
    else
        m_clock.unset();
}

// ---- playing -----------------------------------------------------------------------------------------------------

void Sequencer::play_at(double time)
{
    m_due = time;
    m_pauses = scheduler().pauses;
    m_clock.set(time);
}

static double slowness_at(int32_t speed) { return 1024. / speed; }      // the recorded one is 1024

void Sequencer::start(kiv::Optional<int32_t> rate)
{
    stop();
    std::lock_guard guard(m_lock);
    m_tick_limit = rate < 0 ? -1 : 0;
    m_position = 0;
    if (m_sequence.empty())
        return;
    m_state = State::PLAYING;
    m_slowness = slowness_at(rate < 1 ? 1024 : int32_t(rate));
    m_elapsed = m_sequence[0].delay;
    m_tick_count = 0;
    m_pauses = scheduler().pauses;
    m_due = now() + scaled(m_elapsed);
    if (m_tick_limit == 0)
        m_clock.delay(scaled(m_elapsed));
}

// An event that comes late is sent in the time at which it was due, so that what it starts is not late, such as the next round of a loop.
// Returns when it came.
double Sequencer::keep_time()
{
    constexpr double longest_delay = 1000;      // else the time was set
    double time = now(), delay = time - m_due;
    if (delay < 0 || delay > longest_delay)
        m_due = time;
    scheduler().time = m_due;
    return time;
}

void Sequencer::play()
{
    std::unique_lock lock(m_lock);
    if (m_state != State::PLAYING)
        return;
    if (double due = scheduler().called_for; due - std::exchange(m_due, due) > scheduler_slop)
        m_pauses = scheduler().pauses;      // it has begun with a hold-up, and doesn't pause for that as well
    if (double pause = scheduler().pauses - m_pauses; pause > 0)      // all sequencers go on where they were
        return play_at(m_due + pause);
    double came = keep_time();
    while (m_position < m_sequence.size()) {
        MidiEventBytes message(m_sequence[m_position], m_is_in_sysex);
        uint32_t run = m_run;
        lock.unlock();
        for (int32_t i = 0; i < message.count; ++i)
            m_put(this, message.bytes[i]);
        lock.lock();
        if (run != m_run)      // what was sent has stopped it, or started it anew
            return;
        if (++m_position >= m_sequence.size())
            break;

        int64_t delay = m_sequence[m_position].delay;
        if (delay == 0)
            continue;
        m_elapsed += delay;
        if (double due = m_due + scaled(delay); m_tick_limit == 0 || m_tick_limit > due)
            play_at(due);
        return;
    }
    m_state = State::IDLE;
    constexpr double shortest_round = 1;      // a loop of shorter ones could never catch up, and all other clocks would wait
    if (scaled(m_elapsed) < shortest_round)
        scheduler().time = came;
    lock.unlock();
    m_done(this);
}

// Takes a tick. There are 48 ticks to a second of the recording; their distance sets the speed.
void Sequencer::tick()
{
    std::lock_guard guard(m_lock);
    double time = now();
    int32_t interval = std::clamp(to_int(time) - to_int(std::exchange(m_last_tick, time)), 2, 1200);
    if (m_state != State::PLAYING || m_tick_limit == 0)
        return;
    int32_t count = m_tick_count++;
    if (count == 0)
        return;
    m_slowness = slowness_at(21333 / interval);
    int64_t position = count / 48 * 1000 + ((count % 48 * 21333) >> 10);
    double ahead = scaled(m_elapsed - position);
    m_tick_limit = time + 40;
    if (ahead < 40)
        play_at(time + std::max(ahead, 0.));
}

void Sequencer::stop()
{
    std::unique_lock lock(m_lock);
    bool was_recording = m_state == State::RECORDING;
    bool is_open = was_recording ? m_sequence.is_in_sysex() : m_state == State::PLAYING && m_is_in_sysex;
    if (is_open && was_recording) {
        wait_since_last();
        m_sequence.close_sysex();
    }
    m_is_in_sysex = false;
    m_state = State::IDLE;
    ++m_run;
    m_clock.unset();
    lock.unlock();
    if (!is_open)
        return;
    object_post(this, "incomplete sysex");
    if (!was_recording)
        m_put(this, 0xF7);
}

// ---- recording ---------------------------------------------------------------------------------------------------
void Sequencer::record() { start_recording(true); }
void Sequencer::append() { start_recording(false); }

void Sequencer::start_recording(bool clears)
{
    stop();
    std::lock_guard guard(m_lock);
    if (clears)
        m_sequence.clear();
    m_position = m_sequence.size();
    m_state = State::RECORDING;
    m_last_time = now();
    m_message_size = m_message_length = 0;
}

void Sequencer::record_byte(uint8_t byte)
{
    std::unique_lock lock(m_lock);
    if (m_state != State::RECORDING || byte == MidiEvent::filler)
        return;
    const char* complaint = take_byte(byte);
    lock.unlock();
    if (complaint)
        object_post(this, "%s", complaint);
}

// Adds the time since the last recorded event to the sequence. What a keyboard sends may bear a later time than a clock's event that
// comes after it, and then no time has passed.
void Sequencer::wait_since_last()
{
    constexpr double latest_key = 1000;
    double time = now(), passed = std::trunc(time - m_last_time);
    if (passed < -latest_key)      // the time was set back
        m_last_time = time;
    if (passed <= 0)
        return;
    m_sequence.wait(to_int(std::min(passed, double(INT32_MAX))));
    m_last_time += passed;
}

const char* Sequencer::take_byte(uint8_t byte)
{
    const char* complaint = nullptr;
    bool is_status = byte & 0x80;
    if (byte == 0xF0 || (m_sequence.is_in_sysex() && (!is_status || byte == 0xF7))) {
        if (m_sequence.needs_event_for(byte))
            wait_since_last();
        m_sequence.add_sysex_byte(byte);
        m_message_size = m_message_length = 0;
        return nullptr;
    }
    if (m_sequence.is_in_sysex()) {
        if (m_sequence.needs_event_for(0xF7))
            wait_since_last();
        m_sequence.close_sysex();
        complaint = "unterminated sysex";
    }
    if (is_status) {
        if (m_message_size > 1)
            complaint = "truncated midi message";
        m_message_length = midi_message_length(byte);
        m_message_size = 0;
    } else if (m_message_length == 0) {
        return nullptr;
    }
    m_message[m_message_size++] = byte;
    if (m_message_size < m_message_length)
        return complaint;
    wait_since_last();
    m_sequence.add(m_message[0], m_message_length > 1 ? m_message[1] : 0, m_message_length > 2 ? m_message[2] : 0);
    if (m_message[0] < 0xF0)
        m_message_size = 1;      // what follows may leave the status out
    else
        m_message_size = m_message_length = 0;
    return complaint;
}

// ---- changing and showing ----------------------------------------------------------------------------------------
MidiSequence Sequencer::sequence()
{
    std::lock_guard guard(m_lock);
    return m_sequence;
}

void Sequencer::set_sequence(MidiSequence sequence)
{
    std::lock_guard guard(m_lock);
    std::swap(m_sequence, sequence);
    m_position = 0;
}

void Sequencer::set_delay(int32_t milliseconds)
{
    std::unique_lock lock(m_lock);
    bool is_empty = m_sequence.empty();
    if (!is_empty && milliseconds < 65535)
        m_sequence.set_first_delay(uint16_t(milliseconds));
    lock.unlock();
    if (is_empty)
        object_warn(this, "empty");
    else if (milliseconds >= 65535)
        object_error(this, "delay limited to 65535");
}

void Sequencer::stretch(double factor)
{
    std::unique_lock lock(m_lock);
    bool is_done = m_sequence.stretch(factor, m_position);
    lock.unlock();
    if (!is_done)
        object_error(this, "hook: sequence would last too long");
}

static std::string line_of(const MidiEvent& event, bool& is_in_sysex)
{
    bool continues = is_in_sysex || event.status == MidiEvent::filler;
    auto line = '(' + std::to_string(event.delay) + (continues ? ")-> " : ") ");
    MidiEventBytes message(event, is_in_sysex);
    if (continues || event.status == 0xF0) {
        for (int32_t i = 0; i < message.count; ++i)
            line += std::to_string(message.bytes[i]) + ' ';
        return line;
    }
    line += std::to_string(event.status) + ' ' + std::to_string(event.data[0]);
    return message.count == 2 ? line : line + ' ' + std::to_string(event.data[1]);
}

void Sequencer::print()
{
    constexpr size_t most = 16;
    std::vector<std::string> lines;
    std::unique_lock lock(m_lock);
    bool is_in_sysex = false;
    for (size_t i = 0; i < std::min(m_sequence.size(), most); ++i)
        lines.push_back(line_of(m_sequence[i], is_in_sysex));
    bool has_more = m_sequence.size() > most;
    lock.unlock();

    object_post(this, lines.empty() ? "no sequence" : "midiseq:");
    for (auto& line : lines)
        object_post(this, "%s", line.c_str());
    if (has_more)
        object_post(this, "...");
}
