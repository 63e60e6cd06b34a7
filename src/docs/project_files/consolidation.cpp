#include "docs/project_files/consolidation.h"

#include <kiv/post.h>

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <memory>
#include <set>
#include <utility>

#include "docs/project_files/folder_rules.h"
#include "docs/project_files/named_files.h"
#include "docs/project_files/safe_files.h"
#include "docs/project_files/tidying.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

std::string folder_of(const std::string& full_name) { return full_name.substr(0, full_name.rfind('/')); }

std::string category_folder(const std::string& project_folder, const t_projectcategory& category)
{
    return project_folder + '/' + category_folder_name(project_folder, category);
}

bool is_same(const FoundFile& a, const FoundFile& b)
{
    auto name = full_name_in(a.path, a.name), other = full_name_in(b.path, b.name);
    return name == other || have_same_bytes(name, other);
}

}

Consolidator::Consolidator(const ProjectFiles& files, t_pathid project_folder, std::vector<PlannedItem> items)
    : m_files(files)
    , m_folder(project_folder)
    , m_root(full_name_in(project_folder, ""))
    , m_items(std::move(items))
    , m_changeable(m_root)
    , m_listing(list_project_folder(files.search_cache, m_root))
    , m_needed(files, project_folder, m_listing)
{
}

// ---- what each item gets ------------------------------------------------------------------------------------------------

// The name in the project folder of a file that lies there, on whatever way it was reached; empty for one that lies elsewhere.
std::string Consolidator::own_name(const std::string& full_name) const
{
    auto file = is_link(full_name) ? real_name(folder_of(full_name)) + '/' + std::string(last_component(full_name))
                                   : real_name(full_name);
    auto root = real_name(m_root);
    return is_in_folder(root, file) ? m_root + file.substr(root.size()) : std::string();
}

void Consolidator::place(PlannedItem& planned)
{
    auto& [item, file, is_local, path] = planned;
    if (file.path == embedded_path || file.name.starts_with('.'))
        return;
    auto name = is_collective(file.path) ? file.name : full_name_in(file.path, file.name);
    auto own = is_collective(file.path) ? std::string() : own_name(name);
    if (own == m_root + '/' + file.name && is_projects_own_file(file.name))
        return;
    is_local = true;
    if (!own.empty() && is_plain_file(own) && m_changeable.hold(folder_of(own))) {
        m_kept.insert(own);
        m_wanted.emplace(own, item->category);
        if (is_web_page(own))
            keep_page(own);
        return;
    }
    if (!own.empty() && item->category == &project_patchercategory() && is_inner_projects(m_root, folder_of(own)))
        return;      // it would lose the files of its own project
    path = 0;
    give_up(file, {});      // a link, perhaps
    if (is_web_page(name) && !is_collective(file.path))
        bring_page(real_name(name), item->category);
    else
        add_copy(file.name, item->category, std::max(file.path, t_pathid(0)), is_collective(file.path) ? name : real_name(name));
}

// Nobody needs the item's present file any more: it is copied, or another does in its place.
void Consolidator::give_up(const FoundFile& file, const std::string& other)
{
    if (is_collective(file.path))
        return;
    auto name = full_name_in(file.path, file.name);
    m_given_up[name] = other;
    m_reached[real_name(name)] = folder_of(name);
    if (auto own = own_name(name); !own.empty())
        m_given_up[own] = other;
}

void Consolidator::plan_local()
{
    for (auto& planned : m_items)
        place(planned);
    plan_rest();
}

