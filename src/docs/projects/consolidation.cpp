// Rebuilding a project's folder so that it holds its items and nothing else. What it has no use for goes to "_DeletedItems".
#include <kiv/post.h>
#include <kiv/texteditor.h>

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/lookup.h"
#include "docs/project_files/named_files.h"
#include "docs/project_files/own_folders.h"
#include "docs/project_files/safe_files.h"
#include "docs/projects/opening.h"
#include "docs/projects/organizing.h"
#include "docs/projects/project.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "system/events/event_context.h"
#include "ui/editor/text_editor.h"
#include "ui/windows/window_change.h"

namespace {

// A file, and how it gets to its category folder.
struct Delivery {
    t_projectitem* item;      // null for one that only a page names
    const t_projectcategory* category;
    std::string name;
    t_pathid collective;        // or 0
    std::string source;         // a full name without links, or the name in the collective
    bool is_moved;              // it lies in the project folder; all others are copied
    std::string subfolder;      // of the category's, such as "pictures/"
};

// Every file stays where it is until it can go straight to its place, so a run that breaks off leaves a project that works.
class Consolidator {
public:
    explicit Consolidator(t_project* x)
        : m_project(x)
        , m_given_root(full_name_in(x->project_folder(), ""))
        , m_root(real_name(m_given_root))
        , m_changeable(m_root)
        , m_targets(m_root)
    {
    }

    bool run(Consolidation aim);

private:
    bool is_inside(const FoundFile& file) const;
    void locate_items();
    void plan(t_projectitem* item, const FoundFile& file);
    void plan_local();
    void plan_global();
    void keep_pages_whole();
    void keep_page(const std::string& page);
    void keep_what_patchers_name();
    void keep_names_from_pages();
    std::string plan_linked(const std::string& name, uint32_t renewals);
    void find_unlisted(const std::string& folder, std::unordered_multimap<std::string, std::string>& unlisted);
    TargetFolder& target_for(const Delivery& delivery);
    bool deliver(const Delivery& delivery);
    bool clear(const std::string& folder);
    void remove_subfolder(const std::string& folder);

