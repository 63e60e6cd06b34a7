// Finds and shows the window in which an object can be seen.
#include <kiv/box.h>
#include <kiv/console.h>

#include "app/services/to_shown.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/extra.h"
#include "dataview/console/to_patcher_owner.h"
#include "patcher/model/patcher.h"
#include "patcher/model/to_view.h"
#include "patcherview/view/view.h"

// The one around the object, or around what that holds.
static t_jpatcher* patcher_to_show(void* x)
{
    if (auto* patcher = as_patcher(patcher_around(x)))
        return patcher;
    auto* c = object_class(x);
    bool holds_object = c && (object_classname(x) == sym::newobj || class_is_ui(c));
    auto* held = holds_object ? jbox_get_object(static_cast<t_jbox*>(x)) : nullptr;
    return as_patcher(patcher_around(held));
}

static t_object* ask_for_view(t_jpatcher* p)
{
    p->vis();
    return jpatcher_get_firstview(p);
}

// Asks the patcher's owner, which may show the patcher in a way of its own.
static bool ask_owner(t_jpatcher* p, t_object** view)
{
    auto* owner = object_attr_getobj(p, sym::owner);
    if (!to_patcher_owner::openassoc.is_answered_by(owner))
        return false;
    *view = to_patcher_owner::openassoc(owner, p);
    return true;
}

static bool is_within_bpatcher(t_jpatcher* p) { return p->box && isbpatcher(p->box); }

// Finds a view of the patcher. One that is embedded in a box of another patcher serves only when there is no other.
static t_object* view_outside_bpatcher(t_jpatcher* p)
{
    for (int32_t i = 0; i < p->view_count(); ++i)
        if (auto* view = as_view(p->nth_view(i)); view && object_classname(view->window) != sym::bpatcher_holder)
            return view;
    t_object* view = nullptr;
    if (ask_owner(p, &view) && view)
        return view;
    t_atom patcher = as_atom(static_cast<t_object*>(p));
    view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 1, &patcher));
    return view ? view : jpatcher_get_firstview(p);
}

t_object* object_reveal(void* x, int32_t show) noexcept
{
    auto* p = patcher_to_show(x);
    if (!p)      // the object may know who shows it
        return show ? to_patcher_owner::openassoc(x, nullptr) : nullptr;
    auto* view = show && is_within_bpatcher(p) ? view_outside_bpatcher(p) : jpatcher_get_firstview(p);
    if (!show)
        return view;
    t_object* opened = nullptr;
    if (ask_owner(p, &opened))
        return opened ? opened : ask_for_view(p);
    if (!view)
        return ask_for_view(p);
    to_shown::vis(view);
    return view;
}

void object_tingeobjects(int32_t count, void** objects, t_object* view, t_object* text) noexcept
{
    AtomList boxes(count, reinterpret_cast<t_object**>(objects));
    AtomList texts;
    for (int32_t i = 0; text && i < count; ++i)
        texts.append(as_atom(text));
    to_view::tinge(view, count, boxes.data(), text ? texts.data() : nullptr, 1, 1, 0);
}

void object_show(int32_t count, void** objects, t_string* text) noexcept
{
    if (count <= 0)
        return;
    if (auto* view = object_reveal(objects[0], 1))
        object_tingeobjects(count, objects, view, reinterpret_cast<t_object*>(text));
}

void object_inspect(int32_t count, void** objects) noexcept
{
    auto* view = count > 0 ? object_reveal(objects[0], 1) : nullptr;
    if (!view)
        return;
    AtomList boxes;
    for (int32_t i = 0; i < count; ++i) {
        void* box = nullptr;
        object_obex_lookup(objects[i], sym::hash_B, &box);
        if (box)
            boxes.append(as_atom(static_cast<t_object*>(box)));
    }
    object_method_typed(view, sym::inspector, boxes.size(), boxes.data(), nullptr);
}