// An item whose very file can be found outside the project folder is taken from there. Of the others, those in the project keep
// theirs.
void Consolidator::plan_global(const SearchEntries& entries)
{
    SearchCache others;
    others.rebuild(entries.without_fixed());
    for (auto& planned : m_items) {
        auto& file = planned.file;
        if (file.path == embedded_path)
            continue;
        std::string name = planned.item->name->name;
        auto is_elsewhere = [&](const FoundFile& other) {
            auto found = full_name_in(other.path, other.name);
            return name_key(other.name) == name_key(name) && !is_in_folder(m_root, found) && own_name(found).empty()
                && is_same(other, file);
        };
        auto global = project_globallookup(name);
        bool is_global = global && is_elsewhere(*global);
        auto own = is_collective(file.path) ? std::string() : own_name(full_name_in(file.path, file.name));
        if (FoundFile other; is_global || (others.find(name, {}, other) && is_elsewhere(other))) {
            planned.is_local = !is_global;
            planned.path = 0;
            give_up(file, is_global ? full_name_in(global->path, global->name) : full_name_in(other.path, other.name));
        } else if (!own.empty() || is_in_folder(m_root, full_name_in(file.path, ""))) {
            place(planned);
        }
    }
    plan_rest();
}

// A file that the project folder holds already needn't be copied. False when another has its place.
bool Consolidator::add_copy(const std::string& name, const t_projectcategory* category, t_pathid collective,
    const std::string& source, const std::string& subfolder)
{
    if (!category || m_refused.contains(source))
        return false;
    auto folder = category_folder(m_root, *category) + subfolder;
    for (auto& other : m_copies)
        if (other.folder == folder && name_key(other.name) == name_key(name))
            return other.source == source;
    m_copies.push_back({ name, category, collective, source, folder });
    return true;
}

// A page from elsewhere is copied with all that it names to a folder of its own: two pages may name one file, or each other.
void Consolidator::bring_page(const std::string& page, const t_projectcategory* category)
{
    std::string name(last_component(page));
    auto files = files_of_page(page);
    auto own_folder = files.empty() ? std::string() : '/' + name.substr(0, name.rfind('.'));
    add_copy(name, category, 0, page, own_folder);
    for (auto& file : files)
        add_copy(std::string(last_component(file)), category, 0, real_name(file),
            own_folder + folder_of(file).substr(folder_of(page).size()));
}

// A page in the project folder stays where it is, with all that it names.
void Consolidator::keep_page(const std::string& page)
{
    auto files = files_of_page(page, m_root);
    if (files.empty())
        return;
    files.push_back(page);
    m_staying.insert(files.begin(), files.end());
    m_kept.insert(files.begin(), files.end());
}

// ---- what else is needed ------------------------------------------------------------------------------------------------

// What is found behind a link to a folder is copied, and the link itself isn't needed any more.
void Consolidator::keep(const std::string& file)
{
    if (auto own = own_name(file); !own.empty()) {
        m_kept.insert(own);
        if (is_web_page(own))
            keep_page(own);
    } else {
        add_copy(std::string(last_component(file)), project_categoryforname(file), 0, real_name(file));
    }
}

void Consolidator::keep_needed()
{
    for (auto& [item, file, is_local, path] : m_items)
        if (item->is_patcher_like() && file.path < 0)
            m_needed.add_document(full_name_in(file.path, file.name));
    for (auto& file : m_needed.all())
        if (!m_given_up.contains(file) && !m_given_up.contains(own_name(file)))
            keep(file);
}

void Consolidator::find_leftovers(const std::string& folder)
{
    FolderContents contents(folder);
    for (auto& name : contents.files)
        if (auto file = folder + '/' + name;
            (is_plain_file(file) || is_link(file)) && !m_kept.contains(file) && !(folder == m_root && is_projects_own_file(name)))
            m_leftovers.insert(file);
    for (auto& name : contents.folders)
        if (m_changeable.hold(folder + '/' + name))
            find_leftovers(folder + '/' + name);
}

void Consolidator::plan_rest()
{
    keep_needed();
    find_leftovers(m_root);
    std::erase_if(m_listing, [this](auto& file) { return m_leftovers.contains(file.full_name()); });
    for (auto& file : m_listing) {
        auto wanted = m_wanted.find(file.full_name());
        if (wanted != m_wanted.end() && !m_staying.contains(file.full_name())
            && file.folder != category_folder(m_root, *wanted->second))
            file.category = wanted->second;
    }
}

