#include "system/graph/graph.h"

#include <kiv/memory.h>

#include <algorithm>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/containers/linklist.h"
#include "core/object/object_range.h"
#include "system/system.h"

static t_class *node_class, *edge_class, *graph_class;

t_linklist* list_of_others()
{
    auto* list = linklist_new();
    linklist_flags(list, OBJPTR_DATA);
    return list;
}

static void free_stood_for(void* object, int32_t flags)
{
    if (flags & (OBJPTR_KEEP | OBJPTR_DATA))
        return;
    if (flags & OBJPTR_MEMORY)
        sysmem_freeptr(object);
    else
        object_free(object);
}

// ---- edges ---------------------------------------------------------------------------------------------------------------

static t_linklist* inlet_of(const t_multinode* x, int32_t i) { return i >= 0 && i < x->inlet_count ? x->inlets[i] : nullptr; }
static t_linklist* outlet_of(const t_multinode* x, int32_t i) { return i >= 0 && i < x->outlet_count ? x->outlets[i] : nullptr; }

t_multiedge* multiedge_new(
    t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet, void* object, int32_t flags) noexcept
{
    if (!source || !destination || !outlet_of(source, outlet) || !inlet_of(destination, inlet))
        return nullptr;
    auto* x = reinterpret_cast<t_multiedge*>(object_alloc(edge_class));
    if (!x)
        return nullptr;
    x->flags = flags;
    x->object = object;
    x->source = source;
    x->outlet = outlet;
    x->destination = destination;
    x->inlet = inlet;
    linklist_append(outlet_of(source, outlet), x);
    linklist_append(inlet_of(destination, inlet), x);
    return x;
}

void multiedge_disconnect(t_multiedge* x, t_multinode* except) noexcept
{
    if (x->source != except)
        linklist_chuckobject(outlet_of(x->source, x->outlet), x);
    if (x->destination != except)
        linklist_chuckobject(inlet_of(x->destination, x->inlet), x);
}

static t_multiedge* find_edge(t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet)
{
    if (auto* edges = outlet_of(source, outlet))
        for (auto* x : elements<t_multiedge>(edges))
            if (x->destination == destination && x->inlet == inlet)
                return x;
    return nullptr;
}

static void take_out(t_multiedge* x)
{
    --x->source->outdegree;
    --x->destination->indegree;
    multiedge_disconnect(x, nullptr);
}

// ---- nodes ---------------------------------------------------------------------------------------------------------------

static void resize_ports(t_linklist**& lists, int32_t& count, int32_t wanted)
{
    wanted = std::max(wanted, 0);
    auto** resized = static_cast<t_linklist**>(sysmem_newptrclear(size_t(wanted) * sizeof(t_linklist*)));
    std::copy_n(lists, std::min(count, wanted), resized);
    std::for_each(lists + std::min(count, wanted), lists + count, [](t_linklist* list) { object_free(list); });
    for (int32_t i = count; i < wanted; ++i)
        resized[i] = list_of_others();
    sysmem_freeptr(lists);
    lists = resized;
    count = wanted;
}

t_multinode* multinode_new(int32_t inlet_count, int32_t outlet_count, void* object, int32_t flags) noexcept
{
    auto* x = reinterpret_cast<t_multinode*>(object_alloc(node_class));
    if (!x)
        return nullptr;
    x->object = object;
    x->flags = flags;
    resize_ports(x->inlets, x->inlet_count, inlet_count);
    resize_ports(x->outlets, x->outlet_count, outlet_count);
    return x;
}

// The edges at the ports from a number on.
static std::vector<t_multiedge*> edges_from(t_linklist** lists, int32_t count, int32_t first = 0)
{
    std::vector<t_multiedge*> edges;
    for (int32_t i = std::max(first, 0); i < count; ++i)
        for (auto* edge : elements<t_multiedge>(lists[i]))
            edges.push_back(edge);
    return edges;
}

static std::vector<t_multiedge*> arriving(const t_multinode* x) { return edges_from(x->inlets, x->inlet_count); }
static std::vector<t_multiedge*> leaving(const t_multinode* x) { return edges_from(x->outlets, x->outlet_count); }

static void drop_edge(t_multigraph* graph, t_multiedge* x)
{
    if (graph) {
        multigraph_disconnect(graph, x->source, x->outlet, x->destination, x->inlet);
        return;
    }
    take_out(x);
    object_free(x);
}

