// The explorer, in which the user finds an object and puts it into a patcher. It is no box, but owns a locked patcher of ordinary
// boxes, in a floating window or in a view's sidebar. Closing that frees the patcher, and the next "show" makes another. Main
// thread only.
#pragma once

#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/queue.h>

#include "app/services/tool_patcher.h"
#include "dataview/browsers/explorer_boxes.h"

// Adds a source of files to those of the button "Patchers"; objdata_filtercategories says what a source is asked.
void explorer_addquerykind(t_object* source);
inline void (*explorer_gather_querykinds)() = nullptr;      // adds the usual ones, when an explorer finds none

class Explorer : public kiv::Object {
public:
    enum Browser { ICONS = 1, NAMES = 2 };
    static constexpr int32_t smallest_icon = 25, largest_icon = 100;

    static Explorer* create() { return kiv::make<Explorer>(); }
    static void set_up();
    Explorer();
    void closed();

    t_object* show(int32_t is_in_sidebar);                    // answers its view
    void set_target(t_object* view, double x, double y);      // where the next object goes; 0 0: anywhere

    // ---- for the commands
    t_symbol* selected_name() const;           // the empty symbol when there is none
    t_object* view_in_use() const;             // that the user works in, or null
    t_object* view_for_insertion() const;      // the same if boxes can be put there
    void make_selected();
    void show_browser(Browser browser);
    void toggle_details();
    void grow_icons(int32_t step);
    void refilter();

    Browser browser;
    bool shows_details = true;

private:
    void make_patcher(bool is_in_sidebar);
    void make_browser();
    t_jpatcher* release_patcher();
    void remember_place(t_object* view);
    void move_below_target();
    void focus_search();
    void tell_that_view_is_locked();
    void close_after_creation();
    void lay_out();

    void notify(t_symbol*, t_symbol* message, void* sender, void* data);
    void attribute_changed(void* sender, t_symbol* name);
    void button_pressed(void* button);
    void button_released(void* button);
    void follow_link(int32_t argc, t_atom* argv);
    void choose_category();
    void button_held() { m_source_menu.set(); }      // on the scheduler's thread
    void choose_source();
    void show_kinds();

    ToolPatcher m_window { this };
    t_object* m_owner_view = nullptr;      // whose sidebar holds the explorer
    ExplorerBoxes m_boxes;
    ExplorerFilter m_filter;
    t_object* m_source = nullptr;
    t_object* m_target = nullptr;
    t_pt m_target_point {};      // 0 0: none

    bool m_is_holding = false;      // the button "Patchers", which then opens a menu
    bool m_is_in_menu = false;
    kiv::Clock m_hold_clock { this, kiv::method<&Explorer::button_held> };
    kiv::QueueElement m_source_menu { this, kiv::method<&Explorer::choose_source> };
    kiv::QueueElement m_kind_update { this, kiv::method<&Explorer::show_kinds> };
    kiv::QueueElement m_search_focus { this, kiv::method<&Explorer::focus_search> };
};

Explorer* new_explorer();                      // null while there is no such class
Explorer* as_explorer(const t_object* x);      // null for anything else

void add_explorer_commands(kiv::Class<Explorer>& c);
void define_explorer_preferences();
