#include "objects/sequencing/midi_sequence.h"

#include <algorithm>
#include <utility>

#include "files/io/bytes.h"
#include "objects/common/conversions.h"

namespace {

constexpr int64_t longest = INT32_MAX;
constexpr uint16_t longest_delay = 65535;

bool is_status(uint8_t byte) { return byte & 0x80; }

}

int32_t midi_message_length(uint8_t status)
{
    constexpr int8_t system[] = { 0, 1, 3, 2, 1, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1 };
    if (status >= 0xF0)
        return system[status & 0xF];
    return (status & 0xE0) == 0xC0 ? 2 : 3;
}

MidiEventBytes::MidiEventBytes(const MidiEvent& event, bool& is_in_sysex)
    : bytes { event.status, event.data[0], event.data[1], event.data[2] }
{
    if (event.status == MidiEvent::filler)
        return;
    if (!is_in_sysex && event.status != 0xF0) {
        count = midi_message_length(event.status);
        return;
    }
    is_in_sysex = true;
    while (count < 4 && is_in_sysex)
        is_in_sysex = bytes[count++] != 0xF7;
}

// ---- events ------------------------------------------------------------------------------------------------------
bool MidiSequence::wait(int64_t milliseconds)
{
    milliseconds = std::max<int64_t>(milliseconds, 0);
    if (m_length + milliseconds > longest)
        return false;
    m_length += milliseconds;
    m_waiting += milliseconds;
    return true;
}

void MidiSequence::add(uint8_t status, uint8_t data1, uint8_t data2, uint8_t data3)
{
    for (; m_waiting > longest_delay; m_waiting -= longest_delay)
        m_events.push_back({ longest_delay, MidiEvent::filler, {} });
    m_events.push_back({ uint16_t(m_waiting), status, { data1, data2, data3 } });
    m_waiting = 0;
}

void MidiSequence::add_sysex_byte(uint8_t byte)
{
    if (needs_event_for(byte)) {
        add(byte);
        m_sysex_bytes = 0;
    } else {
        m_events.back().data[m_sysex_bytes - 1] = byte;
    }
    m_sysex_bytes = byte == 0xF7 ? 0 : m_sysex_bytes + 1;
}

void MidiSequence::close_sysex()
{
    if (is_in_sysex())
        add_sysex_byte(0xF7);
}

void MidiSequence::set_first_delay(uint16_t delay)
{
    m_length += delay - m_events[0].delay;
    m_events[0].delay = delay;
}

bool MidiSequence::stretch(double factor, size_t& position)
{
    MidiSequence stretched;
    int64_t time = 0;      // since the beginning
    size_t new_position = 0;
    bool is_found = false;
    for (size_t i = 0; i < m_events.size(); ++i) {
        auto& event = m_events[i];
        time += event.delay;
        if (event.status == MidiEvent::filler && i + 1 < m_events.size())
            continue;
        double new_time = double(time) * factor;
        if (new_time > double(longest) || !stretched.wait(to_int(new_time) - stretched.m_length))
            return false;
        stretched.add(event.status, event.data[0], event.data[1], event.data[2]);
        if (!is_found && i >= position) {
            new_position = stretched.size() - 1;
            is_found = true;
        }
    }
    stretched.m_sysex_bytes = m_sysex_bytes;
    position = is_found ? new_position : stretched.size();
    *this = std::move(stretched);
    return true;
}

// ---- Standard MIDI Files -----------------------------------------------------------------------------------------
namespace {

// Reads one track into a sequence. Each reader answers false where reading ends.
class TrackReader {
public:
    TrackReader(ByteReader& in, MidiSequence& sequence, int16_t division)
        : m_in(in)
        , m_sequence(sequence)
        , m_division(division)
    {
        // Frames in a second and ticks in a frame, or ticks in a quarter note, of which a second has two at first.
        if (division < 0)
            m_tick = { 1000, -(division >> 8) * (division & 0xFF) };
        else
            m_tick = { 500000, division * 1000 };
    }

