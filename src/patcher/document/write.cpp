// Writing a patcher as a document: for the clipboard, undo, and patchers embedded in others.
//
// A .kivpat file is JSON, {"patcher": P}. P and what lies in it have the keys below. All but "kivclass", "source" and
// "destination" may be left out for their defaults, and unknown ones do no harm. A flag is 0 or 1; a rectangle is x, y, width and
// height; a color is red, green, blue and alpha, from 0 to 1.
//
// key                       value        default
//
// A patcher, P:
// "boxes"                   list                                     of {"box": B}, the topmost first
// "lines"                   list                                     of {"patchline": L}
// "fileversion"             integer      0                           1 in a new document; 0 has the font sizes of old ones
// "appversion"              dictionary                               "major", "minor", "revision" of the program that wrote it
// "locked"                  flag         1                           its boxes are used, not edited; or as the patcher around it
// "classnamespace"          symbol       box                         where the classes of its boxes are looked up
// "defrect"                 rectangle    100. 100. 640. 480.         its window
// "title"                   symbol                                   the window's, in place of the name
// "openrect"                rectangle    0. 0. 0. 0.                 the area that its window is meant to show first
// "devicewidth"             number       0.                          the same for the width of a device
// "deviceheight"            number       0.
// "presentation"            flag         0                           it shows only what belongs to the presentation
// "openinpresentation"      flag         0                           the same, where the document is opened
// "bgcolor"                 color        1. 1. 1. 1.
// "editing_bgcolor"         color        1. 1. 1. 1.
// "locked_iocolor"          color        0.572549 0.572549 0.572549 1.      of inlets and outlets
// "unlocked_iocolor"        color        0.572549 0.572549 0.572549 1.
// "edit_framecolor"         color        0.2 0.5 0.9 0.35            of selected boxes
// "inlettargetwidth"        number       9.                          of an inlet or outlet with enough room
// "inletscaleratio"         number       0.85                        how much of a narrow box they take
// "inletinset"              number       5.                          their distance from the corners
// "default_fontname"        symbol       Arial                       for boxes without a font of their own
// "default_fontsize"        number       12.
// "default_fontface"        0 to 3       0                           regular, bold, italic, bold italic
// "gridsize"                2 numbers    15. 15.
// "gridonopen"              0 to 2       0                           as the user likes, hidden, shown
// "gridsnaponopen"          0 to 2       0                           as the user likes, off, on
// "bglocked"                flag         0                           boxes in the background can't be selected
// "noedit"                  flag         0                           a mark for scripts, like the next
// "lockededit"              flag         0
// "enablehscroll"           flag         1
// "enablevscroll"           flag         1
// "toolbarvisible"          flag         1
// "toolbarid"               symbol       patcherwindow               the buttons in the toolbar; "" for none
// "readonlytoolbarid"       symbol       patcherwindow               the same for the window of an abstraction
// "savetoolbarid"           symbol                                   what "toolbarid" was before that
// "bookmarksbarvisible"     flag         0
// "statusbarvisible"        0 to 2       2                           hidden, shown, as the toolbar is
// "tabbed"                  flag         0                           it is a tab in the window of the patcher around it
// "showrootpatcherontab"    flag         1                           it is a tab beside its tabbed subpatchers
// "defaultfocusbox"         symbol                                   the "varname" of the box that gets the keyboard
// "boxanimatetime"          integer      200                         milliseconds
// "imprint"                 flag         0                           its documents hold the defaults, too
// "save_frozen_text"        flag         0                           its documents hold "#1" for the first argument, and so on
// "dependencies"            list                                     pairs: the name of a file that it needs, its type code
// "parameters"              dictionary                               by the path of a box: long name, short name, index
// "project"                 dictionary                               the project of a device
// "arguments", "filename"                                            in copied text: what "#1" and so on stand for, in which file
//
// A box, B, which also has the attributes of its class, each under its name:
// "kivclass"                symbol                                   the class; "newobj" for an object box
// "text"                    string                                   what is typed in it
// "id"                      symbol                                   the name that cords use
// "patching_rect"           rectangle                                where it stands; the class has a size for it
// "presentation"            flag         0                           it belongs to the presentation
// "presentation_rect"       rectangle    0. 0. 0. 0.                 where it stands there
// "hidden"                  flag         0                           in a locked patcher
// "background"              flag         0                           behind all that are not
// "ignoreclick"             flag         0
// "varname"                 symbol                                   its name for scripts
// "hint", "annotation"      symbol                                   what is shown for it under the mouse
// "linecount"               integer      1                           lines of text, also "presentation_linecount"
// "patcher"                 P                                        the patcher in it, unless that has a file
// "save"                    list                                     messages for the object in an object box, "#X"
// "saved_object_attributes" dictionary                               of that object
// "instance_attributes"     dictionary                               attributes that only this box has
// "frozen_box_attributes"   list                                     attributes that keep the document's value
// "saved_attribute_attributes"   dictionary                          by attribute; under "valueof", the settings of a parameter
//
// A cord, L:
// "source"                  list                                     the "id" of a box, the number of its outlet from 0
// "destination"             list                                     the "id" of a box, the number of its inlet from 0
// "midpoints"               numbers                                  x and y of each corner
// "color"                   color                                    that of its type
// "hidden"                  flag         0                           in a locked patcher
// "disabled"                flag         0                           it passes no messages
#include <kiv/atomarray.h>
#include <kiv/classic.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"
#include "patcher/document/references.h"
#include "patcher/document/saved_attributes.h"
#include "patcher/document/to_hub.h"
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
    write_marked(this, shared_attributes_of(this), sym::save, d);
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

