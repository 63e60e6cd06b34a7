// One row of an inspector: an attribute's name, and the objects that have it. The row is its own id in the data view, and it is
// what the user drags out of the table.
#pragma once

#include "core/atoms/known_symbols.h"
#include "dataview/inspector/attribute_facts.h"

struct t_inspector;

struct t_attreditor : kiv::Object {
    static void set_up();
    t_attreditor(t_inspector* inspector, t_symbol* name, bool fromwrapped);

    Inspectees objects() const;
    t_object* first() const { return objects().empty() ? nullptr : objects()[0]; }
    t_attribute* attribute() const { return object_attr_get(first(), name); }
    std::vector<t_atom> value() const { return attribute_value(first(), name); }

    t_symbol* label() const { return attribute_label(attribute(), name); }
    t_symbol* style() const { return jinspector_getattrstyle(attribute()); }
    t_symbol* category() const;
    t_symbol* recent_list() const;      // the class name under which it is remembered; null for a box attribute

    bool can_be_set() const { return object_attr_usercanset(first(), name) || is_instance_attribute(); }
    bool is_instance_attribute() const { return has_mark(attribute(), sym::instanceattr); }
    bool is_frozen() const;         // on any object
    bool is_saved() const;          // by every object
    bool is_parameter() const;      // a setting of the object's parameter

    // The values that commands go back to; each is empty when there is none, or when it would change nothing.
    std::vector<t_atom> value_to_revert_to() const;
    std::vector<t_atom> default_value() const;      // also when it would change nothing
    std::vector<t_atom> named_default() const;
    std::vector<t_atom> frozen_value_to_restore() const;

    void keep_value_for_revert();

    t_inspector* inspector;
    t_symbol* name;
    t_symbol* dragrole = sym::attribute;
    std::vector<t_atom> revertvalues;
    bool fromwrapped;      // the row belongs to the objects in the inspected boxes
    bool boxattr;
    bool basic;
};
