#include "docs/projects/items.h"

#include <kiv/memory.h>

#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "docs/project_files/item_watcher.h"
#include "docs/project_files/local_copies.h"
#include "docs/projects/dependencies.h"
#include "docs/projects/opening.h"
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

std::optional<LocatedFile> find_file(t_project* x, t_projectitem* item)
{
    const char* name = item->name->name;
    t_pathid pin = item->path;
    if (pin == embedded_path) {
        if (!item->embedded_patcher)
            return std::nullopt;
        return LocatedFile { { pin, name, kiv::file_type("JSON") }, true };
    }
    if (auto own = pin == 0 ? std::string() : x->search_cache.name_in_folder(pin, name); !own.empty())
        return LocatedFile { { pin, std::move(own) }, item->is_local };

    auto types = types_of_kind(item->kind);
    if (!item->is_local)
        return project_locatefile_extended(x, name, types, ProjectScope::GLOBAL, PROJECT_LOOKUP_NOT_BESIDE);
    if (auto cached = project_cachelookup(x, name, types)) {
        item->path = 0;
        return cached;
    }
    auto found = project_locatefile_extended(x, name, types, ProjectScope::LOCAL, PROJECT_LOOKUP_NOT_BESIDE);
    if (found)
        item->path = found->is_local ? found->path : t_pathid(0);
    return found;
}

// Where a file that is to be added lies. The path stays 0 for one that can't be found.
FilePlace place_to_add(t_project* x, const char* name, t_pathid path)
{
    FilePlace place { path, name };
    if (path != 0 || (is_full_name(name) && place_of(name, place)))
        return place;
    auto found = project_locatefile_extended(x, name, {});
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
    if (x->autolocalize && project_getprojectfolder(x) != 0) {
        needs_pin = !project_treeholds(x, name) && project_copyintocategory(category, x, name, item.path) == 0;
    } else if (auto global = project_globallookup(name)) {
        needs_pin = item.is_local = global->path != item.path;
    } else {
        auto cached = project_cachelookup(x, name);
        needs_pin = !cached || name_key(cached->name) != name_key(name);
    }
    if (!needs_pin)
        item.path = 0;
}

void add_tree(t_project* x, t_pathid folder, const FolderStep* above)
{
    FolderStep step(folder, above);
    if (!step.may_enter())
        return;
    for (auto& entry : entries_of_folder(folder)) {
        if (!entry.is_folder)
            project_addfile(entry.name.c_str(), x, folder);
        else if (t_pathid inner = 0; path_subfolderid(folder, entry.name.c_str(), &inner) == 0)
            add_tree(x, inner, &step);
    }
}

void release_parents(t_projectitem* item)
{
    for (auto* parent : std::exchange(item->parents, {}))
        parent->dependencies.erase(item);
}

}

// ---- making and finding ---------------------------------------------------------------------------------------------

OwnedItem projectitem_new(const ItemSettings& settings)
{
    auto item = std::make_unique<t_projectitem>();
    item->name = settings.name;
    item->kind = settings.kind;
    if (!item->kind || item->kind == sym::empty)
        filekind_forfile(item->name->name, 0, &item->kind);
    item->path = settings.path;
    item->is_local = settings.is_local;
    item->is_explicit = settings.is_explicit;
    item->is_toplevel = settings.is_toplevel;
    return item;
}

std::optional<LocatedFile> project_locateitem(t_project* x, t_projectitem* item)
{
    auto file = find_file(x, item);
    item->found_in = file ? file->path : t_pathid(0);
    return file;
}

OwnedItem project_makelocateditem(t_project* x, const ItemSettings& settings)
{
    if (!is_own_name(settings.name->name)) {
        refuse(settings.name->name);
        return nullptr;
    }
    auto item = projectitem_new(settings);
    auto file = project_locateitem(x, item.get());
    if (!file) {
        item->kind = settings.kind && settings.kind != sym::empty ? settings.kind : sym::file;
        item->is_missing = true;
        return item;
    }
    if (is_collective(file->path) && !project_isdevice(x))
        return nullptr;
    if (file->path != settings.path)
        item->path = 0;
    item->name = gensym(file->name.c_str());
    item->kind = kind_of(*file);
    item->has_scope_mismatch = item->is_local.exchange(file->is_local) != file->is_local;
    return item;
}

