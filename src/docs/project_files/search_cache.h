// What a project knows of the files in its folders. Any thread may look names up; the main thread says which folders there are.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "docs/project_files/search_entries.h"
#include "files/search/file_index.h"

class SearchCache {
public:
    SearchCache() = default;
    SearchCache(const SearchCache& present, const std::vector<FileMove>& moves);      // as it will be when these files have moved

    void rebuild(const std::vector<t_projectsearchpath>& entries);      // says once which entry has too many folders
    void clear();
    bool is_built() const { return m_index != nullptr; }      // for the main thread

    // As FileIndex::find, in the folders of the enabled entries.
    bool find(std::string_view name, Types types, FoundFile& found, uint32_t renewals = take_folder_reports());

    std::vector<FoundFile> files();      // all, in the order in which they are looked for

    // The own name of the file in any one folder that has this name, whatever its case; empty without one. Asking for many
    // missing files reads the folder once.
    std::string name_in_folder(t_pathid folder, std::string_view name);

    std::shared_ptr<FileIndex> index() const;

private:
    mutable std::mutex m_lock;      // for the two members, not for the indices
    std::shared_ptr<FileIndex> m_index;
    std::unordered_map<t_pathid, std::shared_ptr<FileIndex>> m_single_folders;
    std::unordered_set<t_pathid> m_large_entries;      // that were said to be
};
