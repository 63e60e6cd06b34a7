#include "play_head.h"

#include <algorithm>

void PlayHead::place(const HeldSound& sound, int64_t frame)
{
    m_sound = sound;
    m_ring.use(sound);
    m_convert = sound ? converter_for(sound->format) : nullptr;
    m_frame = frame;
    m_fraction = 0;
    m_has_failed = false;
    take_read();
}

void PlayHead::close()
{
    leave();
    m_ring.close();
}

const uint8_t* PlayHead::bytes_of(int64_t frame, const t_cuepart& part) const
{
    return part.bytes + (frame - part.first) * frame_size(m_sound->format);
}

void PlayHead::advance(int32_t steps, double increment)
{
    double place = m_fraction + steps * increment;
    auto frames = whole_part<int64_t>(place);
    m_frame += frames;
    m_fraction = place - double(frames);
    if (m_fraction >= 1) {      // rounding, just below a frame
        ++m_frame;
        m_fraction = 0;
    }
}

// How many steps in a row, at most `most`, read a frame in [first, end). The converter's own arithmetic has the last word.
int32_t PlayHead::steps_within(int64_t first, int64_t end, double increment, int32_t most) const
{
    SampleRun run { nullptr, m_fraction, increment, most };
    if (!run.interpolates())
        run.fraction = 0;
    auto low = double(first - m_frame), high = double(end - m_frame);
    auto is_within = [&](int32_t i) { return low <= run.place(i) && run.place(i) < high; };
    if (!is_within(0))
        return 0;
    if (is_within(most - 1))
        return most;
    int32_t inside = 0, outside = most - 1;
    while (outside - inside > 1) {
        int32_t middle = inside + (outside - inside) / 2;
        (is_within(middle) ? inside : outside) = middle;
    }
    return outside;
}

// The frames in memory around one. When time does not press, the disk is asked until that frame is there.
t_cuepart PlayHead::fetch(int64_t frame, bool is_forward, bool may_wait)
{
    auto part = m_ring.frames_around(frame);
    if (part.count > 0)
        return part;
    if (may_wait)
        m_ring.wait_for_read();
    do {
        take_read();
        part = m_ring.frames_around(frame);
    } while (part.count == 0 && may_wait && !m_has_failed && m_ring.refill(m_frame, is_forward, true));
    return part;
}

// One sample whose two frames do not lie side by side in memory. Behind the file's last frame stands 0.
bool PlayHead::play_between_parts(Target target, int32_t index, bool is_forward, bool may_wait)
{
    float samples[2][most_channels] {};
    for (int32_t i = 0; i < (m_fraction > 0 && m_frame + 1 < m_sound->limit() ? 2 : 1); ++i) {
        auto part = fetch(m_frame + i, is_forward, may_wait);
        if (part.count == 0)
            return false;
        float* outputs[most_channels];
        for (int32_t channel = 0; channel < target.channels; ++channel)
            outputs[channel] = &samples[i][channel];
        m_convert({ bytes_of(m_frame + i, part), 0, 0, 1 }, m_sound->format.channels, target.channels, outputs, 0);
    }
    auto weight = float(m_fraction);
    for (int32_t channel = 0; channel < target.channels; ++channel)
        target.outputs[channel][index] = (1 - weight) * samples[0][channel] + weight * samples[1][channel];
    return true;
}

int32_t PlayHead::play(Target target, int32_t from, int32_t to, double increment, int64_t boundary, bool may_wait)
{
    bool is_forward = increment >= 0;
    int64_t first = is_forward ? m_sound->lowest() : boundary, end = is_forward ? boundary : m_sound->limit();
    while (from < to && first <= m_frame && m_frame < end) {
        auto part = fetch(m_frame, is_forward, may_wait);
        if (part.count == 0)
            break;
        SampleRun run { bytes_of(m_frame, part), m_fraction, increment };
        int64_t part_end = part.first + part.count - (run.interpolates() ? 1 : 0);
        run.count = steps_within(std::max(first, part.first), std::min(end, part_end), increment, to - from);
        if (run.count > 0)
            m_convert(run, m_sound->format.channels, target.channels, target.outputs, from);
        else if (play_between_parts(target, from, is_forward, may_wait))
            run.count = 1;
        else
            break;
        advance(run.count, increment);
        from += run.count;
    }
    return from;
}

void PlayHead::read_ahead(double increment, bool may_wait)
{
    if (increment != 0 && !may_wait)      // who may wait reads each frame when its turn has come
        m_ring.refill(m_frame, increment > 0, false);
}
