// What a node knows besides its published record.
#pragma once

#include <kiv/graph.h>

struct Node : t_multinode {
    t_multigraph* graph;      // the one it was added to, or null
};

t_linklist* list_of_others();      // a new one, which frees none of its elements

void set_up_graph_schedulers();
