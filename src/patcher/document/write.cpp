// Writing a patcher as a document: for the clipboard, undo, and patchers embedded in others.
#include <kiv/atomarray.h>
#include <kiv/classic.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/model/project_link.h"

static void append_all(t_dictionary* d, t_symbol* array, t_symbol* key, const std::vector<t_dictionary*>& members)
{
    AtomList atoms;
    for (auto* member : members) {
        auto* holder = dictionary_new();
        dictionary_appenddictionary(holder, key, member);
        atoms.append(as_atom(static_cast<t_object*>(holder)));
    }
    dictionary_appendatoms(d, array, atoms.size(), atoms.data());
}

// The document lists the topmost box first.
void t_jpatcher::write_boxes(t_dictionary* d, const std::vector<t_jbox*>& listed)
{
    std::vector<t_dictionary*> written;
    for (auto b = listed.rbegin(); b != listed.rend(); ++b)
        jbox_appendtodictionary(*b, written.emplace_back(dictionary_new()));
    append_all(d, sym::boxes, sym::box, written);
}

void t_jpatcher::write_lines(t_dictionary* d, const std::vector<t_jpatchline*>& listed)
{
    std::vector<t_dictionary*> written;
    for (auto* l : listed)
        if (l->is_whole())
            l->write(written.emplace_back(dictionary_new()));
    append_all(d, sym::lines, sym::patchline, written);
}

void t_jpatchline::write_ends(t_dictionary* d)
{
    auto source = atoms_of(as_box(box1)->id, outletnum), destination = atoms_of(as_box(box2)->id, inletnum);
    dictionary_appendatoms(d, sym::source, 2, source.data());
    dictionary_appendatoms(d, sym::destination, 2, destination.data());
}

void t_jpatchline::write(t_dictionary* d)
{
    write_ends(d);
    if (!midpoints.empty())
        dictionary_appendattribute(d, sym::midpoints, sym::midpoints, this);
    if (hidden)
        dictionary_appendlong(d, sym::hidden, 1);
    if (disabled)
        dictionary_appendlong(d, sym::disabled, 1);
    if (has_color)
        dictionary_appendattribute(d, sym::color, sym::color, this);
}

// An attribute is written when it is not what an empty patcher has.
static void write_attributes(t_jpatcher* p, t_dictionary* d)
{
    // clang-format off
    constexpr const char* saved[] {
        "defrect", "openrect", "devicewidth", "deviceheight", "openinpresentation", "bglocked", "enablehscroll", "enablevscroll",
        "gridonopen", "gridsnaponopen", "gridsize", "toolbarvisible", "bookmarksbarvisible", "statusbarvisible", "toolbarid",
        "savetoolbarid", "bgcolor", "editing_bgcolor", "locked_iocolor", "unlocked_iocolor", "edit_framecolor", "title", "imprint",
        "default_fontname", "default_fontsize", "default_fontface", "boxanimatetime", "defaultfocusbox", "showrootpatcherontab",
        "tabbed",
    };
    // clang-format on
    auto* empty = kiv::make<t_jpatcher>();
    for (auto* text : saved) {
        auto* name = gensym(text);
        ReceivedAtoms present, usual;
        object_attr_getvalueof(p, name, &present.argc, &present.argv);
        object_attr_getvalueof(empty, name, &usual.argc, &usual.argv);
        if (p->imprint
            || !std::equal(present.argv, present.argv + present.argc, usual.argv, usual.argv + usual.argc,
                [](auto& a, auto& b) { return atom_isequal(&a, &b); }))
            dictionary_appendattribute(d, name, name, p);
    }
    object_free(empty);
}

// Writes the program's version, whose number has one digit for each part.
void jpatcher_appendappversion(t_dictionary* d)
{
    auto* version = dictionary_new();
    int32_t number = kivversion();
    dictionary_appendlong(version, sym::major, number >> 8 & 15);
    dictionary_appendlong(version, sym::minor, number >> 4 & 15);
    dictionary_appendlong(version, sym::revision, number & 15);
    dictionary_appenddictionary(d, sym::appversion, version);
}

void t_jpatcher::write(t_dictionary* d)
{
    dictionary_appendlong(d, sym::fileversion, 1);
    write_attributes(this, d);
    write_boxes(d, boxes());
    write_lines(d, lines());
    if (!dependencies.empty())
        jpatcher_appenddependencies(this, d);
    jpatcher_writeproject(this, d);
    if (t_object* hub = nullptr; !parent() && object_obex_lookup(this, sym::_parameter_hub, &hub) == 0 && hub)
        object_method(hub, sym::appendtodictionary, d);
}

// Writes the patcher into the dictionary of the box that holds it, unless the patcher comes from a file.
void t_jpatcher::save_in_box(t_jbox* b, t_dictionary* d)
{
    if (is_abstraction || filepath != sym::empty)
        return;
    auto* contents = dictionary_new();
    write(contents);
    if (isnewex(b) && locked != b->patcher->locked)
        dictionary_appendlong(contents, sym::locked, locked);
    dictionary_appenddictionary(d, sym::patcher, contents);
}
