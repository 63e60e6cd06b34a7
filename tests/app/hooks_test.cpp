// A hook that no layer sets does nothing in silence, so the start must leave none as it was declared.
#include <gtest/gtest.h>

#include <cstring>
#include <set>

#include "app/loading/loader.h"
#include "core/hooks.h"
#include "docs/projects/window.h"
#include "files/hooks.h"
#include "graphics/graphics.h"
#include "objects/hooks.h"
#include "objects/midi/midi_system.h"
#include "patcher/hooks.h"
#include "patcherview/hooks.h"
#include "support/support.h"
#include "system/desktop/sysmenu.h"
#include "system/system.h"

namespace {

// Members that keep their first value in a program without a display or MIDI ports, and that is no standalone.
const std::set<const void*> set_on_demand {
    &file_hooks.keeps_top_patchers_open,
};

// A record of hooks is compared word by word, so that a new hook is checked without being named here.
template<class Hooks> void expect_all_set(const char* name, const Hooks& actual)
{
    static const Hooks declared {};
    for (size_t offset = 0; offset < sizeof(Hooks); offset += sizeof(void*)) {
        auto* hook = reinterpret_cast<const char*>(&actual) + offset;
        bool is_set = std::memcmp(hook, reinterpret_cast<const char*>(&declared) + offset, sizeof(void*)) != 0;
        if (!set_on_demand.contains(hook)) {
            EXPECT_TRUE(is_set) << "member " << offset / sizeof(void*) + 1 << " of " << name;
        }
    }
}

TEST(Hooks, AreAllSetByTheStart)
{
    start_core();
    expect_all_set("CoreHooks", hooks);
    expect_all_set("SystemHooks", system_hooks);
    expect_all_set("SysmenuHooks", sysmenu_hooks);
    expect_all_set("FileHooks", file_hooks);
    expect_all_set("GraphicsHooks", graphics_hooks);
    expect_all_set("PatcherHooks", patcher_hooks);
    expect_all_set("PatcherviewHooks", patcherview_hooks);
    expect_all_set("ObjectHooks", object_hooks);
    expect_all_set("MidiHooks", midi_hooks);
    expect_all_set("LoaderHooks", loader_hooks);
    expect_all_set("ProjectHooks", project_hooks);
}

}
