#include "cue_list.h"

#include <kiv/filedialog.h>
#include <kiv/missingfile.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <algorithm>
#include <cmath>
#include <tuple>

#include "cue_file.h"
#include "samples.h"

namespace {

using kiv::file_type;

constexpr uint32_t opened_types[] = { file_type("AIFF"), file_type("AIFC"), file_type("NxTS"), file_type("ULAW"),
    file_type("WAVE"), file_type(".WAV") };
constexpr uint32_t preloaded_types[] = { file_type("AIFF"), file_type("Sd2f"), file_type("AIFC"), file_type("NxTS"),
    file_type("ULAW"), file_type("WAVE"), file_type(".WAV") };

struct Names {
    t_symbol* sflist = gensym("sflist~");
    t_symbol* getcues = gensym("getcues");
    t_symbol* cuereport = gensym("cuereport");
};

// The first list makes them, so that the audio thread never does.
const Names& names()
{
    static Names made;
    return made;
}

CueSound* real(t_cuesound* sound) { return static_cast<CueSound*>(sound); }
bool plays(const t_cuesound* sound, const t_cuefile* file) { return sound && sound->file == file; }
bool plays(const t_cue* cue, const t_cuefile* file) { return plays(cue->sound, file) || plays(cue->loading, file); }

template<class Record> void unlink(Record*& first, Record* record)
{
    auto** link = &first;
    while (*link != record)
        link = &(*link)->next;
    *link = record->next;
}

// The numbers of a "preload" message, in their order.
struct CueSettings {
    double start = 0, end = 0, direction_mode = 0, speed = 1, sustain_mode = 0, sustain_start = 0, sustain_end = 0;

    explicit CueSettings(kiv::Atoms atoms)
    {
        double* fields[] = { &start, &end, &direction_mode, &speed, &sustain_mode, &sustain_start, &sustain_end };
        for (size_t i = 0; i < std::min(atoms.size(), std::size(fields)); ++i) {
            if (atoms[i].type != ATOM_LONG && atoms[i].type != ATOM_FLOAT)
                break;
            double value = atoms[i].type == ATOM_LONG ? double(atoms[i].l) : double(atoms[i].f);
            *fields[i] = std::isfinite(value) ? value : 0;
        }
    }
};

// Brings a range of frames into the file, with a complaint. An end of 0, or one before the start, is the file's.
void fit_range(t_object* owner, const t_cuefile& file, int32_t number, bool is_loop, int64_t& first, int64_t& end)
{
    const char* class_name = object_classname(owner)->name;
    int64_t frames = file.format.frames;
    if (first > frames) {
        object_error(owner, is_loop ? "%s: %s: sustain loop past end of file" : "%s: %s: cue past end of file", class_name,
            file.name->name);
        first = std::max<int64_t>(frames - 1, 0);
    }
    if (end > frames)
        object_error(owner, is_loop ? "%s: truncating sustain loop %d" : "%s: truncating cue %d", class_name, number);
    if (end == 0 || end < first || end > frames)
        end = frames;
}

void describe(t_object* owner, int32_t number, const CueSettings& settings, CueSound& sound)
{
    auto& file = *sound.file;
    auto to_mode = [](double value) { return int32_t(std::clamp<double>(value, INT32_MIN, INT32_MAX)); };
    sound.first = frame_at(file, settings.start);
    sound.end = frame_at(file, settings.end);
    sound.start_time = float(std::max(settings.start, 0.0));
    sound.end_time = sound.end < sound.first ? 0 : float(std::max(settings.end, 0.0));
    fit_range(owner, file, number, false, sound.first, sound.end);
    sound.direction_mode = to_mode(settings.direction_mode);
    sound.speed = settings.speed;
    sound.sustain_mode = to_mode(settings.sustain_mode);
    if (!sound.sustain_mode)
        return;
    bool has_markers = sound.sustain_mode == CUESUSTAIN_MARKERS;
    sound.sustain_first = has_markers ? file.loop_start : frame_at(file, settings.sustain_start);
    sound.sustain_end = has_markers ? file.loop_end : frame_at(file, settings.sustain_end);
    fit_range(owner, file, number, true, sound.sustain_first, sound.sustain_end);
}

bool keep_beginnings(CueSound& sound, int64_t most)
{
    int64_t top = std::min(sound.end + 1, sound.limit());
    return sound.keep(CUEPART_START, sound.first, sound.first + most)
        && (!sound.direction_mode || sound.keep(CUEPART_REVERSE, std::max(sound.first, top - most), top))
        && (!sound.sustain_mode || sound.keep(CUEPART_SUSTAIN, sound.sustain_first, sound.sustain_first + most));
}

}