    // False when it breaks off: at a fault, or before all of its bytes are there.
    bool read(uint32_t length)
    {
        bool is_whole = length <= m_in.left(), goes_on = true;
        while (goes_on && m_in.left() > 0)
            goes_on = read_time() && read_event();
        m_sequence.close_sysex();
        return m_has_ended || (is_whole && goes_on);
    }

private:
    bool read_length(uint32_t& length)
    {
        length = 0;
        for (int i = 0; i < 4; ++i) {
            uint8_t byte = m_in.byte();
            length = length << 7 | (byte & 0x7F);
            if (!is_status(byte))
                return m_in.is_good();
        }
        return false;
    }

    // Reads a delta time. What is left of a millisecond is added to the next one.
    bool read_time()
    {
        uint32_t ticks;
        if (!read_length(ticks))
            return false;
        m_rest += ticks * m_tick.milliseconds;
        return m_sequence.wait(std::exchange(m_rest, m_rest % m_tick.divisor) / m_tick.divisor);
    }

    bool read_event()
    {
        uint8_t byte = m_in.byte();
        if (byte == 0xF0 || byte == 0xF7)
            return read_sysex(byte);
        m_sequence.close_sysex();
        if (byte > 0xF0)
            return read_meta_event();
        if (is_status(byte)) {
            m_status = byte;
            byte = m_in.byte();
        }
        uint8_t second = midi_message_length(m_status) == 3 ? m_in.byte() : 0;
        if (!m_in.is_good() || !m_status || is_status(byte) || is_status(second))
            return false;
        m_sequence.add(m_status, byte, second);
        return true;
    }

    // Reads a system exclusive message. It may come in several packets; all but the first begin with 0xF7.
    bool read_sysex(uint8_t status)
    {
        uint32_t length;
        if (!read_length(length))
            return false;
        if (status == 0xF0) {
            m_sequence.close_sysex();
            m_sequence.add_sysex_byte(0xF0);
        } else if (!m_sequence.is_in_sysex()) {      // bytes that are no message
            m_in.pass(length);
            m_sequence.add(MidiEvent::filler);
            return m_in.is_good();
        }
        for (uint32_t i = 0; i < length; ++i) {
            uint8_t byte = m_in.byte();
            if (!m_in.is_good())
                return false;
            if (is_status(byte)) {
                m_sequence.close_sysex();
                return byte == 0xF7 && i + 1 == length;
            }
            m_sequence.add_sysex_byte(byte);
        }
        return true;
    }

    bool read_meta_event()
    {
        constexpr uint8_t end_of_track = 0x2F, tempo = 0x51;
        uint8_t type = m_in.byte();
        uint32_t length;
        if (!read_length(length))
            return false;
        auto data = m_in.text(length);
        m_sequence.add(MidiEvent::filler);
        if (type == tempo && data.size() >= 3 && m_division > 0) {
            ByteReader numbers(data);
            int64_t upper = numbers.big16();
            if (int64_t microseconds_per_quarter = upper << 8 | numbers.byte(); microseconds_per_quarter > 0)
                m_tick.milliseconds = microseconds_per_quarter;
        }
        m_has_ended = type == end_of_track && m_in.is_good();
        return type != end_of_track && m_in.is_good();
    }

    ByteReader& m_in;
    MidiSequence& m_sequence;
    int16_t m_division;
    struct {
        int64_t milliseconds, divisor;      // together an exact fraction; only the first follows the tempo
    } m_tick;
    int64_t m_rest = 0;      // of a millisecond, over the same divisor
    uint8_t m_status = 0;
    bool m_has_ended = false;      // the track itself says so
};

void write_big32(std::string& out, uint32_t value)
{
    for (int shift = 24; shift >= 0; shift -= 8)
        out += char(value >> shift);
}

void write_length(std::string& out, uint32_t value)
{
    value = std::min<uint32_t>(value, 0xFFFFFFF);
    for (int shift = 21; shift > 0; shift -= 7)
        if (value >> shift)
            out += char(0x80 | (value >> shift & 0x7F));
    out += char(value & 0x7F);
}

constexpr std::string_view file_begin("MThd\0\0\0\6\0\0\0\1\0\x60MTrk", 18);      // one track, 96 ticks in a quarter note
constexpr int16_t default_division = 96;

}

