// The box "wendle32~": plays sound files from the disk, by cues that keep their beginnings in memory. Files are opened and read
// on the main thread and the file thread. The playback is shared with the audio thread under one lock, which messages hold only
// to change a few fields: never while they read, allocate, post or send.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/clock.h>
#include <kiv/deferred.h>
#include <kiv/dsp.h>
#include <kiv/jdrag.h>
#include <kiv/soundfile.h>

#include "playback.h"

class Player : public kiv::SignalObject {
public:
    struct Arguments {
        explicit Arguments(kiv::Atoms atoms);

        t_symbol* list_name = sym::empty;
        int32_t channels = 1;
        int32_t buffer_size = usual_buffer_size;
        int32_t position_outlets = 0;
        t_symbol* name = sym::empty;
    };

    static void set_up();
    static Player* create(kiv::Atoms atoms);
    Player(const Arguments& arguments, uint8_t* ring);
    ~Player();
    void closed();

    CueList cues;

private:
    // Runs `change` on the playback under the lock, and afterwards sets the clocks for what has happened.
    template<class Change> void with_playback(Change change)
    {
        std::unique_lock guard(m_lock);
        change(m_playback);
        int32_t news = m_playback.take_news();
        guard.unlock();
        if (news)
            announce(news);
    }
    template<auto Method> void change_file(t_symbol* selector, kiv::Atoms atoms);
    static void add_playing_messages(kiv::Class<Player>& c);
    static void add_file_messages(kiv::Class<Player>& c);
    static void add_reporting_messages(kiv::Class<Player>& c);

    // ---- playing (player.cpp)
    void dsp(t_signal** signals, int16_t* connections);
    static t_word* perform(t_word* w);
    void take_int(int32_t number);
    void take_float(double number);
    void take_list(t_symbol*, kiv::Atoms atoms);
    void play_cues(t_symbol*, kiv::Atoms numbers);
    void play_listed_cue(t_symbol* list, kiv::Atoms atoms);
    void set_speed(double speed);
    template<auto Change, class... Args> void steer(Args... args);      // a message that only sets something in the playback
    void set_name(kiv::Optional<t_symbol*> name);
    struct Kept {
        t_symbol* name;
        KeptCues cues;
        PlaybackSettings settings;
        Playback::Place place;
        size_t bytes() const { return cues.bytes(); }
    };
    Kept state();
    void begin_with(const Kept& kept);

    // ---- files (player_files.cpp)
    template<bool is_raw> void open(t_symbol*, kiv::Atoms atoms);
    template<bool is_raw> void open_by_message(t_symbol*, kiv::Atoms atoms);
    HeldSound load_current_file(int64_t from, int64_t end);
    void load_first_cue();
    void take_new_format();
    void close_file(t_symbol*, kiv::Atoms atoms);
    void set_sample_rate(t_symbol*, kiv::Atoms atoms);
    void set_channels(t_symbol*, kiv::Atoms atoms);
    void set_offset(t_symbol*, kiv::Atoms atoms);
    void set_sample_type(t_symbol*, kiv::Atoms atoms);
    void preload(t_symbol*, kiv::Atoms atoms) { cues.preload(atoms); }
    void clear(t_symbol*, kiv::Atoms atoms);
    void seek(t_symbol*, kiv::Atoms atoms);
    void seek_fraction(t_symbol*, kiv::Atoms atoms);
    void play_between(double start_time, double end_time);
    void go_on(const Kept& kept);

    // ---- what others learn (player_reports.cpp)
    void announce(int32_t news);
    void send_done();
    void report_loop();
    void report_cue(int32_t result, t_cue* cue);
    bool is_playing();
    void link_controller();
    void toggle_play();
    void set_update_clock();
    void tick_update();
    void notify_update();
    void get_play_state(int32_t* is_playing, double* position);
    HeldSound playing_sound();
    int32_t get_file_info(t_sndfile_info* info);
    bool has_file() const { return cues.current_file(); }
    void* register_as(t_symbol* name_space, t_symbol* name) { return object_register(name_space, name, this); }
    void set_embeds(int32_t is_on) { m_embeds = is_on; }
    void print(t_symbol*, kiv::Atoms);
    void save(t_binbuf* text);
    void assist(void*, int32_t kind, int32_t index, char* text);
    int32_t accept_drag(t_jdrag* drag);

    Arguments m_arguments;
    uint8_t* m_ring;
    std::mutex m_lock;
    Playback m_playback;

    std::atomic<int32_t> m_waiting_changes = 0;      // to the current file; cue numbers wait behind them
    std::atomic<bool> m_is_linked = false;           // to a controller
    std::atomic<bool> m_embeds = false;
    t_outlet* m_done_out = nullptr;
    kiv::Clock m_done_clock { this, kiv::method<&Player::send_done> };
    kiv::Clock m_loop_clock { this, kiv::method<&Player::report_loop> };
    kiv::Clock m_update_clock { this, kiv::method<&Player::tick_update> };
    kiv::QueueElement m_update { this, kiv::method<&Player::notify_update> };
};

// The player's symbols, made when its class is.
struct PlayerNames {
    t_symbol* cue = gensym("cue");
    t_symbol* typedmess = gensym("typedmess");
    t_symbol* loopreport = gensym("loopreport");
    t_symbol* controller = gensym("__controller__");
    t_symbol* drivername = gensym("drivername");
    t_symbol* non_real_time = gensym("NonRealTime");
};
inline const PlayerNames* names;
