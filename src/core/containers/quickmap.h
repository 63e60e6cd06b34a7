// Two tables, one for each direction of a two-way map.
#pragma once

#include <kiv/quickmap.h>

#include "core/containers/hashtab.h"

struct t_quickmap : kiv::Object {
    static t_quickmap* create() { return quickmap_new(); }
    t_quickmap();
    void closed();

    t_hashtab* second_of = hashtab_new(0);
    t_hashtab* first_of = hashtab_new(0);
};

void quickmap_initclass();
