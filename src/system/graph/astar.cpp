#include <kiv/astar.h>

#include <kiv/attribute.h>
#include <kiv/memory.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <queue>
#include <unordered_map>
#include <vector>

#include "system/scheduler/systimer.h"

namespace {

struct Place {
    t_astarnode* node;
    uint32_t turn;      // when the node was last put among the open ones
    bool is_closed;
};

struct Open {
    int32_t f;
    uint32_t turn;
    t_astarnode* node;
    // The cheapest comes first, of equals the latest.
    bool operator<(const Open& other) const { return f != other.f ? f > other.f : turn < other.turn; }
};

struct Grid {
    ~Grid() { clear(); }
    void clear()
    {
        for (auto& [cell, place] : places)
            object_free(place.node);
        places.clear();
        open = {};
    }
    Place& at(int32_t x, int32_t y) { return places[uint64_t(uint32_t(y)) << 32 | uint32_t(x)]; }
    void put(t_astarnode* node)
    {
        at(node->x, node->y).turn = ++last_turn;
        open.push({ node->f, last_turn, node });
    }
    // Entries that a cheaper way has replaced are passed over.
    t_astarnode* take_cheapest()
    {
        while (!open.empty()) {
            auto next = open.top();
            open.pop();
            if (auto& place = at(next.node->x, next.node->y); place.turn == next.turn) {
                place.is_closed = true;
                return next.node;
            }
        }
        return nullptr;
    }

    std::unordered_map<uint64_t, Place> places;
    std::priority_queue<Open> open;
    uint32_t last_turn = 0;
};

struct Search : t_astar {
    Grid* grid;
};

t_class *search_class, *node_class;

using MovementCost = int32_t (*)(t_astar*, t_astarnode*, int32_t x, int32_t y, int32_t direction);
using HeuristicCost = int32_t (*)(t_astar*, int32_t x, int32_t y);

int32_t at_most_int(int64_t value) { return int32_t(std::clamp<int64_t>(value, INT_MIN, INT_MAX)); }

int32_t usual_movement_cost(t_astar*, t_astarnode* from, int32_t x, int32_t y, int32_t)
{
    int32_t dx = std::abs(x - from->x), dy = std::abs(y - from->y);
    return dx == dy ? 14 * dx : 10 * (dx + dy);
}

int32_t usual_heuristic_cost(t_astar* search, int32_t x, int32_t y)
{
    return at_most_int(10 * (std::abs(int64_t(x) - search->goal_x) + std::abs(int64_t(y) - search->goal_y)));
}

template<class F> F cost_function(void* client, const char* selector, F usual)
{
    auto* found = client ? zgetfn(client, gensym(selector)) : nullptr;
    return found ? reinterpret_cast<F>(found) : usual;
}

void set_up()
{
    auto free_search = [](Search* x) { delete x->grid; };
    search_class = class_new("astar", nullptr, reinterpret_cast<t_method>(+free_search), sizeof(Search), nullptr, 0);
    class_register(sym::nobox, search_class);
    node_class = class_new("astarnode", nullptr, nullptr, sizeof(t_astarnode), nullptr, 0);
    class_register(sym::nobox, node_class);
}

t_astarnode* new_node(int32_t x, int32_t y)
{
    auto* node = reinterpret_cast<t_astarnode*>(object_alloc(node_class));
    node->x = x;
    node->y = y;
    return node;
}

struct Direction {
    int32_t x;
    int32_t y;
};
constexpr Direction directions[] { { -1, -1 }, { 0, -1 }, { 1, -1 }, { 1, 0 }, { 1, 1 }, { 0, 1 }, { -1, 1 }, { -1, 0 } };

}

t_astar* astar_new(void* client, int32_t time_limit) noexcept
{
    if (!search_class)
        set_up();
    auto* x = reinterpret_cast<Search*>(object_alloc(search_class));
    if (!x)
        return nullptr;
    x->client = client;
    x->time_limit = time_limit;
    x->grid = new Grid;
    return x;
}

int32_t astar_search(t_astar* x, int32_t start_x, int32_t start_y, int32_t goal_x, int32_t goal_y) noexcept
{
    double begin = raw_time();
    auto movement_cost = cost_function(x->client, "movementcost", usual_movement_cost);
    auto heuristic_cost = cost_function(x->client, "heuristiccost", usual_heuristic_cost);
    x->start_x = start_x;
    x->start_y = start_y;
    x->goal_x = goal_x;
    x->goal_y = goal_y;

    auto& grid = *static_cast<Search*>(x)->grid;
    grid.clear();
    auto is_goal = [=](int32_t x, int32_t y) { return x == goal_x && y == goal_y; };
    auto look_at = [&](t_astarnode* from, int32_t direction) {
        int32_t nx = from->x + directions[direction].x, ny = from->y + directions[direction].y;
        auto& place = grid.at(nx, ny);
        if (place.is_closed)
            return;
        int32_t cost = is_goal(nx, ny) ? 0 : movement_cost(x, from, nx, ny, direction);
        int32_t g = at_most_int(int64_t(from->g) + cost);
        if (place.node && place.node->g <= g)
            return;
        if (!place.node)
            place.node = new_node(nx, ny);
        auto* node = place.node;
        node->parent = from;
        node->direction = direction;
        node->g = g;
        node->h = heuristic_cost(x, nx, ny);
        node->f = at_most_int(int64_t(g) + node->h);
        grid.put(node);
    };

    auto& start = grid.at(start_x, start_y);
    start.node = new_node(start_x, start_y);
    grid.put(start.node);
    while (auto* node = grid.take_cheapest()) {
        if (raw_time() - begin > x->time_limit)
            return -1;
        if (is_goal(node->x, node->y))
            return 0;
        for (int32_t i = x->straight ? 1 : 0; i < 8; i += x->straight ? 2 : 1)
            look_at(node, i);
    }
    return -1;
}

int32_t astar_getpath(t_astar* x, int32_t* count, int32_t** path) noexcept
{
    *count = 0;
    *path = nullptr;
    std::vector<t_astarnode*> nodes;
    auto& goal = static_cast<Search*>(x)->grid->at(x->goal_x, x->goal_y);
    for (auto* node = goal.is_closed ? goal.node : nullptr; node; node = node->parent)
        nodes.push_back(node);
    auto* cells = nodes.empty() ? nullptr : static_cast<int32_t*>(sysmem_newptr(nodes.size() * 2 * sizeof(int32_t)));
    if (!cells)
        return -1;
    *count = int32_t(nodes.size());
    *path = cells;
    for (auto node = nodes.rbegin(); node != nodes.rend(); ++node) {
        *cells++ = (*node)->x;
        *cells++ = (*node)->y;
    }
    return -1;
}
