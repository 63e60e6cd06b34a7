// A project's items, by category and by name. No two have the same name, whatever its case. The main thread owns them; other
// threads only ask `look_up`.
#pragma once

#include <kiv/path.h>

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "docs/project_items/category.h"
#include "files/formats/file_formats.h"

// In place of a path id: what has it lives inside a device patcher, and in no folder.
constexpr t_pathid embedded_path = 32767;

enum class Organizing { ITEMS, ANY_FILE };      // only the files of items, or all

// What a new item begins with.
struct ItemSettings {
    t_symbol* name;
    t_symbol* kind = nullptr;      // null: the one that the name suggests
    t_pathid path = 0;
    bool is_explicit = true;
    bool is_local = false;
    bool is_toplevel = false;
};

// One file of a project.
struct t_projectitem {
    t_projectitem() = default;
    explicit t_projectitem(const ItemSettings& settings);

    bool is_patcher_like() const;      // only such items open at load and have dependencies

    // The item is nobody's parent, or nobody's dependency, any more. The first answers those that it was a parent of.
    std::vector<t_projectitem*> release_dependencies();
    void release_parents();

    t_symbol* name = nullptr;      // never changes once the item is listed
    t_symbol* kind = nullptr;
    const t_projectcategory* category = nullptr;      // where it is listed

    std::atomic<t_pathid> path = 0;          // the folder that it is pinned to; 0: it is looked up
    std::atomic<bool> is_local = false;      // to be found in the project's own folders, not in the search path
    t_pathid found_in = 0;                   // when it was last located

    bool is_toplevel = false;                   // opened when the project is loaded
    std::atomic<bool> is_explicit = false;      // else it is listed only while other items need it
    bool is_missing = false;
    bool has_scope_mismatch = false;      // it was found in the other scope than expected
    bool lacks_dependency_cache = false;
    bool is_highlighted = false;      // shown as a parent of the selected item

    std::unordered_set<t_projectitem*> parents;           // the items that need this one
    std::unordered_set<t_projectitem*> dependencies;      // the items that have this one as a parent

    t_object* open_patcher = nullptr;
    t_object* embedded_patcher = nullptr;      // for the device patcher's own item
};

using OwnedItem = std::unique_ptr<t_projectitem>;

class ItemList {
public:
    ItemList() = default;
    ItemList(const ItemList&) = delete;
    ItemList& operator=(const ItemList&) = delete;

    const std::vector<t_projectitem*>& in(const t_projectcategory& category) const { return m_lists[category.index()]; }
    t_projectitem* at(const t_projectcategory& category, int64_t index) const;      // null beyond the ends
    int32_t index_of(const t_projectitem* item) const;                              // in its category
    std::vector<t_projectitem*> all() const;                                        // category by category
    t_projectitem* find(std::string_view name) const;

    // An index that is negative or too large stands for the end. The name of a new item must be free.
    t_projectitem* insert(OwnedItem item, const t_projectcategory& category, int32_t index);
    void move(t_projectitem* item, const t_projectcategory& category, int32_t index);      // counted without the item
    OwnedItem take(t_projectitem* item);

    // For any thread: the item of this name, or else the one that has it with the first suffix of the first type.
    struct Entry {
        t_symbol* name;
        t_pathid path;
        bool is_local;
        bool is_explicit;
    };
    std::optional<Entry> look_up(std::string_view name, Types types) const;

private:
    void enter(t_projectitem* item, const t_projectcategory& category, int32_t index);
    void leave(t_projectitem* item);
    const t_projectitem* complete(const std::string& key, Types types) const;

    std::array<std::vector<t_projectitem*>, project_category_count> m_lists;

    mutable std::mutex m_lock;      // held to change the two maps, and by other threads to read them
    std::unordered_map<std::string, OwnedItem> m_by_name;
    std::unordered_multimap<std::string, const t_projectitem*> m_by_base;      // by names without their suffix
};
