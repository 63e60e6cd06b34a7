// The frames of the playing cue that come from the disk. The ring holds one unbroken window of the file, each frame at its
// number modulo the capacity, and grows it ahead of the player in either direction, one read at a time. A read lands outside the
// window and joins it only when the player has seen it finish, so the file thread shares nothing but one flag.
#pragma once

#include "cue_sound.h"

class DiskRing {
public:
    DiskRing(t_object* owner, uint8_t* bytes, int64_t size);      // the memory is the caller's

    void use(const HeldSound& sound);      // keeps the window when the sound is the same
    void close();                          // waits for the read that is under way

    // The frames in memory around this one, whether the cue or the ring has them; none when it is not there.
    t_cuepart frames_around(int64_t frame) const;

    // Asks for the next frames in that direction, when there is space for them. False when it did not.
    bool refill(int64_t frame, bool is_forward, bool waits);
    // Takes in a finished read. False when it has failed; the file thread has posted that.
    bool take_read();
    void wait_for_read();

    int64_t byte_place(int64_t frame) const;      // in the ring
    int64_t window_begin() const { return m_begin; }
    int64_t window_end() const { return m_end; }

private:
    enum State { IDLE, READING, FINISHED };

    const t_cuepart* part_with(int64_t frame) const;
    bool touches_window(int64_t edge) const { return m_begin < m_end && m_begin <= edge && edge <= m_end; }
    t_cuepart plan_forward(int64_t frame);
    t_cuepart plan_backward(int64_t frame);
    void finish_read();

    t_object* m_owner;
    uint8_t* m_bytes;
    int64_t m_size;

    HeldSound m_sound;
    int64_t m_capacity = 1;      // in frames, as all that follows; a refill takes half of it at most
    int64_t m_begin = 0, m_end = 0;

    std::atomic<State> m_state = IDLE;
    HeldSound m_read_sound;      // keeps the file open while it is read
    t_cuepart m_read {};
    t_asyncfile_params m_request {};
    int32_t m_read_result = 0;
    bool m_is_read_wanted = false;      // false once another sound has taken the ring
};
