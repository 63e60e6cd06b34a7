#include "docs/project_files/consolidation_plan.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "docs/project_files/folder_rules.h"
#include "docs/project_files/safe_files.h"
#include "docs/project_files/tidying.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

std::string name_of(const FoundFile& file) { return full_name_in(file.path, file.name); }

}

ConsolidationPlan::ConsolidationPlan(const ProjectFiles& files, t_pathid project_folder, const SearchEntries& entries,
    std::vector<PlannedItem> items, Consolidation aim, std::optional<FileNames> may_go)
    : m_files(files)
    , m_root(full_name_in(project_folder, ""))
    , m_aim(aim)
    , m_may_go(std::move(may_go))
    , m_clears_folders(!m_may_go || !m_may_go->empty())
    , m_items(std::move(items))
    , m_changeable(m_root)
    , m_present(list_project_folder(files.search_cache, m_root))
    , m_index(files.search_cache.index())
    , m_names(files, project_folder)
    , m_used(m_names.used_files())
{
    for (auto* item : files.items.all())
        if (item->is_missing && item->is_explicit && project_categoryforname(item->name->name) == &project_patchercategory())
            m_missing_patcher = item;
    find_own_files(m_root);
    find_lasting_links(entries);
    if (aim == Consolidation::GLOBAL)
        find_elsewhere(entries);
    do
        make_plan();
    while (!m_held.has_all() && (hold_blocked() || hold_lost()));
}

void ConsolidationPlan::find_own_files(const std::string& folder)
{
    FolderContents contents(folder);
    for (auto& name : contents.files)
        if (auto file = folder + '/' + name;
            (is_plain_file(file) || is_link(file)) && !(folder == m_root && is_projects_own_file(name)))
            m_own_files.push_back(file);
    for (auto& name : contents.folders)
        if (m_changeable.contains(folder + '/' + name))
            find_own_files(folder + '/' + name);
}

// What lies in a search folder as well is known by one name only, and would be found in another turn without the link.
void ConsolidationPlan::find_lasting_links(const SearchEntries& entries)
{
    for (auto& entry : entries.without_fixed())
        for (auto& file : m_own_files)
            if (auto searched = real_name(full_name_in(entry.path, "")),
                target = is_link(file) && is_folder(file) ? real_name(file) : std::string();
                entry.path != 0 && !target.empty() && (is_in_folder(searched, target) || is_in_folder(target, searched)))
                m_lasting_links.insert(file);
}

std::string ConsolidationPlan::category_folder(const t_projectcategory& category) const
{
    return m_root + '/' + category_folder_name(m_root, category);
}

// Of a file that lies in the project folder, on whatever way it was reached.
const std::string& ConsolidationPlan::own_name(const std::string& full_name)
{
    auto [known, is_new] = m_own_names.try_emplace(full_name);
    if (is_new) {
        auto file = is_link(full_name) ? real_name(folder_of(full_name)) + '/' + std::string(last_component(full_name))
                                       : real_name(full_name);
        if (auto root = real_name(m_root); is_in_folder(root, file))
            known->second = m_root + file.substr(root.size());
    }
    return known->second;
}

const PageFiles& ConsolidationPlan::files_of(const std::string& page)
{
    auto [known, is_new] = m_pages.try_emplace(page);
    if (is_new)
        known->second = files_of_page(page, own_name(page).empty() ? std::string() : m_root);
    return known->second;
}

// ---- what each item gets ------------------------------------------------------------------------------------------------

// An item whose very file can be found outside the project folder is taken from there.
void ConsolidationPlan::find_elsewhere(const SearchEntries& entries)
{
    SearchCache others;
    others.rebuild(entries.without_fixed());
    for (auto& planned : m_items) {
        std::string name = planned.item->name->name;
        auto is_elsewhere = [&](const FoundFile& other) {
            auto found = name_of(other);
            return name_key(other.name) == name_key(name) && !is_in_folder(m_root, found) && own_name(found).empty()
                && show_the_same(name_of(planned.file), found);
        };
        if (auto global = project_globallookup(name); global && is_elsewhere(*global))
            planned.elsewhere = *global;
        else if (LocatedFile other { {}, true }; others.find(name, {}, other) && is_elsewhere(other))
            planned.elsewhere = other;
    }
}

// The link in the project folder through which a file is reached, or that it is; empty for one that lies there.
std::string ConsolidationPlan::link_to(const std::string& file) const
{
    for (size_t end = m_root.size(); is_in_folder(m_root, file) && end < file.size();) {
        end = std::min(file.find('/', end + 1), file.size());
        if (auto way = file.substr(0, end); is_link(way))
            return way;
    }
    return {};
}

