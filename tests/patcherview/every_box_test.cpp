#include <kiv/convenience.h>
#include <kiv/scheduler.h>

#include "core/classes/class.h"
#include "dataview/windows/midi_setup_window.h"
#include "support/first_classes.h"
#include "support/viewed_patcher.h"

namespace {

using EveryBox = ViewedPatcher;

// A view that is there already is notified of a box before the box's own class has finished it.
TEST_F(EveryBox, CanBeMadeAndFreedInAPatcherThatIsShown)
{
    midisetup_open();      // its table is a box, too, whose class is made now
    milf_idle();
    object_free(shown_patchers.back());
    auto names = classes_of_the_program();
    names.push_back(gensym("deviceviewer"));
    auto* view = add_view(sym::empty);
    for (auto* name : names) {
        SCOPED_TRACE(name->name);
        auto* c = class_findbyname(sym::box, name);
        ASSERT_TRUE(c);
        auto* made = newobject_sprintf(patcher, class_is_ui(c) ? "@kivclass %s" : "@kivclass newobj @text %s", name->name);
        if (!made)
            continue;      // some need arguments
        view->canvas->createComponentSnapshot({ 0, 0, 100, 100 });
        object_free(made);
    }
    EXPECT_EQ(patcher->boxes().size(), 0u);
}

TEST_F(EveryBox, IsSeenWhereItIsEditedAlsoAPictureWithoutAFile)
{
    add_box("@kivclass fpic @patching_rect 10 10 50 50");
    auto edge = [&] { return add_view(sym::empty)->canvas->createComponentSnapshot({ 0, 0, 100, 100 }).getPixelAt(10, 37); };
    EXPECT_NE(edge(), juce::Colours::white);
    object_attr_setlong(patcher, sym::locked, 1);
    EXPECT_EQ(edge(), juce::Colours::white);
}

}
