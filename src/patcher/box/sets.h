// Questions about several boxes at once, and about the neighbours of one: what the editor asks while the user selects,
// moves and connects. A view says which rectangle of a box counts; without one it is the patching rectangle.
#pragma once

#include <span>
#include <vector>

#include "patcher/box/box.h"

using Boxes = std::span<t_jbox* const>;

t_rect jpatcher_getboundsofobjects(void* view, Boxes boxes);      // without those that the view hides; all 0 for none
std::vector<t_jpatchline*> jpatcher_getlines_touching(t_jpatcher* p, Boxes boxes);
std::vector<t_jpatchline*> jpatcher_getlines_between(t_jpatcher* p, Boxes boxes);
void jpatcher_filterboxes_inrect(std::vector<t_jbox*>& boxes, t_symbol* which, t_rect rect);
bool jpatcher_sortboxes_bypos_cb(t_jbox* a, t_jbox* b);      // from left to right, then downwards

// The box under the point, the topmost first, else the nearest; null for none.
t_jbox* jpatcher_nearestbox(Boxes boxes, t_pt point, void* view);
int32_t jbox_nearestiolet(t_jbox* b, void* view, bool is_outlet, t_pt point);      // -1 for none

enum class Direction { UP = 1, DOWN, LEFT, RIGHT };
t_jbox* jpatcher_nearestboxindirection(void* view, t_jpatcher* p, t_jbox* from, Direction direction);

// ---- lines that a box falls into while it is moved ------------------------------------------------------------------

enum class Edge { LEFT = 1, TOP, RIGHT, BOTTOM, MIDDLE, CENTRE };      // MIDDLE of its height, CENTRE of its width

// Looks for a box with this edge near the point, across it, and moves the point onto that edge. Without candidates all boxes
// that can be seen are looked at. Those that move don't count.
t_jbox* jpatcher_alignbox(t_jpatcher* p, void* view, t_pt& point, Boxes candidates, Boxes moving, Edge edge, double tolerance);

// A cord without corners that runs down between this box and one that stays, and is nearly vertical.
struct CordAlignment {
    int32_t port = -1;      // -1: there is none
    bool is_inlet = false;
    t_pt here {};      // its end at the box
    t_pt there {};
};
CordAlignment jpatcher_findcordalignment(t_jpatcher* p, t_jbox* reference, Boxes moving, bool is_resizing, double tolerance);

// ---- references -----------------------------------------------------------------------------------------------------
// A reference names a box by its id, and a cord by its ends, so that undo finds what was removed and made anew. The
// caller owns the reference.
t_dictionary* jpatcher_make_objectref(t_object* box_or_cord);
t_object* jpatcher_resolve_objectref(t_object* reference, t_jpatcher* p);      // also takes the box or the cord itself

void jpatcher_removeboxlistener(t_jpatcher* p, t_object* x);
