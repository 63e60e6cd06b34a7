#include "docs/project_files/name_check.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "docs/project_files/folder_rules.h"
#include "docs/project_files/name_pattern.h"
#include "docs/project_files/named_files.h"
#include "docs/project_files/project_around.h"
#include "docs/project_files/safe_files.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/asking.h"
#include "files/search/search_path.h"

namespace {

constexpr uint32_t patcher_texts[] { kiv::file_type("JSON"), kiv::file_type("TEXT") };

std::string folder_of(const std::string& full_name) { return full_name.substr(0, full_name.rfind('/')); }

std::string base_of(std::string_view name)
{
    auto key = name_key(last_component(name));
    return key.substr(0, key.size() - suffix_of(key).size());
}

bool is_patcher_file(const std::string& name) { return project_categoryforname(name) == &project_patchercategory(); }

// A file's name with this many folders before it.
std::string_view end_of_way(std::string_view way, ptrdiff_t folders)
{
    size_t slash = way.size();
    do
        slash = way.rfind('/', slash - 1);
    while (slash != way.npos && folders-- > 0);
    return way.substr(slash + 1);      // all of it behind npos
}

// Each folder is asked once, as the innermost one that it is.
NameCheck::Surroundings place_in(const NameCheck::Surroundings* around, const std::string& patcher)
{
    t_pathid folder = path_newid(folder_of(patcher));
    NameCheck::Surroundings place { { folder }, around ? around->document : folder };
    if (around)
        std::ranges::remove_copy(around->folders, std::back_inserter(place.folders), folder);
    return place;
}

// A folder that a plan makes belongs to the project around it.
Place place_of_folder(t_pathid folder, uint32_t renewals)
{
    auto there = full_name_in(folder, "");
    while (there.size() > 1 && !is_folder(there))
        there = folder_of(there);
    return { folder, project_folderaround(path_newid(there), renewals) };
}

}

NameCheck::NameCheck(const ProjectFiles& files, t_pathid project_folder)
    : m_files(files)
    , m_folder(project_folder)
    , m_root(full_name_in(project_folder, ""))
{
    for (auto& file : files.search_cache.files()) {
        m_names.add(file.name);
        if (auto name = full_name_in(file.path, file.name); is_in_folder(m_root, name))
            m_ways.push_back(name_key(name.substr(m_root.size() + 1)));
    }
    for (auto* item : files.items.all())
        m_names.add(item->name->name);
    if (auto actions = m_root + '/' + open_actions_name; is_plain_file(actions))
        add_document(actions);
}

// ---- names that a patcher may ask for -----------------------------------------------------------------------------------

void NameCheck::Names::add(std::string_view file)
{
    auto& formats = formats_of_suffix(suffix_of(file));
    if (!formats.empty())
        formats_by_base[base_of(file)].insert(formats.begin(), formats.end());
    keys.insert(name_key(file));
}

const std::vector<NameCheck::Word>& NameCheck::words_in(const std::string& patcher)
{
    auto [known, is_new] = m_words.try_emplace(patcher);
    if (is_new)
        for (auto& word : words_in_patcher(patcher))
            known->second.push_back({ word, name_key(last_component(word)), base_of(word), names_made_from(word) });
    return known->second;
}

std::vector<std::string> NameCheck::names_made_from(const std::string& word) const
{
    std::vector<std::string> names;
    NamePattern pattern(name_key(word));
    if (!pattern.has_gaps())
        return names;
    for (auto& way : m_ways) {
        auto name = end_of_way(way, std::ranges::count(word, '/'));
        if (pattern.fits(name) || pattern.fits(name.substr(0, name.size() - suffix_of(name).size())))
            names.emplace_back(name);
    }
    return names;
}

const NameCheck::Names& NameCheck::names_beside(t_pathid folder)
{
    auto [known, is_new] = m_beside.try_emplace(folder);
    if (is_new)
        for (auto& name : FolderContents(full_name_in(folder, "")).files)
            known->second.add(name);
    return known->second;
}

// A patcher of the search path may name the project's files, but none of the program's own does.
bool NameCheck::means_foreign_patcher(const std::string& word)
{
    auto [known, is_new] = m_foreign_patchers.try_emplace(word);
    if (FoundFile own; is_new && !locate_own_file(word, patcher_texts, own)) {
        auto found = project_globallookup(word, patcher_texts);
        known->second = found && is_patcher_file(found->name) && !is_collective(found->path);
    }
    return known->second;
}

