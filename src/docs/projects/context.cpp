#include "docs/projects/context.h"

#include <algorithm>

#include "core/messages/stack_guard.h"
#include "core/object/object_range.h"
#include "docs/projects/project.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"

Asker document_around(t_object* x)
{
    if (is_project(x))
        return { x, 0 };
    auto* top = object_gettoppatcher(x);
    if (!is_patcher(top))
        return {};
    auto* p = static_cast<t_jpatcher*>(top);
    auto* project = jpatcher_getproject(p);
    return { is_object(project) && is_project(project) ? project : nullptr, t_pathid(std::min(p->vol, 0)) };
}

t_project* project_getcontextproject()
{
    for (auto* context = eventcontext_get(); context; context = context->previous)
        if (auto* x = static_cast<t_object*>(context->object); is_object(x))
            if (auto* project = document_around(x).project)
                return static_cast<t_project*>(project);
    return nullptr;
}
