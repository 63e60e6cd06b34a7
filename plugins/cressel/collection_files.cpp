// How a collection reads sound files and folders of them, and writes its buffers into a folder.
#include <kiv/filedialog.h>
#include <kiv/fileformat.h>
#include <kiv/missingfile.h>
#include <kiv/post.h>
#include <kiv/soundfile.h>
#include <kiv/util.h>

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "collection.h"

using kiv::file_type;

static constexpr size_t name_size = 2048;

static std::vector<uint32_t> audio_types()
{
    int32_t count = 0;
    uint32_t* types = nullptr;
    char must_free = 0;
    filekind_getfiletypes(sym::audiofile, &count, &types, &must_free);
    std::vector<uint32_t> copy(types, types + count);
    if (must_free)
        sysmem_freeptr(types);
    return copy;
}

static std::string full_name_of(const char* name, t_pathid folder)
{
    char full_name[name_size];
    return path_topathname(folder, name, full_name) == 0 ? full_name : name;
}

// A name without its whole way is looked up as a file's is, so that a song finds its folders wherever it is moved.
static bool find_folder(const t_atom& name, t_pathid& folder)
{
    constexpr uint32_t types[] { file_type("fold") };
    char found[name_size] = "";
    uint32_t type = 0;
    return name.type == ATOM_SYMBOL && *name.s->name
        && kiv::locate_file(strncpy_zero(found, name.s->name, name_size), &folder, &type, types) == 0;
}

// What is written goes to one of the song's own folders, as single sounds do, and never to one from elsewhere that is called alike.
static bool find_folder_to_write(const t_atom& name, t_pathid& folder)
{
    char full_name[name_size], file[name_size];
    auto folder_name = std::string(name.s->name) + '/';
    return *name.s->name && path_topotentialname(0, folder_name.c_str(), full_name, 0) == 0
        && path_frompathname(full_name, &folder, file) == 0 && !*file;
}

// ---- reading -----------------------------------------------------------------------------------------------------------

// A file of an audio type may still be packed in a way that no buffer can read.
static bool is_plain_sound(const std::string& full_name, uint32_t type)
{
    t_sndfile_info info;
    if (sndfile_info(full_name.c_str(), 0, 0, &info) != 0)
        return type == file_type("DATA");
    sysmem_freehandle(info.instrument);
    sysmem_freehandle(info.markers);
    return true;
}

// Whether a decoder finds a sound in the file. Any bytes pass for raw data, so that does not count.
bool Collection::can_import(const std::string& full_name)
{
    void* decoder = object_new(sym::nobox, names->jsoundfile);
    bool has_sound = decoder && int32_t(object_method(decoder, sym::open, 0, full_name.c_str(), 0, 0)) == 0
        && uint32_t(object_method(decoder, sym::getformat)) != file_type("DATA");
    object_free(decoder);
    if (!has_sound)
        object_error(this, "%s: can't import this file", full_name.c_str());
    return has_sound;
}

bool Collection::add_file(const SoundFile& file)
{
    auto* item = add_item();
    if (!item)
        return false;
    std::lock_guard guard(m_lock);
    item->path = file.path;
    item->is_imported = file.is_imported;
    return true;
}

// Whoever hears of a buffer's change may change the collection, so each item is looked up anew.
void Collection::load_from(size_t first)
{
    bool was_loading = std::exchange(m_is_loading, true);
    for (size_t i = first, end = m_items.size(); i < std::min(end, m_items.size()); ++i) {
        auto& item = *m_items[i];
        t_atom arguments[] = { { .type = ATOM_SYMBOL, .s = gensym(item.path.c_str()) }, { .type = ATOM_FLOAT, .f = 0 },
            { .type = ATOM_FLOAT, .f = -1 }, { .type = ATOM_LONG, .l = 0 } };      // from the beginning, all of it
        object_method_typed(
            item.buffer, item.is_imported ? names->import : sym::replace, item.is_imported ? 4 : 1, arguments, nullptr);
    }
    m_is_loading = was_loading;
}

void Collection::append(t_symbol*, kiv::Atoms atoms)
{
    auto* asker = take_last_object(atoms);
    auto types = audio_types();
    char name[name_size] = "";
    t_pathid folder = 0;
    uint32_t type = 0;
    bool is_imported = false;
    if (atoms.empty()) {
        if (open_dialog(name, &folder, &type, types.data(), int32_t(types.size())) != 0)
            return;
    } else {
        const char* asked = atom_getsym(&atoms[0])->name;
        is_imported = kiv::locate_file(strncpy_zero(name, asked, name_size), &folder, &type, types) != 0;
        if (is_imported && locatefile_extended(strncpy_zero(name, asked, name_size), &folder, &type, nullptr, 0) != 0)
            return object_error(this, "couldn't find %s%s", asked, kiv::hint_at_quotes(asked));
    }
    SoundFile file { full_name_of(name, folder), is_imported };
    if (is_imported && !can_import(file.path))
        return;
    announce(names->count_will_change);
    size_t first_new = m_items.size();
    add_file(file);
    load_from(first_new);
    finish_adding(first_new, asker);
}