// Only names of known files are asked for: those of the project, and those beside patchers from elsewhere.
std::set<NameCheck::Question> NameCheck::questions_of(const Stand& stand)
{
    std::vector<const Names*> known { &m_names };
    for (t_pathid folder : stand.now.folders)
        if (!is_in_folder(m_root, full_name_in(folder, "")))
            known.push_back(&names_beside(folder));
    std::set<Question> questions;
    for (auto& word : words_in(stand.patcher)) {
        for (auto& name : word.made)
            questions.insert({ name });
        auto& own = formats_of_suffix(suffix_of(word.key));
        for (auto* names : known) {
            bool is_there = names->keys.contains(word.key);
            if (is_there)
                questions.insert({ word.text });
            auto found = names->formats_by_base.find(own.empty() ? word.key : word.base);
            if (found == names->formats_by_base.end())
                continue;
            for (auto* format : found->second)
                if (own.empty() && format->flags & FORMAT_HIDDEN)      // which some boxes complete themselves
                    questions.insert({ word.text + format->suffix->name });
                else if (own.empty())
                    questions.insert({ word.text, { format->type } });
                else if (!is_there && format->kind == own.front()->kind)      // "take.wav" stands for "take.aif" as well
                    questions.insert({ word.text, { own.front()->type, format->type } });
        }
        if (means_foreign_patcher(word.text))
            questions.insert({ word.text, { std::begin(patcher_texts), std::end(patcher_texts) } });
    }
    return questions;
}

const Asker& NameCheck::asker_at(const Surroundings& place)
{
    auto [known, is_new] = m_askers.try_emplace(place);
    if (is_new) {
        uint32_t renewals = take_folder_reports();
        std::vector<Place> around;
        for (t_pathid folder : place.folders)
            around.push_back(place_of_folder(folder, renewals));
        known->second = asker_in(around, place_of_folder(place.document, renewals), m_files.project);
    }
    return known->second;
}

bool NameCheck::is_same_file(const std::string& before, const std::string& after)
{
    if (before == after)
        return true;
    auto [known, is_new] = m_equal.try_emplace({ before, after });
    if (is_new)
        known->second = have_same_bytes(before, after);
    return known->second;
}

// ---- following the patchers ---------------------------------------------------------------------------------------------

class NameCheck::Walk {
public:
    Walk(NameCheck& check, const std::vector<FileMove>& moves, const ItemList* items);

    std::vector<LostName> lost;
    std::unordered_set<std::string> used;

private:
    struct Answer {
        std::string now, then, then_from;      // full names; the last is of what lies there now
    };

    void ask_for_items();
    void ask_for_documents(const std::vector<FileMove>& moves);
    void visit(size_t number);
    std::string found_by(const Asker& asker, const Question& question);
    Answer answer(const Asker& now, const Asker& then, const Question& question);
    void follow(const Question& question, const Answer& answer, size_t asker);

    static constexpr size_t nobody = SIZE_MAX;

    NameCheck& m_check;
    const ItemList* m_items;      // null: there is no plan
    SearchCache m_planned_cache;
    const uint32_t m_renewals = take_folder_reports();
    std::unordered_map<std::string, std::string> m_sources;
    std::unordered_set<std::string> m_touched;      // bases of names
    std::set<Stand> m_known;
    std::vector<std::pair<const Stand*, size_t>> m_stands;      // with those around them
};

NameCheck::Walk::Walk(NameCheck& check, const std::vector<FileMove>& moves, const ItemList* items)
    : m_check(check)
    , m_items(items)
    , m_planned_cache(check.m_files.search_cache, moves)
{
    for (auto& [from, to, is_copy] : moves) {
        m_sources[to] = from;
        m_touched.insert(base_of(from));
        m_touched.insert(base_of(to));
        if (is_copy)
            m_check.m_names.add(last_component(to));
    }
    for (auto* item : items ? items->all() : std::vector<t_projectitem*>())
        if (auto* present = check.m_files.items.find(item->name->name);
            present && (present->path != item->path || present->is_local != item->is_local))
            m_touched.insert(base_of(item->name->name));
    ask_for_items();
    ask_for_documents(moves);
    for (size_t i = 0; i < m_stands.size(); ++i)
        visit(i);
}

