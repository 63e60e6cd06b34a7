// The inspector of the boxes that are selected in a patcher view, its target. Each window has one for its drawer, which follows
// the selection while it is shown, but not in the middle of a drag or of a transaction. It goes with its target.
#pragma once

#include "dataview/inspector/window.h"

struct t_inspectorcontroller : InspectorWindow {
    static void set_up();
    t_inspectorcontroller();
    void closed();

    void inspect(t_object* new_target, Inspectees objects);
    void refresh(bool is_forced);

    std::vector<t_object*> inspected() const { return inspector ? inspector->inspected : std::vector<t_object*>(); }

    t_object* target = nullptr;
    t_object* holder = nullptr;      // the window that it was made for; null for the program's own controller

private:
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);
    void hear_target(t_symbol* message, t_symbol* attribute);
    void hear_free(void* sender);
    void follow_window(t_object* active);
    void set_target(t_object* new_target);
    void choose_first_tab();
    void show_tab(int32_t index);
    void view_hidden(t_object*) { save_column_widths(m_column_widths); }
    bool is_inspecting(int32_t count, t_object** objects) const;

    bool m_is_dragging = false;
    bool m_is_pending = false;      // the selection has changed within a transaction
    int32_t m_view_index = VIEW_BASIC;
    t_dictionary* m_column_widths = nullptr;
};

// With `per_holder` the controller is that of the view's window, else the program's own, which is never shown.
t_inspectorcontroller* jinspector_inspect(t_object* view, Inspectees objects, bool per_holder);
t_object* jinspector_show(t_inspectorcontroller* controller);      // opens the target's drawer with it, and answers its view
