#include "docs/projects/context.h"

#include <algorithm>

#include "core/messages/stack_guard.h"
#include "core/object/object_range.h"
#include "docs/projects/project.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"

static t_jpatcher* patcher_around(t_object* x)
{
    if (auto* parent = is_patcher(x) ? static_cast<t_jpatcher*>(x)->parent() : nullptr)
        return parent;
    t_object* patcher = nullptr;
    object_obex_lookup(x, sym::hash_P, &patcher);
    return is_patcher(patcher) ? static_cast<t_jpatcher*>(patcher) : nullptr;
}

static t_object* project_of(t_jpatcher* p)
{
    auto* project = p ? jpatcher_getproject(p) : nullptr;
    return is_object(project) && is_project(project) ? project : nullptr;
}

Asker asker_of(t_object* x)
{
    if (is_project(x))
        return { {}, x };
    Asker asker;
    for (auto* p = is_patcher(x) ? static_cast<t_jpatcher*>(x) : patcher_around(x); p; p = patcher_around(p)) {
        if (p->vol < 0 && std::ranges::find(asker.folders, p->vol) == asker.folders.end())
            asker.folders.push_back(t_pathid(p->vol));
        asker.project = project_of(p);
    }
    return asker;
}

t_project* project_getcontextproject()
{
    for (auto* context = eventcontext_get(); context; context = context->previous)
        if (auto* x = static_cast<t_object*>(context->object); is_object(x))
            if (auto* project = asker_of(x).project)
                return static_cast<t_project*>(project);
    return nullptr;
}
