// Messages that reach objects and classes by their names, from wherever they are sent.
#include <kiv/attribute.h>
#include <kiv/class.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <strings.h>

#include <algorithm>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "app/kiv/kiv_messages.h"
#include "app/loading/extensions.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "files/formats/file_types.h"
#include "files/formats/plugin_properties.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "system/names/relay.h"

namespace {

// ---- objects --------------------------------------------------------------------------------------------------------------

void sendtonamed(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 2 || atoms[0].type != ATOM_SYMBOL || !is_object(atoms[0].s->thing))
        return;
    auto rest = atoms.subspan(2);
    t_atom unread;      // a message that answers is only delivered with a place for that
    object_method_typed(atoms[0].s->thing, atom_getsym(&atoms[1]), int32_t(rest.size()), rest.data(), &unread);
}

void sendattr(t_symbol* receiver, t_symbol* attribute)
{
    ReceivedAtoms value([&](int32_t* argc, t_atom** argv) { object_attr_getvalueof(sym::kiv->thing, attribute, argc, argv); });
    if (value.argc > 0)
        kiv_sendreply(receiver, attribute, { value.argv, size_t(value.argc) });
}

// What a remote client sends to a name reaches all who listen there, at once.
void handleremotesend(t_symbol*, kiv::Atoms atoms)
{
    auto* thing = atoms.size() < 2 ? nullptr : atom_getsym(&atoms[0])->thing;
    if (!is_object(thing) || class_of(thing) != kiv::class_of<t_through>)
        return;
    auto* selector = atom_getsym(&atoms[1]);
    auto rest = atoms.subspan(2);
    if (rest.empty() && (selector == sym::int_ || selector == sym::float_))
        return;      // there is no number to send
    through_sendit(static_cast<t_through*>(thing), { selector, int32_t(rest.size()), rest.data() }, nullptr, nullptr);
}

void midi(t_symbol*, kiv::Atoms atoms)
{
    if (!atoms.empty() && atoms[0].type == ATOM_SYMBOL)
        kiv_sendreply(sym::hash_SM, atoms[0].s, atoms.subspan(1));
}

void dspstatus(t_symbol*, kiv::Atoms)
{
    t_object* made = sym::dsp->thing ? nullptr : make_extension_object(sym::cycle_tilde);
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

void printproperty(t_symbol* class_name, t_symbol* key)
{
    auto* c = class_findbyname(sym::box, class_name);
    if (!c || class_getpath(c) == 0)
        return;
    auto file = std::string(real(c)->file_name->name) + ".kve";
    if (auto* value = versioninfo_getvalue(gensym(file.c_str()), class_getpath(c), key))
        post("property %s of %s is %s", key->name, class_name->name, value->name);
}

// Plug-ins that did not come with the program, in its own folders.
void report_foreign_plugins(t_pathid folder, std::set<std::filesystem::path>& seen)
{
    std::error_code failure;
    auto* items =
        seen.insert(std::filesystem::canonical(full_name_in(folder, ""), failure)).second ? path_openfolder(folder) : nullptr;
    if (!items)
        return;
    char name[name_size];
    uint32_t type = 0;
    int32_t is_folder = 0;
    t_pathid inner;
    while (path_foldernextfile(items, &type, name, &is_folder))
        if (is_folder && path_subfolderid(folder, name, &inner) == 0)
            report_foreign_plugins(inner, seen);
        else if (type == plugin_type && versioninfo_getvalue(gensym(name), folder, sym::vandrelfactoryexternal) != sym::yes)
            post("%s: non-factory external\n", name);
    path_closefolder(items);
}

void reportnonfactoryexternals()
{
    std::set<std::filesystem::path> seen;      // a link may lead back
    report_foreign_plugins(path_system(), seen);
}

struct Category {
    t_symbol* name;
    std::vector<t_symbol*> objects;
};
std::vector<Category> categories;      // in the order of the alphabet, as are the objects in each

template<class T, class Name> auto insert_by_name(std::vector<T>& all, T added, Name name)
{
    auto place =
        std::find_if(all.begin(), all.end(), [&](auto& other) { return strcasecmp(name(other)->name, name(added)->name) > 0; });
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
    on_main_thread<printproperty>("printproperty"),
    on_main_thread<reportnonfactoryexternals>("reportnonfactoryexternals"),
    on_main_thread<oblist>("oblist"),
    on_main_thread<findertest>("findertest"),
};

}

std::span<const KivMessage> object_messages() { return messages; }
