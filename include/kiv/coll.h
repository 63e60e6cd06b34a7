// The data of a "coll", which all objects of its name share and others may read: an object of the class "colldata" that is
// the thing of the name.
#pragma once

#include <kiv/linklist.h>

enum { COLL_INDEX_INT = 1, COLL_INDEX_SYMBOL = 2 };

typedef struct t_coll_entry {
    int32_t count;
    int16_t flags;      // says which of the next two fields is the index
    int32_t index;
    t_symbol* name;
    t_atom atoms[1];      // as many as `count` says
} t_coll_entry;

typedef struct t_coll_data {
    t_object ob;
    t_symbol* name;
    t_linklist* entries;
} t_coll_data;
