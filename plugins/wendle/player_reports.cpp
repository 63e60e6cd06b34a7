// What the player lets others know: its outlet and notifications, its state, the text that it saves, and a controller's link.
#include <kiv/atomarray.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <cstdio>

#include "cue_file.h"
#include "player.h"

static constexpr double update_interval = 100;      // in milliseconds

void Player::announce(int32_t news)
{
    if (news & Playback::CUE_ENDED)
        m_loop_clock.delay(0);
    if (news & Playback::DONE)
        m_done_clock.delay(0);
    if (news & Playback::TRIGGERED)
        set_update_clock();
}

void Player::send_done()
{
    outlet_bang(m_done_out);
    object_notify(this, sym::done, nullptr);
}

void Player::report_loop() { object_notify(this, names->loopreport, nullptr); }

void Player::report_cue(int32_t, t_cue* cue)
{
    if (!cue || !cue->sound)
        return;
    auto& sound = *cue->sound;
    t_atom atoms[] = { { .type = ATOM_SYMBOL, .s = names->cue }, { .type = ATOM_LONG, .l = cue->number },
        { .type = ATOM_SYMBOL, .s = sound.file->name }, { .type = ATOM_FLOAT, .f = sound.start_time },
        { .type = ATOM_FLOAT, .f = sound.end_time }, { .type = ATOM_LONG, .l = sound.direction_mode },
        { .type = ATOM_FLOAT, .f = float(sound.speed) } };
    auto* report = atomarray_new(std::size(atoms), atoms);
    object_notify(this, names->typedmess, report);
    object_free(report);
}

// ---- the controller ----------------------------------------------------------------------------------------------------

bool Player::is_playing()
{
    std::lock_guard guard(m_lock);
    return m_playback.state() == Playback::PLAYING;
}

void Player::link_controller()
{
    if (!names->controller->thing)
        return;
    object_method(names->controller->thing, sym::link, this);
    notify_update();
    m_is_linked = true;
    set_update_clock();
}

void Player::toggle_play()
{
    link_controller();
    t_atom number { .type = ATOM_LONG, .l = !is_playing() };
    play_cues(sym::int_, { &number, 1 });
    m_update.set();
}

// A controller hears of the position while the player plays.
void Player::set_update_clock()
{
    if (!m_is_linked)
        return;
    if (is_playing())
        m_update_clock.delay(update_interval);
    else
        m_update_clock.unset();
}

void Player::tick_update()
{
    m_update.set();
    set_update_clock();
}

void Player::notify_update() { object_notify(this, sym::update, nullptr); }

void Player::get_play_state(int32_t* is_playing, double* position)
{
    std::lock_guard guard(m_lock);
    auto* sound = m_playback.head().sound();
    double duration = sound ? duration_of(*sound->file, sound->format) : 0;
    *is_playing = m_playback.state() == Playback::PLAYING;
    *position = duration > 0 ? m_playback.position() / duration : 0;
}

// ---- questions ---------------------------------------------------------------------------------------------------------

HeldSound Player::playing_sound()
{
    std::lock_guard guard(m_lock);
    return HeldSound(m_playback.head().sound());
}

int32_t Player::get_file_info(t_sndfile_info* info)
{
    auto sound = playing_sound();
    auto* file = sound ? sound->file : cues.current_file();
    if (!file || !info)
        return -1;
    auto& format = sound ? sound->format : file->format;
    *info = { .sample_rate = int32_t(std::min<double>(sample_rate_of(*file), INT32_MAX)),
        .data_length = file->data_end - format.data_start,
        .sample_size = format.sample_size,
        .compression = format.compression,
        .is_big_endian = format.is_big_endian,
        .channels = format.channels,
        .frames = format.frames,
        .frame_size = frame_size(format),
        .data_offset = format.data_start };
    strncpy_zero(info->name, file->name->name, sizeof info->name);
    return 0;
}

// A cue as the user last asked for it.
static const t_cuesound& newest_sound(const t_cue* cue) { return cue->loading ? *cue->loading : *cue->sound; }