std::string NameCheck::Walk::found_by(const Asker& asker, const Question& question)
{
    FoundFile found;
    bool is_there = locate_for(asker, question.name, question.types, found, m_renewals) && !is_collective(found.path);
    return is_there ? full_name_in(found.path, found.name) : std::string();
}

NameCheck::Walk::Answer NameCheck::Walk::answer(const Asker& now, const Asker& then, const Question& question)
{
    Answer answer;
    {
        auto& present = m_check.m_files;
        PlannedProject as_it_is(present, present.items, present.search_cache);      // folders that it knows needn't be read
        answer.now = found_by(now, question);
    }
    if (answer.now.empty() || !m_items) {
        answer.then = answer.then_from = answer.now;
        return answer;
    }
    PlannedProject plan(m_check.m_files, *m_items, m_planned_cache);
    answer.then = found_by(then, question);
    auto source = m_sources.find(answer.then);
    answer.then_from = source == m_sources.end() ? answer.then : source->second;
    return answer;
}

void NameCheck::Walk::ask_for_items()
{
    const Asker project { .document = m_check.m_folder, .project = m_check.m_files.project };
    for (auto* item : m_check.m_files.items.all()) {
        Question question { item->name->name };
        follow(question, answer(project, project, question), nobody);
    }
}

void NameCheck::Walk::ask_for_documents(const std::vector<FileMove>& moves)
{
    std::unordered_map<std::string, std::string> targets;
    for (auto& [from, to, is_copy] : moves)
        if (!is_copy)
            targets[from] = to;
    for (auto& patcher : m_check.m_documents) {
        auto target = targets.find(patcher);
        follow({}, { patcher, target == targets.end() ? patcher : target->second, patcher }, nobody);
    }
}

// A name that meant nothing may mean something then.
void NameCheck::Walk::follow(const Question& question, const Answer& answer, size_t asker)
{
    auto& [now, then, then_from] = answer;
    if (now.empty())
        return;
    used.insert(now);
    if (!m_check.is_same_file(now, then_from)) {
        LostName name { question.name, now, m_touched.contains(base_of(question.name)) };
        for (size_t number = asker; number != nobody; number = m_stands[number].second)
            if (auto& stand = *m_stands[number].first; stand.now.folders.front() != stand.then.folders.front())
                name.movers.push_back(stand.patcher);
        lost.push_back(std::move(name));
    } else if (is_patcher_file(now) || m_check.m_documents.contains(now)) {
        auto* around = asker == nobody ? nullptr : m_stands[asker].first;
        Stand stand { now, place_in(around ? &around->now : nullptr, now), place_in(around ? &around->then : nullptr, then) };
        if (auto [known, is_new] = m_known.insert(std::move(stand)); is_new)
            m_stands.emplace_back(&*known, asker);
    }
}

void NameCheck::Walk::visit(size_t number)
{
    auto& stand = *m_stands[number].first;
    auto &now = m_check.asker_at(stand.now), &then = m_check.asker_at(stand.then);
    for (auto& question : m_check.questions_of(stand))
        follow(question, answer(now, then, question), number);
}

// ---- answers ------------------------------------------------------------------------------------------------------------

std::unordered_set<std::string> NameCheck::used_files() { return std::move(Walk(*this, {}, nullptr).used); }

std::vector<LostName> NameCheck::lost_names(const std::vector<FileMove>& moves, const ItemList& items)
{
    return std::move(Walk(*this, moves, &items).lost);
}

void HeldFiles::add(const std::vector<LostName>& lost)
{
    size_t count = m_bases.size();
    for (auto& name : lost)
        if (name.is_touched)
            add_name(name.name);
    if (m_bases.size() != count)      // with these, other names may come back
        return;
    count = m_files.size();
    for (auto& name : lost)
        m_files.insert(name.movers.begin(), name.movers.end());
    m_holds_all = m_files.size() == count;
}

bool HeldFiles::add_name(std::string_view name) { return m_bases.insert(base_of(name)).second; }

bool HeldFiles::hold(const std::string& file) const
{
    return m_holds_all || m_files.contains(file) || m_bases.contains(base_of(file));
}
