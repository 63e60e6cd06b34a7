// The messages that every box answers, whatever it is: questions about the object in it, its path and its help.
#include <kiv/post.h>
#include <kiv/string.h>

#include <cstdio>
#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/hooks.h"
#include "core/messages/outlet.h"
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
    return object_method_typed(b->patcher, sym::grabfocus, 1, &box, nullptr);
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
    t_object* box = nullptr;
    object_obex_lookup(p->owner, sym::hash_B, &box);
    return is_box(box) ? as_box(box) : nullptr;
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

// ---- help -----------------------------------------------------------------------------------------------------------

static t_symbol* name_of_patcher(t_object* x)
{
    auto* p = static_cast<t_jpatcher*>(x);
    return p->filename && p->filename != sym::empty ? p->filename : p->name ? p->name : sym::empty;
}

void jbox_gethelpname(t_jbox* b, char (&text)[2048])
{
    auto* x = object_of(b);
    auto* name = object_classname(x);
    if (name == sym::jpatcher) {
        const char* kind = object_classname(b) == sym::bpatcher ? "bpatcher" : "patcher";
        std::snprintf(text, sizeof text, "%s - %s", kind, name_of_patcher(x)->name);
        return;
    }
    std::snprintf(text, sizeof text, "%s", name->name);
    bool is_missing = name == sym::jbogus || name == sym::juibogus;
    if (!is_missing && nametab_namesforfile(name) == 0)
        return;
    char own[2048] = "";
    t_atom first;
    if (zgetfn(x, sym::helpname))
        object_method(x, sym::helpname, own);
    else if (b->textatoms && atombuf_firstatom(b->textatoms, &first) == 0)
        std::snprintf(own, sizeof own, "%s", atom_getsym(&first)->name);
    if (*own)
        std::snprintf(text, sizeof text, "%s", own);
}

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

// At most four of the messages that a user can send, and that not every box has.
static std::string messages_of(t_object* x)
{
    auto* plain = is_box(x) ? real(class_findbyname(sym::box, sym::bpatcher)) : nullptr;
    auto has_every_box = [=](const t_messlist* entry) {
        auto* same = plain ? plain->messages->find(entry->selector) : nullptr;
        return same && same->function == entry->function;
    };
    auto is_inlet_message = [](const char* name) {
        bool begins = (name[0] == 'i' && name[1] == 'n') || (name[0] == 'f' && name[1] == 't');
        return begins && name[2] >= '0' && name[2] <= '9';
    };
    std::string list;
    int count = 0;
    for (auto* entry : class_of(x)->messages->entries()) {
        auto* name = entry->selector;
        bool is_for_users = entry->function && entry->types[0] != ATOM_CANT && name != sym::preset && name != sym::classname;
        if (!is_for_users || is_inlet_message(name->name) || has_every_box(entry))
            continue;
        list += (count ? "," : "") + std::string(entry->selector->name);
        if (++count == 4)
            return '(' + list + "...)";
    }
    return count ? '(' + list + ')' : "";
}

static std::string default_assistance(t_jbox* b, int32_t kind, int32_t index, const char* help, const std::string& name)
{
    auto in_brackets = [](t_symbol* s) { return s && s != sym::empty ? '(' + std::string(s->name) + ')' : std::string(); };
    std::string begin = std::string(help) + ' ' + name + (kind == 2 ? "outlet " : "inlet ") + std::to_string(index + 1);
    auto with = [&](const std::string& more) { return begin + ' ' + more; };
    if (kind == 2) {
        auto* o = static_cast<t_outlet*>(jbox_getoutlet(b, index));
        return *help ? with(in_brackets(o ? o->type : nullptr)) : "";
    }
    if (index > 0) {
        auto* i = static_cast<t_object*>(jbox_getinlet(b, index));
        auto* entry = is_inlet(i) ? static_cast<t_inlet*>(i)->entry : nullptr;
        return with(in_brackets(entry ? entry->selector : nullptr));
    }
    auto* class_name = object_classname(object_of(b));
    auto messages = class_name == sym::jpatcher || class_name == sym::patcher ? "" : messages_of(object_of(b));
    return messages.empty() ? begin : with(messages);
}

void jbox_getassist(char (&text)[2048], t_jbox* b, int32_t kind, int32_t index, char* is_cold)
{
    if (!b->object)
        return;
    if (kind == 1 && is_cold)
        *is_cold = 0;
    char help[2048];
    jbox_gethelpname(b, help);
    std::string name = b->varname != sym::empty ? '(' + std::string(b->varname->name) + ')' : "";
    if (!zgetfn(b->object, sym::assist)) {
        std::snprintf(text, sizeof text, "%s", default_assistance(b, kind, index, help, name.empty() ? "" : name + ' ').c_str());
        return;
    }
    char own[2048] = "";
    object_method(b->object, sym::assist, b, kind, index, own);
    std::string prefix = *help ? help + (name.empty() ? "" : ' ' + name) + ": " : "";
    std::snprintf(text, sizeof text, "%s%s", prefix.c_str(), own);
    if (kind == 1 && is_cold && zgetfn(b->object, sym::inletinfo))
        object_method(b->object, sym::inletinfo, b, index, is_cold);
}
