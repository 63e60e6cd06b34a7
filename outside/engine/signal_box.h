// What the engine knows of each signal box, from z_dsp_setup to z_dsp_free. All of it belongs to the main thread.
#pragma once

#include <kiv/dsp.h>

#include <list>
#include <memory>
#include <vector>

#include "vectors.h"

struct SignalBox;
using SignalBoxes = std::list<std::shared_ptr<SignalBox>>;

struct SignalBox {
    void mark_in_chain(bool is_in_chain);      // for sys_getdspobjdspstate

    t_dspobject* object;            // null once it was freed
    std::vector<void*> inlets;      // where signal cords end: the object, then the inlets of the proxies
    std::vector<void*> proxies;
    std::shared_ptr<Vectors> outputs;      // one for each signal outlet; shared with the chains that write them
    bool was_in_loop = false;              // in the last chain, so the user knows of it
    SignalBoxes::iterator place;
};

const SignalBoxes& signal_boxes();      // the oldest first

// class_dspinit for a class without signal inlets: no signal cord can be joined to its boxes.
void make_source_class(t_class* c);