int32_t multinode_resizeio(t_multinode* x, int32_t inlet_count, int32_t outlet_count) noexcept
{
    auto* graph = static_cast<Node*>(x)->graph;
    for (auto* edge : edges_from(x->inlets, x->inlet_count, inlet_count))
        drop_edge(graph, edge);
    for (auto* edge : edges_from(x->outlets, x->outlet_count, outlet_count))
        drop_edge(graph, edge);
    resize_ports(x->inlets, x->inlet_count, inlet_count);
    resize_ports(x->outlets, x->outlet_count, outlet_count);
    return -1;
}

t_multiedge* multinode_connect(
    t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet, void* object, int32_t flags) noexcept
{
    auto* x = multiedge_new(source, outlet, destination, inlet, object, flags);
    if (x) {
        ++source->outdegree;
        ++destination->indegree;
    }
    return x;
}

t_multiedge* multinode_disconnect(t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet) noexcept
{
    auto* x = source && destination ? find_edge(source, outlet, destination, inlet) : nullptr;
    if (x)
        take_out(x);
    return x;
}

// ---- walks ---------------------------------------------------------------------------------------------------------------
// Walks keep their place on the heap, since a graph may be deeper than the stack.

int32_t multinode_hasdescendant(t_multinode* x, t_multinode* other) noexcept
{
    std::unordered_set<t_multinode*> seen;
    std::vector<t_multinode*> left { x };
    while (!left.empty()) {
        auto* node = left.back();
        left.pop_back();
        for (auto* edge : leaving(node)) {
            if (edge->destination == other)
                return 1;
            if (seen.insert(edge->destination).second)
                left.push_back(edge->destination);
        }
    }
    return 0;
}

namespace {

struct Step {
    t_multinode* node;
    std::vector<t_multiedge*> edges;
    size_t next = 0;
};

class Walk {
public:
    Walk(int32_t flags, t_linklist_function function, void* data)
        : m_flags(flags)
        , m_function(function)
        , m_data(data)
    {
    }

    void run(t_multinode* start)
    {
        if (m_flags & MULTINODE_SELF && !(m_flags & MULTINODE_EDGES))
            visit(item_for(start, nullptr));
        enter(start);
        while (!m_path.empty())
            advance();
    }

private:
    enum Result { SEEN, ENDED, GO_ON };

    void* item_for(t_multinode* node, t_multiedge* edge) const
    {
        if (m_flags & MULTINODE_EDGES)
            return edge;
        return m_flags & MULTINODE_OBJECTS ? node->object : node;
    }
    Result visit(void* item)
    {
        if (m_flags & MULTINODE_ONCE && !m_seen.insert(item).second)
            return SEEN;
        return m_function(item, m_data) && m_flags & MULTINODE_BREAK ? ENDED : GO_ON;
    }
    void enter(t_multinode* node)
    {
        if (m_on_path.insert(node).second)      // in a circle there would be no end
            m_path.push_back({ node, m_flags & MULTINODE_UPSTREAM ? arriving(node) : leaving(node) });
    }
    void advance()
    {
        auto& step = m_path.back();
        if (step.next == step.edges.size()) {
            m_on_path.erase(step.node);
            m_path.pop_back();
            return;
        }
        auto* edge = step.edges[step.next++];
        auto* node = m_flags & MULTINODE_UPSTREAM ? edge->source : edge->destination;
        auto result = visit(item_for(node, edge));
        if (result == ENDED)
            step.next = step.edges.size();
        else if (result == GO_ON && !(m_flags & MULTINODE_NEIGHBOURS))
            enter(node);
    }

    int32_t m_flags;
    t_linklist_function m_function;
    void* m_data;
    std::vector<Step> m_path;
    std::unordered_set<t_multinode*> m_on_path;
    std::unordered_set<void*> m_seen;
};

}

int32_t multinode_iterfun(t_multinode* x, int32_t flags, t_linklist_function function, void* data) noexcept
{
    Walk(flags, function, data).run(x);
    return 0;
}

// ---- graphs --------------------------------------------------------------------------------------------------------------

t_multigraph* multigraph_new(void* object, int32_t flags) noexcept
{
    auto* x = reinterpret_cast<t_multigraph*>(object_alloc(graph_class));
    if (!x)
        return nullptr;
    x->object = object;
    x->flags = flags;
    for (auto** list : { &x->nodes, &x->edges, &x->sources, &x->sinks })
        *list = list_of_others();
    return x;
}