// It stays as it is, and so does the link on the way to it.
void ConsolidationPlan::leave(const std::string& file)
{
    if (auto& own = own_name(file); !own.empty())
        m_draft.kept.insert(own);
    if (auto link = link_to(file); !link.empty())
        m_draft.kept.insert(link);
}

// Nobody needs the item's present file any more.
void ConsolidationPlan::give_up(const FoundFile& file)
{
    if (is_collective(file.path))
        return;
    m_draft.given_up.insert(name_of(file));
    if (auto& own = own_name(name_of(file)); !own.empty())
        m_draft.given_up.insert(own);
}

void ConsolidationPlan::place(PlannedItem& planned)
{
    auto& [item, file, is_local, path, elsewhere] = planned;
    is_local = item->is_local;
    path = item->path;
    if (file.path == embedded_path || file.name.starts_with('.'))
        return;
    auto name = is_collective(file.path) ? file.name : name_of(file);
    auto own = is_collective(file.path) ? std::string() : own_name(name);
    if (own == m_root + '/' + file.name && is_projects_own_file(file.name))
        return;
    if (elsewhere && !m_held.contains(name)) {
        is_local = elsewhere->is_local;
        path = 0;
        return give_up(file);
    }
    if (!own.empty() && is_plain_file(own) && m_changeable.contains(folder_of(own))) {
        keep(own);
        if (!m_held.contains(name)) {
            is_local = true;
            m_draft.wanted.emplace(own, item->category);
        }
        return;
    }
    if (!own.empty() && item->category == &project_patchercategory() && is_inner_projects(m_root, folder_of(own)))
        return;      // it would lose the files of its own project
    if (m_aim == Consolidation::GLOBAL && own.empty() && !is_in_folder(m_root, name))
        return;
    Copies copies;
    if (is_collective(file.path))
        copies = { { file.name, file.path, name, category_folder(*item->category) } };
    else
        copies = copies_for(name, item->category);
    if (m_held.contains(name) || !bring(copies))
        return replace_link(name);
    is_local = true;
    path = 0;
    give_up(file);      // a link, perhaps
}

// ---- what comes from elsewhere ------------------------------------------------------------------------------------------

PlannedCopy ConsolidationPlan::copy_of(
    const std::string& file, const t_projectcategory* category, const std::string& subfolder) const
{
    return { std::string(last_component(file)), 0, real_name(file), category_folder(*category) + subfolder };
}

// A page from elsewhere is copied with all that it names to a folder of its own: two pages may name one file, or each other. There they lie
// to each other as before.
ConsolidationPlan::Copies ConsolidationPlan::copies_for(const std::string& file, const t_projectcategory* category)
{
    if (!is_web_page(file))
        return { copy_of(file, category) };
    auto page = real_name(file);
    std::string name(last_component(page));
    auto& [files, suffixes, steps_up] = files_of(page);
    if (files.empty())
        return { copy_of(page, category) };
    auto own_folder = '/' + name.substr(0, name.rfind('.'));
    auto around = folder_of(page);
    for (int i = 0; i < steps_up; ++i)
        around = folder_of(around);
    for (auto& file : files)
        while (!is_in_folder(around, file))
            around = folder_of(around);
    Copies copies { copy_of(page, category, own_folder + folder_of(page).substr(around.size())) };
    for (auto& file : files)
        copies.push_back(copy_of(file, category, own_folder + folder_of(file).substr(around.size())));
    return copies;
}

// All or none of them. No two files come to one place, nor one where another has to stay.
bool ConsolidationPlan::bring(const Copies& copies)
{
    auto place_of = [](const PlannedCopy& copy) { return copy.folder + '/' + name_key(copy.name); };
    for (auto& copy : copies) {
        auto other = m_draft.copy_sources.find(place_of(copy));
        if (m_held.contains(copy.name) || (other != m_draft.copy_sources.end() && other->second != copy.source))
            return false;
    }
    for (auto& copy : copies)
        if (m_draft.copy_sources.emplace(place_of(copy), copy.source).second)
            m_draft.copies.push_back(copy);
    return true;
}

