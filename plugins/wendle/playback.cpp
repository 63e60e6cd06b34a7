#include "playback.h"

#include <algorithm>
#include <cmath>

#include "cue_file.h"

static constexpr size_t most_triggers = 16;      // in one vector
static constexpr int32_t most_restarts = 16;

Playback::Playback(t_object* owner, const CueList& cues, uint8_t* ring, int64_t ring_size)
    : m_cues(cues)
    , m_head(owner, ring, ring_size)
{
}

void Playback::close()
{
    drop_cues();
    m_first_cue = {};
    m_head.close();
}

// ---- control -----------------------------------------------------------------------------------------------------------

void Playback::set_first_cue(const HeldSound& sound)
{
    if ((m_pending.number ? m_pending : m_playing).number == 1)
        drop_cues();
    m_first_cue = sound;
}

bool Playback::exists(CueName cue) const
{
    return cue.number == 1 ? has_first_cue() : find_cue(m_cues, cue.list, cue.number).exists;
}

bool Playback::play(int32_t number, t_symbol* list)
{
    if (!exists({ number, list }))
        return false;
    m_pending = { number, list };
    m_queued = 0;
    m_state = PLAYING;
    return true;
}

void Playback::play_from(const HeldSound& sound, int64_t frame)
{
    drop_cues();
    m_head.place(sound, frame);
    m_playing = { 1 };
    m_state = PLAYING;
}

Playback::Place Playback::place() const
{
    if (m_pending.number || m_playing.number != 1 || !m_head.sound())
        return { m_state, m_pending.number ? m_pending : m_playing, 0, 0, m_queue, m_queued };
    return { m_state, m_playing, int64_t(m_head.frame()), m_head.sound()->end, m_queue, m_queued };
}

void Playback::go_on(const Place& place, const HeldSound& sound)
{
    drop_cues();
    if (place.state == IDLE || !exists(place.cue))
        return;
    if (sound) {
        m_head.place(sound, place.frame);
        m_playing = place.cue;
    } else {
        m_pending = place.cue;
    }
    m_state = place.state;
    m_queue = place.queue;
    m_queued = place.queued;
}

void Playback::set_queue(std::span<const int16_t> numbers)
{
    m_queued = std::min(numbers.size(), most_queued);
    std::reverse_copy(numbers.begin(), numbers.begin() + ptrdiff_t(m_queued), m_queue.begin());
}

void Playback::stop()
{
    if (m_state == PLAYING)
        m_news |= DONE;
    drop_cues();
}

void Playback::drop_cues()
{
    m_state = IDLE;
    m_queued = 0;
    m_playing = m_pending = {};
    m_head.leave();
}

void Playback::drop_removed_cue()
{
    if (auto cue = m_pending.number ? m_pending : m_playing; cue.number && !exists(cue))
        drop_cues();
}

void Playback::finish()
{
    drop_cues();
    m_news |= DONE;
}

void Playback::set_speed(double given) { speed = std::isfinite(given) ? given : 0; }

void Playback::set_sustain(bool is_on)
{
    sustains = is_on;
    m_is_sustaining &= is_on;
}

double Playback::position() const
{
    double rate = m_head.sound() ? sample_rate_of(*m_head.sound()->file) : 0;
    return rate > 0 ? m_head.frame() * 1000 / rate : 0;
}

// ---- cues begin and end ------------------------------------------------------------------------------------------------

// A cue that is still loading stays pending, in silence. A render waits for it, so that its result never depends on the disk.
void Playback::start_pending()
{
    if (m_pending.number == 1) {
        m_playing = std::exchange(m_pending, {});
        return begin(m_first_cue);
    }
    auto found = find_cue(m_cues, m_pending.list, m_pending.number);
    if (found.loading && !is_realtime) {
        found.loading->wait_until_loaded();
        found = find_cue(m_cues, m_pending.list, m_pending.number);
    }
    if (found.sound) {
        m_playing = std::exchange(m_pending, {});
        begin(found.sound);
    } else if (found.loading) {
        m_playing = {};
        m_head.leave();
    } else {
        finish();
    }
}

// Only a cue with a direction mode can begin backward, and only one without begins at its sustain loop.
void Playback::begin(const HeldSound& sound)
{
    if (speed * sound->speed >= 0) {
        bool is_in_loop = m_is_sustaining && sound->sustain_mode && !sound->direction_mode;
        m_head.place(sound, is_in_loop ? sound->sustain_first : sound->first);
    } else if (sound->direction_mode) {
        m_head.place(sound, sound->end - 1);
    } else {
        m_playing = {};
        m_head.leave();
    }
    m_is_sustaining |= sustains && sound->sustain_mode;
}

