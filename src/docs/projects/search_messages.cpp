// The messages that edit the folders in which a project looks, and the window that does so.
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
#include "dataview/windows/to_path_client.h"
#include "docs/project_files/lookup.h"
#include "docs/projects/messages.h"
#include "patcher/model/patcher.h"

ProjectFiles t_project::files()
{
    return { m_items, m_search_cache, is_device() ? static_cast<t_jpatcher*>(m_device_patcher) : nullptr, this };
}

void t_project::rebuild_search() { m_search_cache.rebuild(m_search_entries.all()); }

void t_project::follow_search_entries()
{
    m_search_entries.are_edited = false;
    rebuild_search();
    std::vector<t_symbol*> turned_up;
    for (auto* item : m_items.all()) {
        bool was_missing = item->is_missing;
        locate_again(item);
        if (was_missing && !item->is_missing)
            turned_up.push_back(item->name);
    }
    for (auto* name : turned_up)
        if (auto* item = find_item(name->name))
            scan_dependencies(item);
    refresh();
}

void t_project::show_search_paths()
{
    if (!m_search_window) {
        watch(this, m_search_window, static_cast<t_object*>(object_new(sym::nobox, sym::filepreferences, this)));
        object_attr_setsym(m_search_window, sym::title, gensym_tr("Project Search Paths"));
    }
    filepreferences_open(m_search_window);
}

namespace {

using Entry = t_projectsearchpath;

const Entry* entry_at(t_project* x, int32_t index) { return x->search_entries().at(index); }
Entry* editable_entry(t_project* x, int32_t index) { return x->search_entries().editable(index); }

// ---- messages -------------------------------------------------------------------------------------------------------

void locate_file(t_project* x, t_symbol* name, kiv::Optional<int32_t> is_global)
{
    project_locatefile_extended(x->files(), name->name, {}, scope_of(is_global == 0));
}

t_word add_entry(t_project* x, t_symbol*, int32_t argc, t_atom* argv)
{
    if (argc < 1 || argv->type != ATOM_SYMBOL)
        return -1;
    auto number = [=](int32_t place, int32_t usual) { return place < argc ? atom_getlong(argv + place) : usual; };
    auto* label = argc > 4 ? atom_getsym(argv + 4) : nullptr;
    int32_t index = x->search_entries().add(argv->s, number(1, 0), number(2, -1), number(3, 1), label);
    if (index >= 0)
        x->follow_search_entries();
    return index;
}

void remove_entry(t_project* x, int32_t index)
{
    if (index < 1 || !editable_entry(x, index))
        return;
    x->search_entries().take(index);
    x->follow_search_entries();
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
    auto entry = x->search_entries().take(from);
    x->search_entries().insert(entry, to < 1 ? -1 : to);
    x->follow_search_entries();
}

template<bool Entry::*Flag> void switch_entry(t_project* x, int32_t index, int32_t value)
{
    if (auto* entry = editable_entry(x, index)) {
        entry->*Flag = value != 0;
        x->follow_search_entries();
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
    for (auto* item : x->items().all())
        if (!item->is_missing && item->path != embedded_path && x->locate(item))
            add(item->found_in);
    for (auto& entry : x->search_entries().all())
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
    auto old = x->search_entries().take(slot - 1);
    if (x->search_entries().add(folder, old.is_recursive, slot - 1, old.is_enabled, old.label) < 0)
        x->search_entries().insert(old, slot - 1);
    x->search_entries().are_edited = true;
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
    x->search_entries().are_edited = true;
}

bool is_slot_read_only(t_project*, int32_t slot) { return slot == 1; }
int32_t slot_count(t_project* x) { return int32_t(x->search_entries().all().size()); }

void add_slot(t_project* x, int32_t slot, t_symbol* folder, int32_t flags, t_symbol* label)
{
    x->search_entries().add(folder, flags & 1, slot - 1, true, label);
    x->search_entries().are_edited = true;
}

void remove_slot(t_project* x, int32_t slot)
{
    if (editable_entry(x, slot - 1))
        x->search_entries().take(slot - 1);
    x->search_entries().are_edited = true;
}

void end_edits(t_project* x)
{
    if (x->search_entries().are_edited)
        x->follow_search_entries();
}

// A text with one folder a line, which the caller frees.
t_handle list_slot_folders(t_project* x)
{
    if (x->search_entries().all().empty())
        return nullptr;
    std::string lines;
    for (auto& entry : x->search_entries().all())
        for (t_pathid folder : folders_of(entry))
            lines += full_name_in(folder, "") + '\n';
    t_handle text = sysmem_newhandle(lines.size() + 1);
    std::copy_n(lines.c_str(), lines.size() + 1, text->data);
    return text;
}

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
        .on<get_slot_name>(to_path_client::pathslot_getname)
        .on<set_slot_name>(to_path_client::pathslot_setname)
        .on<get_slot_folder>(to_path_client::pathslot_getpath)
        .on<set_slot_folder>(to_path_client::pathslot_setpath)
        .on<get_slot_flags>(to_path_client::pathslot_getflags)
        .on<set_slot_flags>(to_path_client::pathslot_setflags)
        .on<is_slot_read_only>(to_path_client::pathslot_isreadonly)
        .on<slot_count>(to_path_client::pathslot_getprefsize)
        .on<add_slot>(to_path_client::pathslot_addslot)
        .on<remove_slot>(to_path_client::pathslot_removeslot)
        .raw<list_slot_folders>("pathslot_listpaths")
        .on<end_edits>(to_path_client::wclose);
}
