// A project's items: making, finding, adding and removing them.

#include <kiv/memory.h>

#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "docs/project_files/lookup.h"
#include "docs/project_files/search_entries.h"
#include "docs/projects/project.h"
#include "files/formats/plugin_properties.h"
#include "files/paths/folder_walk.h"
#include "files/paths/names.h"
#include "system/events/event_context.h"

namespace {

std::vector<uint32_t> types_of_kind(t_symbol* kind)
{
    int32_t count = 0;
    uint32_t* types = nullptr;
    char must_free = 0;
    if (kind != sym::file)
        filekind_getfiletypes(kind, &count, &types, &must_free);
    std::vector<uint32_t> copy(types, types + count);
    if (must_free)
        sysmem_freeptr(types);
    return copy;
}

t_symbol* kind_of(const FoundFile& file)
{
    t_symbol* kind = nullptr;
    filekind_getname(file.name.c_str(), file.path, &kind);
    return kind;
}

void refuse(const char* name) { error("project: error adding dataspec for %s (invalid data type)", name); }

// Where a file that is to be added lies. The path stays 0 for one that can't be found.
FilePlace place_to_add(t_project* x, const char* name, t_pathid path)
{
    FilePlace place { path, name };
    if (path != 0 || (is_full_name(name) && place_of(name, place)))
        return place;
    auto found = project_locatefile_extended(x->files(), name, {});
    return found ? FilePlace { found->path, found->name } : place;
}

bool is_factory_external(const FilePlace& file)
{
    if (versioninfo_getvalue(gensym(file.name.c_str()), file.path, sym::vandrelfactoryexternal) != sym::yes)
        return false;
    post_warn("%s: cannot add Vandrel factory externals to projects", file.name.c_str());
    return true;
}

// A new item is pinned to its folder only when looking for its name would not lead there, or into the project.
void choose_scope(t_project* x, const t_projectcategory& category, ItemSettings& item)
{
    const char* name = item.name->name;
    bool needs_pin;
    item.is_local = true;
    if (x->autolocalize && x->project_folder() != 0) {
        needs_pin =
            !project_treeholds(x->files(), x->project_folder(), name) && x->copy_into_category(category, name, item.path) == 0;
    } else if (auto global = project_globallookup(name)) {
        needs_pin = item.is_local = global->path != item.path;
    } else {
        auto cached = project_cachelookup(x->files(), name);
        needs_pin = !cached || name_key(cached->name) != name_key(name);
    }
    if (!needs_pin)
        item.path = 0;
}

// Adds the files of a folder and of those in it, as long as there is room for subfolders.
void add_tree(t_project* x, t_pathid folder, const FolderStep* above, size_t& room)
{
    FolderStep step(folder, above);
    if (!step.may_enter())
        return;
    for (auto& entry : entries_of_folder(folder)) {
        if (!entry.is_folder)
            x->add_file(entry.name.c_str(), folder);
        else if (t_pathid inner = room > 0 ? folder_on_walk(folder, entry.name) : t_pathid(0); inner != 0)
            add_tree(x, inner, &step, --room);
    }
}

}

// ---- making and finding ---------------------------------------------------------------------------------------------

std::optional<LocatedFile> t_project::find_file(t_projectitem* item)
{
    const char* name = item->name->name;
    t_pathid pin = item->path;
    if (pin == embedded_path) {
        if (!item->embedded_patcher)
            return std::nullopt;
        return LocatedFile { { pin, name, kiv::file_type("JSON") }, true };
    }
    if (auto own = pin == 0 ? std::string() : m_search_cache.name_in_folder(pin, name); !own.empty())
        return LocatedFile { { pin, std::move(own) }, item->is_local };

    auto types = types_of_kind(item->kind);
    if (!item->is_local)
        return project_locatefile_extended(files(), name, types, ProjectScope::GLOBAL);
    if (auto cached = project_cachelookup(files(), name, types)) {
        item->path = 0;
        return cached;
    }
    auto found = project_locatefile_extended(files(), name, types, ProjectScope::LOCAL);
    if (found)
        item->path = found->is_local ? found->path : t_pathid(0);
    return found;
}

std::optional<LocatedFile> t_project::locate(t_projectitem* item)
{
    auto file = find_file(item);
    item->found_in = file ? file->path : t_pathid(0);
    return file;
}

