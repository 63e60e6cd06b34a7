// What a box does with things that are dropped on it, and the menu that it shows while its patcher is locked.
#include <kiv/jdrag.h>
#include <kiv/parameter.h>
#include <kiv/post.h>

#include <algorithm>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "core/text/translation.h"
#include "patcher/box/box.h"
#include "patcher/box/drag.h"
#include "patcher/box/edit_message.h"
#include "patcher/box/to_box.h"
#include "patcher/box/to_controller.h"
#include "patcher/box/to_drag_target.h"
#include "patcher/hooks.h"
#include "patcher/settings/prototypes.h"

static bool is_locked_in(t_jbox* b, void* view) { return view ? object_attr_getchar(view, sym::locked) : b->patcher->locked; }

static t_object* target_of(t_jbox* b, bool is_locked)
{
    if (zgetfn(b, sym::dragtarget))
        if (auto* x = reinterpret_cast<t_object*>(object_method(b, sym::dragtarget, t_word(is_locked))))
            return x;
    return object_of(b);
}

// ---- what a box accepts ---------------------------------------------------------------------------------------------

// Names of attributes and messages, as a browser shows them: a message box or an attribute box sends them.
static bool accepts_names(t_jbox* b, t_object* target, t_jdrag* drag)
{
    constexpr const char* text = "Connect a message box to this object";
    auto names = jdrag_getitemnames(drag);
    auto all_known_to = [&](t_object* x) {
        return std::all_of(names.begin(), names.end(), [=](auto* name) { return object_attr_get(x, name) != nullptr; });
    };
    if (all_known_to(target) || (b != target && all_known_to(b))) {
        jdrag_add(drag, b, sym::drag_attr_connectmessage, str_tr(text), nullptr);
        return true;
    }
    auto first = std::find_if(names.begin(), names.end(), [=](auto* name) { return !object_attr_get(target, name); });
    if (!zgetfn(target, *first))
        return false;
    jdrag_add(drag, b, sym::drag_connectmessage, str_tr(text), target);
    return true;
}

static bool accepts_color(t_jbox* b, t_jdrag* drag)
{
    bool is_any = false;
    auto offer = [&](t_attribute* a) {
        if (a->name == sym::color || object_attr_getsym(a, sym::style) != sym::rgba)
            return;
        auto* label = object_attr_get(a, sym::label) ? object_attr_getsym(a, sym::label) : a->name;
        std::string text = translated_format("Set %s");
        text.replace(text.find("%s"), 2, label->name);
        jdrag_add(drag, b, sym::drag_applycolor, text.c_str(), a->name);
        is_any = true;
    };
    int32_t count = 0;
    t_symbol** names = nullptr;
    object_attr_getnames(b, &count, &names);
    for (int32_t i = 0; i < count; ++i)
        offer(object_attr_get(b, names[i]));
    sysmem_freeptr(names);
    return is_any;
}

static t_symbol* prototype_in(t_jdrag* drag, int32_t index)
{
    return prototype_nameoffile(jdrag_getitemstring(drag, index, 0, 0));
}

static bool accepts_prototype(t_jbox* b, t_object* target, t_jdrag* drag)
{
    auto* name = prototype_in(drag, 0);
    if (!prototype_exists(object_classname(target), name))
        return false;
    std::string text = translated_format("Apply the %s prototype to this object");
    text.replace(text.find("%s"), 2, name->name);
    jdrag_add(drag, b, sym::drag_applyprototype, text.c_str(), nullptr);
    return true;
}

static bool accepts_drag(t_jbox* b, t_jdrag* drag, t_object* view)
{
    bool is_locked = is_locked_in(b, view);
    auto* target = target_of(b, is_locked);
    if (is_locked)
        return to_box::acceptsdrag_locked(target, drag, view);
    if (jdrag_matchdragrole(drag, sym::attribute, 0) || jdrag_matchdragrole(drag, sym::message, 0))
        return accepts_names(b, target, drag);
    if (jdrag_matchdragrole(drag, sym::prototype, 0))
        return accepts_prototype(b, target, drag);
    if (jdrag_matchdragrole(drag, sym::color, 0))
        return accepts_color(b, drag);
    return to_box::acceptsdrag_unlocked(target, drag, view);
}

// ---- hovering and dropping ------------------------------------------------------------------------------------------

static void set_hovered(t_jbox* b, bool is_hovered)
{
    b->dragactive = is_hovered;
    jbox_redraw(b);
}
static void drag_enters(t_jbox* b, t_jdrag*, t_object*, void*, double, double) { set_hovered(b, true); }
static void drag_moves(t_jbox*, t_jdrag*, t_object*, void*, double, double) { }
static void drag_leaves(t_jbox* b, t_jdrag*, t_object*, void*, double, double) { set_hovered(b, false); }

static void drop(t_jbox* b, t_jdrag* drag, t_object* view, void*, double x, double y)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, b);
    b->dropview = view;
    jdrag_performdrop(view, x, y, drag, b);
    if (!is_object(b))
        return;
    b->dropview = nullptr;
    set_hovered(b, false);
}

// ---- the actions: (box, drag, index of the item, view, data) --------------------------------------------------------

static void connect_above(t_jbox* b, t_jbox* made)
{
    if (made && is_object(b))
        jpatcher_connectboxes(made, b->patcher, 0, b, 0, -1, 0);
}

