// Patcher domains: class namespaces with a maker of their own, and the graphs of their nodes and cords.
#include "patcher/model/domain.h"

#include <kiv/memory.h>
#include <kiv/patcherdomain.h>
#include <kiv/post.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/object/extra.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"

// ---- class namespaces -----------------------------------------------------------------------------------------------

namespace {

struct ClassFactory : kiv::Object {
    static ClassFactory* create(t_symbol* name_space, t_patcherdomain_maker maker)
    {
        return kiv::make<ClassFactory>(name_space, maker);
    }
    ClassFactory(t_symbol* name_space, t_patcherdomain_maker maker)
        : name_space(name_space)
        , maker(maker)
    {
    }

    t_symbol* name_space;
    t_patcherdomain_maker maker;
};

ClassFactory* factory_of(t_symbol* name_space)
{
    return static_cast<ClassFactory*>(static_cast<t_object*>(object_findregistered(sym::jpatcher_classfactory, name_space)));
}

}

void classfactory_initclass() { kiv::Class<ClassFactory>("jpatcher_classfactory", sym::nobox); }

t_object* make_in_domain(t_symbol* name_space, t_symbol* name, std::span<t_atom> arguments)
{
    auto* factory = name_space == sym::box ? nullptr : factory_of(name_space);
    if (!factory || !factory->maker)
        return nullptr;
    return static_cast<t_object*>(factory->maker(name, static_cast<int32_t>(arguments.size()), arguments.data()));
}

t_class* patcherdomain_namespace_init(t_symbol* name_space, t_patcherdomain_maker maker) noexcept
{
    if (maker && !factory_of(name_space))
        object_register(sym::jpatcher_classfactory, name_space, ClassFactory::create(name_space, maker));
    if (!class_findbyname(name_space, sym::newobj))
        for (auto* name : { sym::newobj, sym::comment })
            class_copy(sym::box, name, name_space, name);
    return class_findbyname(name_space, sym::newobj);
}

int32_t patcherdomain_class_register(t_symbol* name_space, t_class* c) noexcept
{
    int32_t result = class_register(name_space, c);
    if (result == 0)
        c->flags |= CLASS_FLAG_BOX;
    return result;
}

// ---- nodes ----------------------------------------------------------------------------------------------------------

// Each patcher is a namespace of the registry, in which its graphs have the names of their domains.
static t_symbol* graphs_of(void* x) { return reinterpret_cast<t_symbol*>(patcher_around(x)); }

static t_multigraph* find_graph(t_symbol* graphs, t_symbol* domain)
{
    return static_cast<t_multigraph*>(graphs ? object_findregistered(graphs, domain) : nullptr);
}

t_multinode* patcherdomain_node_new(
    void* x, t_symbol* domain, int32_t inlet_count, int32_t outlet_count, t_multigraph** graph) noexcept
{
    auto* graphs = graphs_of(x);
    if (!graphs)
        return nullptr;
    auto* g = find_graph(graphs, domain);
    if (!g) {
        g = multigraph_new(graphs, OBJPTR_KEEP);
        object_register(graphs, domain, g);
    }
    auto* node = multinode_new(std::max(inlet_count, 0), std::max(outlet_count, 0), x, OBJPTR_KEEP);
    multigraph_add(g, node);
    if (graph)
        *graph = g;
    return node;
}

int32_t patcherdomain_node_free(void* x, t_symbol* domain, t_multinode* node) noexcept
{
    auto* g = find_graph(graphs_of(x), domain);
    if (g && multigraph_remove(g, node) == 0)
        object_free(g);
    object_free(node);
    return 0;
}

// ---- inlets and outlets ---------------------------------------------------------------------------------------------

// A new null-terminated array that begins with as many of the old entries as fit.
template<class End> static End** new_array(int32_t size, End** old, int32_t old_size)
{
    auto** array = static_cast<End**>(sysmem_newptrclear((size_t(size) + 1) * sizeof(End*)));
    if (array && old)
        std::copy_n(old, std::min(size, old_size), array);
    return array;
}

int32_t patcherdomain_makeinlets(void* x, int32_t count, void*** proxies, int32_t* slot) noexcept
{
    *proxies = count < 2 ? nullptr : new_array<void>(count - 1, nullptr, 0);
    for (int32_t number = count - 1; *proxies && number > 0; --number)
        (*proxies)[number - 1] = proxy_new(x, number, slot);
    return 0;
}

int32_t patcherdomain_inlets_resize(void* x, int32_t count, void*** proxies, int32_t old_count) noexcept
{
    count = std::max(count, 1);
    old_count = std::max(old_count, 1);
    auto** old = *proxies;
    auto** array = new_array(count - 1, old, old_count - 1);
    if (!array)
        return -1;
    for (int32_t number = old_count; number < count; ++number)
        array[number - 1] = proxy_append(x, number, nullptr);
    for (int32_t number = old_count - 1; number >= count; --number)
        proxy_delete(old[number - 1]);
    *proxies = array;
    sysmem_freeptr(old);
    return 0;
}

