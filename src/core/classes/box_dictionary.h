// Boxes made by the program itself. Their values are given as they are, never as formatted text: a blank and an "@" in a
// name from outside would set other attributes.
//
//     newobject(patcher, { { sym::kivclass, { sym::newobj } }, { sym::patching_rect, { 10, 20, 50, 22 } } });
#pragma once

#include <kiv/dictionary.h>

#include <initializer_list>

struct BoxValue : t_atom {
    BoxValue(int32_t value) { atom_setlong(this, value); }
    BoxValue(double value) { atom_setfloat(this, value); }
    BoxValue(t_symbol* value) { atom_setsym(this, value); }
};

struct BoxEntry {
    t_symbol* key;
    std::initializer_list<BoxValue> values;
};

void* newobject(void* patcher, std::initializer_list<BoxEntry> entries);      // the box, or null