void Player::print(t_symbol*, kiv::Atoms)
{
    static constexpr const char* states[] = { " idle", " playing", " paused" };
    std::unique_lock guard(m_lock);
    auto& head = m_playback.head();
    auto& ring = head.ring();
    const char* state = states[m_playback.state()];
    HeldSound sound(head.sound());
    auto place = [&](int64_t frame) { return uint64_t(ring.byte_place(std::max<int64_t>(frame, 0))); };
    auto read = place(int64_t(head.frame())), tail = place(ring.window_end()), reverse_tail = place(ring.window_begin());
    int64_t bytes = sound ? ring.window_end() * frame_size(sound->format) : 0;
    guard.unlock();

    object_post(this, "wendle32~ status:");
    object_post(this, "%s", state);
    object_post(this, " queue head %lx tail %lx tailrev %lx, %ld bytes read", read, tail, reverse_tail, bytes);
    object_post(this, " cues:");
    for (auto* cue = cues.first_cue(); cue; cue = cue->next) {
        auto& s = newest_sound(cue);
        object_post(this, "  %d %s start %.2f end %.2f bidir=%d speed=%.4f", cue->number, s.file->name->name, s.start_time,
            s.end_time, s.direction_mode, s.speed);
    }
    if (!sound)
        return;
    object_post(this, "current file: %s", sound->file->name->name);
    object_post(this, "samplerate: %f", sound->file->sample_rate);
    object_post(this, "numchans:   %d", sound->format.channels);
    object_post(this, "sampsize:   %d", sound->format.sample_size);
}

// The name that was given. A chosen file has its own, unless that leads to another one or none; then with its folder.
static t_symbol* name_to_save(const t_cuefile& file)
{
    if (file.asked)
        return file.asked;
    char found[2048], full_name[2048];
    t_pathid path;
    uint32_t type;
    strncpy_zero(found, file.name->name, sizeof found);
    bool is_found = locatefile_extended(found, &path, &type, nullptr, 0) == 0 && path == file.path;
    return is_found || path_topathname(file.path, file.name->name, full_name) != 0 ? file.name : gensym(full_name);
}

void Player::save(t_binbuf* text)
{
    t_symbol* list = nullptr;
    with_playback([&](Playback& p) { list = p.list_name; });
    binbuf_vinsert(text, "sssllls", sym::hash_N, object_classname(this), list ? list : sym::empty, m_arguments.channels,
        m_arguments.buffer_size, m_arguments.position_outlets, m_arguments.name);
    if (!m_embeds)
        return;
    for (auto* cue = cues.first_cue(); cue; cue = cue->next) {
        auto& s = newest_sound(cue);
        binbuf_vinsert(text, "sslsfflf", sym::hash_X, sym::preload, cue->number, name_to_save(*s.file), double(s.start_time),
            double(s.end_time), s.direction_mode, s.speed);
    }
    if (auto* file = cues.current_file())
        binbuf_vinsert(text, "sss", sym::hash_X, sym::open, name_to_save(*file));
    binbuf_vinsert(text, "ssl", sym::hash_X, sym::embed, 1);
}

void Player::assist(void*, int32_t kind, int32_t index, char* text)
{
    constexpr int32_t inlet = 1;
    static constexpr const char* inlets[] = { "(signal/msg)open Opens File, int Plays Cue, 0 Stops",
        "(signal/float) Speed Input" };
    static constexpr const char* positions[] = { "(signal) File Position(ms)", "(signal) Position Roundoff Error(ms)" };
    int32_t behind_channels = index - m_arguments.channels;
    if (kind == inlet)
        std::sprintf(text, "%s", inlets[index > 0]);
    else if (behind_channels < 0)
        std::sprintf(text, "(signal) File Ch %d Output", index + 1);
    else
        std::sprintf(
            text, "%s", behind_channels < m_arguments.position_outlets ? positions[behind_channels] : "bang When Done Playing");
}

int32_t Player::accept_drag(t_jdrag* drag)
{
    if (!jdrag_matchdragrole(drag, sym::audiofile, 0))
        return 0;
    jdrag_object_add(drag, this, sym::open);
    return 1;
}

static t_symbol* get_audio_file(Player* x)
{
    auto* file = x->cues.current_file();
    return file ? file->name : sym::empty;
}

static void post_fast_forward(t_object*) { cpost("ff!\n"); }
static void post_rewind(t_object*) { cpost("rw!\n"); }

void Player::add_reporting_messages(kiv::Class<Player>& c)
{
    c.on<kiv::with_atoms<kiv::on_main_thread<&Player::print>>>("print")
        .raw<&Player::save>("save")
        .on<&Player::set_embeds>("embed")
        .raw<&Player::get_file_info>("getsfinfo")
        .raw<&Player::assist>("assist")
        .raw<&Player::has_file>("getvalid")
        .raw<&Player::register_as>("register")
        .raw<&Player::report_cue>("cuereport")
        .raw<method_true>("(mouse)")
        .raw<&Player::accept_drag>("acceptsdrag_unlocked")
        .raw<&Player::accept_drag>("acceptsdrag_locked")
        .raw<&Player::get_play_state>("getplaystate")
        .on<&Player::toggle_play>("toggleplay")
        .on<post_fast_forward>("ff")
        .on<post_rewind>("rw")
        .on<&Player::link_controller>("__controller__")
        .raw<method_true>("undocumented")
        .attribute<get_audio_file>("audiofile")
        .about({ .label = "Audio File", .style = "file" });
}
