// What an attribute says about itself, as the inspector and the quick-reference menu show it. Attributes are always found by
// name: freezing gives an object a copy of its own, and freeing the object frees it. A missing one has no marks.
#pragma once

#include <kiv/geometry.h>

#include <span>
#include <string>
#include <vector>

#include "core/attributes/access.h"

typedef struct t_jbox t_jbox;

using Inspectees = std::span<t_object* const>;

std::vector<t_symbol*> attribute_names(t_object* x);
std::vector<t_atom> attribute_value(void* x, t_symbol* name);
std::vector<t_atom> frozen_value(t_object* x, t_symbol* name);      // empty when it is not frozen

bool has_mark(t_attribute* a, t_symbol* mark);
t_symbol* symbol_mark(t_attribute* a, t_symbol* mark);      // the empty symbol when there is none

bool is_listable(t_attribute* a);
t_symbol* attribute_label(t_attribute* a, t_symbol* name);
t_symbol* attribute_message(t_attribute* a, t_symbol* name);      // the message that sets it
t_symbol* jinspector_getattrstyle(t_attribute* a);                // how it is edited; by its type when it names no style

enum class NumericKind { NONE, WHOLE, FLOAT };
NumericKind numeric_kind(t_attribute* a);      // an array is no number

bool holds_one_symbol(t_attribute* a);

std::string jinspector_getattrtext(t_symbol* name, t_object* x, int32_t flags);      // those of atoms_text
std::string frozen_text(t_symbol* name, t_object* x);

// Whether the attribute of each object passes the test. Objects of one class mostly share it, and it is then tested once.
template<class Test> bool every_attribute(Inspectees objects, t_symbol* name, Test test)
{
    t_attribute* passed = nullptr;
    for (auto* x : objects) {
        auto* a = object_attr_get(x, name);
        if ((!a || a != passed) && !test(a))
            return false;
        passed = a;
    }
    return true;
}

bool are_of_one_class(Inspectees objects);

constexpr t_jrgba frozen_color { 57 / 255.0, 93 / 255.0, 157 / 255.0, 1 };