void Consolidator::plan_moves()
{
    m_plan = plan_folder(m_listing, category_folder(m_root, project_patchercategory()));
    std::unordered_map<std::string, std::string> targets;
    for (auto& [from, to] : moves_of(m_plan, m_root))
        targets[from] = folder_of(to);
    for (auto& [item, file, is_local, path] : m_items) {      // one that lies where look-ups begin needs no pin
        auto own = full_name_in(file.path, file.name);
        if (t_pathid pin = item->path; pin != 0 && m_wanted.contains(own)) {
            auto target = targets.find(own);
            auto folder = target == targets.end() ? full_name_in(pin, "") : target->second;
            bool is_first = folder_of(folder) == m_root && is_category_folder_of(last_component(folder), file.name);
            path = is_first ? t_pathid(0) : path_newid(folder);
        }
    }
}

static void report(const std::string& file, const char* verb, const std::string& folder)
{
    error("project: %s stays where it is, as it can't be %s to the folder %s", file.c_str(), verb,
        std::string(last_component(folder)).c_str());
}

// ---- the check ----------------------------------------------------------------------------------------------------------

std::vector<FileMove> Consolidator::all_moves() const
{
    auto moves = moves_of(m_plan, m_root);
    for (auto& file : m_leftovers)
        moves.push_back({ file, {} });
    for (auto& copy : m_copies)
        moves.push_back({ copy.collective ? std::string() : copy.source, copy.folder + '/' + copy.name });
    return moves;
}

Consolidator::Places Consolidator::places_of(
    const std::unordered_set<std::string>& patchers, const std::vector<FileMove>& moves) const
{
    std::unordered_map<std::string, std::string> targets;
    for (auto& [from, to] : moves)
        targets[from] = to;
    std::set<PatcherPlace> places;
    for (auto& patcher : patchers) {
        auto target = targets.find(real_name(patcher));
        if (target == targets.end())
            target = targets.find(patcher);
        auto given_up = m_given_up.find(patcher);
        auto after = target == targets.end() ? patcher : target->second;
        if (given_up != m_given_up.end() && !given_up->second.empty())
            after = given_up->second;
        if (after.empty())
            after = patcher;
        places.insert({ asking_place(m_root, folder_of(patcher)), asking_place(m_root, folder_of(after)) });
    }
    return { places.begin(), places.end() };
}

// Asks every patcher for every name that it uses. What it would lose is copied from outside the project folder, or stays where it is. False
// when neither helps.
bool Consolidator::mend_names(bool& has_changed)
{
    auto moves = all_moves();
    ItemList items;
    for (auto& [item, file, is_local, path] : m_items) {
        bool changes = !m_failed.contains(name_key(file.name));
        ItemSettings settings { item->name, item->kind, changes ? path : item->path.load(), item->is_explicit,
            changes ? is_local : item->is_local.load() };
        items.insert(std::make_unique<t_projectitem>(settings), *item->category, -1);
    }
    NameCheck check(m_files, items, m_folder, moves);
    auto documents = places_of(m_needed.documents(), moves), parts = places_of(m_needed.parts(), moves);

    std::set<AskedName> names;
    for (auto& [name, patcher] : m_needed.names())
        names.insert(name);
    for (auto& copy : m_copies) {
        auto key = name_key(copy.name), base = key.substr(0, key.size() - suffix_of(key).size());
        if (m_needed.words().contains(key))
            names.insert({ key });
        for (auto* format : m_needed.words().contains(base) ? formats_of_suffix(suffix_of(key)) : FileFormats())
            names.insert({ base, format->type });
    }
    std::set<AskedName> items_names;      // for which the project itself asks
    for (auto& planned : m_items)
        items_names.insert({ planned.item->name->name });
    auto all_names = names;
    all_names.insert(items_names.begin(), items_names.end());
    for (auto& name : all_names) {
        auto lost = items_names.contains(name) ? check.lost_file(name, { { 0, 0 } }, {}) : std::string();
        if (lost.empty() && names.contains(name))
            lost = check.lost_file(name, documents, parts);
        if (lost.empty())
            continue;
        size_t count = m_copies.size();
        bool is_new = own_name(lost).empty()
            && add_copy(std::string(last_component(lost)), project_categoryforname(lost), 0, real_name(lost))
            && m_copies.size() > count;
        if (!is_new && !hold_back(m_listing, name) && !keep_own(lost) && !give_up_copy(name, lost))
            return false;
        has_changed = true;
        if (!is_new)
            break;
    }
    return true;
}

