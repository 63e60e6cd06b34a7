// Domains: families of boxes that a plug-in supplies, and whose objects form a graph of their own beside the messages.
// Each object has a node in its patcher's graph, and the cords between such objects are its edges. The boxes may live in a
// class namespace of their own. An object answers, all with bare words:
//
//     "patcherdomain_getdomain" (int32_t is_outlet, int32_t index)                           its domain there, or null
//     "patcherdomain_getmultigraph" (t_symbol* domain)                                       the graph
//     "patcherdomain_getmultinode" (t_symbol* domain, int32_t is_outlet, int32_t index)      its node
//
// Its class takes the last two functions below as its methods "connectionaccept" and "patchlineupdate". All of it belongs
// to the main thread.
#pragma once

#include <kiv/graph.h>
#include <kiv/jpatchline.h>

// Makes the object for a name that no class of the namespace has; null when the maker doesn't know the name either.
typedef void* (*t_patcherdomain_maker)(t_symbol* name, int32_t argc, t_atom* argv);

KIV_BEGIN

t_class* patcherdomain_namespace_init(t_symbol* name_space, t_patcherdomain_maker maker) noexcept;      // its object box
int32_t patcherdomain_class_register(t_symbol* name_space, t_class* c) noexcept;

t_multinode* patcherdomain_node_new(
    void* x, t_symbol* domain, int32_t inlet_count, int32_t outlet_count, t_multigraph** graph) noexcept;
int32_t patcherdomain_node_free(void* x, t_symbol* domain, t_multinode* node) noexcept;

// The arrays end with null. Inlet 0 is the object itself: entry n - 1 is the proxy of inlet n. Entry n is outlet n.
int32_t patcherdomain_makeinlets(void* x, int32_t count, void*** proxies, int32_t* slot) noexcept;
int32_t patcherdomain_inlets_resize(void* x, int32_t count, void*** proxies, int32_t old_count) noexcept;
int32_t patcherdomain_freeinlets(void* x, void** proxies) noexcept;
int32_t patcherdomain_makeoutlets(void* x, int32_t count, t_outlet*** outlets, const char* type) noexcept;
int32_t patcherdomain_outlets_resize(void* x, int32_t count, t_outlet*** outlets, int32_t old_count, const char* type) noexcept;
int32_t patcherdomain_freeoutlets(void* x, t_outlet** outlets) noexcept;      // frees only the array

int32_t patcherdomain_simple_connectionaccept(void* source, void* destination, int32_t outlet, int32_t inlet) noexcept;
int32_t patcherdomain_simple_patchlineupdate(
    void* x, t_jpatchline* cord, int32_t kind, void* source, int32_t outlet, void* destination, int32_t inlet) noexcept;

KIV_END
