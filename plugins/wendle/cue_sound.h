// What a cue plays, with the frames that it keeps in memory. Any thread may hold a sound and let it go; the main thread frees it
// after the last one has, so the audio thread never frees and never meets what was freed.
#pragma once

#include <kiv/cue.h>
#include <kiv/queue.h>

#include <atomic>
#include <mutex>
#include <utility>

// Guards the links of all cue lists, the names of shared lists, and the loading state of sounds. It is held for moments only.
std::mutex& cue_lock();

class CueSound : public t_cuesound {
public:
    static void set_up();

    // A sound of the whole file with nothing in memory, and one holder. Making and describing are for the main thread.
    explicit CueSound(t_cuefile* file);
    bool keep(int32_t part, int64_t first, int64_t end);      // sets memory aside for these frames; false when there is none

    int32_t load_now();                       // 0, or the disk's error
    void load_later(t_qelem* when_done);      // a holder must stay until that is over
    void wait_until_loaded();

    bool is_loading() const { return m_waiting_reads > 0; }      // this and the next under cue_lock()
    int32_t load_error() const { return m_error; }

    // The frames that playing can touch: from the lowest to one behind the end, which interpolation reads.
    int64_t lowest() const { return sustain_mode && sustain_first < first ? sustain_first : first; }
    int64_t limit() const;

    void hold() { m_holders.fetch_add(1, std::memory_order_relaxed); }
    void release();
    static void free_unused();      // happens by itself, soon; the main thread may ask for it at once

private:
    ~CueSound();
    void finish_read(int32_t result);

    std::atomic<int32_t> m_holders = 1;
    CueSound* m_next_unused = nullptr;

    t_asyncfile_params m_reads[CUEPART_COUNT] {};
    int32_t m_waiting_reads = 0;
    int32_t m_error = 0;
    t_qelem* m_when_done = nullptr;
};

// Holds a sound as long as it points to it.
class HeldSound {
public:
    HeldSound() = default;
    explicit HeldSound(t_cuesound* sound)
        : m_sound(static_cast<CueSound*>(sound))
    {
        if (m_sound)
            m_sound->hold();
    }
    HeldSound(const HeldSound& other)
        : HeldSound(other.m_sound)
    {
    }
    HeldSound& operator=(HeldSound other)
    {
        std::swap(m_sound, other.m_sound);
        return *this;
    }
    ~HeldSound()
    {
        if (m_sound)
            m_sound->release();
    }

    static HeldSound of_file(t_cuefile* file)
    {
        HeldSound held;
        held.m_sound = new CueSound(file);
        return held;
    }

    CueSound* get() const { return m_sound; }
    CueSound* operator->() const { return m_sound; }
    explicit operator bool() const { return m_sound; }

private:
    CueSound* m_sound = nullptr;
};

// The frame at a time in milliseconds. Times below 0, and what is no number, count as 0.
int64_t frame_at(t_cuefile& file, double time);
