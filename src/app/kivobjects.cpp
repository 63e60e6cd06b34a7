// Messages that reach objects and classes by their names, from wherever they are sent.
#include <kiv/attribute.h>
#include <kiv/class.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <strings.h>

#include <algorithm>
#include <string>
#include <vector>

#include "app/extensions.h"
#include "app/kivmessages.h"
#include "core/atom.h"
#include "core/class.h"
#include "core/objectrange.h"
#include "core/symbols.h"
#include "files/pathtable.h"
#include "system/relay.h"

namespace {

int32_t count_of(kiv::Atoms atoms) { return int32_t(atoms.size()); }

// ---- objects --------------------------------------------------------------------------------------------------------------

void sendtonamed(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 2 || atoms[0].type != ATOM_SYMBOL || !is_object(atoms[0].s->thing))
        return;
    auto rest = atoms.subspan(2);
    object_method_typed(atoms[0].s->thing, atom_getsym(&atoms[1]), count_of(rest), rest.data(), nullptr);
}

void sendattr(t_symbol* receiver, t_symbol* attribute)
{
    ReceivedAtoms value(
        [&](int32_t* argc, t_atom** argv) { object_attr_getvalueof(sym::kiv->thing, attribute, argc, argv); });
    if (value.argc > 0)
        kiv_sendreply(receiver, attribute, { value.argv, size_t(value.argc) });
}

// What a remote client sends to a name reaches all who listen there, at once.
void handleremotesend(t_symbol*, kiv::Atoms atoms)
{
    auto* thing = atoms.size() < 2 ? nullptr : atom_getsym(&atoms[0])->thing;
    if (!is_object(thing) || class_of(thing) != kiv::class_of<t_through>)
        return;
    auto rest = atoms.subspan(2);
    through_sendit(static_cast<t_through*>(thing), { atom_getsym(&atoms[1]), count_of(rest), rest.data() }, nullptr, nullptr);
}

void midi(t_symbol*, kiv::Atoms atoms)
{
    if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL)
        kiv_sendreply(sym::hash_SM, atoms[0].s, atoms.subspan(1));
}

void dspstatus(t_symbol*, kiv::Atoms)
{
    t_object* made = sym::dsp->thing ? nullptr : make_extension_object(gensym("cycle~"));
    if (is_object(sym::dsp->thing))
        kiv_sendreply(sym::dsp, sym::status, {});
    else if (sym::dsp->thing)
        object_warn(nullptr, "method %s called on invalid object", sym::status->name);
    if (made)
        object_free(made);
}

// ---- classes --------------------------------------------------------------------------------------------------------------

std::string place_of_class(t_class* c, t_pathid path)
{
    if (path > 0)
        return std::string(c->name->name) + " (" + gensym_tr("installed from a collective")->name + ")";
    auto folder = full_name_in(path, "");
    if (!folder.ends_with('/'))
        folder += '/';
    return folder + c->name->name;
}

void externs()
{
    post("%s", gensym_tr("Installed external objects")->name);
    for (auto* c : classes_in_namespace(sym::box))
        if (t_pathid path = class_getpath(c); path != 0)
            post(" %s", place_of_class(c, path).c_str());
}

struct Category {
    t_symbol* name;
    std::vector<t_symbol*> objects;
};
std::vector<Category> categories;      // in the order of the alphabet, as are the objects in each

template<class T, class Name> auto insert_by_name(std::vector<T>& all, T added, Name name)
{
    auto place = std::find_if(all.begin(), all.end(),
        [&](auto& other) { return strcasecmp(name(other)->name, name(added)->name) > 0; });
    return all.insert(place, std::move(added));
}

void oblist(t_symbol* category, t_symbol* object, kiv::Optional<t_symbol*>)
{
    auto found = std::find_if(categories.begin(), categories.end(), [=](auto& c) { return c.name == category; });
    if (found == categories.end())
        found = insert_by_name(categories, Category { category, {} }, [](auto& c) { return c.name; });
    insert_by_name(found->objects, object, [](t_symbol* s) { return s; });
}

void findertest()
{
    for (auto& category : categories) {
        post("cat: %s", category.name->name);
        for (auto* object : category.objects)
            post(" %s", object->name);
    }
}

constexpr KivMessage messages[] = {
    for_everybody<sendtonamed>("sendtonamed", DOCUMENTED),
    for_everybody<sendattr>("sendattr"),
    for_everybody<handleremotesend>("handleremotesend"),
    for_everybody<midi>("midi", DOCUMENTED),
    on_main_thread<dspstatus>("dspstatus", DOCUMENTED),
    on_main_thread<externs>("externs", DOCUMENTED),
    on_main_thread<oblist>("oblist"),
    on_main_thread<findertest>("findertest"),
};

}

extern "C" __attribute__((visibility("default"))) void finder_addclass() noexcept { }      // older plug-ins call it

std::span<const KivMessage> object_messages() { return messages; }
