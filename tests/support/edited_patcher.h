// A fixture: an unlocked patcher with a view that has no window. No test may leave a transaction open or a line in the console.
#pragma once

#include <gtest/gtest.h>
#include <kiv/convenience.h>

#include <string>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/editing/controller.h"
#include "support/boxes.h"
#include "support/support.h"

class EditedPatcherTest : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        display_init();
        posted();
        patcher = t_jpatcher::create({});
        patcher->locked = 0;
        controller = controller_of(patcher);
        auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        view = static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
        view->snaptoobjects = 0;
        canvas = view->canvas.get();
    }
    void TearDown() override
    {
        EXPECT_FALSE(controller->is_editing());
        object_free(patcher);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    t_jbox* box(const std::string& what, int x, int y, int width, int height)
    {
        return static_cast<t_jbox*>(
            newobject_sprintf(patcher, "@kivclass %s @patching_rect %d %d %d %d", what.c_str(), x, y, width, height));
    }
    void command(t_symbol* name)
    {
        t_atom unread;
        object_method_typed(view, name, 0, nullptr, &unread);
    }

    // What a box answers, from its outlets and in the console.
    std::string ask(t_jbox* b, const std::string& messages)
    {
        Box object(object_of(b));
        auto answer = object.send(messages);
        object.x = nullptr;      // it stays in its box
        for (auto& line : posted())
            answer += '\n' + line;
        return answer;
    }

    t_jpatcher* patcher;
    t_jpatchercontroller* controller;
    t_patcherview* view;
    PatcherComponent* canvas;
};
