#include "docs/project_files/name_check.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/name_pattern.h"
#include "docs/project_files/named_files.h"
#include "docs/project_files/project_around.h"
#include "docs/project_files/safe_files.h"
#include "files/formats/file_types.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/asking.h"
#include "files/search/search_path.h"

namespace {

constexpr uint32_t patcher_texts[] { kiv::file_type("JSON"), kiv::file_type("TEXT") };

std::string base_of(std::string_view name)
{
    auto key = name_key(last_component(name));
    return key.substr(0, key.size() - suffix_of(key).size());
}

bool is_patcher_file(const std::string& name) { return project_categoryforname(name) == &project_patchercategory(); }

// Whether the file may be a text that tells which files are to be played. Many such texts have no suffix.
bool may_name_files(const std::string& file)
{
    auto* category = project_categoryforname(file);
    return !is_projects_own_file(last_component(file))
        && (!category || (category != project_categorynamed("media") && category != project_categorynamed("externals")));
}

// A file's name with this many folders before it.
std::string_view end_of_way(std::string_view way, ptrdiff_t folders)
{
    size_t slash = way.size();
    do
        slash = way.rfind('/', slash - 1);
    while (slash != way.npos && folders-- > 0);
    return way.substr(slash + 1);      // all of it behind npos
}

}

NameCheck::NameCheck(const ProjectFiles& files, t_pathid project_folder)
    : m_files(files)
    , m_folder(project_folder)
    , m_root(full_name_in(project_folder, ""))
{
    std::unordered_set<std::string> known_folders;
    for (auto& file : files.search_cache.files()) {
        m_names.add(file.name);
        if (auto name = full_name_in(file.path, file.name); is_in_folder(m_root, name)) {
            m_ways.push_back(name_key(name.substr(m_root.size() + 1)));
            for (auto folder = folder_of(name); folder != m_root && known_folders.insert(folder).second;
                 folder = folder_of(folder))
                m_folders_there.emplace(name_key(last_component(folder)), folder);
            m_bases_there.insert(name_key(folder_of(name)) + '/' + base_of(name));
            m_files_there.insert(std::move(name));
        }
    }
    for (auto* item : files.items.all())
        m_names.add(item->name->name);
    if (auto actions = m_root + '/' + open_actions_name; is_plain_file(actions))
        add_document(actions);
    auto own = files.project ? object_attr_getsym(files.project, sym::name)->name + std::string(project_suffix) : std::string();
    for (auto& document : FolderContents(m_root).files)
        if (is_project_document(document) && name_key(document) != name_key(own))
            for (auto* item : m_others.emplace_back(std::make_unique<ClosedProject>(project_folder, document))->items.all())
                m_names.add(item->name->name);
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
    if (!is_new)
        return known->second;
    bool has_gaps = is_patcher(patcher);      // nobody fills those of a text
    auto text = has_gaps ? words_in_patcher(patcher) : words_in_text(patcher);
    auto add = [&](const std::string& word) -> Word& {
        auto& made = has_gaps ? names_made_from(word) : m_none;
        return known->second.emplace_back(word, name_key(last_component(word)), base_of(word), made);
    };
    for (auto& word : text.words) {
        auto& added = add(word);
        added.folders = folders_named(word, has_gaps);
        if (has_gaps && added.folders.empty() && added.made.empty())
            added.folders = folders_written_to(word);
    }
    for (auto& word : text.of_files)
        if (!text.words.contains(word))
            add(word);
    m_page_files[patcher] = std::move(text.files_of_page);
    return known->second;
}

bool NameCheck::is_patcher(const std::string& file) const { return is_patcher_file(file) || m_documents.contains(file); }

// Those of "takes/new.wav" while there is no such file.
std::vector<std::string> NameCheck::folders_written_to(std::string_view word) const
{
    size_t slash = word.find_last_of("/\\");
    auto folders = slash == word.npos ? std::vector<std::string>() : folders_named(word.substr(0, slash), false);
    bool is_there = std::ranges::any_of(
        folders, [&](auto& folder) { return m_bases_there.contains(name_key(folder) + '/' + base_of(word.substr(slash + 1))); });
    return is_there ? std::vector<std::string>() : folders;
}

