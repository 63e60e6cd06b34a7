// The private fields of a graph's node, behind its published record.
#pragma once

#include <kiv/graph.h>

struct Node : t_multinode {
    t_multigraph* graph;      // the graph that the node was added to, or null
};

t_linklist* list_of_others();      // a new list that frees none of its elements

void set_up_graph_schedulers();