OwnedItem t_project::make_item(const ItemSettings& settings)
{
    if (!is_own_name(settings.name->name)) {
        refuse(settings.name->name);
        return nullptr;
    }
    auto item = std::make_unique<t_projectitem>(settings);
    auto file = locate(item.get());
    if (!file) {
        item->kind = settings.kind && settings.kind != sym::empty ? settings.kind : sym::file;
        item->is_missing = true;
        return item;
    }
    if (is_collective(file->path) && !is_device())
        return nullptr;
    if (file->path != settings.path)
        item->path = 0;
    item->name = gensym(file->name.c_str());
    item->kind = kind_of(*file);
    item->has_scope_mismatch = item->is_local.exchange(file->is_local) != file->is_local;
    return item;
}

void t_project::locate_again(t_projectitem* item, t_pathid second_chance)
{
    if (item->path == embedded_path)
        return;
    auto file = locate(item);
    if (!file && second_chance != 0) {
        item->path = second_chance;
        file = locate(item);
    }
    item->is_missing = !file;
    auto* kind = file ? kind_of(*file) : item->kind;
    if (auto* category = project_categoryforkind(kind)) {
        item->kind = kind;
        if (category != item->category)
            m_items.move(item, *category, -1);
    }
    watch_item(item);
}

void t_project::locate_all()
{
    rebuild_search();
    for (auto* item : m_items.all())
        locate_again(item);
}

// ---- adding ---------------------------------------------------------------------------------------------------------

void t_project::tell_of_item(t_symbol* message, const t_projectitem* item)
{
    t_projectitemdescription description { item->name->name, item->found_in };
    object_notify(this, message, &description);
}

t_projectitem* t_project::list_item(OwnedItem owned, int32_t index)
{
    if (!owned)
        return nullptr;
    const char* name = owned->name->name;
    if (auto* listed = find_item(name))
        return listed;
    auto* category = project_categoryforkind(owned->kind);
    if (!category) {
        refuse(name);
        return nullptr;
    }
    auto* item = m_items.insert(std::move(owned), *category, index);
    watch_item(item);
    tell_of_item(sym::add, item);
    return find_item(name);      // a listener may have removed it
}

int32_t t_project::add_file(const char* given_name, t_pathid given_path, int32_t index, t_projectitem** added)
{
    if (added)
        *added = nullptr;
    auto file = place_to_add(this, given_name, given_path);
    if (is_collective(file.path) || !is_own_name(file.name))
        return 0;
    ItemSettings settings { gensym(file.name.c_str()), kind_of({ file.path, file.name }), file.path };
    auto* category = project_categoryforkind(settings.kind);
    if (!category || (settings.kind == sym::object && is_factory_external(file)))
        return 0;
    auto* listed = find_item(file.name);
    if (listed && !listed->is_missing) {
        if (!listed->is_explicit.exchange(true))
            refresh();
        return 0;
    }
    if (file.path != 0 && m_search_cache.name_in_folder(file.path, file.name).empty())
        return 0;
    if (listed)
        remove_item(listed, true);

    settings.is_toplevel = category == &project_patchercategory() && m_items.in(*category).empty();
    if (file.path != 0)
        choose_scope(this, *category, settings);
    auto made = file.path != 0 ? std::make_unique<t_projectitem>(settings) : make_item(settings);
    auto* item = list_item(std::move(made), index < 0 ? -1 : index + 1);
    if (!item)
        return 0;
    scan_dependencies(item);
    refresh();
    if (added)
        *added = find_item(file.name);
    return 1;
}

int32_t t_project::add_folder(t_pathid path)
{
    auto* folder = path_openfolder(path);
    if (!folder)
        return -1;
    path_closefolder(folder);
    size_t room = most_folders_of_entry;
    add_tree(this, path, nullptr, room);
    if (room == 0)
        warn_of_many_folders(full_name_in(path, "").c_str());
    return 0;
}

// ---- removing -------------------------------------------------------------------------------------------------------

void t_project::remove_item(t_projectitem* item, bool is_forced)
{
    item->is_explicit = false;
    if (is_forced)
        item->release_parents();
    auto doubtful = item->release_dependencies();
    doubtful.push_back(item);
    drop_unneeded(std::move(doubtful));
}

// All leave the project before a patcher is closed or anybody hears of it, since either may change the project further.
void t_project::free_items(const std::vector<t_projectitem*>& items)
{
    std::vector<OwnedItem> taken;
    for (auto at = items.rbegin(); at != items.rend(); ++at) {
        auto* item = *at;
        item->release_parents();
        item->release_dependencies();
        unwatch_item(item);
        m_window->forget(item);
        taken.push_back(m_items.take(item));
    }
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    for (auto item = taken.rbegin(); item != taken.rend(); ++item) {
        abandon_patcher(item->get());
        tell_of_item(sym::delete_, item->get());
    }
}
