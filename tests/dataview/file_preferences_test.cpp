// The window for folders to look in, in front of a client that keeps them.
#include <gtest/gtest.h>
#include <kiv/box.h>
#include <kiv/jpatcher.h>

#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "dataview/table/cells.h"
#include "dataview/windows/file_preferences.h"
#include "support/support.h"
#include "system/events/main_queue.h"

namespace {

struct Slot {
    t_symbol *name, *path;
    int32_t flags;
};

struct Client : kiv::Object {
    void get_name(t_word slot, t_symbol** name) { *name = slots[size_t(slot) - 1].name; }
    void set_name(t_word slot, t_symbol* name) { slots[size_t(slot) - 1].name = name; }
    void get_path(t_word slot, t_symbol** path) { *path = slots[size_t(slot) - 1].path; }
    void set_path(t_word slot, t_symbol* path) { slots[size_t(slot) - 1].path = path; }
    void get_flags(t_word slot, int32_t* flags) { *flags = slots[size_t(slot) - 1].flags; }
    void set_flags(t_word slot, int32_t flags) { slots[size_t(slot) - 1].flags = flags; }
    int32_t is_readonly(t_word slot) { return slot == 1; }
    int32_t size() { return int32_t(slots.size()); }
    void add(t_word, t_symbol* path, int32_t flags, t_symbol* name) { slots.push_back({ name, path, flags }); }
    void remove(t_word slot) { slots.erase(slots.begin() + slot - 1); }
    void close() { is_closed = true; }
    std::vector<Slot> slots;
    bool is_closed;
};

}

TEST(FilePreferences, AskTheirClientForFolders)
{
    start_core();
    if (!kiv::class_of<Client>)
        kiv::Class<Client>("test.pathclient", sym::nobox)
            .raw<&Client::get_name>("pathslot_getname")
            .raw<&Client::set_name>("pathslot_setname")
            .raw<&Client::get_path>("pathslot_getpath")
            .raw<&Client::set_path>("pathslot_setpath")
            .raw<&Client::get_flags>("pathslot_getflags")
            .raw<&Client::set_flags>("pathslot_setflags")
            .raw<&Client::is_readonly>("pathslot_isreadonly")
            .raw<&Client::size>("pathslot_getprefsize")
            .raw<&Client::add>("pathslot_addslot")
            .raw<&Client::remove>("pathslot_removeslot")
            .raw<&Client::close>("wclose");
    auto* client = kiv::make<Client>();
    client->slots = { { gensym("own"), gensym("/own"), 1 }, { gensym("songs"), gensym("/songs"), 0 } };
    auto* x = static_cast<t_object*>(object_new(sym::nobox, gensym("filepreferences"), client));
    ASSERT_TRUE(x);

    static t_jpatcher* patcher;
    patcher = nullptr;
    auto find_window = [] {
        patcher_eachdo(
            [](t_jpatcher* p, void*) -> int32_t {
                auto* box = object_attr_getobj(p, gensym("firstobject"));
                return box && object_classname(box) == gensym("pathviewer") ? (patcher = p, 1) : 0;
            },
            nullptr);
    };
    filepreferences_open(x);
    find_window();
    ASSERT_TRUE(patcher);
    auto* viewer = object_attr_getobj(patcher, gensym("firstobject"));
    auto text = [&](const char* column, t_word slot) {
        char text[100];
        object_method(viewer, gensym("getcelltext"), gensym(column), slot, text, 100);
        return std::string(text);
    };
    auto set = [&](const char* column, t_word slot, auto value) {
        t_atom atom = as_atom(value);
        object_method(viewer, gensym("setcellvalue"), gensym(column), slot, 1, &atom);
        sched_servicequeue();
    };
    auto flags = [&](const char* column, t_word slot) {
        int32_t kind = -1, flags = -1;
        object_method(viewer, gensym("getcellcomponent"), gensym(column), slot, &kind, &flags);
        return flags;
    };
    EXPECT_EQ("songs /songs", text("name", 2) + ' ' + text("path", 2));
    EXPECT_EQ("", text("path", 3));
    EXPECT_TRUE(flags("path", 1) & LABEL_READONLY);
    EXPECT_FALSE(flags("path", 2) & LABEL_READONLY);
    set("path", 3, gensym("/new"));
    set("name", 3, gensym("fresh"));
    set("subfolders", 2, 1);
    ASSERT_EQ(3u, client->slots.size());
    EXPECT_EQ("fresh /new", text("name", 3) + ' ' + text("path", 3));
    EXPECT_EQ(1, client->slots[1].flags);
    set("path", 2, sym::empty);
    EXPECT_EQ(2u, client->slots.size());
    EXPECT_EQ("/new", text("path", 2));

    EXPECT_FALSE(client->is_closed);
    object_free(patcher);
    EXPECT_TRUE(client->is_closed);
    filepreferences_open(x);
    object_free(x);
    object_free(client);
}
