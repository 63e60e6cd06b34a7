// Dependency graphs: nodes with numbered inlets and outlets, joined by edges. A graph knows its sources and sinks,
// refuses cycles, and can run a function over all nodes on several threads, none before those upstream of it. One
// thread at a time may change a graph. Nodes, edges, graphs and their schedulers are objects: free them with
// object_free.
#pragma once

#include <kiv/linklist.h>
#include <kiv/parallel.h>

// The flags of nodes and edges say who frees the object they stand for: OBJPTR_KEEP, OBJPTR_DATA, OBJPTR_MEMORY, or 0,
// as in linklist.h.
typedef struct t_multinode {
    t_object ob;
    int32_t flags;
    void* object;
    int32_t inlet_count;
    t_linklist** inlets;      // for each inlet the edges that arrive
    int32_t indegree;         // how many edges arrive in all
    int32_t outlet_count;
    t_linklist** outlets;
    int32_t outdegree;
    int32_t ready_count;      // how many upstream nodes have run in this pass
} t_multinode;

typedef struct t_multiedge {
    t_object ob;
    int32_t flags;
    void* object;
    t_multinode* source;
    int32_t outlet;
    t_multinode* destination;
    int32_t inlet;
} t_multiedge;

// A graph notifies "add" and "remove" with the node, "connect" and "disconnect" with the edge.
typedef struct t_multigraph {
    t_object ob;
    int32_t flags;
    void* object;
    t_linklist* nodes;      // the graph owns these, and the edges
    t_linklist* edges;
    t_linklist* sources;      // nodes where no edge arrives; a lone node is a source and a sink
    t_linklist* sinks;
} t_multigraph;

// How multinode_iterfun walks.
enum {
    MULTINODE_UPSTREAM = 0x1,
    MULTINODE_EDGES = 0x2,            // the function gets edges instead of nodes
    MULTINODE_OBJECTS = 0x4,          // the nodes' objects
    MULTINODE_ONCE = 0x8,             // each item once
    MULTINODE_BREAK = 0x10,           // a result that is not 0 ends the walk over this node's edges
    MULTINODE_NEIGHBOURS = 0x20,      // the walk goes no further than the neighbours
    MULTINODE_SELF = 0x40             // begins with the node itself
};

typedef struct t_multigraph_scheduler t_multigraph_scheduler;
typedef struct t_multigraph_parallel_iterator t_multigraph_parallel_iterator;
typedef void (*t_multigraph_function)(t_sysparallel_worker* worker, t_multinode* node, void* data);

KIV_BEGIN

t_multigraph* multigraph_new(void* object, int32_t flags) noexcept;
int32_t multigraph_add(t_multigraph* x, t_multinode* node) noexcept;         // adding and removing answer the number of nodes
int32_t multigraph_remove(t_multigraph* x, t_multinode* node) noexcept;      // disconnects the node, does not free it
int32_t multigraph_connect(t_multigraph* x, t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet,
    void* object, int32_t flags) noexcept;      // -1 when it would close a cycle
int32_t multigraph_connect_relaxed(t_multigraph* x, t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet,
    void* object, int32_t flags) noexcept;      // cycles allowed
int32_t multigraph_disconnect(
    t_multigraph* x, t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet) noexcept;
int32_t multigraph_disconnectnode(t_multigraph* x, t_multinode* node) noexcept;

// A new list in which each node stands behind all those upstream of it; freeing it frees no node. Null when there is a
// cycle: `cycle`, which may be null, then receives the node where it was found.
t_linklist* multigraph_dependency_chain(t_multigraph* x, t_multinode** cycle) noexcept;
t_linklist* multinode_dependency_chain(t_multinode* x, t_multinode** cycle) noexcept;      // only what the node needs

// ---- nodes and edges without a graph -----------------------------------------------------------------------------
t_multinode* multinode_new(int32_t inlet_count, int32_t outlet_count, void* object, int32_t flags) noexcept;
int32_t multinode_resizeio(t_multinode* x, int32_t inlet_count, int32_t outlet_count) noexcept;      // always -1
t_multiedge* multinode_connect(
    t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet, void* object, int32_t flags) noexcept;
t_multiedge* multinode_disconnect(t_multinode* source, int32_t outlet, t_multinode* destination,
    int32_t inlet) noexcept;      // the caller frees the edge
int32_t multinode_hasdescendant(t_multinode* x, t_multinode* other) noexcept;
int32_t multinode_iterfun(t_multinode* x, int32_t flags, t_linklist_function function, void* data) noexcept;

// The multiedge functions leave the degrees of the nodes as they are.
t_multiedge* multiedge_new(
    t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet, void* object, int32_t flags) noexcept;
void multiedge_disconnect(t_multiedge* x, t_multinode* except) noexcept;      // stays in the lists of that node, if any

// ---- running over all nodes --------------------------------------------------------------------------------------
// A scheduler hands out the nodes of one pass. It keeps the order that the graph had when it was made.
t_multigraph_scheduler* multigraph_scheduler_new(t_multigraph* graph) noexcept;
t_multinode* multigraph_scheduler_acquire(t_multigraph_scheduler* x) noexcept;      // waits; null when the pass is over
int32_t multigraph_scheduler_release(t_multigraph_scheduler* x, t_multinode* node) noexcept;      // how many got ready
void multigraph_scheduler_complete(t_multigraph_scheduler* x) noexcept;                           // before the next pass

// An iterator makes a pass with a parallel task (parallel.h). Without data the function gets the iterator itself.
t_multigraph_parallel_iterator* multigraph_parallel_iterator_new(t_multigraph_scheduler* scheduler, void* data,
    t_multigraph_function function, int32_t worker_count, int32_t priority) noexcept;
void* multigraph_parallel_iterator_data(t_multigraph_parallel_iterator* x, void* data) noexcept;
t_multigraph_scheduler* multigraph_parallel_iterator_scheduler(
    t_multigraph_parallel_iterator* x, t_multigraph_scheduler* scheduler) noexcept;
void multigraph_parallel_iterator_execute(t_multigraph_parallel_iterator* x) noexcept;
void multigraph_parallel_iterator_workerproc(t_sysparallel_worker* worker) noexcept;
void multigraph_parallel_iterator_free(t_multigraph_parallel_iterator* x) noexcept;

KIV_END