// What can't lie elsewhere comes in the place of the link behind which it is found.
void ConsolidationPlan::replace_link(const std::string& file)
{
    auto link = m_held.has_all() ? std::string() : link_to(file);
    if (auto& own = own_name(file); link.empty() || !(own.empty() || own == link)) {
        if (own.empty())
            m_draft.refused.insert(file);
        return leave(file);
    }
    auto add = [&](const std::string& needed) {
        PlannedCopy copy { std::string(last_component(needed)), 0, real_name(needed), folder_of(needed) };
        auto [other, is_new] = m_draft.copy_sources.emplace(copy.folder + '/' + name_key(copy.name), copy.source);
        if (other->second != copy.source)
            m_draft.rivals.insert(copy.name);
        if (is_new)
            m_draft.copies.push_back(std::move(copy));
    };
    m_draft.replaced_links.insert(link);
    add(file);
    if (is_web_page(file))
        std::ranges::for_each(files_of(file).named, add);
}

// ---- what else is needed ------------------------------------------------------------------------------------------------

void ConsolidationPlan::keep(const std::string& own)
{
    m_draft.kept.insert(own);
    if (!is_web_page(own) || !m_draft.staying.insert(own).second)      // where it is, with all that it names
        return;
    m_draft.first_pages.insert(own);
    for (auto& file : files_of(own).named)
        if (m_draft.staying.insert(file).second) {
            if (!link_to(file).empty())
                replace_link(file);
            else
                m_draft.kept.insert(file);
        }
}

// Scripts put names together, and nobody else can tell them: all in a page's folder may be meant. In the project folder itself, and where
// a page leads out of its own, it is what has the suffix of such a name.
void ConsolidationPlan::keep_for_scripts()
{
    std::unordered_set<std::string> folders, suffixes;
    for (auto& file : m_draft.staying)
        if (is_web_page(file) && folder_of(file) != m_root)
            folders.insert(folder_of(file));
    for (auto& page : m_draft.first_pages)
        if (auto& files = files_of(page); folder_of(page) == m_root || files.steps_up > 0)
            suffixes.insert(files.open_suffixes.begin(), files.open_suffixes.end());
    for (auto& file : m_own_files)
        if (!m_draft.replaced_links.contains(file) && !m_draft.given_up.contains(file)
            && (suffixes.contains(name_key(suffix_of(file)))
                || std::ranges::any_of(folders, [&](auto& folder) { return is_in_folder(folder, file); }))) {
            m_draft.kept.insert(file);
            m_draft.staying.insert(file);
        }
}

// What is found behind a link to a folder is copied, and the link itself isn't needed any more. So is what lies in the project's search
// folders.
void ConsolidationPlan::keep_used()
{
    for (auto& file : m_used) {
        auto& own = own_name(file);
        if (m_draft.given_up.contains(file) || m_draft.given_up.contains(own))
            continue;
        if (!own.empty())
            keep(own);
        else if (m_aim != Consolidation::SNAPSHOT && m_names.is_in_named_folder(file) && !link_to(file).empty())
            leave(file);      // a whole library, perhaps
        else if (auto* category = project_categoryforname(file); m_index->holds(path_findid(folder_of(file)))
                 && (!category || m_held.contains(file) || !bring(copies_for(file, category))))
            replace_link(file);
    }
    for (auto& file : m_brought)
        if (auto* category = project_categoryforname(file))
            bring(copies_for(file, category));
}

// ---- the plan -----------------------------------------------------------------------------------------------------------

void ConsolidationPlan::make_plan()
{
    m_draft = { .kept = m_lasting_links };
    for (auto& planned : m_items)
        place(planned);
    keep_used();
    keep_for_scripts();
    std::erase_if(m_draft.copies, [&](auto& copy) {      // a link may also lead to files that stay
        auto place = copy.folder + '/' + copy.name, link = link_to(place);
        if (link == place && real_name(link) == copy.source)
            m_draft.replaced_links.insert(link);
        bool stays =
            !link.empty() && (m_draft.kept.contains(link) || !(m_draft.replaced_links.contains(link) || gives_way(link)));
        if (stays)
            m_draft.refused.insert(copy.source);
        return stays;
    });
    for (auto& file : m_own_files)
        if (!m_draft.kept.contains(file)
            && (m_draft.replaced_links.contains(file) || !(m_missing_patcher || m_held.contains(file) || !may_go(file))))
            m_draft.leftovers.insert(file);
    for (auto& file : m_present)
        if (auto name = file.full_name(); !m_draft.leftovers.contains(name)) {
            auto wanted = m_draft.wanted.find(name);
            bool moves = wanted != m_draft.wanted.end() && !m_draft.staying.contains(name)
                && file.folder != category_folder(*wanted->second);
            m_draft.listing.push_back({ file.folder, file.name, moves ? wanted->second : nullptr });
        }
    m_draft.plan = plan_folder(m_draft.listing, category_folder(project_patchercategory()));
    choose_pins();
}

