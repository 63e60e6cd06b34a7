#include "docs/project_files/search_entries.h"

#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>
#include <unordered_set>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/watching.h"
#include "dataview/windows/file_preferences.h"
#include "docs/projects/dependencies.h"
#include "docs/projects/items.h"

namespace {

using Entry = t_projectsearchpath;

Entry* entry_at(t_project* x, int32_t index)
{
    return index >= 0 && size_t(index) < x->search_entries.size() ? &x->search_entries[size_t(index)] : nullptr;
}

Entry* editable_entry(t_project* x, int32_t index)
{
    auto* entry = entry_at(x, index);
    return entry && !entry->is_fixed ? entry : nullptr;
}

// Nothing comes before the fixed entry. Answers the place.
int32_t insert(t_project* x, const Entry& entry, int32_t index)
{
    auto& entries = x->search_entries;
    auto count = int32_t(entries.size());
    int32_t first = count > 0 && entries.front().is_fixed ? 1 : 0;
    int32_t place = entry.is_fixed ? 0 : index < 0 ? count : std::clamp(index, first, count);
    entries.insert(entries.begin() + place, entry);
    return place;
}

void erase(t_project* x, int32_t index) { x->search_entries.erase(x->search_entries.begin() + index); }

// The entry's folder, and its subfolders when it is recursive.
std::vector<t_pathid> folders_of(const Entry& entry)
{
    FileIndex index(is_skipped_project_folder, most_folders_of_entry);
    index.add(entry.path, entry.is_recursive);
    return index.folders();
}

// After a change of the entries: items may be found now, or elsewhere, or no longer.
void take_effect(t_project* x)
{
    x->are_search_entries_edited = false;
    project_rebuildcache(x);
    std::vector<t_symbol*> turned_up;
    for (auto* item : x->items.all()) {
        bool was_missing = item->is_missing;
        project_relocateitem(x, item);
        if (was_missing && !item->is_missing)
            turned_up.push_back(item->name);
    }
    for (auto* name : turned_up)
        if (auto* item = project_finditem(x, name->name))
            project_scandependencies(x, item);
    x->refresh.set();
}

// ---- messages -------------------------------------------------------------------------------------------------------

void locate_file(t_project* x, t_symbol* name, kiv::Optional<int32_t> is_global)
{
    project_locatefile_extended(x, name->name, {}, scope_of(is_global == 0));
}

t_word add_entry(t_project* x, t_symbol*, int32_t argc, t_atom* argv)
{
    if (argc < 1 || argv->type != ATOM_SYMBOL)
        return -1;
    auto number = [=](int32_t place, int32_t usual) { return place < argc ? atom_getlong(argv + place) : usual; };
    auto* label = argc > 4 ? atom_getsym(argv + 4) : nullptr;
    int32_t index = project_addsearchpath(x, argv->s, number(1, 0), number(2, -1), number(3, 1), label);
    if (index >= 0)
        take_effect(x);
    return index;
}

void remove_entry(t_project* x, int32_t index)
{
    if (index < 1 || !editable_entry(x, index))
        return;
    erase(x, index);
    take_effect(x);
}

void list_entries(t_project* x)
{
    for (int32_t i = 0; auto* entry = entry_at(x, i); ++i)
        post("%d: %s (e: %d, r: %d)", i, entry->folder->name, entry->is_enabled, entry->is_recursive);
}

void reorder_entry(t_project* x, int32_t from, int32_t to)
{
    if (from < 1 || !editable_entry(x, from))
        return;
    auto entry = *entry_at(x, from);
    erase(x, from);
    insert(x, entry, to < 1 ? -1 : to);
    take_effect(x);
}

template<bool Entry::*Flag> void switch_entry(t_project* x, int32_t index, int32_t value)
{
    if (auto* entry = editable_entry(x, index)) {
        entry->*Flag = value != 0;
        take_effect(x);
    }
}

// Every folder of the project once. The caller frees the array.
int32_t get_folders(t_project* x, int32_t* count, t_pathid** array)
{
    std::vector<t_pathid> folders;
    std::unordered_set<t_pathid> seen;
    auto add = [&](t_pathid folder) {
        if (seen.insert(folder).second)
            folders.push_back(folder);
    };
    for (auto* item : x->items.all())
        if (!item->is_missing && item->path != embedded_path && project_locateitem(x, item))
            add(item->found_in);
    for (auto& entry : x->search_entries)
        if (entry.is_enabled)
            std::ranges::for_each(folders_of(entry), add);
    *array = static_cast<t_pathid*>(sysmem_newptr(std::max<size_t>(folders.size(), 1) * sizeof(t_pathid)));
    std::ranges::copy(folders, *array);
    return *count = int32_t(folders.size());
}

// ---- what the window asks, by slots that are counted from 1; its edits take effect when it closes -------------------

void get_slot_name(t_project* x, int32_t slot, t_symbol** name)
{
    auto* entry = entry_at(x, slot - 1);
    if (slot == 1)
        *name = sym::project_default;
    else if (entry && entry->label != sym::empty)
        *name = entry->label;
    else
        *name = gensym(("project_searchpath_" + std::to_string(slot - 1)).c_str());
}

void set_slot_name(t_project* x, int32_t slot, t_symbol* name)
{
    if (auto* entry = editable_entry(x, slot - 1))
        entry->label = name ? name : sym::empty;
}

void get_slot_folder(t_project* x, int32_t slot, t_symbol** folder)
{
    auto* entry = entry_at(x, slot - 1);
    *folder = entry ? entry->folder : sym::empty;
}

// A name that is no folder's leaves the entry as it is.
void set_slot_folder(t_project* x, int32_t slot, t_symbol* folder)
{
    if (!editable_entry(x, slot - 1))
        return;
    auto old = *entry_at(x, slot - 1);
    erase(x, slot - 1);
    if (project_addsearchpath(x, folder, old.is_recursive, slot - 1, old.is_enabled, old.label) < 0)
        insert(x, old, slot - 1);
    x->are_search_entries_edited = true;
}

void get_slot_flags(t_project* x, int32_t slot, int32_t* flags)
{
    auto* entry = entry_at(x, slot - 1);
    *flags = entry && entry->is_recursive;
}

void set_slot_flags(t_project* x, int32_t slot, int32_t flags)
{
    if (auto* entry = editable_entry(x, slot - 1))
        entry->is_recursive = flags & 1;
    x->are_search_entries_edited = true;
}

int32_t is_slot_read_only(t_project*, int32_t slot) { return slot == 1; }
int32_t slot_count(t_project* x) { return int32_t(x->search_entries.size()); }

void add_slot(t_project* x, int32_t slot, t_symbol* folder, int32_t flags, t_symbol* label)
{
    project_addsearchpath(x, folder, flags & 1, slot - 1, true, label);
    x->are_search_entries_edited = true;
}

void remove_slot(t_project* x, int32_t slot)
{
    if (editable_entry(x, slot - 1))
        erase(x, slot - 1);
    x->are_search_entries_edited = true;
}

// A text with one folder a line, which the caller frees.
t_handle list_slot_folders(t_project* x)
{
    if (x->search_entries.empty())
        return nullptr;
    std::string lines;
    for (auto& entry : x->search_entries)
        for (t_pathid folder : folders_of(entry))
            lines += full_name_in(folder, "") + '\n';
    t_handle text = sysmem_newhandle(lines.size() + 1);
    std::copy_n(lines.c_str(), lines.size() + 1, text->data);
    return text;
}

}

