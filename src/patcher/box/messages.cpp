// The messages that every box answers, whatever it is, and questions about the object in it.
#include <kiv/post.h>

#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/hooks.h"
#include "files/search/object_names.h"
#include "patcher/box/box.h"
#include "patcher/settings/prototypes.h"

// ---- typed messages -------------------------------------------------------------------------------------------------

static void pass_on(t_jbox* b, t_symbol*, int32_t argc, t_atom* argv)
{
    if (argc > 0 && b->object && b->object != b)
        object_method_typed(b->object, atom_getsym(argv), argc - 1, argv + 1, nullptr);
    else if (argc > 0 && b->object)
        typedmess(b, atom_getsym(argv), argc - 1, argv + 1);
}

static void understands(t_jbox* b, t_symbol*, int32_t argc, t_atom* argv, t_atom* answer)
{
    *answer = as_atom(int32_t(argc > 0 && b->object && zgetfn(b->object, atom_getsym(argv)) != nullptr));
}

static void subpatcher(t_jbox* b, t_symbol*, int32_t argc, t_atom* argv, t_atom* answer)
{
    int32_t index = argc > 0 ? atom_getlong(argv) : 0;
    auto* found = b->object && b->object != b ? object_subpatcher(b->object, &index, nullptr) : nullptr;
    *answer = as_atom(static_cast<t_object*>(found));
}

static void nothing(t_jbox*, t_symbol*, int32_t, t_atom*) { }

static t_word patcher_updates(t_jbox* b, t_word argument)
{
    return b->object && zgetfn(b->object, sym::pupdate) ? object_method(b->object, sym::pupdate, argument) : 0;
}

static void dump(t_jbox* b)
{
    post("jbox: varname=[%s] kivclass=[%s] background=[%d]", b->varname->name, object_classname(object_of(b))->name,
        b->background);
}

void set_up_box_messages(t_class* c)
{
    kiv::Members<t_jbox>(c)
        .on<pass_on>("message")
        .on<nothing>("help")
        .on<nothing>("reference")
        .on<nothing>("openquery")
        .on<subpatcher>("subpatcher")
        .on<understands>("understands")
        .raw<patcher_updates>("bpupdate")
        .raw<dump>("boxdump");
}

t_word jbox_grabfocus(t_jbox* b) noexcept
{
    if (!b || !b->patcher)
        return 0;
    t_atom box = as_atom(static_cast<t_object*>(b));
    b->patcher->grab_focus(sym::grabfocus, { &box, 1 });
    return 0;
}

int32_t jbox_show_caption(t_jbox* b) noexcept { return b ? jpatcher_sendboxnotify(b, sym::showcaption, b->patcher) : -1; }
int32_t jbox_hide_caption(t_jbox* b) noexcept { return b ? jpatcher_sendboxnotify(b, sym::hidecaption, b->patcher) : -1; }

// ---- where a box is -------------------------------------------------------------------------------------------------

// The box that holds a patcher, itself or through the object that the patcher belongs to. Such an object may hold
// several, which it numbers.
static t_jbox* holder_of(t_jpatcher* p, int32_t* number)
{
    *number = 0;
    if (p->box)
        return as_box(p->box);
    if (!p->owner)
        return nullptr;
    if (zgetfn(p->owner, sym::getindex))
        *number = static_cast<int32_t>(object_method(p->owner, sym::getindex, p));
    return box_of(p->owner);
}

t_symbol* jbox_get_boxpath(t_jbox* b) noexcept
{
    if (!b)
        return sym::empty;
    constexpr size_t longest = 2047;
    std::string path = b->id->name;
    int32_t number;
    for (auto* p = b->patcher; p && (b = holder_of(p, &number)) && path.size() < longest; p = b->patcher) {
        std::string id = b->id->name;
        if (number > 0)
            id += '.' + std::to_string(number);
        path = id + "::" + path;
    }
    return gensym(path.substr(0, longest).c_str());
}

// ---- queries --------------------------------------------------------------------------------------------------------

// The name of the query for the box's circle menu: with the files that the object reads and its prototypes, as far as it has any.
const char* jbox_getcirclemenuquery(t_jbox* b)
{
    auto* x = object_of(b);
    if (zgetfn(b, sym::dragtarget))
        if (auto* target = reinterpret_cast<t_object*>(object_method(b, sym::dragtarget, 0)))
            x = target;
    bool has_files = zgetfn(x, sym::getfilesquery) || nametab_namesforfile(object_classname(x)) > 0;
    if (class_has_prototypes(object_classname(x)))
        return has_files ? "_menus_wonderwheel_box_files_and_prototypes" : "_menus_wonderwheel_box_prototypes";
    return has_files ? "_menus_wonderwheel_box_files" : "_menus_wonderwheel_box_blank";
}

// The query that completes the words typed into the box; null when the user has turned completion off.
t_object* jbox_autocompletion_query(t_jbox* b)
{
    auto* preferences = sym::kiv->thing;
    bool is_wanted = !object_attr_get(preferences, sym::autocompletion) || object_attr_getlong(preferences, sym::autocompletion);
    return is_wanted && zgetfn(b, sym::autocompletion) ? reinterpret_cast<t_object*>(object_method(b, sym::autocompletion))
                                                       : nullptr;
}

bool jbox_object_hasboxclass(t_object* x, t_symbol* class_name)
{
    auto* box = object_attr_get(x, sym::box) ? object_attr_getobj(x, sym::box) : nullptr;
    return box && object_classname(box) == class_name;
}
