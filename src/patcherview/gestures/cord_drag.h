// Draws new cords and moves the ends of existing ones. Temporary cords hang on the pointer by their loose ends, which are their
// last or first corners, until the controller connects them. A move that isn't completed for every cord is taken back.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

#include "patcherview/editing/editing_in.h"

class PatcherComponent;
class PatchlineHandleComponent;
class SelectableComponent;

class CordDrag {
public:
    explicit CordDrag(PatcherComponent& canvas);

    // A segmented cord stays on the pointer when the button is released, and gets a corner at each press.
    void start_new_cord(t_jbox* b, int32_t port, bool is_from_outlet, bool is_segmented, t_pt place);
    void start_connection_drag(PatchlineHandleComponent& handle, t_pt place, bool makes_copies);
    void drag_cord_ends(t_pt place);      // the canvas then hovers over the port that they would connect to
    void add_corner(t_pt place);
    void remove_corner();
    void complete_connection(bool starts_next);
    void end_cord_drag();
    void forget(SelectableComponent& c);

    bool is_running() const { return !m_cords.empty(); }
    bool is_segmented() const { return m_is_segmented; }
    bool is_broken() const { return m_is_broken; }      // one of its cords was freed: it can only be ended

private:
    struct Temporary {
        t_jpatchline* cord;       // null once it has gone
        int32_t port_offset;      // from the port that the pointer aims at
    };

    t_jpatchline* make_temporary_cord(t_jbox* b, int32_t port, int32_t port_offset, t_pt place);
    void replace_by_temporary(t_jpatchline* old, PatchlineHandleComponent& handle, t_pt place);
    void find_connection_target(t_pt place);
    bool can_connect(const Temporary& t, t_jbox* b, int32_t port) const;
    double port_spread() const;
    int32_t loose_end() const { return m_is_from_outlet ? -1 : 0; }

    PatcherComponent& m_canvas;
    GestureTransaction m_transaction;
    std::vector<Temporary> m_cords;
    bool m_is_from_outlet = false;
    bool m_is_segmented = false;
    bool m_is_broken = false;
    bool m_moves_cords = false;
    t_jbox* m_former_box = nullptr;      // where the dragged ends of existing cords were
    int32_t m_former_port = 0;
    t_pt m_place {};
};
