// Errors that the user must see. They are shown one after the other, in the window of the patcher or of the first one around it
// that has a window.
#include <kiv/post.h>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcher/model/patcher.h"

bool show_patcher_error(t_jpatcher* p, PatcherError error)
{
    while (p && !p->first_view())
        p = p->parent();
    if (!p)
        return false;
    for (auto& listed : p->errors)
        if (listed.text == error.text)
            return true;
    p->errors.push_back(std::move(error));
    jpatcher_patchernotify(p, sym::obtrusiveerror);
    jpatcher_patchernotify(p, sym::vis);
    return true;
}

void jpatcher_adderror(t_jpatcher* p, void* x, const char* text, void* owner, int32_t parameter, const char* link) noexcept
{
    PatcherError error { static_cast<t_object*>(x), text ? text : "", static_cast<t_object*>(owner), parameter,
        link ? link : "" };
    if (!show_patcher_error(p, error))
        object_error(x, "%s", error.text.c_str());
}

void jpatcher_geterror(
    t_jpatcher* p, t_object** x, const char** text, t_object** owner, int32_t* parameter, const char** link) noexcept
{
    static const PatcherError none {};
    auto& error = p && !p->errors.empty() ? p->errors.front() : none;
    auto live = [](t_object* x) { return is_object(x) ? x : nullptr; };
    if (x)
        *x = live(error.object);
    if (text)
        *text = error.text.c_str();
    if (owner)
        *owner = live(error.owner);
    if (parameter)
        *parameter = error.parameter;
    if (link)
        *link = error.link.c_str();
}

void jpatcher_dismisserror(t_jpatcher* p) noexcept
{
    if (!p || p->errors.empty())
        return;
    PatcherError error = std::move(p->errors.front());
    p->errors.erase(p->errors.begin());
    EventContext context(EVENTCONTEXT_UNKNOWN, p);
    if (is_object(error.owner))
        object_method(error.owner, sym::errordismissed, error.parameter);
    if (is_object(p))
        jpatcher_patchernotify(p, sym::obtrusiveerror);
}
