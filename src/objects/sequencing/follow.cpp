// The box "follow": takes the pitches that a musician plays, and reports how far the musician has got in a score.
#include <kiv/post.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "core/atoms/known_symbols.h"
#include "core/base/number.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "objects/sequencing/sequencer.h"

namespace {

class Follow : public Sequencer {
public:
    static Follow* create(kiv::Atoms atoms);
    static void set_up();
    Follow();

    struct Kept;
    Kept state();
    void set_state(const Kept& kept);

private:
    // Where the player is: before the first event the place is -1, and at the end the sequence's size.
    struct Cursor {
        ptrdiff_t place = -1;
        int32_t note = -1;      // counts the notes only
        double time = 0;
    };
    struct Passed {
        int32_t time;
        int32_t pitch;      // 0: none
    };
    using Memory = std::array<Passed, 16>;

    void take_arguments(kiv::Atoms atoms);
    void take_int(int32_t pitch);
    void take_float(double pitch) { take_int(to_int(pitch)); }
    void follow(int32_t note);
    void next();
    void parse(int32_t byte);

    bool is_at_end(const Cursor& cursor) const { return cursor.place >= ptrdiff_t(m_sequence.size()); }
    void advance(Cursor& cursor) const;
    bool fits(int32_t expected, int32_t pitch) const;
    bool forgive(int32_t pitch);
    int32_t match(int32_t pitch);

    t_outlet* m_pitch_out;
    t_outlet* m_note_out;
    int32_t m_skip_limit = 2;      // notes that may be missing without a look at the time
    int32_t m_window = 150;        // in milliseconds of the score
    bool m_takes_octaves = false;

    Cursor m_cursor;
    double m_last_match = 0;
    Memory m_passed {};      // notes that were not played yet when a later one was

