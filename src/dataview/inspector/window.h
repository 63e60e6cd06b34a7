// What both owners of an inspector box have: a locked patcher that holds the box below a band with tabs and a search field. The
// owner is attached to all of them and to the view that shows the patcher.
#pragma once

#include "app/services/tool_patcher.h"
#include "dataview/inspector/inspector.h"

struct InspectorWindow : kiv::Object {
    void make_patcher(const t_rect& rect, t_symbol* toolbar);
    // Makes the three boxes. The settings are text for the inspector box, such as "@boxtarget 1". False, with an error, for none.
    bool make_boxes(Inspectees objects, const char* settings, t_symbol* clue_class = nullptr);
    void free_boxes();
    void closed();
    void forget(void* freed);      // one of the boxes

    void choose_tab(t_symbol* name);      // "Basic" when there is no such tab
    void choose_tab(int32_t index);
    void lay_out();
    void use_system_font();
    void save_column_widths(t_dictionary*& widths) const;      // leaves them while nothing shows the table
    void toggle_attribute_column();
    bool shows_attribute_column() const;

    ToolPatcher window { this };
    t_inspector* inspector = nullptr;
    t_jbox* tabs = nullptr;
    t_jbox* search = nullptr;

private:
    t_jbox* add_box(t_dictionary* attributes);
    void make_tabs();
    void pop_up_categories(t_symbol* tab, double offset);

    double m_menu_end = 0;      // when the menu of categories closed
};