template<auto Make> static void connect_made_by(t_jbox* b, t_jdrag* drag, int32_t index, t_object* view, void*)
{
    jdrag_setboxlocation(drag, b);
    connect_above(b, Make(b->patcher, drag, index, view));
}

static void connect_words(t_jbox* b, t_jdrag* drag, int32_t, void* view, t_symbol* selector, int32_t argc, t_atom* argv)
{
    jdrag_setboxlocation(drag, b);
    connect_above(b, jdrag_createmessage(drag, view, selector, argc, argv));
}

// The item's name is one word, whatever it holds.
static t_atom word_of(t_jdrag* drag, int32_t index) { return as_atom(gensym(jdrag_getitemstring(drag, index, 0, 0))); }

static void connect_file(t_jbox* b, t_jdrag* drag, int32_t index, t_object* view, t_symbol* selector)
{
    t_atom name = word_of(drag, index);
    connect_words(b, drag, index, view, selector, 1, &name);
}

static void send_file(t_jbox* b, t_jdrag* drag, int32_t index, t_object*, t_symbol* selector)
{
    t_atom name = word_of(drag, index);
    if (is_object(b))
        typedmess(b, selector ? selector : name.s, 1, &name);
    else
        object_warn(nullptr, "method %s called on invalid object", selector ? selector->name : name.s->name);
}

static void send_file_to_object(t_jbox* b, t_jdrag* drag, int32_t index, t_object*, t_symbol* selector)
{
    t_atom name = word_of(drag, index);
    if (selector)
        typedmess(object_of(b), selector, 1, &name);
}

// The editor changes the attribute, so that it can be undone; without one it is set.
static void set_color(t_jbox* b, t_jdrag* drag, int32_t, t_object*, t_symbol* attribute)
{
    t_jrgba color;
    if (object_attr_getcolor(jdrag_getobject(drag, 0), sym::color, &color) != 0)
        return;
    auto* controller = object_attr_getobj(b->patcher, sym::controller);
    if (!is_object(controller) || !zgetfn(controller, sym::setattr)) {
        object_attr_setjrgba(b, attribute, &color);
        return;
    }
    edits::setattr(attribute, atoms_of(color.red, color.green, color.blue, color.alpha), atoms_of(static_cast<t_object*>(b)))
        .send_to(controller);
}

// The box is replaced by a new one.
static void apply_prototype(t_jbox* b, t_jdrag* drag, int32_t index, t_object* view, void*)
{
    auto* controller = object_attr_getobj(b->patcher, sym::controller);
    if (!is_object(controller))
        return;
    patcher_hooks.set_editing_view(controller, view);
    to_controller::applyprototype(controller, b, prototype_in(drag, index));
    patcher_hooks.set_editing_view(controller, nullptr);
}

// ---- the menu while the patcher is locked ---------------------------------------------------------------------------

// A host's items for the box's parameter come first. The object fills the rest of the array with its own, and is called again with
// the number of the one that was chosen, counted over the whole menu.
static int32_t show_menu(t_jbox* b, t_object* view, t_pt, int32_t)
{
    constexpr int32_t most = 256;      // of each kind
    auto* x = object_of(b);
    t_symbol* items[2 * most] {};
    char checks[2 * most] {};
    int32_t host_count = 0, own_count = 0;
    object_parameter_contextmenu_items(x, &host_count, items, checks, most);
    host_count = std::clamp(host_count, 0, most);
    if (zgetfn(x, sym::locked_contextmenu))
        object_method(x, sym::locked_contextmenu, &own_count, items + host_count);
    std::vector<std::string> texts;
    for (int32_t i = 0; i < host_count + std::clamp(own_count, 0, most); ++i)
        texts.push_back(items[i] ? items[i]->name : "");
    int32_t chosen = texts.empty() ? 0 : patcher_hooks.show_box_menu(b, view, texts, checks);
    if (chosen > host_count - std::count(texts.begin(), texts.begin() + host_count, "---"))
        object_method(x, sym::locked_contextmenu, &chosen, items + host_count);
    else if (chosen > 0)
        object_parameter_contextmenu_action(x, chosen);
    return int32_t(texts.size());
}

void set_up_drag_messages(t_class* c)
{
    kiv::Members<t_jbox>(c)
        .on<accepts_drag>(to_drag_target::acceptsdrag)
        .on<drag_enters>(to_drag_target::dragenter)
        .on<drag_moves>(to_drag_target::dragmove)
        .on<drag_leaves>(to_drag_target::dragexit)
        .on<drop>(to_drag_target::dragdrop)
        .on<connect_made_by<drop_message>>(to_drag_target::action, "drag_connectmessage")
        .on<connect_made_by<drop_attribute>>(to_drag_target::action, "drag_attr_connectmessage")
        .raw<connect_words>("drag_generic_connectmessage")
        .on<connect_file>(to_drag_target::action, "drag_jbox_connect")
        .on<send_file>(to_drag_target::action, "drag_jbox_message")
        .on<send_file_to_object>(to_drag_target::action, "drag_newobj_message")
        .on<apply_prototype>(to_drag_target::action, "drag_applyprototype")
        .on<set_color>(to_drag_target::action, "drag_applycolor")
        .on<show_menu>(to_box::boxcontextmenu);
}
