// One presentation of a patcher. The view is told by its patcher what has changed and hands that to its canvas, which holds a
// component for each box and cord; it owns the canvas, the frame around it and, as a rule, the window. An owner object may
// stand behind it (a tab, a holder), and is then asked first for rectangles, the title and the closing. Whether a view is
// locked is settled when it is made.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/box.h>
#include <kiv/jgraphics.h>

#include <memory>

#include "patcher/model/patcher.h"

class PatcherComponent;
class PatcherFrameComponent;
class PatcherSearch;
struct t_boxlayer;

struct t_patcherview : kiv::Object {
    static t_patcherview* create(kiv::Atoms atoms);      // the patcher, then an owner, or a window's class and its arguments
    static void set_up();
    explicit t_patcherview(t_jpatcher* patcher);
    ~t_patcherview();
    void closed();

    bool is_locked() const { return locked != 0; }
    double zoom() const;
    double device_scale() const;       // pixels of the screen for one of the window
    t_patcherview* root();             // the view whose window this one shares as a tab or in the drawer; else itself
    t_patcherview* current_tab();      // the view that its window shows; without tabs, itself

    // ---- the frame around its window's views (frame_messages.cpp) ---------------------------------------------------
    void refresh_toolbar();
    void open_drawer(t_patcherview* tool);      // null: with what it showed last; a view with a window of its own is refused
    void close_drawer();
    void hide_drawer_view();

    // ---- layers, for patcherview/components/box_layer.cpp -----------------------------------------------------------
    t_boxlayer* box_layer(t_jbox* b, t_symbol* name);
    int32_t invalidate_box_layer(t_jbox* b, t_symbol* name);
    int32_t invalidate_all_box_layers(t_jbox* b);
    int32_t remove_box_layer(t_jbox* b, t_symbol* name);

    // ---- showing and hiding -----------------------------------------------------------------------------------------
    void show(bool in_front);
    void vis() { show(true); }
    void make_visible() { show(false); }
    void invis();
    void close();
    void hide_window();
    void record_window_in_peer();      // where event contexts find it; a native window is made when it is first shown
    void send_to_boxes(const kiv::Message<void(t_object* view)>& message);
    int32_t ok_close(const char* prompt, int16_t* answer);
    void activate(int32_t flag);

    // ---- notifications from the patcher -----------------------------------------------------------------------------
    void patcher_notify(t_symbol*, kiv::Atoms atoms);
    void box_notify(t_symbol*, kiv::Atoms atoms);
    void line_notify(t_symbol*, kiv::Atoms atoms);
    void notify(t_symbol* name, t_symbol* message, void* sender, t_object* data);

    t_jpatcher* patcher;
    t_object* window = nullptr;
    bool owns_window = false;
    std::unique_ptr<PatcherComponent> canvas;
    std::unique_ptr<PatcherFrameComponent> frame;      // only around a view in a window
    std::unique_ptr<PatcherSearch> search;
    std::vector<t_object*> temporary_windows;      // shown only while the program is in front
    bool skips_activation_notice = false;          // once
    bool is_recreating_window = false;
    t_jgraphics* jgraphics = nullptr;      // while a component is painted

    // ---- attributes, under their own names --------------------------------------------------------------------------
    t_object* owner = nullptr;
    t_symbol* title = nullptr;      // composed from the patcher without one
    char visible = 0;
    char locked;
    char unlockedinteraction = 0;
    char presentation;
    char enablehscroll;
    char enablevscroll;
    char listwindow = 1;
    char grid;
    char gridsnap;
    char snaptoobjects;
    char bookmarksbarvisible;
    char statusbarvisible;
    char toolbarvisible;
    char active = 0;
    char showcpuusage = 0;
    t_symbol* toolbarid;
    double minimumviewspan[4] {};
    t_object* keydelegate = nullptr;
    t_object* explorertarget = nullptr;
    t_object* findmaster = nullptr;
    t_object* drawercontroller = nullptr;

private:
    void place_canvas();
    void open_window(t_symbol* class_name, kiv::Atoms arguments);
    void fill_canvas();
    void notify_active_objects(int32_t flag);
    void focus_first_box();
    void show_window(bool in_front);

    void remember_rect();
    bool gives_up_changes();

    bool m_is_closing = false;
};

t_patcherview* as_view(const void* word);      // null when it is none