int32_t multigraph_add(t_multigraph* x, t_multinode* node) noexcept
{
    static_cast<Node*>(node)->graph = x;
    int32_t count = linklist_append(x->nodes, node);
    if (node->indegree == 0)
        linklist_append(x->sources, node);
    if (node->outdegree == 0)
        linklist_append(x->sinks, node);
    object_notify(x, sym::add, node);
    return count;
}

int32_t multigraph_remove(t_multigraph* x, t_multinode* node) noexcept
{
    multigraph_disconnectnode(x, node);
    for (auto* list : { x->nodes, x->sources, x->sinks })
        linklist_chuckobject(list, node);
    static_cast<Node*>(node)->graph = nullptr;
    object_notify(x, sym::remove, node);
    return linklist_getsize(x->nodes);
}

int32_t multigraph_connect(t_multigraph* x, t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet,
    void* object, int32_t flags) noexcept
{
    if (!x || !source || !destination || source == destination || multinode_hasdescendant(destination, source))
        return -1;
    return multigraph_connect_relaxed(x, source, outlet, destination, inlet, object, flags);
}

int32_t multigraph_connect_relaxed(t_multigraph* x, t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet,
    void* object, int32_t flags) noexcept
{
    if (!x || !source || !destination)
        return 0;
    auto* edge = multinode_connect(source, outlet, destination, inlet, object, flags);
    if (!edge)
        return -1;
    linklist_append(x->edges, edge);
    if (source->outdegree == 1)
        linklist_chuckobject(x->sinks, source);
    if (destination->indegree == 1)
        linklist_chuckobject(x->sources, destination);
    object_notify(x, sym::connect, edge);
    return 0;
}

int32_t multigraph_disconnect(
    t_multigraph* x, t_multinode* source, int32_t outlet, t_multinode* destination, int32_t inlet) noexcept
{
    if (!x || !source || !destination)
        return 0;
    auto* edge = multinode_disconnect(source, outlet, destination, inlet);
    if (!edge)
        return -1;
    object_notify(x, sym::disconnect, edge);
    linklist_chuckobject(x->edges, edge);
    object_free(edge);
    if (source->outdegree == 0)
        linklist_append(x->sinks, source);
    if (destination->indegree == 0)
        linklist_append(x->sources, destination);
    return 0;
}

int32_t multigraph_disconnectnode(t_multigraph* x, t_multinode* node) noexcept
{
    for (auto* edge : arriving(node))
        drop_edge(x, edge);
    for (auto* edge : leaving(node))      // without those that led from the node to itself
        drop_edge(x, edge);
    return 0;
}

// ---- freeing -------------------------------------------------------------------------------------------------------------

static void free_edge(t_multiedge* x)
{
    auto* edges = is_object(x->source) ? outlet_of(x->source, x->outlet) : nullptr;
    if (edges && linklist_objptr2index(edges, x) >= 0) {
        if (auto* graph = static_cast<Node*>(x->source)->graph)
            linklist_chuckobject(graph->edges, x);
        take_out(x);
    }
    free_stood_for(x->object, x->flags);
}

static void free_node(t_multinode* x)
{
    if (auto* graph = static_cast<Node*>(x)->graph)
        multigraph_remove(graph, x);
    else
        multigraph_disconnectnode(nullptr, x);
    resize_ports(x->inlets, x->inlet_count, 0);
    resize_ports(x->outlets, x->outlet_count, 0);
    sysmem_freeptr(x->inlets);
    sysmem_freeptr(x->outlets);
    free_stood_for(x->object, x->flags);
}

static void free_graph(t_multigraph* x)
{
    for (auto* node : elements<Node>(x->nodes))
        node->graph = nullptr;
    for (auto* node : elements<t_object>(x->nodes))
        object_free(node);      // its edges go with it
    for (auto* list : { x->nodes, x->edges, x->sources, x->sinks })
        object_free(list);
    free_stood_for(x->object, x->flags);
}

// ---- classes -------------------------------------------------------------------------------------------------------------

template<class T> static t_class* make_class(const char* name, void (*free)(T* x), size_t size = sizeof(T))
{
    auto* c = class_new(name, nullptr, reinterpret_cast<t_method>(free), int32_t(size), nullptr, 0);
    class_register(sym::nobox, c);
    return c;
}

void multigraph_initclass()
{
    node_class = make_class("multinode", free_node, sizeof(Node));
    edge_class = make_class("multiedge", free_edge);
    graph_class = make_class("graph", free_graph);
    set_up_graph_schedulers();
}
