#include <kiv/convenience.h>
#include <kiv/scheduler.h>

#include <cmath>

#include "core/atoms/atom.h"
#include "core/classes/class.h"
#include "dataview/windows/midi_setup_window.h"
#include "patcher/classes/object_data.h"
#include "patcherview/view/chosen_objects.h"
#include "support/changed_boxes.h"
#include "support/first_classes.h"
#include "support/patcher_text.h"
#include "support/viewed_patcher.h"

namespace {

using EveryBox = ViewedPatcher;

// A view that is there already is notified of a box before the box's own class has finished it.
TEST_F(EveryBox, CanBeMadeDrawnAtAnySizeAndFreedInAPatcherThatIsShown)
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
        const t_pt sizes[] { { 0, 0 }, { 1, 60 }, { 60, 1 }, { 1e30, 1e30 }, { INFINITY, INFINITY }, { NAN, NAN } };
        for (auto& size : sizes) {
            const t_rect rect { 0, 0, size.x, size.y };
            jbox_set_rect_for_view(reinterpret_cast<t_jbox*>(made), view, &rect);
            view->canvas->createComponentSnapshot({ 0, 0, 100, 100 });
        }
        object_free(made);
    }
    EXPECT_EQ(patcher->boxes().size(), 0u);
}

// Whatever else a setting changes on the way comes back with it.
TEST_F(EveryBox, IsAsBeforeWhenASettingIsUndone)
{
    add_view(sym::empty);
    auto* scratch = t_jpatcher::create({});
    for (auto* name : classes_of_the_program()) {
        if (is_for_tool_windows(name) || name == gensym("s") || name == gensym("v"))
            continue;
        auto *b = ::add_box(patcher, name), *other = ::add_box(scratch, name);
        auto attributes = settable_attributes(b);
        if (auto* x = object_of(b); x != b && !is_patcher(x))
            for (auto* attribute : settable_attributes(x))
                if (!object_attr_get(b, attribute))
                    attributes.push_back(attribute);
        for (auto* attribute : attributes) {
            t_object* x = object_attr_get(other, attribute) ? other : object_of(other);
            change(x, attribute);
            ReceivedAtoms value;
            object_attr_getvalueof(x, attribute, &value.argc, &value.argv);
            b = patcher->boxes().front();
            t_atom box = as_atom(static_cast<t_object*>(b));
            auto before = contents_as_text(patcher);
            controller().change_attribute("setting", attribute, { value.argv, size_t(std::max(value.argc, 0)) }, { &box, 1 });
            auto after = contents_as_text(patcher);
            SCOPED_TRACE(std::string(name->name) + ' ' + attribute->name);
            if (before == after || attribute == sym::url)      // to go nowhere leaves a web page where it is
                continue;
            controller().undo();
            EXPECT_EQ(contents_as_text(patcher), before);
            controller().redo();
            EXPECT_EQ(contents_as_text(patcher), after);
            controller().undo();
        }
        object_free(patcher->boxes().front());
        object_free(scratch->boxes().front());
    }
    object_free(scratch);
}

TEST_F(EveryBox, AndItsPatcherAreAsBeforeWhenASettingOfThePatcherIsUndone)
{
    add_view(sym::empty);
    ::add_box(patcher, gensym("button"));
    auto* scratch = t_jpatcher::create({});
    auto all_settings = [&] {
        std::string all;
        for (auto* attribute : settable_attributes(patcher))
            if (attribute != sym::dirty)
                all += std::string(attribute->name) + ": " + text_of(patcher, attribute) + '\n';
        return all;
    };
    for (auto* attribute : settable_attributes(patcher)) {
        if (attribute == sym::fileversion)      // belongs to the document, not to the user
            continue;
        SCOPED_TRACE(attribute->name);
        change(scratch, attribute);
        ReceivedAtoms value;
        object_attr_getvalueof(scratch, attribute, &value.argc, &value.argv);
        std::vector<t_atom> message { as_atom(attribute), as_atom(value.argc) };
        message.insert(message.end(), value.argv, value.argv + value.argc);
        auto before = all_settings();
        controller().set_patcher_attribute(sym::setpatcherattr, message);
        auto after = all_settings();
        controller().undo();
        EXPECT_EQ(all_settings(), before);
        controller().redo();
        EXPECT_EQ(all_settings(), after);
        controller().undo();
    }
    object_free(scratch);
}

// Its name is typed into a box with settings, cords and a name.
TEST_F(EveryBox, TakesAndGivesBackThePlaceOfAnotherByTyping)
{
    add_view(sym::empty);
    auto *above = ::add_box(patcher, gensym("button")), *below = ::add_box(patcher, gensym("button"));
    auto* typed = add_box("@kivclass newobj @text pack @varname here @fontsize 17 @hint Why @patching_rect 50 100 60 22");
    jpatcher_connectboxes(above, patcher, 0, typed, 0, -1, 0);
    jpatcher_connectboxes(typed, patcher, 0, below, 0, -1, 1);
    for (auto* name : classes_of_the_program()) {
        SCOPED_TRACE(name->name);
        auto before = contents_as_text(patcher);
        auto atoms = atoms_of(static_cast<t_object*>(patcher->box_by_name(gensym("here"))), 0, name);
        controller().enter_text(sym::entertext, atoms);
        EXPECT_TRUE(patcher->box_by_name(gensym("here")));
        auto after = contents_as_text(patcher);
        if (name == gensym("pack"))
            continue;
        EXPECT_NE(after, before);
        controller().undo();
        EXPECT_EQ(contents_as_text(patcher), before);
        controller().redo();
        EXPECT_EQ(contents_as_text(patcher), after);
        controller().undo();
    }
}

// An explorer and a document may give only its place.
TEST_F(EveryBox, IsAsWideFromTheExplorerAsWhenItsNameIsTyped)
{
    auto* view = add_view(sym::empty);
    size_t texts = 0;
    for (auto& category : objdata_filtercategories(nullptr, nullptr, 0, {}))
        for (auto& entry : category.entries) {
            SCOPED_TRACE(entry.name->name);
            auto atoms = atoms_of(entry.name, 1, 50, 60);
            patcherview_insertincenter(view, nullptr, 4, atoms.data());
            ASSERT_EQ(patcher->box_count(), 1);
            auto* b = patcher->first_box();
            const t_rect chosen = b->patching_rect;
            if (object_classname(b) == sym::newobj && !box_text(b).empty()) {
                texts++;
                auto typed = atoms_of(static_cast<t_object*>(b), 1, gensym(box_text(b).c_str()));
                controller().enter_text(sym::entertext, typed);
                EXPECT_EQ(patcher->first_box()->patching_rect.width, chosen.width);
            }
            EXPECT_GE(chosen.width, 5);
            EXPECT_LT(chosen.height, 400);
            object_free(patcher->first_box());
        }
    EXPECT_GT(texts, 50u);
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