// By its full name, or by the end of that, from wherever it may be meant. The project folder itself and those around it hold everything.
std::vector<std::string> NameCheck::folders_named(std::string_view word, bool has_gaps) const
{
    auto way = with_slashes(word);
    if (is_full_name(way)) {
        bool is_inside = is_in_folder(m_root, way);
        auto root = is_inside ? m_root : real_name(m_root), folder = is_inside ? way : real_name(way);
        if (!is_in_folder(root, folder))
            return {};
        way = folder.substr(root.size());
    }
    while (way.starts_with("./") || way.starts_with("../") || way.starts_with('/'))
        way.erase(0, way.find('/') + 1);
    while (way.ends_with('/'))
        way.pop_back();
    auto key = name_key(way);
    std::vector<std::string> named;
    if (NamePattern pattern(has_gaps ? key : std::string()); pattern.has_gaps()) {
        for (auto& [name, folder] : m_folders_there)
            if (auto own = name_key(folder); pattern.fits(end_of_way(own, std::ranges::count(key, '/'))))
                named.push_back(folder);
        return named;
    }
    auto [first, last] = m_folders_there.equal_range(std::string(last_component(key)));
    for (auto at = first; at != last; ++at)
        if (name_key(at->second).ends_with('/' + key))
            named.push_back(at->second);
    return named;
}

std::vector<std::string> NameCheck::files_below(const std::string& folder) const
{
    std::vector<std::string> files;
    for (auto at = m_files_there.lower_bound(folder + '/'); at != m_files_there.end() && at->starts_with(folder + '/'); ++at)
        files.push_back(*at);
    return files;
}

