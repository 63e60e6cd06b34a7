// A place in a cue's sound, from which samples are read at any speed. The place is a frame and a fraction in [0, 1).
#pragma once

#include "disk_ring.h"
#include "samples.h"

class PlayHead {
public:
    static constexpr int32_t most_channels = 64;

    // The vectors to fill, one for each channel that is wanted of the file.
    struct Target {
        float* const* outputs;
        int32_t channels;
    };

    PlayHead(t_object* owner, uint8_t* ring, int64_t ring_size)
        : m_ring(owner, ring, ring_size)
    {
    }

    void place(const HeldSound& sound, int64_t frame);
    void leave() { place({}, 0); }
    void close();

    CueSound* sound() const { return m_sound.get(); }
    double frame() const { return double(m_frame) + m_fraction; }
    const DiskRing& ring() const { return m_ring; }

    // Fills the outputs from index `from` up to `to`, and answers how far it got. It stops early at `boundary` (going forward
    // the first frame that is not played, backward the last that is), when the disk is late, and when the disk has failed.
    int32_t play(Target target, int32_t from, int32_t to, double increment, int64_t boundary, bool may_wait);
    void read_ahead(double increment, bool may_wait);

    void take_read() { m_has_failed |= !m_ring.take_read(); }
    bool has_failed() const { return m_has_failed; }      // until the head is placed again

private:
    t_cuepart fetch(int64_t frame, bool is_forward, bool may_wait);
    int32_t steps_within(int64_t first, int64_t end, double increment, int32_t most) const;
    bool play_between_parts(Target target, int32_t index, bool is_forward, bool may_wait);
    const uint8_t* bytes_of(int64_t frame, const t_cuepart& part) const;
    void advance(int32_t steps, double increment);

    DiskRing m_ring;
    HeldSound m_sound;
    SampleConverter m_convert = nullptr;
    int64_t m_frame = 0;
    double m_fraction = 0;
    bool m_has_failed = false;
};
