// Making, finding, adding and removing a project's items. Whoever is attached to the project hears "add", "delete" and
// "modified" with a t_projectitemdescription.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "docs/project_files/lookup.h"
#include "docs/projects/project.h"

struct t_projectitemdescription {
    const char* name;
    t_pathid path;      // 0 when the file was not found
};

// What a new item begins with.
struct ItemSettings {
    t_symbol* name;
    t_symbol* kind = nullptr;      // null: the one that the name suggests
    t_pathid path = 0;
    bool is_explicit = true;
    bool is_local = false;
    bool is_toplevel = false;
};

OwnedItem projectitem_new(const ItemSettings& settings);

// An item that has the name, kind and scope of the file that was found for it, or is marked as missing. The path is a hint. Null
// for a file inside a collective, and, with an error, for a name that is no plain file name.
OwnedItem project_makelocateditem(t_project* x, const ItemSettings& settings);

// Lists an item under the category of its kind, at the index or else at the end, and watches its file. An item of the same name
// that is listed already is answered in its place. Null, with an error, for a kind that has no category.
t_projectitem* project_fileitem(t_project* x, OwnedItem item, int32_t index = -1);

inline t_projectitem* project_finditem(t_project* x, std::string_view name) { return x->items.find(name); }
std::optional<LocatedFile> project_locateitem(t_project* x, t_projectitem* item);

// Locates a listed item again, if need be in a second folder, and notes whether it is missing and what kind it has.
void project_relocateitem(t_project* x, t_projectitem* item, t_pathid second_chance = 0);

// Adds a file behind the index, or at the end; 1 when there is a new item.
int32_t project_addfile(const char* name, t_project* x, t_pathid path, int32_t index = -1, t_projectitem** added = nullptr);
int32_t project_addfolder(t_project* x, t_pathid path);      // with its subfolders; -1 when it can't be read

// An item that others need only becomes implicit, unless `is_forced`. Implicit items that nothing needs any more go as well.
void project_removeitem(t_project* x, t_projectitem* item, bool is_forced = false);
void project_freeitem(t_project* x, t_projectitem* item);      // this one alone
void project_freeitems(t_project* x, const std::vector<t_projectitem*>& items);
void project_freeitems(t_project* x);      // all

void project_notifyitem(t_project* x, t_symbol* message, const t_projectitem* item);