const std::vector<std::string>& NameCheck::names_made_from(const std::string& word)
{
    auto [known, is_new] = m_made.try_emplace(word);
    auto& names = known->second;
    if (!is_new)
        return names;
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

// A patcher of the search path may name the project's files, but none of the program's own does. It is found by its own name as well, when
// the folder before that isn't there.
bool NameCheck::means_foreign_patcher(const std::string& word)
{
    auto [known, is_new] = m_foreign_patchers.try_emplace(word);
    if (!is_new)
        return known->second;
    auto is_foreign = [](const std::string& name) {
        FoundFile own;
        auto found = locate_own_file(name, patcher_texts, own) ? std::nullopt : project_globallookup(name, patcher_texts);
        return found && is_patcher_file(found->name) && !is_collective(found->path);
    };
    std::string file(last_component(word));
    return known->second = is_foreign(word) || (file != word && is_foreign(file));
}

// A text there may name them as well.
bool NameCheck::means_foreign_text(const std::string& word)
{
    auto [known, is_new] = m_foreign_texts.try_emplace(word);
    if (!is_new)
        return known->second;
    FoundFile own;
    auto found = locate_own_file(word, {}, own) ? std::nullopt : project_globallookup(word);
    return known->second = found && !is_collective(found->path) && name_key(found->name) == name_key(last_component(word))
        && may_name_files(found->name);
}

void NameCheck::add_questions(const Word& word, const Names& names, Questions& questions)
{
    auto& own = formats_of_suffix(suffix_of(word.key));
    bool is_there = names.keys.contains(word.key);
    if (is_there)
        questions.insert({ word.text });
    auto found = names.formats_by_base.find(own.empty() ? word.key : word.base);
    if (found == names.formats_by_base.end())
        return;
    for (auto* format : found->second)
        if (own.empty() && format->flags & FORMAT_HIDDEN)      // which some boxes complete themselves
            questions.insert({ word.text + format->suffix->name });
        else if (own.empty())
            questions.insert({ word.text, { format->type } });
        else if (!is_there && format->kind == own.front()->kind)      // "take.wav" stands for "take.aif" as well
            questions.insert({ word.text, { own.front()->type, format->type } });
}

// Only names of known files are asked for: those of the project, and those beside patchers from elsewhere.
NameCheck::Questions NameCheck::questions_of(const Stand& stand)
{
    auto [known, is_new] = m_questions.try_emplace(stand.patcher);
    if (is_new)
        for (auto& word : words_in(stand.patcher)) {
            add_questions(word, m_names, known->second);
            for (auto& name : word.made)
                known->second.insert({ name });
            // A long text has many words that name nothing. The search path knows that without a look at the disk.
            auto own_name = word.text.substr(word.text.find_last_of("/\\:") + 1);
            if ((own_name == word.text || !is_patcher(stand.patcher)) && (own_name.empty() || !project_globallookup(own_name)))
                continue;
            if (means_foreign_patcher(word.text))
                known->second.insert({ word.text, { std::begin(patcher_texts), std::end(patcher_texts) } });
            else if (means_foreign_text(word.text))
                known->second.insert({ word.text });
        }
    auto questions = known->second;
    for (t_pathid folder : stand.now.all_folders())
        if (!is_in_folder(m_root, full_name_in(folder, "")))
            for (auto& word : words_in(stand.patcher))
                add_questions(word, names_beside(folder), questions);
    return questions;
}

// A folder that a plan makes belongs to the project around it.
const Place& NameCheck::place_of_folder(t_pathid folder)
{
    auto [known, is_new] = m_places.try_emplace(folder);
    if (is_new) {
        auto there = full_name_in(folder, "");
        while (there.size() > 1 && !is_folder(there))
            there = folder_of(there);
        known->second = { folder, project_folderaround(path_newid(there), take_folder_reports()) };
    }
    return known->second;
}

const Asker& NameCheck::asker_at(const Surroundings& place)
{
    auto [known, is_new] = m_askers.try_emplace({ place.folders, place.document });
    if (is_new) {
        std::vector<Place> around;
        for (t_pathid folder : place.all_folders())
            around.push_back(place_of_folder(folder));
        known->second = asker_in(around, place_of_folder(place.document), m_files.project);
    }
    return known->second;
}

std::vector<t_pathid> NameCheck::Surroundings::all_folders() const
{
    auto all = folders;
    if (std::ranges::find(all, document) == all.end())
        all.push_back(document);
    return all;
}

// Each folder is asked once, as the innermost one that it is. One of the project's is left out when it would answer as the project does,
// or as a folder further in: there would be no end of ways through patchers that stand in each other.
NameCheck::Surroundings NameCheck::place_in(const RivalFiles& rivals, const Surroundings* around, const std::string& patcher)
{
    t_pathid own = path_newid(folder_of(patcher));
    if (!around)
        return { {}, own, own };
    std::vector<t_pathid> folders { own };
    std::ranges::remove_copy(around->folders, std::back_inserter(folders), own);
    std::unordered_set<std::string_view> answered;
    bool is_projects = is_in_folder(m_root, full_name_in(around->document, ""));
    bool project_answers =
        place_of_folder(around->document).project == m_folder;      // else the first of its folders has it asked
    auto is_needed = [&](t_pathid folder) {
        bool is_needed = !is_projects || place_of_folder(folder).project != m_folder || !std::exchange(project_answers, true);
        if (auto found = rivals.find(folder); found != rivals.end())
            for (auto& name : found->second)
                is_needed |= answered.insert(name).second;
        return is_needed;
    };
    Surroundings place { {}, around->document, around->document };
    for (t_pathid folder : folders)
        if (folder == place.document || is_needed(folder))
            place.folders.push_back(folder);
    if (!place.folders.empty() && place.folders.back() == place.document)
        place.folders.pop_back();
    // Of "folder/take.wav" without such a folder, the document's own one alone answers with its "take.wav".
    auto beside = rivals.find(place.document);
    bool answers_alone =
        beside != rivals.end() && std::ranges::any_of(beside->second, [](auto& way) { return way.find('/') == way.npos; });
    bool is_further_in = std::ranges::find(place.folders, place.document) != place.folders.end();
    if (!is_further_in && place.document != m_folder && !answers_alone && !is_needed(place.document))
        place.needed_document = 0;
    return place;
}

// Of names that the project finds in several folders, or looks for elsewhere.
NameCheck::RivalFiles NameCheck::rivals_in(SearchCache& cache, const ItemList& items) const
{
    auto files = cache.files();
    std::unordered_map<std::string, t_pathid> folders;
    std::unordered_set<std::string> bases;
    for (auto& file : files)
        if (auto base = base_of(file.name); folders.try_emplace(base, file.path).first->second != file.path)
            bases.insert(base);
    for (auto* item : items.all())
        if (!item->is_local || item->path != 0)
            bases.insert(base_of(item->name->name));
    RivalFiles rivals;
    for (auto& file : files)
        if (bases.contains(base_of(file.name)))
            for (auto folder = full_name_in(file.path, ""), way = name_key(file.name); is_in_folder(m_root, folder);
                 way = name_key(last_component(folder)) + '/' + way, folder = folder_of(folder))
                rivals[path_findid(folder)].push_back(way);
    return rivals;
}

bool NameCheck::is_same_file(const std::string& before, const std::string& after)
{
    if (before == after)
        return true;
    auto [known, is_new] = m_equal.try_emplace({ before, after });
    if (is_new)
        known->second = show_the_same(before, after);
    return known->second;
}

// ---- following the patchers ---------------------------------------------------------------------------------------------

class NameCheck::Walk {
public:
    // For the project itself, or for another whose document lies in its folder. Without planned items there is no plan.
    Walk(NameCheck& check, const ProjectFiles& project, const std::vector<FileMove>& moves, const ItemList* planned_items);

    std::vector<LostName> lost;
    std::unordered_set<std::string> used;

private:
    struct Answer {
        std::string now, then, then_from;      // full names; the last is of what lies there now
    };

    struct Visit {
        const Stand* stand;
        size_t around;      // the number of the one in which it stands, or by which it is read
        bool moves;
    };

    void ask_for_items();
    void ask_for_documents();
    void visit(size_t number);
    std::string found_by(const Asker& asker, const Question& question);
    Answer answer(const Asker& now, const Asker& then, const Question& question);
    void follow(const Question& question, const Answer& answer, size_t asker);
    void follow_text(const std::string& text, size_t asker);
    void follow_folder(const std::string& folder, size_t asker);
    void ask_for_folder(const std::string& name, const Asker& now, const Asker& then, size_t asker);
    std::vector<std::string> movers_around(size_t asker) const;
    void stay(const std::string& file, size_t asker);
    std::string new_name(const std::string& file);

    static constexpr size_t nobody = SIZE_MAX, most_visits = 10000;

    NameCheck& m_check;
    const ProjectFiles m_project;
    const ItemList* m_planned_items;
    SearchCache m_planned_cache;
    const RivalFiles m_present_rivals, m_planned_rivals;
    const uint32_t m_renewals = take_folder_reports();
    std::unordered_map<std::string, std::string> m_sources, m_targets;
    std::unordered_multimap<std::string, std::string> m_arrivals;      // what comes to a folder from others of the project
    std::unordered_set<std::string> m_touched;                         // bases of names
    std::set<Stand> m_known;
    std::vector<Visit> m_visits;
    std::set<std::pair<std::string, Surroundings>> m_known_folders;      // with who has asked for their files
};

NameCheck::Walk::Walk(
    NameCheck& check, const ProjectFiles& project, const std::vector<FileMove>& moves, const ItemList* planned_items)
    : m_check(check)
    , m_project(project)
    , m_planned_items(planned_items)
    , m_planned_cache(project.search_cache, moves)
    , m_present_rivals(check.rivals_in(project.search_cache, project.items))
    , m_planned_rivals(planned_items ? check.rivals_in(m_planned_cache, *planned_items) : m_present_rivals)
{
    for (auto& [from, to, is_copy] : moves) {
        if (!to.empty())
            m_sources[to] = from;
        m_touched.insert(base_of(from));
        m_touched.insert(base_of(to));
        if (is_copy) {
            m_check.m_names.add(last_component(to));
            continue;
        }
        m_targets[from] = to;
        if (!to.empty())
            m_arrivals.emplace(folder_of(to), from);
    }
    m_check.m_questions.clear();      // they were made without the names of these copies
    for (auto* item : planned_items ? planned_items->all() : std::vector<t_projectitem*>())
        if (auto* present = project.items.find(item->name->name);
            present && (present->path != item->path || present->is_local != item->is_local))
            m_touched.insert(base_of(item->name->name));
    ask_for_items();
    ask_for_documents();
    for (size_t i = 0; i < m_visits.size(); ++i) {
        if (i == most_visits + m_check.m_files_there.size()) {
            lost = { { {}, check.m_root } };      // nobody can tell
            return;
        }
        visit(i);
    }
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
        PlannedProject as_it_is(
            m_check.m_files, m_project.items, m_project.search_cache);      // folders that it knows needn't be read
        answer.now = found_by(now, question);
    }
    if (answer.now.empty() || !m_planned_items) {
        answer.then = answer.then_from = answer.now;
        return answer;
    }
    PlannedProject plan(m_check.m_files, *m_planned_items, m_planned_cache);
    answer.then = found_by(then, question);
    auto source = m_sources.find(answer.then);
    answer.then_from = source == m_sources.end() ? answer.then : source->second;
    return answer;
}

