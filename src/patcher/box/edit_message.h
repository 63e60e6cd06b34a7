// An edit as a patcher's editing controller takes it, and as it records how to undo another: a message with atoms. What each message
// carries stands here, and the function of its name makes it. A box is named by its id, or by an object: itself, or a reference to it
// (jpatcher_make_objectref); a cord by an object. The messages of the menus' commands, such as "hide" and "bringtofront", carry boxes
// alone, or cords.
#pragma once

#include <kiv/jbox.h>
#include <kiv/object.h>
#include <kiv/string.h>

#include <span>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"

using ConstAtoms = std::span<const t_atom>;

struct EditMessage {
    EditMessage(t_symbol* name, std::vector<t_atom> first, ConstAtoms more = {}, ConstAtoms last = {})
        : name(name)
        , atoms(std::move(first))
    {
        atoms.insert(atoms.end(), more.begin(), more.end());
        atoms.insert(atoms.end(), last.begin(), last.end());
    }
    void send_to(t_object* controller) const
    {
        object_method_typed(controller, name, int32_t(atoms.size()), const_cast<t_atom*>(atoms.data()), nullptr);
    }

    t_symbol* name;
    std::vector<t_atom> atoms;
};

namespace edits {

// ---- attributes -----------------------------------------------------------------------------------------------------

// The attribute's name, the number of its values, these, and the boxes or cords that get them.
inline EditMessage setattr(t_symbol* attribute, ConstAtoms values, ConstAtoms objects)
{
    return { sym::setattr, { as_atom(attribute), as_atom(int32_t(values.size())) }, values, objects };
}

// The name, the number of values, and these. One atom more means the patcher around this one.
inline EditMessage setpatcherattr(t_symbol* attribute, ConstAtoms values, bool is_of_parent = false)
{
    auto more = is_of_parent ? std::vector { as_atom(1) } : std::vector<t_atom>();
    return { sym::setpatcherattr, { as_atom(attribute), as_atom(int32_t(values.size())) }, values, more };
}

// ---- rectangles: `which` is patching_rect or presentation_rect -------------------------------------------------------

// Which one, whether this can be undone, the box, and its left side, top, width and height, in single precision.
inline EditMessage setboxrect(t_symbol* which, t_atom box, const t_rect& r)
{
    return { sym::setboxrect,
        { as_atom(which), as_atom(1), box, as_atom(r.x), as_atom(r.y), as_atom(r.width), as_atom(r.height) } };
}

// Which one, how far to the right and down, and the boxes. So does "sizeboxes", for their widths and heights.
inline EditMessage moveboxes(t_symbol* which, double dx, double dy, ConstAtoms boxes)
{
    return { sym::moveboxes, { as_atom(which), as_atom(dx), as_atom(dy) }, boxes };
}

// Pairs: a box, and the one right in front of it or the empty symbol.
inline EditMessage setzorder(std::vector<t_atom> pairs) { return { sym::setzorder, std::move(pairs) }; }

// ---- boxes and cords come and go ------------------------------------------------------------------------------------

// Flags (InsertionFlag), and for each new box a dictionary that holds it under "box", and may hold its contents under "contents".
inline EditMessage newobjects(int32_t flags, ConstAtoms holders) { return { sym::newobjects, { as_atom(flags) }, holders }; }
inline EditMessage removeobjects(std::vector<t_atom> boxes) { return { sym::removeobjects, std::move(boxes) }; }

// What a name held before a new box brought something else (keep_replaced_contents). It changes places with what the name holds now.
inline EditMessage swap(t_object* replaced) { return { sym::swap, { as_atom(replaced) } }; }

// Dictionaries that hold a cord under "patchline". "box" names an inlet or outlet box whose cord lies in the patcher around.
inline EditMessage newlines(std::vector<t_atom> holders) { return { sym::newlines, std::move(holders) }; }
inline EditMessage removelines(std::vector<t_atom> cords) { return { sym::removelines, std::move(cords) }; }

// ---- typed text, and the files that a document needs -----------------------------------------------------------------

// The box, whether its width then fits, and the text as a string; without one, what stands in the box's field is entered.
inline EditMessage entertext(t_atom box, bool fixes_width, const char* text = nullptr)
{
    auto string = text ? std::vector { as_atom(reinterpret_cast<t_object*>(string_new(text))) } : std::vector<t_atom>();
    return { sym::entertext, { box, as_atom(int32_t(fixes_width)) }, string };
}

// A name and a type; so does "adddependency".
inline EditMessage removedependency(t_symbol* name, uint32_t type)
{
    return { sym::removedependency, { as_atom(name), as_atom(int32_t(type)) } };
}
// The name and type of the one that is there, and those that it gets.
inline EditMessage setdependency(t_symbol* name, uint32_t type, t_symbol* new_name, uint32_t new_type)
{
    return { sym::setdependency, { as_atom(name), as_atom(int32_t(type)), as_atom(new_name), as_atom(int32_t(new_type)) } };
}
// A dictionary with all of them.
inline EditMessage restoredependencies(t_dictionary* d)
{
    return { sym::restoredependencies, { as_atom(static_cast<t_object*>(d)) } };
}

}
