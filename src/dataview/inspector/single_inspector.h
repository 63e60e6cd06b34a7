// A window of its own that inspects one object, such as the program's preferences. An object has at most one, which goes with
// the object or with its window. The object shapes it by its answers (to_inspected.h).
#pragma once

#include <array>

#include "dataview/inspector/window.h"

struct t_singleinspector : InspectorWindow {
    static t_singleinspector* create(t_object* x);      // the one that the object has, if any, comes to the front
    static void set_up();
    void closed();

    t_object* inspectee = nullptr;
    t_object* inspector_patcher = nullptr;
    char canshowattrs = 0;

private:
    void open(t_object* x);
    t_rect first_rect() const;
    void show();
    void show_attribute(t_symbol* name);
    void view_hidden(t_object*);
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);
    void show_category(t_symbol* category);

    t_symbol* common_tab_name() const;
    AttributeFilter common_tab_filter() const;

    std::array<t_symbol*, 3> font_attributes() const;      // the inspectee's for name, size and face; null where it has none
    void take_font();
    void give_font();

    t_symbol* m_category = sym::empty;
    kiv::QueueElement m_take_font { this, kiv::method<&t_singleinspector::take_font> };
};
