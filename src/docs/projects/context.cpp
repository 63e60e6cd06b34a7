#include "docs/projects/context.h"

#include "core/messages/stack_guard.h"
#include "core/object/object_range.h"
#include "docs/projects/project.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"

t_project* project_getcontextproject()
{
    for (auto* context = eventcontext_get(); context; context = context->previous) {
        if (!is_object(context->object))
            continue;
        auto* x = static_cast<t_object*>(context->object);
        if (!is_project(x)) {
            auto* top = object_gettoppatcher(x);
            x = is_patcher(top) ? jpatcher_getproject(static_cast<t_jpatcher*>(top)) : nullptr;
        }
        if (x && is_object(x) && is_project(x))
            return static_cast<t_project*>(x);
    }
    return nullptr;
}