// A patcher whose file is found elsewhere keeps its own for what lies beside that.
bool Consolidator::keep_own(const std::string& lost)
{
    bool has_kept = false;
    for (auto& [item, file, is_local, path] : m_items) {
        auto name = is_collective(file.path) ? std::string() : full_name_in(file.path, file.name);
        auto given_up = m_given_up.find(name);
        if (given_up == m_given_up.end() || given_up->second.empty() || folder_of(name) != folder_of(lost))
            continue;
        is_local = item->is_local;
        path = item->path;
        m_given_up.erase(given_up);
        if (m_leftovers.erase(own_name(name)) != 0)
            m_listing.push_back({ folder_of(own_name(name)), file.name });
        has_kept = true;
    }
    if (has_kept)
        keep_links();
    return has_kept;
}

// An item that doesn't come may be reached through one.
void Consolidator::keep_links()
{
    std::erase_if(m_leftovers, [](auto& file) { return is_link(file); });
}

// The file stays where it is, and with a page all that this brings.
void Consolidator::refuse(Copy first)
{
    bool is_of_page = folder_of(first.folder) != m_root;
    std::erase_if(m_copies, [&](const Copy& copy) {
        if (copy.source != first.source && !(is_of_page && is_in_folder(first.folder, copy.folder)))
            return false;
        report(copy.source, "copied", copy.folder);
        m_refused.insert(copy.source);
        m_failed.insert(name_key(copy.name));
        return true;
    });
    keep_links();
}

// A copy can't come where a file stays.
bool Consolidator::is_blocked(const Copy& copy) const
{
    auto present = copy.folder + '/' + copy.name;
    if (!correct_case(present) || m_leftovers.contains(present) || own_name(present) != present)
        return false;
    bool moves = std::ranges::any_of(m_plan.moves, [&](auto* file) { return file->full_name() == present; });
    return !moves && (copy.collective || !have_same_bytes(copy.source, present));
}

// A copy that would come between isn't made, or else that of a patcher, which would lose what lies beside it.
bool Consolidator::give_up_copy(const AskedName& name, const std::string& lost)
{
    auto is_between = [&](const Copy& copy) { return may_mean(name, copy.name); };
    auto loses = [&](const Copy& copy) {
        return copy.category == &project_patchercategory()
            && (folder_of(copy.source) == folder_of(real_name(lost)) || m_reached[copy.source] == folder_of(lost));
    };
    auto found = std::ranges::find_if(m_copies, is_between);
    if (found == m_copies.end())
        found = std::ranges::find_if(m_copies, loses);
    if (found == m_copies.end())
        found = std::ranges::find(m_copies, &project_patchercategory(), &Copy::category);
    if (found == m_copies.end())
        return false;
    refuse(*found);
    return true;
}

bool Consolidator::is_sound()
{
    for (bool has_changed = true; has_changed;) {
        has_changed = false;
        plan_moves();
        for (auto blocked = m_copies.begin();
             (blocked = std::ranges::find_if(m_copies, [this](auto& copy) { return is_blocked(copy); })) != m_copies.end();)
            refuse(*blocked);
        if (!mend_names(has_changed)) {
            error("project: %s stays as it is, since names in it would stand for other files", m_root.c_str());
            return false;
        }
    }
    return true;
}

// ---- carrying it out ----------------------------------------------------------------------------------------------------

