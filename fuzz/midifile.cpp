// Standard MIDI Files from anywhere: what was read can be stretched and written as text or as a file, which holds the same
// messages.
#include <cstdlib>

#include "objects/sequencing/midi_sequence.h"

// The messages of a sequence without their times, which writing rounds.
static std::string messages_of(const MidiSequence& sequence)
{
    std::string bytes;
    for (size_t i = 0; i < sequence.size(); ++i)
        if (auto& event = sequence[i]; event.status != MidiEvent::filler)
            bytes.append({ char(event.status), char(event.data[0]), char(event.data[1]), char(event.data[2]) });
    return bytes;
}

static bool is_long(const MidiSequence& sequence)
{
    int64_t time = 0;
    for (size_t i = 0; i < sequence.size(); ++i)
        time += sequence[i].delay;
    return time > INT32_MAX / 2;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    std::string_view input(reinterpret_cast<const char*>(data), size);
    for (bool has_header : { false, true }) {
        MidiSequence sequence, copy;
        if (sequence.read_file(input, has_header) != MidiSequence::FileResult::READ || is_long(sequence))
            continue;
        auto messages = messages_of(sequence);
        if (copy.read_file(sequence.file(), true) != MidiSequence::FileResult::READ || messages_of(copy) != messages)
            std::abort();
        if (!copy.read_text(sequence.text()) || messages_of(copy) != messages)
            std::abort();
        size_t position = 0;
        if (!copy.stretch(0.5, position) || messages_of(copy) != messages)
            std::abort();
    }
    return 0;
}
