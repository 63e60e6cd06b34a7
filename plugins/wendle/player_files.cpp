// The player's messages about files: opening and closing, the format of raw data, and seeking. All end on the main thread.
#include <kiv/post.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "cue_file.h"
#include "player.h"

using kiv::file_type;

static t_symbol* name_in(kiv::Atoms atoms) { return !atoms.empty() && atoms[0].type == ATOM_SYMBOL ? atoms[0].s : sym::empty; }

static double number_in(kiv::Atoms atoms, size_t index)
{
    if (index < atoms.size() && atoms[index].type == ATOM_LONG)
        return atoms[index].l;
    return index < atoms.size() && atoms[index].type == ATOM_FLOAT && std::isfinite(atoms[index].f) ? atoms[index].f : 0;
}

// A message that changes what a cue number plays. Those that follow it from another thread wait until it is done.
template<auto Method> void Player::change_file(t_symbol* selector, kiv::Atoms atoms)
{
    auto change = [](void* x, t_symbol* selector, int32_t argc, t_atom* argv) {
        kiv::gimme_method<Method>(x, selector, argc, argv);
        --static_cast<Player*>(static_cast<t_object*>(x))->m_waiting_changes;
    };
    ++m_waiting_changes;
    defer(this, change, selector, int32_t(atoms.size()), atoms.data());
}

template<bool is_raw> void Player::open(t_symbol*, kiv::Atoms atoms)
{
    auto* file = cues.open(name_in(atoms), is_raw);
    if (!file)
        return;
    ++m_waiting_changes;      // not before: cues don't wait for a dialog
    cues.set_current_file(file);
    load_first_cue();
    --m_waiting_changes;
}

template<bool is_raw> void Player::open_by_message(t_symbol* selector, kiv::Atoms atoms)
{
    if (name_in(atoms) != sym::empty)
        change_file<&Player::open<is_raw>>(selector, atoms);
    else
        defer_question(this, kiv::gimme_method<&Player::open<is_raw>>, selector, int32_t(atoms.size()), atoms.data());
}

// Fills a sound of the current file with what it must have in memory to begin at a frame. Empty after an error line.
HeldSound Player::load_current_file(int64_t from, int64_t end)
{
    auto sound = HeldSound::of_file(cues.current_file());
    int64_t most = cues.frames_in_refill(sound->format);
    sound->end = end;
    if (!sound->keep(CUEPART_START, 0, most) || (from > 0 && !sound->keep(CUEPART_SEEK, from, from + most))) {
        object_error(this, "out of memory for preload");
        return {};
    }
    if (int32_t result = sound->load_now()) {
        object_error(this, "disk error %d", result);
        return {};
    }
    return sound;
}

void Player::load_first_cue()
{
    auto* file = cues.current_file();
    auto sound = file ? load_current_file(0, file->format.frames) : HeldSound();
    with_playback([&](Playback& p) { p.set_first_cue(sound); });
    CueSound::free_unused();
}

void Player::close_file(t_symbol*, kiv::Atoms atoms)
{
    auto* name = name_in(atoms);
    auto* file = name == sym::empty ? cues.current_file() : cues.file_named(name);
    if (!file)
        return object_error(this, "no open file %s", name->name);
    bool is_running = sys_getdspobjdspstate(this);
    with_playback([&](Playback& p) {
        if (is_running)
            p.stop();
        else
            p.drop_cues();
        if (file == cues.current_file())
            p.set_first_cue({});
    });
    cues.close_file(file);
}

void Player::clear(t_symbol*, kiv::Atoms atoms)
{
    if (sys_getdspobjdspstate(this))
        return object_error(this, "clear requires audio off");
    cues.clear(atoms);
    with_playback([](Playback& p) { p.drop_removed_cue(); });
}

// ---- the current file's format -----------------------------------------------------------------------------------------

void Player::set_sample_rate(t_symbol*, kiv::Atoms atoms)
{
    if (auto* file = cues.current_file())
        std::atomic_ref(file->sample_rate) = std::max(number_in(atoms, 0), 0.0);
}

void Player::take_new_format()
{
    count_frames(*cues.current_file());
    load_first_cue();
}

void Player::set_channels(t_symbol*, kiv::Atoms atoms)
{
    if (auto* file = cues.current_file()) {
        file->format.channels = int32_t(std::clamp(number_in(atoms, 0), 1.0, 8.0));
        take_new_format();
    }
}