int32_t patcherdomain_freeinlets(void*, void** proxies) noexcept
{
    for (auto** proxy = proxies; proxy && *proxy; ++proxy)
        freeobject(*proxy);
    sysmem_freeptr(proxies);
    return 0;
}

int32_t patcherdomain_makeoutlets(void* x, int32_t count, t_outlet*** outlets, const char* type) noexcept
{
    *outlets = count < 1 ? nullptr : new_array<t_outlet>(count, nullptr, 0);
    for (int32_t i = count - 1; *outlets && i >= 0; --i)
        (*outlets)[i] = outlet_new(x, type);
    return 0;
}

int32_t patcherdomain_outlets_resize(void* x, int32_t count, t_outlet*** outlets, int32_t old_count, const char* type) noexcept
{
    count = std::max(count, 0);
    old_count = std::max(old_count, 0);
    auto** old = *outlets;
    auto** array = count > 0 ? new_array(count, old, old_count) : nullptr;
    if (count > 0 && !array)
        return -1;
    for (int32_t i = old_count; i < count; ++i)
        array[i] = outlet_append(x, nullptr, type ? gensym(type) : nullptr);
    for (int32_t i = old_count - 1; i >= count; --i)
        outlet_delete(old[i]);
    *outlets = array;
    sysmem_freeptr(old);
    return 0;
}

int32_t patcherdomain_freeoutlets(void*, t_outlet** outlets) noexcept
{
    sysmem_freeptr(outlets);
    return 0;
}

// ---- cords ----------------------------------------------------------------------------------------------------------

namespace {

struct Edge {
    t_multigraph* graph = nullptr;
    t_multinode *source = nullptr, *destination = nullptr;
};

}

template<class Result, class... Args> static Result ask(void* x, const char* question, Args... args)
{
    auto* s = gensym(question);
    return zgetfn(x, s) ? reinterpret_cast<Result>(object_method(x, s, args...)) : nullptr;
}

static Edge edge_between(void* source, int32_t outlet, void* destination, int32_t inlet)
{
    auto* domain = ask<t_symbol*>(source, "patcherdomain_getdomain", 1, outlet);
    if (!domain)
        return {};
    return { ask<t_multigraph*>(source, "patcherdomain_getmultigraph", domain),
        ask<t_multinode*>(source, "patcherdomain_getmultinode", domain, 1, outlet),
        ask<t_multinode*>(destination, "patcherdomain_getmultinode", domain, 0, inlet) };
}

int32_t patcherdomain_simple_connectionaccept(void* source, void* destination, int32_t outlet, int32_t inlet) noexcept
{
    auto edge = edge_between(source, outlet, destination, inlet);
    return edge.source && edge.destination && edge.source != edge.destination
        && !multinode_hasdescendant(edge.destination, edge.source);
}

// Orders nodes as messages are sent: from right to left, and from the lowest up.
static t_word comes_before(void* a, void* b)
{
    auto end_of = [](void* edge) {
        return static_cast<t_jpatchline*>(static_cast<t_object*>(static_cast<t_multiedge*>(edge)->object))->end();
    };
    t_pt first = end_of(a), second = end_of(b);
    return first.x != second.x ? first.x > second.x : first.y > second.y;
}

int32_t patcherdomain_simple_patchlineupdate(
    void* x, t_jpatchline* cord, int32_t kind, void* source, int32_t outlet, void* destination, int32_t inlet) noexcept
{
    if (x != source)
        return 0;
    auto edge = edge_between(source, outlet, destination, inlet);
    if (!edge.graph || !edge.source || !edge.destination)
        return 0;
    if (kind == CORD_REMOVED)
        return multigraph_disconnect(edge.graph, edge.source, outlet, edge.destination, inlet);
    if (kind == CORD_MADE) {
        auto* name = object_classname(destination)->name;
        if (inlet == 0 && edge.destination->inlet_count == 0) {
            object_error(static_cast<t_object*>(x), "%s inlet 0 ignored", name);
            return -1;
        }
        if (int32_t result = multigraph_connect(edge.graph, edge.source, outlet, edge.destination, inlet, cord, OBJPTR_KEEP)) {
            object_error(static_cast<t_object*>(x), "infinite loop connecting outlet %d to (%s) inlet %d", outlet, name, inlet);
            return result;
        }
    }
    if (outlet >= 0 && outlet < edge.source->outlet_count && linklist_getsize(edge.source->outlets[outlet]) > 1)
        linklist_sort(edge.source->outlets[outlet], comes_before);
    return 0;
}