// The folder of this name in the project folder. A file or a link that has the name is set aside.
TargetFolder& Consolidator::target(const std::string& folder)
{
    auto [known, is_new] = m_targets.try_emplace(folder, folder);
    auto& place = known->second;
    if (!is_new || folder == m_root || is_plain_folder(folder))
        return place;
    if (!target(folder_of(folder)).name().empty() && m_leftovers.contains(folder))
        set_aside(m_root, folder);
    if (make_subfolder(folder_of(folder), std::string(last_component(folder))).empty())
        place = TargetFolder({});
    return place;
}

// Only what the project has no use for gives way.
bool Consolidator::deliver(const std::string& file, const std::string& folder, const std::string& name)
{
    auto& place = target(folder);
    auto namesake = place.name().empty() ? std::string() : place.namesake_of(name);
    if (place.name().empty() || !(namesake.empty() || m_leftovers.contains(namesake))
        || !place.receive_in_place(file, name, m_root)) {
        m_failed.insert(name_key(name));
        return false;
    }
    m_leftovers.erase(namesake);
    return true;
}

// All copies are whole before anything changes: a full disk leaves the project as it was.
bool Consolidator::make_copies()
{
    bool is_whole = true;
    for (auto& copy : m_copies) {
        auto present = copy.folder + '/' + copy.name;
        if (!copy.collective && is_plain_file(present) && own_name(present) == present && have_same_bytes(copy.source, present)) {
            m_leftovers.erase(present);
            continue;
        }
        auto pending =
            std::make_unique<PendingCopy>(copy.collective, copy.source, make_subfolder(m_root, consolidation_folder_name));
        if (!pending->is_whole()) {
            report(copy.source, "copied", copy.folder);
            is_whole = false;
        }
        m_pending.emplace_back(&copy, std::move(pending));
    }
    return is_whole;
}

bool Consolidator::move_files()
{
    bool is_done = true;
    for (auto* file : m_plan.moves)
        if (auto folder = category_folder(m_root, *file->category); !deliver(file->full_name(), folder, file->name)) {
            report(file->full_name(), "moved", folder);
            is_done = false;
        }
    for (auto& [copy, pending] : m_pending)
        if (!deliver(pending->name(), copy->folder, copy->name)) {
            report(copy->source, "copied", copy->folder);
            is_done = false;
        }
    m_pending.clear();
    return is_done;
}

// Of a folder in which nothing is left, the hidden files go, too.
bool Consolidator::clear(const std::string& folder)
{
    bool is_cleared = true;
    FolderContents contents(folder);
    for (auto& name : contents.files)
        if (auto file = folder + '/' + name; m_leftovers.contains(file))
            is_cleared &= !set_aside(m_root, file).empty();
    for (auto& name : contents.folders)
        if (m_changeable.hold(folder + '/' + name))
            is_cleared &= clear(folder + '/' + name);
    FolderContents rest(folder);
    if (folder == m_root || !rest.files.empty() || !rest.folders.empty())
        return is_cleared;
    std::vector<std::string> hidden;
    for (Directory directory(folder); auto* entry = directory.next();)
        if (auto file = folder + '/' + entry->d_name; entry->d_name[0] == '.' && (is_plain_file(file) || is_link(file)))
            hidden.push_back(file);
    for (auto& file : hidden)
        is_cleared &= !set_aside(m_root, file).empty();
    rmdir(folder.c_str());
    return is_cleared;
}

bool Consolidator::carry_out()
{
    bool is_done = is_sound() && make_copies();
    if (!is_done) {
        m_pending.clear();
        rmdir((m_root + '/' + consolidation_folder_name).c_str());
        return false;
    }
    is_done = move_files() && m_failed.empty();
    if (!is_done)
        keep_links();
    for (auto& [item, file, is_local, path] : m_items) {
        if (m_failed.contains(name_key(file.name)))
            continue;
        item->is_local = is_local;
        item->path = path;
        item->has_scope_mismatch = false;
    }
    return clear(m_root) && is_done;
}
