// Errors that the user must see. They are shown one after the other, in the window of the patcher or of the first one around it
// that has a window: a patcher in a box or on a tab has none.
#include <kiv/post.h>
#include <kiv/queue.h>
#include <kiv/thread.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcher/model/patcher.h"
#include "patcher/model/to_view.h"
#include "system/events/later.h"

static bool has_frame(const t_jpatcher* p)
{
    juce::Component* frame = nullptr;
    for (int32_t i = 0; !frame && i < p->view_count(); ++i)
        to_view::getframecomponent(p->nth_view(i), &frame);
    return frame != nullptr;
}

// The list of errors and the views belong to the main thread.
static void add_on_main_thread(t_jpatcher* p, const PatcherError& error)
{
    auto add = [](t_jpatcher* p, t_symbol* text, t_object* object, t_object* owner, int32_t parameter, t_symbol* link) {
        auto live = [](t_object* x) { return is_object(x) ? x : nullptr; };
        jpatcher_adderror(p, live(object), text->name, live(owner), parameter, link->name);
    };
    later<add>(p, gensym(error.text.c_str()), error.object, error.owner, error.parameter, gensym(error.link.c_str()));
}

bool show_patcher_error(t_jpatcher* p, PatcherError error)
{
    if (p && !systhread_ismainthread()) {
        add_on_main_thread(p, error);
        return true;
    }
    EventContext context(EVENTCONTEXT_UNKNOWN, p);
    while (p && !has_frame(p))
        p = p->parent();
    if (!p)
        return false;
    for (auto& listed : p->errors)
        if (listed.text == error.text)
            return true;
    p->errors.push_back(std::move(error));
    jpatcher_patchernotify(p, sym::obtrusiveerror);
    if (is_object(p) && !p->errors.empty())      // a window that can't be seen has posted and dismissed it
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
