// The files that a project's patchers need, as the "dependency_cache" of their documents names them. They are listed as implicit
// items for as long as an explicit one leads to them.
#include <algorithm>
#include <memory>
#include <unordered_set>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "docs/project_files/document_values.h"
#include "docs/project_files/lookup.h"
#include "docs/projects/opening.h"
#include "files/paths/names.h"
#include "patcher/model/patcher.h"
#include "ui/windows/window_change.h"

namespace {

struct Dependency {
    t_symbol* name;
    t_symbol* kind;       // a hint, or null
    t_pathid folder;      // where it is looked for last
};

// The dependencies of one item that have yet to be listed, the next one last.
struct Scan {
    t_symbol* parent;
    std::vector<Dependency> left;
};

Dependency read_dependency(t_dictionary* entry, t_pathid parents_folder)
{
    auto* name = composed_text_in(entry, sym::name);
    t_symbol* kind = nullptr;
    filekind_getkind(gensym(std::string(suffix_of(name->name)).c_str()), &kind, composed_text_in(entry, sym::type));
    t_pathid folder = folder_named(composed_text_in(entry, sym::bootpath)->name);
    return { name, kind == sym::patcher ? kind : nullptr, folder != 0 ? folder : parents_folder };
}

// The dictionary of the item's patcher, which lies in the document that `document` is made to own. Null when there is none.
t_dictionary* read_patcher(t_projectitem* item, const FoundFile& file, OwnedDictionary& document)
{
    if (file.path == embedded_path) {
        document.reset(dictionary_new());
        if (item->embedded_patcher)
            static_cast<t_jpatcher*>(item->embedded_patcher)->write(document.get());
        return document.get();
    }
    t_dictionary* read = nullptr;
    if (!is_empty_file(file))
        dictionary_read(file.name.c_str(), file.path, &read);
    document.reset(read);
    return dictionary_in(read, sym::patcher);
}

Scan begin_scan(t_project* x, t_projectitem* item)
{
    Scan scan { item->name, {} };
    auto file = item->is_patcher_like() ? x->locate(item) : std::nullopt;
    OwnedDictionary document;
    auto* patcher = file ? read_patcher(item, *file, document) : nullptr;
    if (!patcher)
        return scan;
    item->lacks_dependency_cache = !dictionary_hasentry(patcher, sym::dependency_cache);
    for (auto& atom : entry_atoms(patcher, sym::dependency_cache))
        if (atomisdictionary(&atom))
            scan.left.push_back(read_dependency(reinterpret_cast<t_dictionary*>(atom.o), file->path < 0 ? file->path : 0));
    std::ranges::reverse(scan.left);
    return scan;
}

// The item for a dependency, or null. `is_fresh` says that its own dependencies are not known yet.
t_projectitem* list_dependency(t_project* x, const Dependency& dependency, bool is_local, bool& is_fresh)
{
    auto* item = x->find_item(dependency.name->name);
    if (!item) {
        ItemSettings settings { .name = dependency.name, .kind = dependency.kind, .is_explicit = false, .is_local = is_local };
        auto made = x->make_item(settings);
        if (made && made->is_missing && dependency.folder != 0) {
            settings.path = dependency.folder;
            made = x->make_item(settings);
        }
        if (!made)
            return nullptr;
        made->has_scope_mismatch = false;
        is_fresh = !x->find_item(made->name->name);      // the file's name may be that of an item
        return x->list_item(std::move(made));
    }
    bool was_missing = item->is_missing;
    x->locate_again(item, dependency.folder);
    is_fresh = was_missing && !item->is_missing;
    return item;
}

// The implicit ones of these items, and all implicit items that they lead to through such.
std::vector<t_projectitem*> implicit_closure(std::vector<t_projectitem*> left)
{
    std::vector<t_projectitem*> closure;
    std::unordered_set<t_projectitem*> seen;
    while (!left.empty()) {
        auto* item = left.back();
        left.pop_back();
        if (item->is_explicit || !seen.insert(item).second)
            continue;
        closure.push_back(item);
        left.insert(left.end(), item->dependencies.begin(), item->dependencies.end());
    }
    return closure;
}

std::vector<t_symbol*> names_of(const std::vector<t_projectitem*>& items)
{
    std::vector<t_symbol*> names;
    for (auto* item : items)
        names.push_back(item->name);
    return names;
}

}

// Goes depth first, with a stack of its own: a chain of patchers may be of any length.
void t_project::scan_dependencies(t_projectitem* item)
{
    if (!showdependencies)
        return;
    std::vector<Scan> scans;
    scans.push_back(begin_scan(this, item));
    while (!scans.empty()) {
        auto* parent_name = scans.back().parent->name;
        auto* parent = find_item(parent_name);
        if (!parent || scans.back().left.empty()) {
            scans.pop_back();
            continue;
        }
        auto dependency = scans.back().left.back();
        scans.back().left.pop_back();
        bool is_fresh = false;
        auto* needed = list_dependency(this, dependency, parent->is_local, is_fresh);
        parent = find_item(parent_name);      // a listener may have removed it
        if (!needed || !parent || needed == parent)
            continue;
        needed->parents.insert(parent);
        parent->dependencies.insert(needed);
        if (is_fresh)
            scans.push_back(begin_scan(this, needed));
    }
}

// Items that need only each other go together.
void t_project::drop_unneeded(std::vector<t_projectitem*> doubtful)
{
    doubtful = implicit_closure(std::move(doubtful));
    std::unordered_set<t_projectitem*> unneeded(doubtful.begin(), doubtful.end());
    std::vector<t_projectitem*> needed;
    for (auto* item : doubtful)
        if (std::ranges::any_of(item->parents, [&](auto* parent) { return !unneeded.contains(parent); }))
            needed.push_back(item);
    for (auto* item : implicit_closure(std::move(needed)))
        unneeded.erase(item);
    std::erase_if(doubtful, [&](auto* item) { return !unneeded.contains(item); });
    free_items(doubtful);
}

void t_project::rescan_dependencies(t_projectitem* item)
{
    auto former = names_of(item->release_dependencies());
    scan_dependencies(item);
    std::vector<t_projectitem*> doubtful;
    for (auto* name : former)
        if (auto* dependency = find_item(name->name))
            doubtful.push_back(dependency);
    drop_unneeded(std::move(doubtful));
}

void t_project::show_dependencies(bool are_shown)
{
    if (are_shown && showdependencies)
        return;
    showdependencies = are_shown;
    auto items = m_items.all();
    for (auto* item : items)
        item->release_dependencies();
    drop_unneeded(std::move(items));
    for (auto* name : names_of(m_items.in(project_patchercategory())))
        if (auto* item = find_item(name->name))
            scan_dependencies(item);
    refresh();
}

void t_project::update_dependencies(t_projectitem* item)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    WindowChange change;
    auto* name = item->name;
    bool reopens = item->open_patcher && !item->embedded_patcher;
    if (!item->is_patcher_like() || (reopens && !close_item(item)))
        return;
    item = is_object(this) ? find_item(name->name) : nullptr;
    if (!item)
        return;
    locate_again(item);
    rescan_dependencies(item);
    refresh();
    if (auto* again = reopens ? find_item(name->name) : nullptr)
        open_item(again);
}