void Playback::follow_ended_cue()
{
    m_news |= CUE_ENDED;
    bool repeats = loops || looped_cue == m_playing.number || is_in_sustain_loop();
    CueName next = m_playing;
    if (!repeats)
        next = m_queued > 0 ? CueName { m_queue[--m_queued], list_name } : CueName {};
    if (next.number == 0 || !exists(next))
        return finish();
    if (is_palindrome)
        speed = -speed;
    if (repeats && next.number == 1)
        begin(HeldSound(m_head.sound()));      // after a seek, with that seek's end
    else
        m_pending = next;
}

size_t Playback::read_triggers(const float* input, int32_t n, std::span<Trigger> triggers)
{
    size_t count = 0;
    for (int32_t i = 0; i < n && count < triggers.size(); ++i) {
        int32_t value = std::abs(input[i]) < 0x1p31f ? int32_t(input[i]) : INT32_MIN;
        if (value != std::exchange(m_last_trigger_value, value) && value >= 0)
            triggers[count++] = { i, value };
    }
    return count;
}

// Within a vector, a value that starts no cue ends the one that plays.
void Playback::take_trigger(const Trigger& trigger)
{
    m_news |= TRIGGERED;
    if (trigger.value == 0)
        stop();
    else
        play(trigger.value);
    if (trigger.index > 0 && !m_pending.number)
        finish();
}

// ---- vectors -----------------------------------------------------------------------------------------------------------

// Frames of the file for each sample. No file is so long that a larger step would stay within it.
double Playback::increment() const
{
    constexpr double largest = 0x1p40;
    auto& sound = *m_head.sound();
    double step = sample_rate_of(*sound.file) / engine_rate * speed * sound.speed;
    return std::isfinite(step) ? std::clamp(step, -largest, largest) : 0;
}

void Playback::silence(int32_t outlets, int32_t from, int32_t to)
{
    for (int32_t i = 0; i < outlets; ++i)
        std::fill(outputs[size_t(i)] + from, outputs[size_t(i)] + to, 0.0f);
}

void Playback::fill_other_channels(int32_t filled, int32_t from, int32_t to)
{
    for (auto i = size_t(filled); i < size_t(channels); ++i) {
        float* source = outputs[i % size_t(filled)];
        if (repeats_channels)
            std::copy(source + from, source + to, outputs[i] + from);
        else
            std::fill(outputs[i] + from, outputs[i] + to, 0.0f);
    }
}

// The second outlet has what is lost when the position is rounded to a float.
void Playback::fill_positions(double position, double step, int32_t from, int32_t to)
{
    for (int32_t i = from; i < to && position_outlets > 0; ++i) {
        double exact = position + (i - from) * step;
        float rounded = outputs[size_t(channels)][i] = float(exact);
        if (position_outlets > 1)
            outputs[size_t(channels) + 1][i] = float(exact - rounded);
    }
}

// Fills all outlets from index `from` on, and answers where the cue has ended, or `to`.
int32_t Playback::fill(int32_t from, int32_t to)
{
    auto* sound = m_head.sound();
    double rate = sound ? sample_rate_of(*sound->file) : 0;
    if (m_state != PLAYING || rate <= 0) {
        silence(channels, from, to);
        fill_positions(position(), 0, from, to);
        return to;
    }
    double step = increment(), begin = position_outlets ? position() : 0;
    int64_t boundary = step >= 0 ? sound->end : sound->first;
    if (is_in_sustain_loop())
        boundary = step >= 0 ? sound->sustain_end : sound->sustain_first;
    int32_t filled = std::min(channels, sound->format.channels);
    int32_t reached = m_head.play({ outputs.data(), filled }, from, to, step, boundary, !is_realtime);
    fill_other_channels(filled, from, reached);
    if (position_outlets)
        fill_positions(begin, step * 1000 / rate, from, reached);
    if (reached == to)
        m_head.read_ahead(step, !is_realtime);
    return reached;
}

void Playback::fill_vector(const float* cue_input, const float* speed_input, int32_t n)
{
    Trigger triggers[most_triggers];
    size_t trigger_count = cue_input ? read_triggers(cue_input, n, triggers) : 0, next = 0;
    if (speed_input)
        set_speed(speed_input[0]);
    m_head.take_read();
    for (int32_t done = 0, restarts = 0; done < n;) {
        if (next < trigger_count && triggers[next].index == done)
            take_trigger(triggers[next++]);
        if (m_pending.number)
            start_pending();
        if (m_head.has_failed())
            drop_cues();
        int32_t end = next < trigger_count ? triggers[next].index : n;
        done = fill(done, end);
        if (done == end || m_head.has_failed())
            continue;
        if (restarts++ < most_restarts) {
            follow_ended_cue();
        } else {      // the cue stays at its end, and the next vector goes on from there
            silence(channels + position_outlets, done, end);
            done = end;
        }
    }
}