int32_t project_addsearchpath(t_project* x, t_symbol* folder, bool is_recursive, int32_t index, bool is_enabled, t_symbol* label)
{
    Entry entry { sym::none_mark, 0, is_recursive, is_enabled, false, label ? label : sym::empty };
    if (folder && folder != sym::empty && folder != entry.folder) {
        constexpr uint32_t folder_type[] { kiv::file_type("fold") };
        auto found = project_globallookup(folder->name, folder_type);
        if (!found || found->type != folder_type[0] || found->path >= 0)
            return -1;
        entry.folder = folder;
        entry.path = found->path;
        std::erase_if(x->search_entries, [&](auto& old) { return old.path == entry.path; });
        if (entry.path == project_getprojectfolder(x))
            entry.is_fixed = entry.is_recursive = entry.is_enabled = true;
    }
    return insert(x, entry, index);
}

void project_addfolderentry(t_project* x)
{
    std::erase_if(x->search_entries, [](auto& entry) { return entry.is_fixed; });
    if (t_pathid folder = project_getprojectfolder(x); folder != 0)
        project_addsearchpath(x, gensym(full_name_in(folder, "").c_str()), true, -1, true, nullptr);
}

void project_rebuildcache(t_project* x) { x->search_cache.rebuild(x->search_entries); }

void project_showsearchpaths(t_project* x)
{
    if (!x->search_window) {
        watch(x, x->search_window, static_cast<t_object*>(object_new(sym::nobox, sym::filepreferences, x)));
        object_attr_setsym(x->search_window, sym::title, gensym_tr("Project Search Paths"));
    }
    filepreferences_open(x->search_window);
}

void project_endsearchpathedits(t_project* x)
{
    if (x->are_search_entries_edited)
        take_effect(x);
}

void project_addsearchmessages(kiv::Class<t_project>& c)
{
    c.on<locate_file, t_symbol*, kiv::Optional<int32_t>>("locatefile")
        .on<add_entry>("addsearchpath")
        .on<remove_entry>("removesearchpath")
        .on<list_entries>("listsearchpath")
        .on<reorder_entry>("reordersearchpath")
        .on<switch_entry<&Entry::is_recursive>>("recursivesearchpath")
        .on<switch_entry<&Entry::is_enabled>>("enablesearchpath")
        .raw<get_folders>("getsearchpath")
        .raw<get_slot_name>("pathslot_getname")
        .raw<set_slot_name>("pathslot_setname")
        .raw<get_slot_folder>("pathslot_getpath")
        .raw<set_slot_folder>("pathslot_setpath")
        .raw<get_slot_flags>("pathslot_getflags")
        .raw<set_slot_flags>("pathslot_setflags")
        .raw<is_slot_read_only>("pathslot_isreadonly")
        .raw<slot_count>("pathslot_getprefsize")
        .raw<add_slot>("pathslot_addslot")
        .raw<remove_slot>("pathslot_removeslot")
        .raw<list_slot_folders>("pathslot_listpaths")
        .raw<project_endsearchpathedits>("wclose");
}
