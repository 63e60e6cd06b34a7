// The box "projectview": a tree of categories with their items. It knows nothing of projects. Its attribute "model" is a client, whom
// it asks for all that it shows and whom it sends all that the user does; a box without one shows the sample client "pv_fakedata".
// The tree is rebuilt only on "refresh" and after a drop.
#pragma once

#include <kiv/object.h>

// How an item is shown, in the client's answer to "getitemincategory".
enum ProjectViewFlag {
    PROJECTVIEW_OPENS_AT_LOAD = 1,
    PROJECTVIEW_EXPLICIT = 2,
    PROJECTVIEW_LOCAL = 4,
    PROJECTVIEW_MISSING = 8,
    PROJECTVIEW_SCOPE_MISMATCH = 16,
    PROJECTVIEW_HIGHLIGHTED = 32,
};

void projectview_initclass();
void pv_fakedata_initclass();      // called by projectview_initclass
