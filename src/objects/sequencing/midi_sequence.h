// MIDI messages with the milliseconds between them, and the two kinds of file that hold them: Standard MIDI Files of one
// track, and text. No object, and no lock. A sequence never lasts longer than 24 days, whatever a file claims, so that long
// delays can't fill the memory.
#pragma once

#include <kiv/atom.h>

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// A system exclusive message takes several events of four bytes, the first with the status 0xF0; it ends with 0xF7.
struct MidiEvent {
    static constexpr uint8_t filler = 0xFE;      // only time passes

    bool is_note() const { return (status & 0xF0) == 0x90 && data[1] > 0; }

    uint16_t delay;      // since the event before
    uint8_t status;
    uint8_t data[3];
};

// How many bytes the message has, its status among them.
int32_t midi_message_length(uint8_t status);

// The bytes that an event stands for. `is_in_sysex` is kept from one event to the next.
struct MidiEventBytes {
    MidiEventBytes(const MidiEvent& event, bool& is_in_sysex);
    int32_t count = 0;
    uint8_t bytes[4];
};

class MidiSequence {
public:
    enum class FileResult { READ, BROKEN_OFF, NO_MIDI_FILE, BAD_HEADER, MANY_TRACKS };
    FileResult read_file(std::string_view bytes, bool has_header);      // what is there up to a fault is read
    std::string file() const;

    bool read_text(std::span<const t_atom> lines);      // false when it stopped at a fault
    std::vector<t_atom> text() const;

    bool empty() const { return m_events.empty(); }
    size_t size() const { return m_events.size(); }
    size_t bytes() const { return size() * sizeof(MidiEvent); }
    const MidiEvent& operator[](size_t index) const { return m_events[index]; }

    void clear() { *this = {}; }
    void set_first_delay(uint16_t delay);

    // Multiplies all times by a factor. `position` is an event's place before and after. False, and no change, when the
    // sequence would last too long.
    bool stretch(double factor, size_t& position);

    // Adds time before the next event. False, and no change, when the sequence would last too long.
    bool wait(int64_t milliseconds);
    void add(uint8_t status, uint8_t data1 = 0, uint8_t data2 = 0, uint8_t data3 = 0);
    void add_sysex_byte(uint8_t byte);
    void close_sysex();
    bool is_in_sysex() const { return m_sysex_bytes > 0; }
    bool needs_event_for(uint8_t sysex_byte) const { return m_sysex_bytes == 0 || m_sysex_bytes == 4 || sysex_byte == 0xF0; }

private:
    std::vector<MidiEvent> m_events;
    int64_t m_length = 0;           // in milliseconds
    int64_t m_waiting = 0;          // passes before the next event
    int32_t m_sysex_bytes = 0;      // in the last event, while a message is open
};
