// The patch cord behind t_jpatchline. Its connection in the object system is made with it and goes with it; the numbers
// of its outlet and inlet follow when the ends of a box change.
#pragma once

#include <kiv/surface.h>

#include <vector>

#include "patcher/model/patcher.h"

enum { CORD_REMOVED, CORD_MADE, CORD_MOVED };      // the change reported to the objects at a cord's ends

struct t_jpatchline : kiv::Object {
    static t_jpatchline* create(kiv::Atoms atoms);      // patcher, box1 or null, outlet, box2 or null, inlet
    static void set_up();
    t_jpatchline(t_jpatcher* patcher, t_jbox* source, int32_t outlet, t_jbox* destination, int32_t inlet);
    void closed();

    bool connect();      // false when the ends can't be joined; else the patcher owns the cord
    bool join();         // only makes the connection, after an object was replaced
    void disconnect();
    int32_t complete(t_object* box, int32_t number);         // sets the missing end; -1 when it can't be joined
    bool is_whole() const { return outlet != nullptr; }      // false while the user is still drawing the cord
    void appear();                                           // notifies the views of the new cord
    void sort();            // orders the outlet's connections; once per outlet is enough for many cords
    void tell_moved();      // notifies the objects at both ends, after the outlet was sorted
    void renumber();        // after the ends of a box have changed

    t_pt start() const;
    t_pt end() const;
    std::vector<t_pt> points() const;      // with both ends
    void changed();
    void look_like(t_jpatchline& other);      // takes over what a document keeps of it, but for its ends
    void write(t_dictionary* d);
    void write_ends(t_dictionary* d);

    // ---- shape.cpp
    t_jpath* path();      // valid until the next call
    int32_t get_path(t_jpath** path_out);
    int32_t hit_test(t_symbol*, kiv::Atoms atoms, t_atom* answer);      // a rectangle -> the segment in it, or -1
    void route();                                                       // around the boxes
    void forget_path();
    void straighten(double most);      // moves corners, by no more than this, until segments run down or across
    void straighten_nearly(int32_t);
    void line_up();
    void paint(void* view, int32_t is_selected, int32_t is_hilited);      // from the corner of its bounds on

    // ---- watchpoints and probes (probe.cpp)
    void pulsate(int32_t is_on);
    void add_watchpoint(int32_t id, int32_t mode);      // both 0: removes it
    int32_t start_probe(int32_t* index);
    void read_probe(int32_t index, int32_t* count, t_atom** atoms);
    void end_probe();

    int32_t insert_segment(int32_t index, double x, double y);
    int32_t remove_segment(int32_t index);
    int32_t move_segment(int32_t index, double dx, double dy);
    int32_t set_midpoint(int32_t index, t_pt point);      // snaps to its neighbours; -1 for the last
    void offset_midpoints(double dx, double dy);

    t_jpatcher* patcher;
    t_object* box1;
    int32_t outletnum;
    t_object* box2;
    int32_t inletnum;
    bool is_listed = false;          // whether the patcher's list has the cord
    t_outlet* outlet = nullptr;      // outlet and inlet are set while the cord is connected
    t_object* inlet = nullptr;
    std::vector<t_pt> midpoints;
    double color[4] {};
    char has_color = 0;
    char hidden = 0;
    char disabled = 0;
    float straightthresh = 0;         // how near to its neighbours a corner that is dragged snaps into line
    t_symbol* look = nullptr;         // "defpaintmethod": the type of its outlet, unless it was given another
    t_object* wiretap = nullptr;      // the watchpoint
    int32_t wiretap_info[2] {};       // the watchpoint's number and mode
    char pulsates = 0;                // the debugger holds a message on the cord
    t_symbol* probed_type = nullptr;
    t_jpatchline* previous = nullptr;
    t_jpatchline* next = nullptr;

private:
    t_jpath* m_path = nullptr;
};

void cordrouter_initclass();

void jpatchline_initclass();