    enum { NOTHING, NOTE_ON, HAS_PITCH } m_parsed = NOTHING;
    int32_t m_parsed_pitch = 0;
};

Follow::Follow()
    : Sequencer([](Sequencer* x, int32_t byte) { static_cast<Follow*>(x)->parse(byte); }, [](Sequencer*) {})
    , m_pitch_out(outlet_new(this, "int"))
    , m_note_out(outlet_new(this, "int"))
{
}

struct Follow::Kept {
    SequencerState sequencer;
    Cursor cursor;
    double last_match;
    Memory passed;
    size_t bytes() const { return sequencer.bytes(); }
};

Follow::Kept Follow::state()
{
    auto sequencer = Sequencer::state();
    std::lock_guard guard(m_lock);
    return { sequencer, m_cursor, m_last_match, m_passed };
}

void Follow::set_state(const Kept& kept)
{
    {
        std::lock_guard guard(m_lock);
        m_cursor = kept.cursor;
        m_last_match = kept.last_match;
        m_passed = kept.passed;
    }
    Sequencer::set_state(kept.sequencer);
}

Follow* Follow::create(kiv::Atoms atoms)
{
    auto* x = kiv::make<Follow>();
    x->take_arguments(atoms);
    return x;
}

void Follow::take_arguments(kiv::Atoms atoms)
{
    if (!atoms.empty() && is_symbol(atoms[0], sym::dash_o)) {
        m_takes_octaves = true;
        atoms = atoms.subspan(1);
    }
    if (atoms.size() > 0) {
        if (atoms[0].type != ATOM_SYMBOL)
            object_error(this, "bad filename");
        else if (!begin_with(atoms[0].s))
            object_error(this, "couldn't read %s", atoms[0].s->name);
    }
    if (atoms.size() > 1) {
        if (atoms[1].type == ATOM_LONG)
            m_skip_limit = std::max(atoms[1].l, 0);
        else
            object_error(this, "third arg needs an integer");
    }
    if (atoms.size() > 2) {
        if (atoms[2].type == ATOM_LONG)
            m_window = atoms[2].l;
        else
            object_error(this, "fourth arg needs an integer");
    }
}

// ---- following ---------------------------------------------------------------------------------------------------
void Follow::advance(Cursor& cursor) const
{
    ++cursor.note;
    while (++cursor.place < ptrdiff_t(m_sequence.size())) {
        auto& event = m_sequence[size_t(cursor.place)];
        cursor.time += event.delay;
        if (event.is_note())
            return;
    }
}

void Follow::follow(int32_t note)
{
    stop();
    std::unique_lock lock(m_lock);
    m_passed = {};
    m_cursor = {};
    m_last_match = 0;
    m_state = State::FOLLOWING;
    advance(m_cursor);
    for (; note > 0 && !is_at_end(m_cursor); --note)
        advance(m_cursor);
    int32_t reached = m_cursor.note;
    lock.unlock();
    if (note > 0)
        object_post(this, "still end of score");
    outlet_int(m_note_out, reached);
}

bool Follow::fits(int32_t expected, int32_t pitch) const
{
    return expected == pitch || (m_takes_octaves && (expected == pitch + 12 || expected == pitch - 12));
}

// Whether the note was passed a short while ago; its turn is over then.
bool Follow::forgive(int32_t pitch)
{
    for (auto& passed : m_passed) {
        if (passed.pitch == 0)
            continue;
        bool is_old = m_last_match - passed.time >= m_window;
        if (is_old || fits(passed.pitch, pitch))
            passed.pitch = 0;
        if (!is_old && passed.pitch == 0)
            return true;
    }
    return false;
}

// Answers how many notes the player has got on. The first few may be missing; after them only so much time.
int32_t Follow::match(int32_t pitch)
{
    if (forgive(pitch))
        return 0;
    Cursor cursor = m_cursor;
    Memory skipped {};
    size_t count = 0;
    double limit = 0;
    for (;; advance(cursor)) {
        if (is_at_end(cursor) || (count > size_t(m_skip_limit) && cursor.time > limit))
            return 0;
        int32_t expected = m_sequence[size_t(cursor.place)].data[0];
        if (fits(expected, pitch))
            break;
        skipped[count++ % skipped.size()] = { to_int(cursor.time), expected };
        if (count == size_t(m_skip_limit) + 1)
            limit = std::trunc(cursor.time) + m_window;
    }
    m_last_match = cursor.time;
    count = std::min(count, skipped.size());
    for (auto& passed : m_passed)
        if (passed.pitch != 0 && count < skipped.size())
            skipped[count++] = passed;
    m_passed = skipped;
    advance(cursor);
    int32_t passed = cursor.note - m_cursor.note;
    m_cursor = cursor;
    return passed;
}

void Follow::take_int(int32_t pitch)
{
    std::unique_lock lock(m_lock);
    if (m_state == State::RECORDING) {
        lock.unlock();
        for (int32_t byte : { 144, pitch & 0x7F, 60 })
            record_byte(uint8_t(byte));
        return;
    }
    if (m_state != State::FOLLOWING)
        return;
    int32_t first = m_cursor.note + 1;
    int32_t end = first + match(pitch);
    lock.unlock();
    for (; first < end; ++first)
        outlet_int(m_note_out, first);
}

void Follow::next()
{
    std::unique_lock lock(m_lock);
    m_passed = {};
    if (m_state != State::FOLLOWING) {
        lock.unlock();
        return object_error(this, "next: need to turn on follow");
    }
    bool was_at_end = is_at_end(m_cursor);
    MidiEvent note {};
    if (!was_at_end) {
        note = m_sequence[size_t(m_cursor.place)];
        advance(m_cursor);
    }
    m_last_match = 0;
    int32_t reached = m_cursor.note;
    lock.unlock();
    if (was_at_end)
        object_post(this, "end of score");
    else
        for (int32_t byte : { note.status, note.data[0], note.data[1] })
            parse(byte);
    outlet_int(m_note_out, reached);
}

// Takes a byte of the played sequence, and sends the pitches out.
void Follow::parse(int32_t byte)
{
    if (byte & 0x80) {
        m_parsed = (byte & 0xF0) == 0x90 ? NOTE_ON : NOTHING;
    } else if (m_parsed == NOTE_ON) {
        m_parsed_pitch = byte;
        m_parsed = HAS_PITCH;
    } else if (m_parsed == HAS_PITCH) {
        m_parsed = NOTE_ON;
        outlet_int(m_pitch_out, m_parsed_pitch & 0x7F);
    }
}

void Follow::set_up()
{
    static constexpr Assistance texts { .inlets = { " MIDI Pitch Input, Many Other Messages" },
        .outlets = { " Number of Note In Score", " MIDI Pitch Output" } };
    kiv::Class<Follow> c("follow");
    describe(c);
    c.on<&Follow::take_int>("int")
        .on<&Follow::take_float>("float")
        .on<&Follow::follow>("follow")
        .on<&Follow::next>("next")
        .on<&Follow::parse>("in1")
        .raw<assist<texts>>("assist");
}

}

void follow_initclass() { Follow::set_up(); }
