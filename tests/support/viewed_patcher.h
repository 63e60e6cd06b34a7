// An unlocked patcher with a view, for tests of what edits or shows it from outside.
#pragma once

#include <gtest/gtest.h>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/editing/controller.h"
#include "support/support.h"

class ViewedPatcher : public testing::Test {
protected:
    ViewedPatcher()
    {
        start_core();
        display_init();
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        object_attr_setlong(patcher, sym::locked, 0);
    }
    ~ViewedPatcher() override
    {
        if (is_object(patcher))
            object_free(patcher);
    }

    t_jbox* add_box(const char* attributes) { return static_cast<t_jbox*>(newobject_sprintf(patcher, "%s", attributes)); }

    // The words are a window's class and its arguments; the empty symbol asks for no window.
    template<class... Words> t_patcherview* add_view(Words... words)
    {
        auto atoms = atoms_of(static_cast<t_object*>(patcher), words...);
        return as_view(object_new_typed(sym::nobox, sym::patcherview, int32_t(atoms.size()), atoms.data()));
    }

    static void select(t_patcherview* view, const std::vector<t_object*>& boxes)
    {
        AtomList atoms(int32_t(boxes.size()), boxes.data());
        object_attr_setvalueof(view, sym::selectedboxes, atoms.size(), atoms.data());
    }

    t_jpatchercontroller& controller() { return *controller_of(patcher); }

    t_jpatcher* patcher;
};