int64_t rounded_buffer_size(int32_t asked)
{
    constexpr int64_t unit = 20160;
    return std::max<int64_t>(((asked ? asked : usual_buffer_size) + unit / 2) / unit, 1) * unit;
}

CueList::CueList(t_object* owner, int32_t refill_size)
    : m_refill_size(refill_size)
    , m_loaded(qelem_new(this, [](void* list) {
        while (static_cast<CueList*>(list)->finish_one_load()) { }
    }))
{
    set_owner(owner);
    names();
}

void CueList::set_owner(t_object* owner)
{
    m_owner = owner;
    qelem_setowner(m_loaded, owner);
}

void CueList::close()
{
    m_current = nullptr;
    clear({});
    qelem_free(std::exchange(m_loaded, nullptr));
}

int64_t CueList::frames_in_refill(const t_sampleformat& format) const { return m_refill_size / frame_size(format); }

// ---- files -------------------------------------------------------------------------------------------------------------

t_cuefile* CueList::file_named(t_symbol* name) const
{
    auto* file = m_files;
    while (file && file->name != name)
        file = file->next;
    return file;
}

t_cuefile* CueList::open(t_symbol* name, bool is_raw)
{
    std::span<const uint32_t> types(opened_types, is_raw ? 0 : std::size(opened_types));
    if (name != sym::empty)
        return open_by_type(name, 0, types, is_raw);
    char chosen[2048] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    if (open_dialog(chosen, &path, &type, types.data(), int32_t(types.size())) != 0 || !m_loaded)      // or closed meanwhile
        return nullptr;
    return open_by_type(gensym(chosen), path, { &type, 1 }, is_raw);
}

static void report_missing(t_object* owner, t_symbol* name)
{
    char found[2048];
    t_pathid path = 0;
    uint32_t type = 0;
    strncpy_zero(found, name->name, sizeof found);
    if (locatefile_extended(found, &path, &type, nullptr, 0) == 0)
        object_error(owner, "can't play %s: only AIFF, WAVE and AU files can be read from the disk", name->name);
    else
        object_error(owner, "can't find file %s%s", name->name, kiv::hint_at_quotes(name->name));
}

// Files of the same name in two folders are two files; a name without a folder means the one that was opened last.
t_cuefile* CueList::open_by_type(t_symbol* name, t_pathid path, std::span<const uint32_t> types, bool is_raw)
{
    uint32_t type = types.size() == 1 ? types[0] : 0;
    auto* asked = path == 0 ? name : nullptr;
    if (path == 0) {
        if (auto* known = file_named(name); known || (types.empty() && !is_raw))
            return known;
        char found[2048];
        strncpy_zero(found, name->name, sizeof found);
        if (kiv::locate_file(found, &path, &type, types) != 0) {
            report_missing(m_owner, name);
            return nullptr;
        }
        name = gensym(found);
    }
    for (auto* known = m_files; known; known = known->next)
        if (known->name == name && known->path == path)
            return known;
    auto* file = is_raw ? open_raw_cue_file(m_owner, name, path) : open_cue_file(m_owner, name, path, type);
    if (!file)
        return nullptr;
    file->asked = asked;
    file->next = std::exchange(m_files, file);
    return file;
}

void CueList::set_current_file(t_cuefile* file) { close_unless_used(std::exchange(m_current, file)); }

// A file that still sounds leaves the list at once, and closes when its last sound has gone.
void CueList::close_unless_used(t_cuefile* file)
{
    bool is_listed = false;
    for (auto* listed = m_files; listed; listed = listed->next)
        is_listed |= listed == file;
    if (!is_listed || file == m_current)
        return;
    for (auto* cue = m_cues; cue; cue = cue->next)
        if (plays(cue, file))
            return;
    unlink(m_files, file);
    release_cue_file(file);
}

