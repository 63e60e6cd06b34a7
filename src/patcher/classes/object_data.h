// What the browsers know of each class: a line on what it does, its categories and its icon. All of it stands in the file
// "obj-qlookup.json" of the folder "interfaces", to which packages add files of their own. Main thread only.
#pragma once

#include <kiv/dictionary.h>

#include <span>
#include <vector>

enum : int32_t {
    OBJDATA_PALETTE = 1,      // a box with a face of its own
    OBJDATA_QUERIED = 2,      // no class, but a file that a query has found
    OBJDATA_AUDIO = 8,
    OBJDATA_VIDEO = 16
};

struct ObjectEntry {
    t_symbol* name = nullptr;
    t_symbol* digest = nullptr;      // or null
    int32_t flags = 0;
    t_symbol* action = nullptr;        // the name that choosing its icon stands for
    t_symbol* caption = nullptr;       // of its icon
    t_symbol* picture = nullptr;       // or null
    t_symbol* rolename = nullptr;      // "object", or the kind of a file
};

struct t_objdata_category {
    t_symbol* name = nullptr;
    std::vector<ObjectEntry> entries;      // in the order of their names, whatever their case
};

// Answers whether an entry is wanted.
using objdata_filterproc = t_word (*)(void* data, t_symbol* name, t_symbol* digest, t_word flags, t_symbol* kind);

int32_t objdata_init();                    // -1 when the program's own file is missing
void objdata_load(t_dictionary* all);      // takes the dictionary in the place of what was known

const ObjectEntry* objdata_entry(t_symbol* name);      // null when there is none
t_dictionary* objdata_dictionary(t_symbol* name);      // the entry as the file has it, or null

// The categories that have wanted entries, in the order of objdata_comparecategories. With OBJDATA_QUERIED in the flags each
// source adds one: it is sent "execute" (count, names, kinds) and "getlabel" (label). A null filter wants all.
std::vector<t_objdata_category> objdata_filtercategories(
    objdata_filterproc filter, void* data, int32_t flags, std::span<t_object* const> sources);
bool objdata_comparecategories(const t_objdata_category& a, const t_objdata_category& b);      // "Basic", then by their names

// These two are also the things of the symbols of their names.
int32_t objdata_ismemberofcategory(t_symbol* name, t_symbol* category);
t_symbol* objdata_getcategorybadge(t_symbol* category);

void objdata_addobjecttocategory(t_symbol* name, t_symbol* category);      // both must exist
void objdata_setcategorybadge(t_symbol* category, t_symbol* picture);
t_symbol* objdata_getbadgeforobject(t_symbol* name);      // or null

// A new dictionary for the box that a browser's name stands for: a box of that class when it has a face, an empty object box for
// "newobj", else an object box with the name in it, a patcher's without its suffix. A class that can't be made without
// arguments has some to begin with under "arguments" in its entry.
t_dictionary* objdata_boxforname(t_symbol* name);