std::vector<Collection::SoundFile> Collection::sound_files_in(t_pathfolder* entries, t_pathid folder)
{
    auto types = audio_types();
    std::vector<SoundFile> files;
    char name[name_size];
    uint32_t type = 0;
    for (int32_t is_folder = 0; path_foldernextfile(entries, &type, name, &is_folder);) {
        if (is_folder || type == file_type("fold"))
            continue;
        SoundFile file { full_name_of(name, folder), !types.empty() && std::ranges::find(types, type) == types.end() };
        if ((!file.is_imported && is_plain_sound(file.path, type)) || can_import(file.path))
            files.push_back(std::move(file));
    }
    return files;
}

void Collection::read_folder(t_symbol*, kiv::Atoms atoms)
{
    auto* asker = take_last_object(atoms, m_owner);
    t_pathid folder = 0;
    if (atoms.empty() && getfolder(&folder) != 0)
        return;
    if (!atoms.empty() && !find_folder(atoms[0], folder))
        return object_error(this, "%s is not a Folder", atom_getsym(&atoms[0])->name);
    auto* entries = path_openfolder(folder);
    if (!entries)
        return object_post(this, "could not open the folder %s", full_name_of("", folder).c_str());
    auto files = sound_files_in(entries, folder);
    path_closefolder(entries);
    if (files.empty() && m_items.empty())
        return;
    announce(names->count_will_change);
    remove_items();
    for (auto& file : files)
        if (!add_file(file))      // the next would get the same name
            break;
    load_from(0);
    finish_adding(0, asker);
}

// ---- writing -----------------------------------------------------------------------------------------------------------

static const char* ending_for(uint32_t type)
{
    switch (type) {
    case file_type("NxTS"):
    case file_type(".snd"): return ".snd";
    case file_type("AIFF"): return ".aif";
    case file_type("WAVE"): return ".wav";
    }
    return nullptr;
}

struct WrittenItem {
    t_object* buffer;
    t_symbol* buffer_name;
    std::string file_name;
};

// An item keeps its file's name, unless an earlier one has that; then it takes its buffer's. Empty for a type without an ending.
static std::string name_for_file(const WrittenItem& item, std::unordered_set<std::string>& taken)
{
    char own_ending[name_size];
    fileformat_suffix(item.file_name.c_str(), own_ending);
    const char* ending = own_ending;
    if (item.file_name.empty())
        ending = ending_for(uint32_t(object_attr_getlong(item.buffer, names->filetype)));
    if (!ending)
        return {};
    auto name = item.file_name;
    for (std::string stem = item.buffer_name->name;; stem += '_') {
        std::ranges::replace_if(
            name, [](char c) { return c == '/' || c == '\\' || c == ':'; }, '_');
        if (!name.empty() && taken.insert(in_lower_case(name)).second)
            return name;
        name = stem + ending;
    }
}

// On any thread: each buffer writes what it holds now.
void Collection::write_to_folder(t_symbol*, kiv::Atoms atoms)
{
    t_pathid folder = 0;
    if (count_items() == 0)
        object_warn(this, "no buffer~ to write");
    else if (atoms.empty())
        kiv::asks_for_file<&Collection::retained<&Collection::write_to_chosen_folder>>(this, nullptr, 0, nullptr);
    else if (atoms[0].type != ATOM_SYMBOL)
        object_error(this, "wrong argument for message \"writetofolder\"");
    else if (!find_folder_to_write(atoms[0], folder))
        object_error(this, "%s: not a folder", atoms[0].s->name);
    else
        write_buffers(folder);
}

void Collection::write_to_chosen_folder(t_symbol*, kiv::Atoms)
{
    t_pathid folder = 0;
    if (getfolder(&folder) == 0)
        write_buffers(folder);
}

void Collection::write_buffers(t_pathid folder)
{
    std::vector<WrittenItem> items;
    {
        std::lock_guard guard(m_lock);
        for (auto* item : m_items)
            items.push_back({ item->buffer, item->buffer_name, item->file_name });
    }
    std::unordered_set<std::string> taken;
    for (auto& item : items) {
        auto name = name_for_file(item, taken);
        char full_name[name_size];
        if (name.empty() || path_topotentialname(folder, name.c_str(), full_name, 0) != 0) {
            object_error(this, "%s: can't write this buffer~ to the folder", item.buffer_name->name);
            continue;
        }
        t_atom argument { .type = ATOM_SYMBOL, .s = gensym(full_name) };
        object_method_typed(item.buffer, sym::write, 1, &argument, nullptr);
    }
}