void CueList::close_file(t_cuefile* file)
{
    ++file->users;
    if (file == m_current)
        m_current = nullptr;
    for (auto* next = m_cues; next;)
        if (auto* cue = std::exchange(next, next->next); plays(cue, file))
            remove(cue);
    close_unless_used(file);
    release_cue_file(file);
    CueSound::free_unused();
}

// ---- cues --------------------------------------------------------------------------------------------------------------

void CueList::set_first_cue(t_cue* cue)
{
    std::lock_guard guard(cue_lock());
    m_cues = cue;
}

static t_cue* find_number(t_cue* cue, int32_t number)
{
    while (cue && cue->number != number)
        cue = cue->next;
    return cue;
}

t_cue* CueList::cue_numbered(int32_t number) const { return find_number(m_cues, number); }

void CueList::preload(kiv::Atoms arguments)
{
    const char* class_name = object_classname(m_owner)->name;
    if (arguments.empty() || arguments[0].type != ATOM_LONG)
        return error("%s: preload: requires cue number", class_name);
    int32_t number = arguments[0].l;
    if (number < 2)
        return error("%s: preload: illegal cue number %d", class_name, number);
    bool names_file = arguments.size() > 1 && arguments[1].type == ATOM_SYMBOL;
    if (!names_file && !m_current)
        return error("%s: preload: no current file", class_name);
    if (auto* cue = cue_numbered(number); cue && cue->loading)
        return;
    auto* file = names_file ? open_by_type(arguments[1].s, 0, preloaded_types, false) : m_current;
    if (!file)
        return;
    auto sound = HeldSound::of_file(file);
    describe(m_owner, number, CueSettings(arguments.subspan(names_file ? 2 : 1)), *sound.get());
    if (keep_beginnings(*sound.get(), frames_in_refill(file->format)))
        return start_loading(number, sound);
    object_error(m_owner, "%s: out of memory loading cue %d", class_name, number);
    close_unless_used(file);
}

void CueList::start_loading(int32_t number, const HeldSound& sound)
{
    auto* cue = cue_numbered(number);
    if (!cue)
        set_first_cue(cue = new t_cue { .next = m_cues, .number = number });
    sound->hold();
    sound->load_later(m_loaded);
    std::lock_guard guard(cue_lock());
    cue->loading = sound.get();
}

// Puts the oldest sound that has arrived in its cue's place. The owner's report may change the list, so each call looks anew.
bool CueList::finish_one_load()
{
    t_cue* cue = nullptr;
    CueSound* dropped;
    int32_t result;
    {
        std::lock_guard guard(cue_lock());
        for (auto* other = m_cues; other; other = other->next)
            if (other->loading && !real(other->loading)->is_loading())
                cue = other;
        if (!cue)
            return false;
        dropped = real(std::exchange(cue->loading, nullptr));
        result = dropped->load_error();
        if (result == 0)
            dropped = real(std::exchange(cue->sound, dropped));
    }
    if (dropped) {
        close_unless_used(dropped->file);
        dropped->release();
    }
    if (result != 0)
        object_error(m_owner, "%s: disk error %d on cue preload", object_classname(m_owner)->name, result);
    if (!cue->sound)
        remove(cue);
    else if (zgetfn(m_owner, names().cuereport))
        object_method(m_owner, names().cuereport, result ? -1 : 0, cue);
    return true;
}

void CueList::remove(t_cue* cue)
{
    if (cue->loading)
        real(cue->loading)->wait_until_loaded();
    {
        std::lock_guard guard(cue_lock());
        unlink(m_cues, cue);
    }
    for (auto* sound : { cue->sound, cue->loading })
        if (sound) {
            close_unless_used(sound->file);
            real(sound)->release();
        }
    delete cue;
}

void CueList::clear(kiv::Atoms numbers)
{
    for (auto& number : numbers)
        if (auto* cue = number.type == ATOM_LONG ? cue_numbered(number.l) : nullptr)
            remove(cue);
    if (numbers.empty()) {
        while (m_cues)
            remove(m_cues);
        for (auto* next = m_files; next;)
            close_unless_used(std::exchange(next, next->next));
    }
    CueSound::free_unused();
}