    t_project* m_project;
    std::string m_given_root, m_root;      // the second without links
    std::vector<Delivery> m_deliveries;
    std::unordered_set<std::string> m_planned;      // keys of names: two items may have found one file
    std::unordered_set<std::string> m_kept;         // full names
    std::unordered_set<std::string> m_words;        // of the patchers
    ChangeableFolders m_changeable;
    CategoryFolders m_targets;
    std::unordered_map<std::string, TargetFolder> m_inner_targets;      // by their names
    bool m_has_all_items = true;
    bool m_is_cleared = true;
};

// Whether the file is reached through the project folder, or lies there.
bool Consolidator::is_inside(const FoundFile& file) const
{
    auto name = full_name_in(file.path, file.name);
    return !name.empty() && (is_in_folder(m_given_root, name) || is_in_folder(m_root, real_name(name)));
}

void Consolidator::plan(t_projectitem* item, const FoundFile& file)
{
    if (file.path == embedded_path || file.name.starts_with('.') || !m_planned.insert(name_key(file.name)).second)
        return;
    if (is_collective(file.path))
        return m_deliveries.push_back({ item, item->category, file.name, file.path, file.name, false });
    auto name = full_name_in(file.path, file.name);
    auto source = real_name(name);
    if (source != m_root + '/' + file.name || !is_projects_own_file(file.name))
        m_deliveries.push_back({ item, item->category, file.name, 0, source,
            !is_link(name) && m_changeable.hold(source.substr(0, source.rfind('/'))) });
}

static bool is_same(const FoundFile& a, const FoundFile& b)
{
    auto name = full_name_in(a.path, a.name), other = full_name_in(b.path, b.name);
    return name == other || have_same_bytes(name, other);
}

void Consolidator::plan_local()
{
    for (auto* item : m_project->items().all())
        if (auto file = m_project->locate(item))
            plan(item, *file);
}

// An item whose very file can be found outside the project folder is taken from there. Of the others, those in the project keep
// theirs.
void Consolidator::plan_global()
{
    SearchCache others;
    others.rebuild(m_project->search_entries().without_fixed());
    for (auto* item : m_project->items().all()) {
        if (item->path == embedded_path)
            continue;
        auto present = m_project->locate(item);
        auto is_elsewhere = [&](const FoundFile& file) {
            return name_key(file.name) == name_key(item->name->name) && !is_inside(file) && (!present || is_same(file, *present));
        };
        auto global = project_globallookup(item->name->name);
        bool is_global = global && is_elsewhere(*global);
        if (FoundFile other; is_global || (others.find(item->name->name, {}, other) && is_elsewhere(other))) {
            item->is_local = !is_global;
            item->path = 0;
            item->has_scope_mismatch = false;
        } else if (present && is_inside(*present)) {
            plan(item, *present);
        }
    }
}

// A page in the project folder stays where it is, with all that it names. One that lies elsewhere is copied with all this to a folder of
// its own, also what is listed besides: two pages may name one file, or each other.
void Consolidator::keep_pages_whole()
{
    for (size_t i = 0, count = m_deliveries.size(); i < count; ++i) {
        auto page = m_deliveries[i];
        if (page.collective != 0 || !is_web_page(page.name))
            continue;
        if (page.is_moved) {
            keep_page(page.source);
            continue;
        }
        auto files = files_of_page(page.source);
        if (files.empty())
            continue;
        auto own_folder = page.name.substr(0, page.name.rfind('.')) + '/';
        m_deliveries[i].subfolder = own_folder;
        size_t skipped = page.source.rfind('/') + 1;
        for (auto& file : files) {
            auto name = file.substr(file.rfind('/') + 1);
            auto subfolder = own_folder + file.substr(skipped, file.size() - skipped - name.size());
            m_deliveries.push_back({ nullptr, page.category, name, 0, real_name(file), false, subfolder });
        }
    }
}

void Consolidator::keep_page(const std::string& page)
{
    auto files = files_of_page(page, m_root);
    m_kept.insert(files.begin(), files.end());
    if (!files.empty())
        m_kept.insert(page);
}

static bool is_patcher_file(const std::string& full_name)
{
    t_symbol* kind = nullptr;
    return filekind_getname(full_name.c_str(), 0, &kind) == 0 && (kind == sym::patcher || kind == sym::helpfile);
}

// What a patcher names without listing it stays where it is, and so does what that names in turn.
void Consolidator::keep_what_patchers_name()
{
    std::unordered_multimap<std::string, std::string> unlisted;      // by their names with and without suffix
    find_unlisted(m_root, unlisted);
    uint32_t renewals = take_folder_reports();
    std::vector<std::string> patchers;
    for (auto* item : m_project->items().all())
        if (auto file = item->is_patcher_like() ? m_project->locate(item) : std::nullopt)
            patchers.push_back(full_name_in(file->path, file->name));
    while (!patchers.empty()) {
        auto patcher = std::move(patchers.back());
        patchers.pop_back();
        for (auto& word : words_in_patcher(patcher)) {
            m_words.insert(word);
            for (auto& name : { word, word + ".kivpat" })
                if (auto file = plan_linked(name, renewals); !file.empty() && is_patcher_file(file))
                    patchers.push_back(file);
            auto [begin, end] = unlisted.equal_range(word);
            for (auto named = begin; named != end; ++named) {
                bool is_new = m_kept.insert(named->second).second;
                if (is_web_page(named->second))
                    keep_page(named->second);
                else if (is_new && is_patcher_file(named->second))
                    patchers.push_back(named->second);
            }
            unlisted.erase(begin, end);
        }
    }
}

// A copied page brings files of its own, and no patcher may find them in place of another of that name. So that one is copied to where
// look-ups begin.
void Consolidator::keep_names_from_pages()
{
    for (size_t i = 0, count = m_deliveries.size(); i < count; ++i) {
        if (m_deliveries[i].subfolder.empty())
            continue;
        auto name = m_deliveries[i].name, key = name_key(name);
        bool is_named = m_words.contains(key) || m_words.contains(key.substr(0, key.size() - suffix_of(key).size()));
        auto* category = project_categoryforname(name);
        if (FoundFile found;
            is_named && category && m_project->search_cache().find(name, {}, found) && m_planned.insert(key).second)
            m_deliveries.push_back({ nullptr, category, found.name, 0, real_name(full_name_in(found.path, found.name)), false });
    }
}

// What is found behind a link to a folder is copied, and the link itself isn't needed any more. Answers the file, or nothing when there is no
// such one.
std::string Consolidator::plan_linked(const std::string& name, uint32_t renewals)
{
    FoundFile found;
    if (m_planned.contains(name) || !m_project->search_cache().find(name, {}, found, renewals))
        return {};
    auto file = full_name_in(found.path, found.name);
    t_symbol* kind = nullptr;
    if (!file.starts_with(m_given_root + '/') || is_in_folder(m_root, real_name(full_name_in(found.path, "")))
        || filekind_getname(file.c_str(), 0, &kind) != 0)
        return {};
    auto* category = project_categoryforkind(kind);
    if (!category || !m_planned.insert(name).second)
        return {};
    m_deliveries.push_back({ nullptr, category, found.name, 0, real_name(file), false });
    return file;
}

void Consolidator::find_unlisted(const std::string& folder, std::unordered_multimap<std::string, std::string>& unlisted)
{
    FolderContents contents(folder);
    for (auto& name : contents.files)
        if (auto key = name_key(name); !m_planned.contains(key) && !m_project->find_item(name)) {
            unlisted.emplace(key.substr(0, key.size() - suffix_of(key).size()), folder + '/' + name);
            unlisted.emplace(std::move(key), folder + '/' + name);
        }
    for (auto& name : contents.folders)
        if (auto inner = folder + '/' + name; m_changeable.hold(inner))
            find_unlisted(inner, unlisted);
}

// A file or a link that has the folder's name is set aside.
TargetFolder& Consolidator::target_for(const Delivery& delivery)
{
    auto taken = m_root + '/' + category_folder_name(m_root, *delivery.category);
    if (is_link(taken) || is_plain_file(taken))
        set_aside(m_root, taken);
    auto& target = m_targets[*delivery.category];
    if (delivery.subfolder.empty() || target.name().empty())
        return target;
    auto inner = target.name();
    for (auto& part : std::filesystem::path(delivery.subfolder))
        if (!part.empty() && !inner.empty())
            inner = make_subfolder(inner, part);
    return m_inner_targets.try_emplace(inner, inner).first->second;
}

bool Consolidator::deliver(const Delivery& delivery)
{
    if (delivery.is_moved && m_kept.contains(delivery.source))
        return true;
    auto& target = target_for(delivery);
    if (target.name().empty())
        return false;
    auto namesake = target.namesake_of(delivery.name);
    bool is_there = delivery.is_moved
        ? namesake == delivery.source
        : !delivery.collective && is_plain_file(namesake) && have_same_bytes(delivery.source, namesake);
    if (is_there) {
        m_kept.insert(namesake);
        return true;
    }
    std::optional<PendingCopy> copy;
    if (!delivery.is_moved)
        copy.emplace(delivery.collective, delivery.source, make_subfolder(m_root, consolidation_folder_name));
    if (copy && !copy->is_whole()) {
        m_kept.insert(namesake);
        return false;
    }
    if (!namesake.empty() && (m_kept.contains(namesake) || !set_aside(m_root, namesake)))
        return false;
    m_kept.insert(target.name() + '/' + delivery.name);
    return target.receive(copy ? copy->name() : delivery.source, delivery.name);
}

// Sets aside what belongs to no item, and answers whether anything stays. An item that could not be delivered may still be reached
// through a link.
bool Consolidator::clear(const std::string& folder)
{
    FolderContents contents(folder);
    bool has_rest = false;
    for (auto& name : contents.files) {
        auto file = folder + '/' + name;
        bool stays =
            m_kept.contains(file) || (folder == m_root && is_projects_own_file(name)) || (!m_has_all_items && is_link(file));
        if (!stays && !set_aside(m_root, file))
            m_is_cleared = false;
        has_rest |= stays || !m_is_cleared;
    }
    for (auto& name : contents.folders)
        if (auto inner = folder + '/' + name; is_skipped_project_folder(name))
            continue;
        else if (!m_changeable.hold(inner) || clear(inner))
            has_rest = true;
        else
            remove_subfolder(inner);
    return has_rest;
}

// Of a folder that nothing listed lies in, the hidden files go, too.
void Consolidator::remove_subfolder(const std::string& folder)
{
    std::vector<std::string> hidden;
    for (Directory directory(folder); auto* entry = directory.next();)
        if (auto file = folder + '/' + entry->d_name; entry->d_name[0] == '.' && (is_plain_file(file) || is_link(file)))
            hidden.push_back(file);
    for (auto& file : hidden)
        if (!set_aside(m_root, file))
            m_is_cleared = false;
    rmdir(folder.c_str());
}

void Consolidator::locate_items()
{
    m_project->rebuild_search();
    for (auto* item : m_project->items().all())
        m_project->locate_again(item);
}

bool Consolidator::run(Consolidation aim)
{
    OwnChanges changes(m_project);
    locate_items();      // one that was missing may be there now, and only then is its category known
    if (aim == Consolidation::LOCAL)
        plan_local();
    else
        plan_global();
    keep_pages_whole();
    keep_what_patchers_name();
    keep_names_from_pages();
    // Copies come first: a link may lead to a file that is about to move.
    std::ranges::stable_partition(m_deliveries, [](auto& delivery) { return !delivery.is_moved; });
    for (auto& delivery : m_deliveries) {
        bool is_done = deliver(delivery);
        if (is_done && delivery.item) {
            delivery.item->is_local = true;
            delivery.item->path = 0;
            delivery.item->has_scope_mismatch = false;
        }
        if (is_done)
            continue;
        error("project: %s stays where it is, as it can't be %s to the folder %s", delivery.source.c_str(),
            delivery.is_moved ? "moved" : "copied", delivery.category->folder_name);
        m_kept.insert(delivery.source);
        m_has_all_items = false;
    }
    clear(m_root);
    locate_items();
    return m_has_all_items && m_is_cleared;
}

void save_device(t_object* patcher)
{
    auto* view = object_attr_getobj(patcher, sym::firstview);
    if (int32_t is_saved = 0; object_attr_getlong(patcher, sym::dirty) && view && zgetfn(view, sym::rawsave))
        object_method(view, sym::rawsave, &is_saved);
}

// Closes the patchers of all items and notes their names. False when the user keeps one open, or the project has gone.
bool close_patchers(t_project* x, std::vector<t_symbol*>& closed)
{
    std::vector<t_symbol*> open;
    for (auto* item : x->items().all())
        if (item->open_patcher)
            open.push_back(item->name);
    for (auto* name : open) {
        auto* item = x->find_item(name->name);
        if (item && item->embedded_patcher)
            save_device(item->embedded_patcher);
        else if (item && x->close_item(item))
            closed.push_back(name);
        else if (item)
            return false;
        if (!is_object(x))
            return false;
        if ((item = x->find_item(name->name)))
            x->rescan_dependencies(item);
    }
    return true;
}

// Does the same with the windows in which the items' files are edited as text.
bool close_texts(t_project* x, std::vector<t_symbol*>& closed)
{
    for (auto& [name, text] : x->open_texts()) {
        if (!is_object(text))
            continue;
        object_method(text, sym::wclose);
        if (is_object(text) || !is_object(x))
            return false;
        closed.push_back(name);
    }
    return true;
}

void open_text(t_project* x, t_symbol* name)
{
    auto* item = x->find_item(name->name);
    if (auto file = item ? x->locate(item) : std::nullopt)
        jed_openfile(file->name.c_str(), file->path);
}

}

bool t_project::consolidate(Consolidation aim)
{
    if (!may_move_files(true))
        return false;
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    WindowChange change;
    std::vector<t_symbol*> closed, closed_texts;
    bool is_done = false;
    if (close_patchers(this, closed) && close_texts(this, closed_texts)) {
        is_done = Consolidator(this).run(aim);
        keep_organized(Organizing::ITEMS);
        update_path_ids();
    }
    if (!is_object(this))
        return false;
    for (auto* name : closed)
        open_item_later(name);
    for (auto* name : closed_texts)
        open_text(this, name);
    refresh();
    return is_done;
}