bool ConsolidationPlan::may_go(const std::string& file) const { return !m_may_go || m_may_go->contains(file); }

// Whether a file that isn't needed is set aside for one that is.
bool ConsolidationPlan::gives_way(const std::string& file)
{
    if (m_aim == Consolidation::SNAPSHOT)
        m_may_go->insert(file);
    return may_go(file);
}

FileNames ConsolidationPlan::unneeded() const
{
    auto unneeded = m_draft.leftovers;
    std::erase_if(unneeded, [this](auto& file) { return m_draft.replaced_links.contains(file); });
    return unneeded;
}

// One that lies where look-ups begin needs no pin.
void ConsolidationPlan::choose_pins()
{
    std::unordered_map<std::string, std::string> targets;
    for (auto* file : m_draft.plan.moves)
        targets[file->full_name()] = category_folder(*file->category);
    for (auto& [item, file, is_local, path, elsewhere] : m_items) {
        auto own = name_of(file);
        if (t_pathid pin = item->path; pin != 0 && m_draft.wanted.contains(own)) {
            auto target = targets.find(own);
            auto folder = target == targets.end() ? full_name_in(pin, "") : target->second;
            bool is_first = folder_of(folder) == m_root && is_category_folder_of(last_component(folder), file.name);
            path = is_first ? t_pathid(0) : path_newid(folder);
        }
    }
}

std::vector<FileMove> ConsolidationPlan::all_moves() const
{
    auto moves = moves_of(m_draft.plan, m_root);
    for (auto& file : m_draft.leftovers)
        moves.push_back({ file, {} });
    for (auto& copy : m_draft.copies)
        moves.push_back({ copy.collective ? std::string() : copy.source, copy.folder + '/' + copy.name, true });
    return moves;
}

// ---- the check ----------------------------------------------------------------------------------------------------------

// A copy can't come where a file stays, or another in the place of a link.
bool ConsolidationPlan::hold_blocked()
{
    auto place_of = [](const std::string& folder, std::string_view name) { return folder + '/' + name_key(name); };
    std::unordered_map<std::string, std::string> staying;      // by the keys of their names
    for (auto& file : m_own_files)
        if (!m_draft.leftovers.contains(file))
            staying[place_of(folder_of(file), last_component(file))] = file;
    for (auto* file : m_draft.plan.moves)
        staying.erase(place_of(file->folder, file->name));
    for (auto* file : m_draft.plan.moves)
        staying[place_of(category_folder(*file->category), file->name)] = file->full_name();
    bool has_changed = false;
    for (auto& name : m_draft.rivals)
        has_changed |= m_held.add_name(name);
    for (auto& copy : m_draft.copies) {
        auto present = copy.folder + '/' + copy.name;
        auto other = staying.find(place_of(copy.folder, copy.name));
        if (other == staying.end() || (!copy.collective && is_plain_file(present) && have_same_bytes(copy.source, present)))
            continue;
        bool is_needed = m_draft.kept.contains(other->second) || may_go(other->second);
        has_changed |= !is_needed && gives_way(other->second) ? true : m_held.add_name(copy.name);
    }
    return has_changed;
}

// False when nobody would lose anything.
bool ConsolidationPlan::hold_lost()
{
    std::unordered_map<const t_projectitem*, const PlannedItem*> planned;
    for (auto& item : m_items)
        planned[item.item] = &item;
    ItemList items;
    for (auto* item : m_files.items.all()) {
        auto found = planned.find(item);      // one that is missing has none
        ItemSettings settings { .name = item->name, .kind = item->kind, .is_explicit = item->is_explicit };
        settings.path = found == planned.end() ? item->path.load() : found->second->path;
        settings.is_local = found == planned.end() ? item->is_local.load() : found->second->is_local;
        items.insert(std::make_unique<t_projectitem>(settings), *item->category, -1);
    }
    auto lost = m_names.lost_names(all_moves(), items);
    if (!lost.empty() && !bring_lost(lost))
        m_held.add(lost);
    return !lost.empty();
}

// A patcher that comes from elsewhere brings what lies beside it there.
bool ConsolidationPlan::bring_lost(const std::vector<LostName>& lost)
{
    bool has_changed = false;
    for (auto& name : lost)
        if (m_aim != Consolidation::GLOBAL && !name.movers.empty() && own_name(name.file).empty() && !m_held.contains(name.file))
            has_changed |= m_brought.insert(name.file).second;
    return has_changed;
}