// A file names the parameters of the abstractions within it. Where it is an abstraction itself the document around it names them all, but
// the file keeps its names.
static void write_names_in_file(t_jpatcher* p, t_dictionary* d)
{
    t_dictionary* names = nullptr;
    if (object_obex_lookup(p, sym::_parameter_names, &names) != 0)
        return;
    OwnedDictionary kept(dictionary_new());
    DictionaryWalk walk(names);
    while (auto* entry = walk.next())
        if (auto* b = jpatcher_resolvebox_boxpath(p, entry->key); b && whole_file_of(b->patcher) != whole_file_of(p))
            put_atoms(kept.get(), entry->key, entry->atoms());
    if (dictionary_getentrycount(kept.get()) > 0)
        dictionary_appenddictionary(d, sym::parameters, kept.release());
}

void write_parameter_names(t_jpatcher* p, t_dictionary* d)
{
    if (p->parent())
        write_names_in_file(p, d);
    else if (t_object* hub = nullptr; object_obex_lookup(p, sym::_parameter_hub, &hub) == 0 && hub)
        to_hub::appendtodictionary(hub, d);
}

void t_jpatcher::write(t_dictionary* d)
{
    dictionary_appendlong(d, sym::fileversion, 1);
    write_marked(this, shared_attributes_of(this), sym::save, d, imprint);
    write_boxes(d, boxes());
    write_lines(d, lines());
    if (!dependencies.empty())
        jpatcher_appenddependencies(this, d);
    jpatcher_writeproject(this, d);
    write_parameter_names(this, d);
}

// Writes the patcher into the dictionary of the box that holds it, unless it comes from a file and that isn't to be embedded.
void t_jpatcher::save_in_box(t_jbox* b, t_dictionary* d)
{
    bool is_panel = !isnewex(b);
    bool is_from_file = is_abstraction || filepath != sym::empty;
    if (is_from_file && !(is_panel && object_attr_getlong(b, sym::embed)))
        return;
    auto* contents = dictionary_new();
    {
        auto writing = WritingForEditor::embedded(this);
        write(contents);
    }
    if (locked != (is_panel ? 1 : b->patcher->locked))
        dictionary_appendlong(contents, sym::locked, locked);
    dictionary_appenddictionary(d, sym::patcher, contents);
}
