#include "docs/project_files/search_cache.h"

#include <sys/stat.h>

#include <utility>

#include "core/base/post.h"
#include "docs/project_files/folder_rules.h"
#include "files/paths/names.h"

void SearchCache::rebuild(const std::vector<t_projectsearchpath>& entries)
{
    auto index = std::make_shared<FileIndex>(is_skipped_project_folder, most_folders_of_entry, project_folder_order);
    for (auto& entry : entries) {
        if (!entry.is_enabled)
            continue;
        index->add(entry.path, entry.is_recursive);
        if (index->has_left_out(entry.path) && m_large_entries.insert(entry.path).second)
            warn_of_many_folders(entry.folder->name);
    }
    std::lock_guard guard(m_lock);
    m_index.swap(index);
}

void SearchCache::clear()
{
    std::shared_ptr<FileIndex> index;
    decltype(m_single_folders) single_folders;
    std::lock_guard guard(m_lock);
    m_index.swap(index);
    m_single_folders.swap(single_folders);
}

SearchCache::SearchCache(const SearchCache& present, const std::vector<FileMove>& moves)
    : m_index(present.index()->planned(moves))
{
}

std::shared_ptr<FileIndex> SearchCache::index() const
{
    std::lock_guard guard(m_lock);
    return m_index;
}

bool SearchCache::find(std::string_view name, Types types, FoundFile& found, uint32_t renewals)
{
    auto index = this->index();
    return index && index->find(name, types, found, renewals);
}

std::vector<FoundFile> SearchCache::files()
{
    auto index = this->index();
    return index ? index->files() : std::vector<FoundFile>();
}

std::string SearchCache::name_in_folder(t_pathid folder, std::string_view name)
{
    if (is_collective(folder))
        return path_fileexists(std::string(name).c_str(), folder) ? std::string(name) : std::string();
    if (struct stat status; stat(full_name_in(folder, name).c_str(), &status) == 0)
        return S_ISREG(status.st_mode) ? std::string(name) : std::string();

    std::unique_lock guard(m_lock);
    auto& kept = m_single_folders[folder];
    if (!kept)
        kept = std::make_shared<FileIndex>();
    auto index = kept;
    guard.unlock();
    FoundFile found;
    bool is_there = index->add(folder) && index->find(name, {}, found) && name_key(found.name) == name_key(name);
    return is_there ? found.name : std::string();
}