void NameCheck::Walk::ask_for_items()
{
    const Asker project { .document = m_check.m_folder, .project = m_check.m_files.project };
    for (auto* item : m_project.items.all()) {
        Question question { item->name->name };
        follow(question, answer(project, project, question), nobody);
    }
}

void NameCheck::Walk::ask_for_documents()
{
    for (auto& patcher : m_check.m_documents)
        follow({}, { patcher, new_name(patcher), patcher }, nobody);
}

// Empty for a file that goes, or that lies behind a link that does. A copy of the same may come in its place.
std::string NameCheck::Walk::new_name(const std::string& file)
{
    auto target = m_targets.find(file);
    for (auto folder = folder_of(file); target == m_targets.end() && folder.size() > m_check.m_root.size();
         folder = folder_of(folder))
        target = m_targets.find(folder);
    if (target == m_targets.end())
        return file;
    auto source = m_sources.find(file);
    return source != m_sources.end() && m_check.is_same_file(file, source->second) ? file : target->second;
}

std::vector<std::string> NameCheck::Walk::movers_around(size_t asker) const
{
    std::vector<std::string> movers;
    for (size_t number = asker; number != nobody; number = m_visits[number].around)
        if (m_visits[number].moves)
            movers.push_back(m_visits[number].stand->patcher);
    return movers;
}