// ---- beginning anew ----------------------------------------------------------------------------------------------------

KeptCues CueList::state() const
{
    KeptCues kept;
    std::vector<t_cuefile*> files;
    for (auto* file = m_files; file; file = file->next)
        files.insert(files.begin(), file);
    auto place_of = [&](t_cuefile* file) { return size_t(std::ranges::find(files, file) - files.begin()); };
    for (auto* file : files) {
        char name[2048];
        bool has_name = path_toabsolutesystempath(file->path, file->name->name, name) == 0;
        kept.files.push_back({ has_name ? gensym(name) : file->name, *file });
    }
    for (auto* cue = m_cues; cue; cue = cue->next) {
        auto& sound = cue->loading ? *cue->loading : *cue->sound;
        kept.cues.insert(kept.cues.begin(), { cue->number, place_of(sound.file), sound });
    }
    if (m_current)
        kept.current = place_of(m_current);
    return kept;
}

// A file that is as long as it was has the format that the user gave it.
t_cuefile* CueList::open_again(const KeptCues::File& kept)
{
    std::span<const uint32_t> types(preloaded_types, kept.record.is_raw ? 0 : std::size(preloaded_types));
    auto* file = open_by_type(kept.name, 0, types, kept.record.is_raw);
    if (file && file->data_end == kept.record.data_end) {
        file->format = kept.record.format;
        std::atomic_ref(file->sample_rate) = kept.record.sample_rate;
    }
    return file;
}

void CueList::make_again(const KeptCues::Cue& kept, t_cuefile* file)
{
    auto sound = HeldSound::of_file(file);
    auto& made = static_cast<t_cuesound&>(*sound.get());
    auto format = made.format;
    made = kept.sound;
    made.file = file;
    made.format = format;
    std::ranges::fill(made.parts, t_cuepart {});
    fit_range(m_owner, *file, kept.number, false, made.first, made.end);
    if (made.sustain_mode)
        fit_range(m_owner, *file, kept.number, true, made.sustain_first, made.sustain_end);
    if (keep_beginnings(*sound.get(), frames_in_refill(format)))
        start_loading(kept.number, sound);
    else
        object_error(m_owner, "%s: out of memory loading cue %d", object_classname(m_owner)->name, kept.number);
}

bool KeptCues::is_like(const KeptCues& other) const
{
    auto is_same_cue = [](const Cue& a, const Cue& b) {
        auto settings = [](const t_cuesound& s) {
            return std::tuple(s.first, s.end, s.direction_mode, s.speed, s.sustain_mode, s.sustain_first, s.sustain_end);
        };
        return a.number == b.number && a.file == b.file && settings(a.sound) == settings(b.sound);
    };
    return current == other.current && std::ranges::equal(files, other.files, {}, &File::name, &File::name)
        && std::ranges::equal(cues, other.cues, is_same_cue);
}

bool CueList::begin_with(const KeptCues& kept)
{
    if (state().is_like(kept))
        return false;
    set_current_file(nullptr);
    clear({});
    std::vector<t_cuefile*> files;
    for (auto& file : kept.files)
        files.push_back(open_again(file));
    for (auto& cue : kept.cues)
        if (cue.file < files.size() && files[cue.file])
            make_again(cue, files[cue.file]);
    if (kept.current < files.size())
        set_current_file(files[kept.current]);
    for (auto* file : files)
        if (file)
            close_unless_used(file);
    return true;
}

FoundCue find_cue(const CueList& own, t_symbol* list_name, int32_t number)
{
    std::lock_guard guard(cue_lock());
    auto* first = own.first_cue();
    if (list_name) {
        bool is_list = object_classname(list_name->thing) == names().sflist;
        first = is_list ? reinterpret_cast<t_cue*>(object_method(list_name->thing, names().getcues)) : nullptr;
    }
    auto* cue = find_number(first, number);
    if (!cue)
        return {};
    auto* newer = real(cue->loading);
    if (newer && newer->is_loading())
        return { true, HeldSound(cue->sound), HeldSound(newer) };
    return { true, HeldSound(newer && newer->load_error() == 0 ? newer : cue->sound) };
}
