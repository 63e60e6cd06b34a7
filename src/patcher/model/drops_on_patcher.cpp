#include "patcher/model/drops_on_patcher.h"

#include <kiv/classic.h>

#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/messages/message_stack.h"
#include "core/text/atom_text.h"
#include "core/text/translation.h"
#include "patcher/box/drag.h"
#include "patcher/box/to_drag_target.h"
#include "patcher/classes/object_data.h"
#include "patcher/model/patcher.h"
#include "patcher/model/to_view.h"

static bool accepts_drag(t_jpatcher*, t_jdrag* drag, t_object* view)
{
    if (!view || object_attr_getchar(view, sym::locked) || msg_stack_isactive())
        return false;
    if (jdrag_matchdragrole(drag, sym::attribute, 0)) {
        jdrag_add(drag, nullptr, sym::drag_attr_message, translated_format("Make a message box for %s"), nullptr);
        return true;
    }
    bool is_file = jdrag_matchdragrole(drag, sym::patcher, 0);
    if (!is_file && !jdrag_matchdragrole(drag, sym::object, 0))
        return false;
    jdrag_add(drag, nullptr, is_file ? sym::drag_patcher : sym::drag_object, translated_format("Make the object %s"), nullptr);
    return true;
}

static void make_box_named(t_symbol* name, bool has_face, t_jdrag* drag, int32_t index, t_object* view)
{
    bool is_described = objdata_entry(name) != nullptr;
    auto* d = is_described ? objdata_boxforname(name) : dictionary_new();
    if (!is_described)
        dictionary_appendsym(d, sym::kivclass, has_face ? name : sym::newobj);
    if (t_atom word = as_atom(name); !is_described && !has_face)
        dictionary_appendstring(d, sym::text, message_text({ &word, 1 }, 0).c_str());
    jdrag_createobject(drag, view, d, index);
    object_free(d);
}

static void drop_object(t_jpatcher* p, t_jdrag* drag, int32_t index, t_object* view, void*)
{
    auto* name = gensym(jdrag_getitemstring(drag, index, 0, 0));
    auto* c = class_findbyname(p->class_space, name);
    make_box_named(name, c && class_is_ui(c), drag, index, view);
}

static void drop_patcher(t_jpatcher*, t_jdrag* drag, int32_t index, t_object* view, void*)
{
    make_box_named(jdrag_getitemfilename(index, drag), false, drag, index, view);
}

static void drop_attribute_message(t_jpatcher*, t_jdrag* drag, int32_t index, t_object* view, void*)
{
    auto* d = dictionary_fromtext("@kivclass message @fixwidth 1");
    dictionary_appendstring(d, sym::text, (std::string(jdrag_getitemstring(drag, index, 0, 0)) + " $1").c_str());
    jdrag_createobject(drag, view, d, index);
    object_free(d);
}

// The view shows a frame while the drag is over it.
template<int32_t IsOver> static void show_drag(t_jpatcher*, t_jdrag*, t_object* view, void*, double, double)
{
    to_view::dragactive(view, IsOver);
}

static void drop(t_jpatcher* p, t_jdrag* drag, t_object* view, void* source, double x, double y)
{
    show_drag<0>(p, drag, view, source, x, y);
    jdrag_performdrop(view, x, y, drag, p);
}

void add_patcher_drag_messages(t_class* c)
{
    kiv::Members<t_jpatcher>(c)
        .on<accepts_drag>(to_drag_target::acceptsdrag)
        .on<show_drag<1>>(to_drag_target::dragenter)
        .on<show_drag<0>>(to_drag_target::dragexit)
        .on<drop>(to_drag_target::dragdrop)
        .on<drop_object>(to_drag_target::action, "drag_object")
        .on<drop_patcher>(to_drag_target::action, "drag_patcher")
        .on<drop_attribute_message>(to_drag_target::action, "drag_attr_message");
}
