#include "docs/project_files/needed_files.h"

#include "docs/project_files/named_files.h"
#include "docs/project_files/own_folders.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/asking.h"
#include "files/search/search_path.h"

static std::string folder_of(const std::string& full_name) { return full_name.substr(0, full_name.rfind('/')); }

static bool is_patcher_file(const FoundFile& file)
{
    return project_categoryforname(file.name) == &project_patchercategory() && !is_collective(file.path);
}

NeededFiles::NeededFiles(const ProjectFiles& files, t_pathid project_folder, const FolderListing& listing)
    : m_files(files)
    , m_project_folder(project_folder)
{
    auto root = full_name_in(project_folder, "");
    for (auto& file : listing) {
        auto key = name_key(file.name);
        if (project_categoryforname(file.name) == &project_patchercategory() && is_inner_projects(root, file.folder))
            for (auto& name : { key, key.substr(0, key.size() - suffix_of(key).size()) })
                m_inner_patchers.emplace(name, file.full_name());
        for (auto* format : formats_of_suffix(suffix_of(key)))
            m_listed_bases.emplace(key.substr(0, key.size() - suffix_of(key).size()), format->type);
        m_listed.emplace(std::move(key), file.name);
    }
}

void NeededFiles::add_document(const std::string& patcher)
{
    m_documents.insert(patcher);
    m_unread.push_back(patcher);
    if (auto folder = asking_place(full_name_in(m_project_folder, ""), folder_of(patcher));
        m_document_folders.insert(folder).second)
        for (auto& [name, only_asker] : m_names)
            ask(name, only_asker, folder, false);
    read_all();
}

void NeededFiles::read_all()
{
    while (!m_unread.empty()) {
        auto patcher = std::move(m_unread.back());
        m_unread.pop_back();
        read(patcher);
    }
}

void NeededFiles::add_inner_parts(const std::string& word)
{
    auto [first, last] = m_inner_patchers.equal_range(word);
    for (auto patcher = first; patcher != last; ++patcher)
        add_part(patcher->second);
}

// What lies beside a document from elsewhere is its own.
void NeededFiles::find_beside_document(const std::string& patcher, const std::string& word)
{
    FoundFile found;
    if (find_beside(path_newid(folder_of(patcher)), word, {}, found, take_folder_reports()))
        add_name({ word, name_key(found.name) == word ? 0 : found.type }, patcher);
}

void NeededFiles::read(const std::string& patcher)
{
    auto root = full_name_in(m_project_folder, "");
    bool is_from_elsewhere = m_documents.contains(patcher) && !is_in_folder(root, patcher);
    bool is_inner = is_inner_projects(root, folder_of(patcher));
    for (auto& word : words_in_patcher(patcher)) {
        if (is_inner)
            add_inner_parts(word);
        bool is_new = m_words.insert(word).second;
        for (auto [name, end] = m_listed.equal_range(word); name != end;
             ++name)      // "Take.wav" is found before "take.wav", or behind it
            add_name({ name->second }, patcher);
        auto [first, last] = m_listed_bases.equal_range(word);
        for (auto type = first; type != last; ++type)
            add_name({ word, type->second }, patcher);
        if (is_new && first == last && !m_listed.contains(word))
            find_library(word);
        if (is_from_elsewhere)
            find_beside_document(patcher, word);
    }
}

// A patcher of the search path may name the project's files, but none of the program's own does.
void NeededFiles::find_library(const std::string& word)
{
    FoundFile own;
    constexpr uint32_t types[] { kiv::file_type("JSON"), kiv::file_type("TEXT") };
    if (auto found = locate_own_file(word, types, own) ? std::nullopt : project_globallookup(word, types);
        found && is_patcher_file(*found))
        add_part(full_name_in(found->path, found->name));
}

void NeededFiles::add_name(const AskedName& name, const std::string& patcher)
{
    auto [known, is_new] = m_names.try_emplace(name, patcher);
    if (!is_new && (known->second.empty() || known->second == patcher))
        return;
    if (!is_new)
        known->second.clear();
    for (auto folder : std::set(m_document_folders))
        ask(name, known->second, folder, false);
    for (auto folder : std::set(m_part_folders))
        ask(name, known->second, folder, true);
}

void NeededFiles::add_part(const std::string& patcher)
{
    if (!m_parts.insert(patcher).second)
        return;
    m_unread.push_back(patcher);
    if (auto folder = asking_place(full_name_in(m_project_folder, ""), folder_of(patcher));
        folder != 0 && m_part_folders.insert(folder).second)
        for (auto& [name, only_asker] : m_names)
            ask(name, only_asker, folder, true);
}

// A patcher that only names itself, as in a title, stands in no other.
void NeededFiles::ask(const AskedName& name, const std::string& only_asker, t_pathid folder, bool is_part)
{
    Types types { &name.type, size_t(name.type != 0) };
    LocatedFile found;
    bool is_own = folder == 0 || is_in_folder(full_name_in(m_project_folder, ""), full_name_in(folder, ""));
    if (!is_own && find_beside(folder, name.name, types, found, take_folder_reports())) {
        if (is_patcher_file(found))
            add_part(full_name_in(found.path, found.name));
        if (!is_part)      // a document from elsewhere looks no further
            return;
    }
    if (is_part && !m_files.search_cache.find_beside(folder, name.name, types, found))
        return;
    if (!is_part) {
        auto own = project_ownfile(m_files, { folder, m_project_folder }, name.name, types);
        if (!own)
            return find_library(name.name);
        found = *own;
    }
    auto file = full_name_in(found.path, found.name);
    m_found.insert(file);
    if (is_patcher_file(found) && file != only_asker)
        add_part(file);
}
