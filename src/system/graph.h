// What a node knows besides its published record.
#pragma once

#include <kiv/graph.h>

struct Node : t_multinode {
    t_multigraph* graph;      // the one it was added to, or null
};

void set_up_graph_schedulers();
