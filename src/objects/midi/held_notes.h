// The notes that a box has begun at a port, and not ended yet. They would sound for ever when the box goes back to the port that it
// was given, or when it is deleted or its document closed. Who gives it another port ends them himself.
#pragma once

#include <atomic>
#include <utility>
#include <vector>

#include "core/base/critical.h"
#include "system/midi/midi.h"

class HeldNotes {
public:
    struct Note {
        int32_t channel, key;
        bool operator==(const Note&) const = default;
    };

    HeldNotes() { m_notes.reserve(usual_count); }

    // When the box has left a port by itself, calls `end` with that and each of the notes there.
    template<class End> void go_to(MidiPort* port, bool is_by_itself, End end)
    {
        if (m_port.load(std::memory_order_relaxed) == port) [[likely]]
            return;
        std::vector<Note> ended;
        ended.reserve(usual_count);
        MidiPort* left;
        {
            Locked lock(m_region);
            left = m_port.exchange(port);
            ended.swap(m_notes);
        }
        for (auto& note : ended)
            if (is_by_itself)
                end(left, note);
    }

    void set(const Note& note, bool is_on)
    {
        Locked lock(m_region);
        std::erase(m_notes, note);
        if (is_on)
            m_notes.push_back(note);
    }

private:
    static constexpr size_t usual_count = 32;      // more take memory while they are played

    CriticalRegion m_region;
    std::atomic<MidiPort*> m_port = nullptr;
    std::vector<Note> m_notes;
};
