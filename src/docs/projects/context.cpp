#include "docs/projects/context.h"

#include <algorithm>
#include <vector>

#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "docs/project_files/project_around.h"
#include "docs/projects/project.h"
#include "files/formats/collective.h"
#include "files/paths/path_table.h"
#include "files/search/asking.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"

// Also of one that is being read: it has no box yet.
static t_jpatcher* parent_of(t_jpatcher* p)
{
    auto* parent = p->parent();
    return parent ? parent : as_patcher(patcher_around(p));
}

static t_object* project_of(t_jpatcher* p)
{
    if (!p)
        return nullptr;
    auto* project = jpatcher_getproject(p);
    return is_object(project) && is_project(project) ? project : nullptr;
}

static t_jpatcher* document_of(t_object* x)
{
    auto* document = innermost_patcher(x);
    while (auto* p = document ? parent_of(document) : nullptr)
        document = p;
    return document;
}

// Those of the patcher and of the patchers around it, from the inside out, each once. Around a collective is its own folder.
static std::vector<t_pathid> folders_around(t_object* x)
{
    std::vector<t_pathid> folders;
    for (auto* p = innermost_patcher(x); p; p = parent_of(p))
        for (auto folder = t_pathid(p->vol); folder != 0;
             folder = is_collective(folder) ? collective_folder(folder) : t_pathid(0))
            if (std::ranges::find(folders, folder) == folders.end())
                folders.push_back(folder);
    return folders;
}

Asker asker_of(t_object* x, uint32_t renewals)
{
    if (is_project(x))
        return { .document = std::min(static_cast<t_project*>(x)->path(), t_pathid(0)), .project = x };
    auto* document = document_of(x);
    auto folder_of_document = document ? t_pathid(document->vol) : t_pathid(0);
    if (is_collective(folder_of_document))
        folder_of_document = collective_folder(folder_of_document);
    std::vector<Place> around;
    for (auto folder : folders_around(x))
        around.push_back({ folder, project_folderaround(folder, renewals) });
    return asker_in(around, { folder_of_document, project_folderaround(folder_of_document, renewals) }, project_of(document));
}

t_project* project_getcontextproject()
{
    for (auto* context = eventcontext_get(); context; context = context->previous) {
        auto* x = static_cast<t_object*>(context->object);
        if (!is_object(x))
            continue;
        if (auto* project = is_project(x) ? x : project_of(document_of(x)))
            return static_cast<t_project*>(project);
    }
    return nullptr;
}
