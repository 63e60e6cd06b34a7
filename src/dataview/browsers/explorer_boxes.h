// The boxes of the explorer's patcher: how they are made and where they stand. From the top: the kinds, the categories and the
// search field, the browser, and a few lines on what is selected.
#pragma once

#include <kiv/jpatcher.h>

#include <array>
#include <string>

#include "dataview/browsers/explorer_filter.h"

struct ExplorerBoxes {
    void make(t_jpatcher* p);      // all but the browser
    void make_browser(t_jpatcher* p, bool shows_icons);
    void lay_out(t_object* view, bool shows_details);

    void show_kinds(const ExplorerFilter& filter);
    void name_source(t_symbol* label);      // on the last button
    void show_count();
    void describe(t_symbol* name);      // the empty symbol tells how to use the explorer
    void tell(t_symbol* name, const char* text);

    t_jbox *show_label = nullptr, *category_label = nullptr, *category_button = nullptr, *count_label = nullptr;
    t_jbox *search = nullptr, *browser = nullptr, *details = nullptr;
    std::array<t_jbox*, ExplorerFilter::kind_count> kind_buttons {};
    std::array<t_jbox*, 3> dividers {};
};
