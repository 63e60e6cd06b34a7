// What the boxes "seq" and "follow" have in common: recording MIDI bytes, playing them with the same timing, and files. The
// scheduler's thread plays and records while the main thread reads files, so everything is done under the object's own lock,
// which is never held while something is sent.
//
// Each time is reckoned from the beginning and not from the event before: what is left of a millisecond, and what an event came too late,
// belongs to the next one. So tracks that start together stay together.
#pragma once

#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/contents.h>
#include <kiv/deferred.h>
#include <kiv/held_writes.h>
#include <kiv/path.h>

#include <mutex>

#include "objects/sequencing/midi_sequence.h"
#include "system/scheduler/scheduler.h"

// What a sequencer holds, and how far it has got with it. Undo brings both back: what played goes on where it was, and so does a
// recording, whose time has gone on.
class SequencerState {
public:
    SequencerState at(double time) const      // a copy to keep
    {
        auto copy = *this;
        copy.m_kept_at = time;
        return copy;
    }
    size_t bytes() const { return m_sequence.bytes(); }

protected:
    enum class State { IDLE, RECORDING, PLAYING, FOLLOWING };

    MidiSequence m_sequence;
    size_t m_position = 0;
    State m_state = State::IDLE;
    double m_kept_at = 0;

    // playing
    bool m_is_in_sysex = false;
    double m_slowness = 1;      // how much longer than recorded
    int64_t m_elapsed = 0;      // when the current event is due, at the recorded speed
    double m_due = 0;           // when the clock fires, or should have fired last
    double m_pauses = 0;        // of the scheduler, when the clock was set
    int32_t m_tick_count = 0;
    double m_last_tick = 0;
    double m_tick_limit = 0;      // how far the clock may run ahead of the ticks; 0: there are none

    // recording
    double m_last_time = 0;      // of the last event, less what is left of a millisecond
    uint8_t m_message[3] {};
    int32_t m_message_size = 0;
    int32_t m_message_length = 0;      // 0: no status yet
};

class Sequencer : public kiv::Object, protected SequencerState {
public:
    template<class T> static void describe(kiv::Class<T>& c)
    {
        c.template on<&T::start>("start")
            .template on<&T::bang>("bang")
            .template on<&T::stop>("stop")
            .template on<&T::set_delay>("delay")
            .template on<&T::record>("record")
            .template on<&T::append>("append")
            .template on<kiv::reads_file<&Sequencer::read>>("read")
            .template on<&T::write>("write")
            .template on<kiv::asks_for_file<&Sequencer::dump>>("dump")
            .template on<&T::print>("print");
        kiv::keep_contents<&T::state, &T::set_state>(c);
    }

    void start(kiv::Optional<int32_t> rate);      // 1024 is the recorded speed; below 0, each event waits for a tick
    void bang() { start({ 0 }); }
    void stop();
    void set_delay(int32_t milliseconds);
    void record();
    void append();
    void print();
    void tick();
    void stretch(double factor);

    // ---- files (sequencer_files.cpp)
    void read(t_symbol*, kiv::Atoms atoms);
    void write(t_symbol*, kiv::Atoms atoms);      // on any thread
    void dump();
    bool read_named(t_symbol* name);      // looks for the file, without a dialog
    bool begin_with(t_symbol* file);      // that the box names; what comes back has its notes already

    void closed() { m_writes.finish(); }

    SequencerState state();
    void set_state(SequencerState state);

protected:
    // `put` takes each byte that is played, and `done` is called at the end.
    Sequencer(void (*put)(Sequencer* x, int32_t byte), void (*done)(Sequencer* x));

    void record_byte(uint8_t byte);

    std::mutex m_lock;

private:
    MidiSequence sequence();
    void set_sequence(MidiSequence sequence);

    void play();
    t_scheduler& scheduler() { return scheduler_fromobject(this)->runner(); }
    double now() { return scheduler().current_time(); }
    void play_at(double time);
    double keep_time();
    double scaled(int64_t milliseconds) const { return double(milliseconds) * m_slowness; }

    void start_recording(bool clears);
    const char* take_byte(uint8_t byte);
    void wait_since_last();

    void read_chosen(t_symbol* missing, kiv::Atoms);      // by the user
    void write_chosen(t_symbol*, kiv::Atoms);
    int32_t write_named(t_symbol* file, const MidiSequence& sequence);
    int32_t write_to(const char* name, t_pathid path, uint32_t type, const MidiSequence& sequence);
    bool read_found(const char* name, t_pathid path, uint32_t type);
    bool read_midi(MidiSequence& sequence, const char* name, t_pathid path, bool has_header);
    bool read_text(MidiSequence& sequence, const char* name, t_pathid path);

    void (*m_put)(Sequencer* x, int32_t byte);
    void (*m_done)(Sequencer* x);
    kiv::Clock m_clock { this, kiv::method<&Sequencer::play> };
    uint32_t m_run = 0;      // counts what started or stopped
    t_symbol* m_file_name = nullptr;
    kiv::HeldWrites<Sequencer, MidiSequence> m_writes { this, &Sequencer::write_named };
};
