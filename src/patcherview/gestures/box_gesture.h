// Moves, resizes and scales boxes. A start records the boxes' rectangles and opens a transaction; each step sets the rectangles
// from the recorded ones, so the result doesn't depend on the steps before it; the end closes the transaction.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>
#include <vector>

#include "patcherview/editing/editing_in.h"
#include "patcherview/gestures/sizing.h"

class PatcherComponent;
class SelectableComponent;

class BoxGesture {
public:
    explicit BoxGesture(PatcherComponent& canvas);

    void start_move_boxes(Boxes boxes, const char* verb, bool by_mouse);      // while a move runs, it only ends that
    void start_move_selection(bool by_mouse);
    void start_move_copies();      // of the selection; making and moving them is one step to undo
    void move_boxes_by(t_pt offset, juce::ModifierKeys modifiers);
    void scale_boxes(t_rect from, t_rect to, bool scales_sizes);      // a step of a move
    void end_move_boxes();

    void start_resize_boxes(Boxes boxes, Handle handle);
    void resize_boxes_by(t_pt offset, juce::ModifierKeys modifiers);
    void end_resize_boxes();

    void duplicate_selection();
    void delete_selection();
    void forget_last_duplicate() { m_last_duplicate = {}; }
    void forget(SelectableComponent& c);

    bool is_moving() const { return m_is_moving; }
    bool is_resizing() const { return m_handle != Handle::WHOLE; }
    bool is_running() const { return is_moving() || is_resizing(); }
    Handle handle() const { return m_handle; }
    juce::ModifierKeys modifiers() const { return m_modifiers; }      // of the present step
    std::vector<t_jbox*> boxes() const;
    t_rect start_rect(t_jbox* b) const;
    void set_rect(t_jbox* b, t_rect r);      // the one that the view shows

private:
    struct Member {
        t_jbox* box;      // null once it has gone
        t_rect start;
        double start_fontsize = 0;      // from the first step that scales the font
    };
    struct BentCord {
        t_jpatchline* cord;      // null once it has gone
        std::vector<t_pt> start;
    };

    void start(Boxes boxes);
    void finish_gesture();
    void for_each_member(const std::function<void(Member&)>& step);
    void map_midpoints(const std::function<t_pt(t_pt)>& map);
    void resize(Member& m, t_pt offset);
    void set_rect_with_font(Member& m, t_rect r);
    void set_rect_with_start_font(Member& m, t_rect r);
    void duplicate_by(const t_pt* offset);

    PatcherComponent& m_canvas;
    GestureTransaction m_transaction;
    std::vector<Member> m_members;
    std::vector<BentCord> m_bent_cords;      // between the members, with corners
    t_symbol* m_rect_name = nullptr;
    bool m_is_moving = false;
    bool m_moves_copies = false;
    bool m_has_recorded_cords = false;
    Handle m_handle = Handle::WHOLE;
    juce::ModifierKeys m_modifiers;
    t_rect m_last_duplicate {};      // the bounds of the boxes that were duplicated last
};
