// The program's own windows, whose owners must hear of their end and take them along with their own.
#include <gtest/gtest.h>
#include <kiv/attribute.h>
#include <kiv/convenience.h>
#include <kiv/jpatcher.h>
#include <kiv/scheduler.h>
#include <kiv/window.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "dataview/windows/file_preferences.h"
#include "graphics/drawing/display.h"
#include "support/support.h"

namespace {

std::vector<t_object*> open_views()
{
    milf_idle();
    std::vector<t_object*> views;
    for (int32_t i = 0; i < jwind_getcount(); ++i)
        if (auto* view = object_attr_getobj(jwind_getat(i), sym::assoc); view && object_attr_getlong(view, sym::visible))
            views.push_back(view);
    return views;
}

t_object* ask_kiv(const char* message)
{
    object_method_typed(sym::kiv->thing, gensym(message), 0, nullptr, nullptr);
    return nullptr;
}

template<class... Args> t_object* make(t_symbol* name_space, const char* class_name, Args... args)
{
    return static_cast<t_object*>(object_new(name_space, gensym(class_name), args...));
}

// How a window is opened. One whose owner can be freed has a function that makes the owner, too.
struct Tool {
    const char* name;
    std::function<void(t_object* owner)> show;
    std::function<t_object*()> make_owner = [] { return nullptr; };
};

const Tool tools[] = {
    { "about", [](auto*) { ask_kiv("about"); } },
    { "clue", [](auto*) { ask_kiv("showclue"); } },
    { "console", [](auto*) { ask_kiv("kivwindow"); } },
    { "MIDI setup", [](auto*) { ask_kiv("midisetup"); } },
    { "watchpoints", [](auto*) { reinterpret_cast<void (*)()>(gensym("tapcontroller_show")->thing)(); } },
    { "folders", [](auto* x) { filepreferences_open(x); }, [] { return make(sym::nobox, "filepreferences", sym::kiv->thing); } },
    { "dictionary", [](auto* x) { object_method(x, sym::dblclick); }, [] { return make(sym::box, "dvwindow"); } },
    { "explorer", [](auto* x) { object_method(x, sym::show, 0); }, [] { return make(sym::box, "explorer"); } },
};

void expect_life_of(const Tool& tool)
{
    auto before = open_views();
    auto* owner = tool.make_owner();
    auto show = [&]() -> t_object* {
        tool.show(owner);
        auto now = open_views();
        EXPECT_EQ(now.size(), before.size() + 1);
        auto found = std::ranges::find_if(now, [&](auto* view) { return !std::ranges::count(before, view); });
        return found == now.end() ? nullptr : *found;
    };
    auto expect_end = [&](auto end) {
        auto* view = show();
        ASSERT_TRUE(view);
        EXPECT_EQ(show(), view) << "it is only brought to the front";
        auto* patcher = object_attr_getobj(view, sym::patcher);
        jpatcher_dirty_propagate(reinterpret_cast<t_jpatcher*>(patcher));
        EXPECT_FALSE(object_attr_getlong(view, sym::dirty)) << "nothing in it could be lost";
        end(view);
        EXPECT_EQ(open_views(), before);
        EXPECT_FALSE(is_object(patcher));
    };
    for (int round = 0; round < 2; ++round)
        expect_end([](auto* view) { object_method(view, sym::close); });
    if (owner)
        expect_end([=](auto*) { object_free(owner); });
}

TEST(ToolWindows, ComeBackAfterTheyWereClosedAndGoWithTheirOwner)
{
    start_core();
    display_init();
    for (auto& tool : tools) {
        SCOPED_TRACE(tool.name);
        expect_life_of(tool);
    }
}

}