// A name that meant nothing may mean something then.
void NameCheck::Walk::follow(const Question& question, const Answer& answer, size_t asker)
{
    auto& [now, then, then_from] = answer;
    if (now.empty())
        return;
    used.insert(now);
    if (!m_check.is_same_file(now, then_from)) {
        lost.push_back({ question.name, now, m_touched.contains(base_of(question.name)), movers_around(asker) });
    } else if (m_check.is_patcher(now)) {
        auto* around = asker == nobody ? nullptr : m_visits[asker].stand;
        Stand stand { now, m_check.place_in(m_present_rivals, around ? &around->now : nullptr, now),
            m_check.place_in(m_planned_rivals, around ? &around->then : nullptr, then) };
        if (auto [known, is_new] = m_known.insert(std::move(stand)); is_new)
            m_visits.push_back({ &*known, asker, folder_of(now) != folder_of(then) });
    } else if (may_name_files(now)) {
        follow_text(now, asker);
    }
}

// Its words are the names that whoever reads it looks for.
void NameCheck::Walk::follow_text(const std::string& text, size_t asker)
{
    const Surroundings project { {}, m_check.m_folder, m_check.m_folder };
    auto* around = asker == nobody ? nullptr : m_visits[asker].stand;
    auto [known, is_new] = m_known.insert({ text, around ? around->now : project, around ? around->then : project });
    if (is_new)
        m_visits.push_back({ &*known, asker, false });
}

