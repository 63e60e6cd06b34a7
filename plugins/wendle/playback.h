// What the player plays, and when: the playing and the pending cue, loops, the queue, and the filling of each vector. It has no
// lock of its own; its owner calls it under one. Nothing here allocates, frees or posts.
#pragma once

#include <array>
#include <span>

#include "cue_list.h"
#include "play_head.h"

// What users have set, and Undo brings back.
struct PlaybackSettings {
    t_symbol* list_name = nullptr;      // of the "sflist~" whose cues the numbers mean
    double speed = 1;
    bool sustains = false;
    bool loops = false;
    int32_t looped_cue = 0;
    bool is_palindrome = false;
    bool repeats_channels = false;
};

class Playback : public PlaybackSettings {
public:
    static constexpr int32_t most_outlets = 66;
    static constexpr size_t most_queued = 128;

    enum State { IDLE, PLAYING, PAUSED };
    enum News { DONE = 1, CUE_ENDED = 2, TRIGGERED = 4 };

    // Cues are named, not pointed to, so a cue that begins is always the newest of its number.
    struct CueName {
        int32_t number = 0;      // 0: none
        t_symbol* list = nullptr;
    };
    // How far it has got, so that it can go on there.
    struct Place {
        State state;
        CueName cue;
        int64_t frame, end;      // in the current file; 0 for another cue, which begins anew
        std::array<int16_t, most_queued> queue;
        size_t queued;
    };

    Playback(t_object* owner, const CueList& cues, uint8_t* ring, int64_t ring_size);
    void close();

    // Cue 1 is the current file. Setting it silences the one before.
    void set_first_cue(const HeldSound& sound);
    bool has_first_cue() const { return bool(m_first_cue); }

    bool play(int32_t number) { return play(number, list_name); }      // false when there is no such cue
    bool play(int32_t number, t_symbol* list);
    void play_from(const HeldSound& sound, int64_t frame);      // as cue 1
    Place place() const;
    void go_on(const Place& place, const HeldSound& sound);      // an empty sound stands for the cue from its beginning
    void set_queue(std::span<const int16_t> numbers);
    void stop();
    void drop_cues();      // as stop, but without a word
    void drop_removed_cue();
    void pause() { m_state = m_state == PLAYING ? PAUSED : m_state; }
    void resume() { m_state = m_state == PAUSED ? PLAYING : m_state; }

    void set_speed(double given);
    void set_sustain(bool is_on);
    void leave_sustain_loop() { m_is_sustaining = false; }

    // The inputs are null when no signal is connected to them.
    void fill_vector(const float* cue_input, const float* speed_input, int32_t n);

    State state() const { return m_state; }
    const PlayHead& head() const { return m_head; }
    double position() const;      // in milliseconds of the file
    int32_t take_news() { return std::exchange(m_news, 0); }

    std::array<float*, most_outlets> outputs {};      // the channels, then the position outlets
    int32_t channels = 1;
    int32_t position_outlets = 0;
    double engine_rate = 44100;
    bool is_realtime = true;

private:
    struct Trigger {
        int32_t index, value;
    };

    bool exists(CueName cue) const;
    size_t read_triggers(const float* input, int32_t n, std::span<Trigger> triggers);
    void take_trigger(const Trigger& trigger);
    void start_pending();
    void begin(const HeldSound& sound);
    void follow_ended_cue();
    void finish();

    bool is_in_sustain_loop() const { return sustains && m_head.sound()->sustain_mode; }
    double increment() const;
    int32_t fill(int32_t from, int32_t to);
    void fill_other_channels(int32_t filled, int32_t from, int32_t to);
    void fill_positions(double position, double step, int32_t from, int32_t to);
    void silence(int32_t outlets, int32_t from, int32_t to);

    const CueList& m_cues;
    PlayHead m_head;
    HeldSound m_first_cue;
    State m_state = IDLE;
    CueName m_playing, m_pending;
    std::array<int16_t, most_queued> m_queue {};      // the next one last
    size_t m_queued = 0;
    bool m_is_sustaining = false;
    int32_t m_last_trigger_value = 0;
    int32_t m_news = 0;
};