void project_relocateitem(t_project* x, t_projectitem* item, t_pathid second_chance)
{
    if (item->path == embedded_path)
        return;
    auto file = project_locateitem(x, item);
    if (!file && second_chance != 0) {
        item->path = second_chance;
        file = project_locateitem(x, item);
    }
    item->is_missing = !file;
    auto* kind = file ? kind_of(*file) : item->kind;
    if (auto* category = project_categoryforkind(kind)) {
        item->kind = kind;
        if (category != item->category)
            x->items.move(item, *category, -1);
    }
    project_watchitem(x, item);
}

// ---- adding ---------------------------------------------------------------------------------------------------------

void project_notifyitem(t_project* x, t_symbol* message, const t_projectitem* item)
{
    t_projectitemdescription description { item->name->name, item->found_in };
    object_notify(x, message, &description);
}

t_projectitem* project_fileitem(t_project* x, OwnedItem owned, int32_t index)
{
    if (!owned)
        return nullptr;
    const char* name = owned->name->name;
    if (auto* listed = project_finditem(x, name))
        return listed;
    auto* category = project_categoryforkind(owned->kind);
    if (!category) {
        refuse(name);
        return nullptr;
    }
    auto* item = x->items.insert(std::move(owned), *category, index);
    project_watchitem(x, item);
    project_notifyitem(x, sym::add, item);
    return project_finditem(x, name);      // a listener may have removed it
}

int32_t project_addfile(const char* given_name, t_project* x, t_pathid given_path, int32_t index, t_projectitem** added)
{
    if (added)
        *added = nullptr;
    auto file = place_to_add(x, given_name, given_path);
    if (is_collective(file.path) || !is_own_name(file.name))
        return 0;
    ItemSettings settings { gensym(file.name.c_str()), kind_of({ file.path, file.name }), file.path };
    auto* category = project_categoryforkind(settings.kind);
    if (!category || (settings.kind == sym::object && is_factory_external(file)))
        return 0;
    auto* listed = project_finditem(x, file.name);
    if (listed && !listed->is_missing) {
        if (!std::exchange(listed->is_explicit, true))
            x->refresh.set();
        return 0;
    }
    if (file.path != 0 && x->search_cache.name_in_folder(file.path, file.name).empty())
        return 0;
    if (listed)
        project_removeitem(x, listed, true);

    settings.is_toplevel = category == &project_patchercategory() && x->items.in(*category).empty();
    if (file.path != 0)
        choose_scope(x, *category, settings);
    auto made = file.path != 0 ? projectitem_new(settings) : project_makelocateditem(x, settings);
    auto* item = project_fileitem(x, std::move(made), index < 0 ? -1 : index + 1);
    if (!item)
        return 0;
    project_scandependencies(x, item);
    x->refresh.set();
    if (added)
        *added = project_finditem(x, file.name);
    return 1;
}

int32_t project_addfolder(t_project* x, t_pathid path)
{
    auto* folder = path_openfolder(path);
    if (!folder)
        return -1;
    path_closefolder(folder);
    add_tree(x, path, nullptr);
    return 0;
}

// ---- removing -------------------------------------------------------------------------------------------------------

void project_removeitem(t_project* x, t_projectitem* item, bool is_forced)
{
    item->is_explicit = false;
    if (is_forced)
        release_parents(item);
    auto doubtful = projectitem_releasedependencies(item);
    doubtful.push_back(item);
    project_dropunneeded(x, std::move(doubtful));
}

// All leave the project before a patcher is closed or anybody hears of it, since either may change the project further.
void project_freeitems(t_project* x, const std::vector<t_projectitem*>& items)
{
    std::vector<OwnedItem> taken;
    for (auto at = items.rbegin(); at != items.rend(); ++at) {
        auto* item = *at;
        release_parents(item);
        projectitem_releasedependencies(item);
        project_unwatchitem(x, item);
        if (x->cached_selection == item)
            x->cached_selection = nullptr;
        taken.push_back(x->items.take(item));
    }
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    for (auto item = taken.rbegin(); item != taken.rend(); ++item) {
        project_abandonpatcher(x, item->get());
        project_notifyitem(x, sym::delete_, item->get());
    }
}

void project_freeitem(t_project* x, t_projectitem* item) { project_freeitems(x, { item }); }
void project_freeitems(t_project* x) { project_freeitems(x, x->items.all()); }