void Player::set_offset(t_symbol*, kiv::Atoms atoms)
{
    if (auto* file = cues.current_file()) {
        file->format.data_start = int64_t(std::clamp(number_in(atoms, 0), 0.0, double(file->data_end)));
        take_new_format();
    }
}

void Player::set_sample_type(t_symbol*, kiv::Atoms atoms)
{
    static constexpr struct {
        const char* name;
        int32_t size;
        uint32_t compression;
    } types[] = {
        { "int8", 1, file_type("NONE") },
        { "int16", 2, file_type("NONE") },
        { "int24", 3, file_type("NONE") },
        { "int32", 4, file_type("NONE") },
        { "float32", 4, file_type("FL32") },
        { "float64", 8, file_type("FL64") },
        { "mulaw", 1, file_type("ULAW") },
        { "alaw", 1, file_type("ALAW") },
    };
    auto* file = cues.current_file();
    if (!file)
        return;
    const char* name = name_in(atoms)->name;
    auto* type = std::ranges::find_if(types, [=](auto& row) { return std::strcmp(row.name, name) == 0; });
    if (type == std::end(types))
        return object_error(this, "unknown samptype %s", name);
    file->format.sample_size = type->size;
    file->format.compression = type->compression;
    file->format.is_big_endian = number_in(atoms, 1) != 0;
    take_new_format();
}

// ---- seeking -----------------------------------------------------------------------------------------------------------

void Player::seek(t_symbol*, kiv::Atoms atoms) { play_between(number_in(atoms, 0), number_in(atoms, 1)); }

void Player::seek_fraction(t_symbol*, kiv::Atoms atoms)
{
    link_controller();
    auto* file = cues.current_file();
    play_between(file ? number_in(atoms, 0) * duration_of(*file, file->format) : 0, 0);
    m_update.set();
}

// What played before goes on until the new beginning is in memory.
void Player::play_between(double start_time, double end_time)
{
    auto* file = cues.current_file();
    if (!file)
        return object_error(this, "seek: no open file");
    int64_t frames = file->format.frames, first = std::min(frame_at(*file, start_time), frames);
    int64_t end = end_time <= 0 || start_time > end_time ? frames : std::min(frame_at(*file, end_time), frames);
    auto sound = first < end ? load_current_file(first, end) : HeldSound();
    with_playback([&](Playback& p) {
        if (sound)
            p.play_from(sound, first);
        else
            p.drop_cues();
    });
    set_update_clock();
    CueSound::free_unused();
}

void Player::go_on(const Kept& kept)
{
    auto* file = cues.current_file();
    int64_t frame = kept.place.frame, end = file ? std::min(kept.place.end, file->format.frames) : 0;
    HeldSound sound;
    if (frame < end) {
        int64_t most = cues.frames_in_refill(file->format);
        sound = load_current_file(kept.settings.speed < 0 ? std::max<int64_t>(frame + 2 - most, 0) : frame, end);
    }
    with_playback([&](Playback& p) { p.go_on(kept.place, sound); });
    set_update_clock();
    CueSound::free_unused();
}

void Player::add_file_messages(kiv::Class<Player>& c)
{
    using kiv::gimme_method, kiv::with_atoms;
    using Symbol = kiv::Optional<t_symbol*>;
    using Long = kiv::Optional<int32_t>;
    using Float = kiv::Optional<double>;
    c.on<with_atoms<gimme_method<&Player::open_by_message<false>>, Symbol>>("open")
        .on<with_atoms<gimme_method<&Player::open_by_message<true>>, Symbol>>("openraw")
        .on<with_atoms<gimme_method<&Player::change_file<&Player::set_sample_rate>>, Float>>("srate")
        .on<with_atoms<gimme_method<&Player::change_file<&Player::set_channels>>, Long>>("srcchans")
        .on<with_atoms<gimme_method<&Player::change_file<&Player::set_offset>>, Long>>("offset")
        .on<with_atoms<gimme_method<&Player::change_file<&Player::set_sample_type>>, Symbol, Long>>("samptype")
        .on<with_atoms<gimme_method<&Player::change_file<&Player::close_file>>, Symbol>>("fclose")
        .on<with_atoms<gimme_method<&Player::change_file<&Player::seek>>, double, Float>>("seek")
        .on<with_atoms<gimme_method<&Player::change_file<&Player::seek_fraction>>, double>>("pos")
        .on<&Player::change_file<&Player::preload>>("preload")
        .on<&Player::change_file<&Player::clear>>("clear")
        .raw<gimme_method<&Player::seek>>("seekgimme")
        .raw<gimme_method<&Player::preload>>("dopreload");
}
