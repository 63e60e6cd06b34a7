#include "patcherview/view/editing_messages.h"

#include <kiv/jpatcher.h>
#include <kiv/preferences.h>

#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "patcher/model/to_view.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/companions/companions.h"
#include "patcherview/editing/editing_in.h"
#include "patcherview/hooks.h"
#include "patcherview/view/chosen_objects.h"
#include "patcherview/view/mouse_listener.h"
#include "patcherview/view/typing_messages.h"

using View = t_patcherview;

PatcherviewHooks patcherview_hooks;

// ---- new boxes ------------------------------------------------------------------------------------------------------

// A box that takes text is opened for typing.
static t_jbox* insert_box(View* v, t_symbol* name, t_pt corner, int32_t flags)
{
    CanvasEvent event(*v->canvas, EVENTVARIANT_COMMAND);
    v->canvas->endEditingBox();
    EditingIn editing(v);
    if (!editing.controller || v->is_locked() || msg_stack_isactive())
        return nullptr;
    auto* d = dictionary_new();
    auto place = atoms_of(corner.x, corner.y);
    dictionary_appendsym(d, sym::kivclass, name);
    dictionary_appendatoms(d, sym::patching_position, 2, place.data());
    editing.controller->edits_after_insert = true;
    return jpatchercontroller_createobject(editing.controller, d, flags);
}

static int32_t insert_object(View* v, int32_t argc, t_atom* argv, double x, double y)
{
    return argc > 0 && argv[0].type == ATOM_SYMBOL && insert_box(v, argv[0].s, { x, y }, TO_FRONT | SELECT) ? 0 : -1;
}

void patcherview_setexplorertarget(View* v, t_object* box)
{
    for (auto* changed : { std::exchange(v->explorertarget, box), box })
        if (auto* c = v->canvas ? v->canvas->getComponentForObject(changed) : nullptr)
            c->repaint();
}

void patcherview_newobjectatpoint(View* v, double x, double y)
{
    CanvasEvent event(*v->canvas, EVENTVARIANT_COMMAND);
    bool has_explorer = jpatcher_is_boxnamespace(v->patcher), wants_box = preferences_getlong("explorer_createobjectbox");
    if (wants_box || !has_explorer) {
        if (t_rect seen = v->canvas->visibleArea(); x == 0 && y == 0) {
            x = seen.x + seen.width / 2;
            y = seen.y + seen.height / 2;
        }
        if (auto* b = insert_box(v, sym::newobj, { x, y }, TO_FRONT | SELECT | KEEP_ON_SCREEN); is_object(b) && wants_box)
            patcherview_setexplorertarget(v, b);
    }
    if (has_explorer && is_object(v))
        patcherview_hooks.show_explorer(v, x, y);
}

// ---- marks ----------------------------------------------------------------------------------------------------------

// A box may be given by its name or id, by itself, or by the object that it holds.
static t_jbox* find_box(View* v, const t_atom& a)
{
    if (auto* named = a.type == ATOM_SYMBOL ? v->patcher->box_by_name(a.s) : nullptr)
        return named;
    if (auto* c = dynamic_cast<BoxComponent*>(v->canvas->findComponent(a)))
        return c->box();
    void* holder = nullptr;
    if (a.type == ATOM_OBJECT && is_object(a.o))
        object_obex_lookup(a.o, sym::hash_B, &holder);
    return static_cast<t_jbox*>(holder);
}

// A box may answer "tingeaction" to show itself in its own way. The result is the tinge when that is persistent.
void* tinge_boxes(
    View* v, int32_t count, t_atom* named, t_atom* colors, int32_t scrolls, int32_t is_animated, int32_t is_persistent)
{
    auto& canvas = *v->canvas;
    CanvasEvent event(canvas);
    std::vector<t_jbox*> boxes;
    for (int32_t i = 0; i < count && named; ++i) {
        auto* b = find_box(v, named[i]);
        t_atom answer = as_atom(0);
        if (auto* action = sym::tingeaction; b && zgetfn(object_of(b), action))
            object_method_typed(object_of(b), action, colors ? 1 : 0, colors ? &colors[i] : nullptr, &answer);
        if (b && atom_getlong(&answer) == 0)
            boxes.push_back(b);
    }
    std::erase_if(boxes, [&](auto* b) { return !canvas.getComponentForObject(b); });
    t_rect bounds = jpatcher_getboundsofobjects(v, boxes);
    if (!(bounds.width > 0 && bounds.height > 0))
        return nullptr;
    auto* made = canvas.companions->show_tinge(bounds, scrolls, is_animated, is_persistent);
    return is_persistent ? made : nullptr;
}

static void fade_tinge(View* v, void* tinge) { v->canvas->companions->fade_tinge(tinge); }
static void disable_interface(View* v, int32_t flag) { v->canvas->companions->set_disabled_screen(flag != 0); }

static void show_target(View* v, int32_t flag, double x, double y)
{
    if (flag)
        v->canvas->companions->show_palette_target({ x, y });
    else
        v->canvas->companions->hide_palette_target();
}

static void set_drag_active(View* v, int32_t flag)
{
    if (std::exchange(v->canvas->is_drag_active, flag != 0) != (flag != 0))
        v->canvas->repaint();
}

// ---- the rest -------------------------------------------------------------------------------------------------------

void take_keyboard(View* v)
{
    if (v->canvas->isShowing())
        v->canvas->grabKeyboardFocus();
}

static void scroll_to_selection(View* v, int32_t is_animated) { v->canvas->scrollToShowSelection(is_animated != 0); }

void add_editing_messages(kiv::Class<View>& c)
{
    c.raw<insert_object>("insertobj")
        .on<patcherview_insertincenter>("insertincenter")
        .raw<patcherview_dragincenter>("dragincenter")
        .on<tinge_boxes>(to_view::tinge)
        .raw<fade_tinge>("fadetinge")
        .raw<disable_interface>("disableui")
        .raw<show_target>("showtarget")
        .on<set_drag_active>(to_view::dragactive)
        .raw<take_keyboard>("select")
        .raw<scroll_to_selection>("scrollselectedobjectsintoview")
        .raw<add_mouse_listener>("addmouselistener")
        .raw<remove_mouse_listener>("removemouselistener");
    add_typing_messages(c);
    add_file_drag_messages(c);
}