MidiSequence::FileResult MidiSequence::read_file(std::string_view bytes, bool has_header)
{
    ByteReader in(bytes);
    int16_t division = default_division;
    uint32_t track_length = 0;
    if (has_header) {
        if (in.text(4) != "MThd")
            return FileResult::NO_MIDI_FILE;
        uint32_t header_length = in.big32();
        uint16_t format = in.big16();
        in.big16();      // how many tracks
        division = int16_t(in.big16());
        in.pass(4);      // the track's name
        track_length = in.big32();
        bool has_ticks = division < 0 ? (division & 0xFF) != 0 : division != 0;
        if (!in.is_good() || header_length != 6 || !has_ticks)
            return FileResult::BAD_HEADER;
        if (format != 0)
            return FileResult::MANY_TRACKS;
    }
    clear();
    bool is_whole = TrackReader(in, *this, division).read(track_length);
    m_waiting = 0;
    return is_whole ? FileResult::READ : FileResult::BROKEN_OFF;
}

std::string MidiSequence::file() const
{
    std::string track;
    int64_t time = 0, written_ticks = 0;      // since the beginning
    bool is_in_sysex = false;
    auto write_time = [&] {
        int64_t ticks = (time * 192 + 500) / 1000;      // the nearest of 192 in a second
        write_length(track, uint32_t(ticks - std::exchange(written_ticks, ticks)));
    };
    for (auto& event : m_events) {
        time += event.delay;
        bool continues = is_in_sysex;
        MidiEventBytes message(event, is_in_sysex);
        std::string_view bytes(reinterpret_cast<const char*>(message.bytes), size_t(message.count));
        if (bytes.empty() || (!continues && event.status > 0xF0))      // files can't hold other system messages
            continue;
        write_time();
        if (continues || event.status == 0xF0) {
            track += char(continues ? 0xF7 : 0xF0);
            bytes.remove_prefix(continues ? 0 : 1);
            write_length(track, uint32_t(bytes.size()));
        }
        track += bytes;
    }
    write_time();
    track += std::string_view("\xFF\x2F\0", 3);

    std::string file(file_begin);
    write_big32(file, uint32_t(track.size()));
    return file + track;
}

// ---- text --------------------------------------------------------------------------------------------------------
// Reads the text form, in which each line has the time since the beginning, then the message's bytes.
bool MidiSequence::read_text(std::span<const t_atom> lines)
{
    clear();
    int64_t last_time = 0;
    for (size_t i = 0; i + 1 < lines.size() && is_number(lines[i]) && is_number(lines[i + 1]);) {
        int64_t time = int_from(lines[i++]);
        uint8_t bytes[4];
        size_t count = 0;
        for (; i < lines.size() && is_number(lines[i]) && count < 4; ++i)
            bytes[count++] = uint8_t(int_from(lines[i]));
        bool is_sysex = is_in_sysex() || bytes[0] == 0xF0;
        bool has_status =
            is_in_sysex() ? !is_status(bytes[0]) || bytes[0] == 0xF7 : is_status(bytes[0]) && bytes[0] != MidiEvent::filler;
        bool is_whole = is_sysex || count == size_t(midi_message_length(bytes[0]));
        if (!has_status || !is_whole || i == lines.size() || lines[i++].type != ATOM_SEMICOLON || !wait(time - last_time)) {
            close_sysex();
            return false;
        }
        last_time = time;
        if (!is_sysex) {
            add(bytes[0], count > 1 ? bytes[1] & 0x7F : 0, count > 2 ? bytes[2] & 0x7F : 0);
            continue;
        }
        for (size_t k = 0; k < count; ++k) {
            bool is_end = is_status(bytes[k]) && (k > 0 || bytes[k] == 0xF7);
            add_sysex_byte(is_end ? 0xF7 : bytes[k]);
            if (is_end)
                break;
        }
    }
    close_sysex();
    return true;
}

std::vector<t_atom> MidiSequence::text() const
{
    std::vector<t_atom> lines;
    int32_t time = 0;
    bool is_in_sysex = false;
    for (auto& event : m_events) {
        time += event.delay;
        MidiEventBytes message(event, is_in_sysex);
        if (message.count == 0)
            continue;
        lines.push_back(as_atom(time));
        for (int32_t i = 0; i < message.count; ++i)
            lines.push_back(as_atom(int32_t(message.bytes[i])));
        lines.push_back({ ATOM_SEMICOLON, { .l = 0 } });
    }
    return lines;
}
