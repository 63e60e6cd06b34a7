#include "files/paths/folder_walk.h"

#include <sys/stat.h>

#include "core/containers/dictionary.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"

std::vector<FolderEntry> entries_of_folder(t_pathid folder)
{
    std::vector<FolderEntry> entries;
    auto* open = path_openfolder(folder);
    if (!open)
        return entries;
    char name[name_size];
    uint32_t type = 0;
    for (int32_t is_folder = 0; path_foldernextfile(open, &type, name, &is_folder);)
        entries.push_back({ name, type, is_folder != 0 });
    path_closefolder(open);
    return entries;
}

t_pathid folder_on_walk(t_pathid folder, const std::string& name)
{
    return path_newid(full_name_in(folder, name), FolderUse::SEARCHED);
}

bool may_walk_into(const std::string& folder)
{
    struct stat status;
    if (lstat(folder.c_str(), &status) != 0 || !S_ISLNK(status.st_mode))
        return true;
    auto target = real_name(folder);
    auto holds = [&](const std::string& other) { return is_in_folder(target, real_name(other)); };
    return target != "/" && !holds(home_folder()) && !holds("/tmp") && !holds("/var/tmp") && !is_in_folder("/proc", target);
}

FolderStep::FolderStep(t_pathid folder, const FolderStep* above)
    : m_above(above)
{
    struct stat status;
    auto* entry = path_indexlookup(folder);
    if (!entry || stat(entry->name.c_str(), &status) != 0 || (above && !may_walk_into(entry->name)))
        return;
    m_identity = { status.st_dev, status.st_ino };
    int depth = 1;
    for (auto* step = above; step; step = step->m_above)
        if (step->m_identity == m_identity || ++depth > deepest_nesting)
            return;
    m_may_enter = true;
}
