#include "files/paths/folder_walk.h"

#include <sys/stat.h>

#include "core/containers/dictionary.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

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

FolderStep::FolderStep(t_pathid folder, const FolderStep* above)
    : m_above(above)
{
    struct stat status;
    auto* entry = path_indexlookup(folder);
    if (!entry || stat(entry->name.c_str(), &status) != 0)
        return;
    m_identity = { status.st_dev, status.st_ino };
    int depth = 1;
    for (auto* step = above; step; step = step->m_above)
        if (step->m_identity == m_identity || ++depth > deepest_nesting)
            return;
    m_may_enter = true;
}