// Only as long as nobody else's file comes there, either: a box may number what it finds.
void NameCheck::Walk::follow_folder(const std::string& folder, size_t asker)
{
    if (!m_known_folders.emplace(folder, m_visits[asker].stand->now).second)
        return;
    m_check.m_named_folders.insert(folder);
    for (auto& file : m_check.files_below(folder))
        stay(file, asker);
    auto [first, last] = m_arrivals.equal_range(folder);
    for (auto at = first; at != last; ++at)
        if (folder_of(at->second) != folder)
            lost.push_back({ std::string(last_component(at->second)), at->second, true });
}

// A folder stays, but a patcher that moves may find another of this name, or none.
void NameCheck::Walk::ask_for_folder(const std::string& name, const Asker& now, const Asker& then, size_t asker)
{
    auto movers = movers_around(asker);
    if (movers.empty())
        return;
    auto found = answer(now, then, { name, { folder_type } });
    if (found.now != found.then)
        lost.push_back({ name, found.now, false, std::move(movers) });
}

void NameCheck::Walk::stay(const std::string& file, size_t asker)
{
    if (new_name(file) == file)
        follow({}, { file, file, file }, asker);
    else
        lost.push_back({ std::string(last_component(file)), file, true });
}

void NameCheck::Walk::visit(size_t number)
{
    auto& stand = *m_visits[number].stand;
    auto &now = m_check.asker_at(stand.now), &then = m_check.asker_at(stand.then);
    for (auto& question : m_check.questions_of(stand))
        follow(question, answer(now, then, question), number);
    for (auto& word : m_check.words_in(stand.patcher)) {
        if (size_t slash = word.text.find_last_of("/\\"); slash != word.text.npos && m_check.is_patcher(stand.patcher))
            if (auto folder = word.text.substr(0, slash); !m_check.folders_named(folder, false).empty())
                ask_for_folder(folder, now, then, number);      // in which a file may be written
        for (auto& folder : word.folders) {
            follow_folder(folder, number);
            for (auto& name :
                { word.text, std::string(end_of_way(folder, std::ranges::count(word.text, '/'))) })      // with gaps
                ask_for_folder(name, now, then, number);
        }
    }
    for (auto& file : m_check.m_page_files[stand.patcher])      // its pictures stay with it
        if (may_name_files(file))
            follow_text(file, number);
}

// ---- answers ------------------------------------------------------------------------------------------------------------

std::unordered_set<std::string> NameCheck::used_files()
{
    std::unordered_set<std::string> used;
    auto add = [&](const ProjectFiles& project) {
        Walk walk(*this, project, {}, nullptr);
        m_is_endless |= !walk.lost.empty();
        used.merge(walk.used);
    };
    add(m_files);
    for (auto& other : m_others)
        add({ other->items, other->search_cache });
    return used;
}

bool NameCheck::is_in_named_folder(const std::string& file) const
{
    return std::ranges::any_of(m_named_folders, [&](auto& folder) { return is_in_folder(folder, file); });
}

std::vector<LostName> NameCheck::lost_names(const std::vector<FileMove>& moves, const ItemList& items)
{
    if (m_is_endless)
        return { { {}, m_root } };
    auto lost = std::move(Walk(*this, m_files, moves, &items).lost);
    for (auto& other : m_others)
        if (lost.empty())
            lost = std::move(Walk(*this, { other->items, other->search_cache }, moves, &other->items).lost);
    return lost;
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
    if (m_files.size() != count)
        return;
    m_has_all = true;
    for (auto& name : lost)
        for (auto& mover : name.movers)      // a copy of it may have come elsewhere
            m_has_all &= !add_name(mover);
}

bool HeldFiles::add_name(std::string_view name) { return m_bases.insert(base_of(name)).second; }

bool HeldFiles::contains(const std::string& file) const
{
    return m_has_all || m_files.contains(file) || m_bases.contains(base_of(file));
}
