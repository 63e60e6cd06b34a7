// What the user is told about a box, its inlets and its outlets.
#include <cstdio>
#include <string>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/messages/outlet.h"
#include "files/search/object_names.h"
#include "files/search/to_documented.h"
#include "patcher/box/box.h"
#include "patcher/box/to_box.h"

static t_symbol* name_of_patcher(t_object* x)
{
    auto* p = static_cast<t_jpatcher*>(x);
    return p->filename && p->filename != sym::empty ? p->filename : p->name ? p->name : sym::empty;
}

void jbox_gethelpname(t_jbox* b, char (&text)[2048])
{
    auto* x = named_object(b);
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
    if (to_documented::helpname.is_answered_by(x))
        to_documented::helpname(x, own);
    else if (b->textatoms && atombuf_firstatom(b->textatoms, &first) == 0)
        std::snprintf(own, sizeof own, "%s", atom_getsym(&first)->name);
    if (*own)
        std::snprintf(text, sizeof text, "%s", own);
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
    if (kind == 1 && is_cold)
        to_box::inletinfo(b->object, b, index, is_cold);
}
