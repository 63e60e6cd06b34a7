// Objects lie in pools that the leak checker takes for reachable, so it can't see one that its owner forgot to free. These are
// found by counting.
#include <gtest/gtest.h>
#include <kiv/attribute.h>
#include <kiv/loader.h>
#include <kiv/path.h>
#include <kiv/scheduler.h>

#include <filesystem>
#include <map>
#include <string>

#include "core/base/collector.h"
#include "core/object/object_range.h"
#include "graphics/drawing/display.h"
#include "support/first_classes.h"
#include "support/folders.h"
#include "support/support.h"

namespace {

// How many objects of each class are alive, once all that waits to be freed has gone.
std::map<std::string, int> living_objects()
{
    for (int round = 0; round < 4; ++round) {
        milf_idle();
        object_collect();
    }
    std::map<std::string, int> counts;
    for (char* place = object_range.begin(); object_range.contains(place); place += 16)
        if (is_object(place))
            ++counts[object_classname(place)->name];
    return counts;
}

void load_and_free_help_patchers()
{
    std::filesystem::path help = in_source_folder("resources/docs/help");
    t_pathid folder = 0;
    char unused[2048];
    ASSERT_EQ(0, path_frompathname(help.c_str(), &folder, unused));
    for (auto& file : std::filesystem::directory_iterator(help))
        if (file.path().extension() == ".kivhelp") {
            auto* made = fileload(file.path().filename().c_str(), folder);
            EXPECT_TRUE(object_attr_getchar(made, gensym("ishelpfile"))) << file.path();      // then trying it changes nothing
            EXPECT_EQ(0, object_free(made)) << file.path();
        }
}

TEST(HelpPatchers, LeaveNoObjectBehindWhenTheyAreFreed)
{
    start_core();
    display_init();
    classes_of_the_program();
    load_and_free_help_patchers();      // classes and what their objects share are made now
    auto before = living_objects();
    load_and_free_help_patchers();
    for (auto& [class_name, count] : living_objects())
        EXPECT_LE(count, before[class_name]) << "objects of the class " << class_name << " are left";
}

}
