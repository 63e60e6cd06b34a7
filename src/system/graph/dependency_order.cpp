// The order in which the nodes of a graph can run.
#include <algorithm>
#include <iterator>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/containers/linklist.h"
#include "system/graph/graph.h"

namespace {

using Nodes = std::vector<t_multinode*>;

Nodes sources_of(const t_multinode* x)
{
    Nodes sources;
    for (int32_t i = 0; i < x->inlet_count; ++i)
        for (auto* edge : elements<t_multiedge>(x->inlets[i]))
            sources.push_back(edge->source);
    return sources;
}

// Numbers the nodes from a sink upward, so that each has a higher number than all it leads to. A node that turns out to lead
// to one that was numbered later is numbered anew, and with it those upstream of it.
class Order {
public:
    // Answers the node at which a circle closes, or null.
    t_multinode* add(t_multinode* end)
    {
        if (m_numbers.contains(end))
            return nullptr;
        number(end);
        Nodes left { end };
        while (!left.empty()) {
            auto* node = left.back();
            left.pop_back();
            Nodes found;
            for (auto* source : sources_of(node)) {
                if (!m_numbers.contains(source)) {
                    number(source);
                    found.push_back(source);
                }
                if (m_numbers[source] <= m_numbers[node])
                    if (auto* circle = number_anew(source, node))
                        return circle;
            }
            left.insert(left.end(), found.rbegin(), found.rend());
        }
        return nullptr;
    }

    // Lists the nodes, the highest number first.
    t_linklist* list() const
    {
        std::vector<std::pair<int64_t, t_multinode*>> nodes;
        for (auto [node, number] : m_numbers)
            nodes.emplace_back(-number, node);
        std::sort(nodes.begin(), nodes.end());
        auto* list = list_of_others();
        for (auto [number, node] : nodes)
            linklist_append(list, node);
        return list;
    }

private:
    struct Step {
        t_multinode* node;
        Nodes sources;
    };

    void number(t_multinode* node) { m_numbers[node] = ++m_last; }

    // The nodes go behind `first` as a walk would leave them that numbers whatever it meets, however often: its last visits
    // count, and those are the first ones of the same walk backward.
    t_multinode* number_anew(t_multinode* source, t_multinode* first)
    {
        std::unordered_set<t_multinode*> on_path { first }, done;
        Nodes backward;
        std::vector<Step> path;
        auto enter = [&](t_multinode* node) {
            on_path.insert(node);
            path.push_back({ node, sources_of(node) });
        };
        if (source == first)
            return first;
        for (enter(source); !path.empty();) {
            auto& step = path.back();
            if (step.sources.empty()) {
                backward.push_back(step.node);
                done.insert(step.node);
                on_path.erase(step.node);
                path.pop_back();
                continue;
            }
            auto* next = step.sources.back();
            step.sources.pop_back();
            if (on_path.contains(next))
                return next;
            if (m_numbers.contains(next) && !done.contains(next))
                enter(next);
        }
        std::for_each(backward.rbegin(), backward.rend(), [this](t_multinode* node) { number(node); });
        return nullptr;
    }

    std::unordered_map<t_multinode*, int64_t> m_numbers;
    int64_t m_last = 0;
};

t_linklist* order_of(const Nodes& ends, t_multinode** cycle)
{
    Order order;
    t_multinode* circle = nullptr;
    for (auto* end : ends)
        if (!circle)
            circle = order.add(end);
    if (cycle)
        *cycle = circle;
    return circle ? nullptr : order.list();
}

}

t_linklist* multigraph_dependency_chain(t_multigraph* x, t_multinode** cycle) noexcept
{
    Nodes sinks;
    for (auto* node : elements<t_multinode>(x->sinks))
        sinks.push_back(node);
    return order_of(sinks, cycle);
}

t_linklist* multinode_dependency_chain(t_multinode* x, t_multinode** cycle) noexcept { return order_of({ x }, cycle); }
