// Where a cord runs: its path, what of it is hit, and a way around the boxes.
#include <kiv/astar.h>
#include <kiv/jgraphics.h>
#include <kiv/memory.h>
#include <kiv/surface.h>

#include <cmath>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "patcher/box/box.h"
#include "patcher/cords/patchline.h"

// The graphics context here only builds the path; nothing is drawn into it.
t_jpath* t_jpatchline::path()
{
    static auto* g = jgraphics_create(jgraphics_image_surface_create(SURFACE_ARGB, 1, 1));
    auto all = points();
    jgraphics_new_path(g);
    jgraphics_move_to(g, all[0].x, all[0].y);
    for (size_t i = 1; i < all.size(); ++i)
        jgraphics_line_to(g, all[i].x, all[i].y);
    forget_path();
    m_path = jgraphics_copy_path(g);
    jgraphics_new_path(g);
    return m_path;
}

void t_jpatchline::forget_path()
{
    if (auto* old = std::exchange(m_path, nullptr))
        jgraphics_path_destroy(old);
}

int32_t t_jpatchline::get_path(t_jpath** path_out)
{
    if (!path_out)
        return -1;
    *path_out = path();
    return 0;
}

// ---- hits -----------------------------------------------------------------------------------------------------------

// Whether any point between a and b lies in the rectangle: what lies beyond each pair of sides is cut off in turn.
static bool touches(t_pt a, t_pt b, t_rect r)
{
    double from = 0, to = 1;
    auto cut = [&](double start, double change, double low, double high) {
        if (change == 0)
            return start >= low && start <= high;
        double enters = (low - start) / change, leaves = (high - start) / change;
        from = std::max(from, std::min(enters, leaves));
        to = std::min(to, std::max(enters, leaves));
        return from <= to;
    };
    return cut(a.x, b.x - a.x, r.x, r.x + r.width) && cut(a.y, b.y - a.y, r.y, r.y + r.height);
}

int32_t t_jpatchline::hit_test(t_symbol*, kiv::Atoms atoms, t_atom* answer)
{
    constexpr double half_thickness = 1;
    *answer = as_atom(-1);
    if (atoms.size() != 4)
        return 0;
    t_rect r { atom_getfloat(&atoms[0]) - half_thickness, atom_getfloat(&atoms[1]) - half_thickness,
        atom_getfloat(&atoms[2]) + 2 * half_thickness, atom_getfloat(&atoms[3]) + 2 * half_thickness };
    auto all = points();
    for (size_t i = 1; i < all.size(); ++i)
        if (touches(all[i - 1], all[i], r)) {
            *answer = as_atom(static_cast<int32_t>(i - 1));
            break;
        }
    return 0;
}

// ---- corners in line ------------------------------------------------------------------------------------------------

// The points of a run of vertical segments share their x, those of horizontal ones their y. The ends stay where they are.
static void bring_in_line(
    std::vector<t_pt>& points, const std::vector<t_pt>& before, double most, double t_pt::*shared, double t_pt::*other)
{
    auto is_in_line = [&](size_t i) {
        double across = std::fabs(before[i + 1].*shared - before[i].*shared),
               along = std::fabs(before[i + 1].*other - before[i].*other);
        return across <= most && across < along;
    };
    size_t end = points.size() - 1;
    for (size_t first = 0; first < end;) {
        size_t last = first;
        while (last < end && is_in_line(last))
            ++last;
        double value = points[first == 0 || last != end ? first : last].*shared;
        for (size_t i = std::max<size_t>(first, 1); i <= std::min(last, end - 1); ++i)
            points[i].*shared = value;
        first = last + 1;
    }
}

void t_jpatchline::straighten(double most)
{
    auto before = points();
    auto after = before;
    bring_in_line(after, before, most, &t_pt::x, &t_pt::y);
    bring_in_line(after, before, most, &t_pt::y, &t_pt::x);
    std::copy_n(after.begin() + (box1 != nullptr), midpoints.size(), midpoints.begin());
    changed();
}

void t_jpatchline::straighten_nearly(int32_t is_wanted)
{
    constexpr double nearly = 5;
    if (is_wanted)
        straighten(nearly);
}

void t_jpatchline::line_up() { straighten(HUGE_VAL); }

// ---- a way around the boxes -----------------------------------------------------------------------------------------

namespace {

constexpr double cell_size = 3;
constexpr double distance_to_boxes = 2 * cell_size;

struct Cell {
    int32_t x, y;
};

Cell cell_at(t_pt p) { return { to_int(std::floor(p.x / cell_size)), to_int(std::floor(p.y / cell_size)) }; }

// Gives the path search the cost of each step. A box is crossed only where the way around it would be long.
struct CordRouter : kiv::Object {
    explicit CordRouter(t_jpatcher* p)
    {
        for (auto* b : p->boxes()) {
            auto& r = b->patching_rect;
            obstacles.push_back({ r.x - distance_to_boxes / 2, r.y - distance_to_boxes / 2, r.width + distance_to_boxes,
                r.height + distance_to_boxes });
        }
    }
    bool is_blocked(int32_t x, int32_t y) const
    {
        t_pt p { (x + 0.5) * cell_size, (y + 0.5) * cell_size };
        return std::any_of(obstacles.begin(), obstacles.end(),
            [&](auto& r) { return p.x > r.x && p.x < r.x + r.width && p.y > r.y && p.y < r.y + r.height; });
    }
    static int32_t cost(t_astar* search, t_astarnode* from, int32_t x, int32_t y, int32_t direction)
    {
        constexpr int32_t step = 10, turn = 50, crossing = 500;
        auto* router = static_cast<CordRouter*>(static_cast<t_object*>(search->client));
        return step + (from->parent && from->direction != direction ? turn : 0) + (router->is_blocked(x, y) ? crossing : 0);
    }

    std::vector<t_rect> obstacles;
};

}

void cordrouter_initclass() { kiv::Class<CordRouter>("cordrouter", sym::nobox).raw<CordRouter::cost>("movementcost"); }

static std::vector<Cell> find_way(t_jpatcher* patcher, Cell from, Cell to)
{
    constexpr int32_t time_limit = 1500;
    auto* router = kiv::make<CordRouter>(patcher);
    auto* search = astar_new(router, time_limit);
    search->straight = 1;
    int32_t count = 0, *path = nullptr;
    if (astar_search(search, from.x, from.y, to.x, to.y) == 0)
        astar_getpath(search, &count, &path);
    std::vector<Cell> way;
    for (int32_t i = 0; i < count; ++i)
        way.push_back({ path[2 * i], path[2 * i + 1] });
    sysmem_freeptr(path);
    object_free(search);
    object_free(router);
    return way;
}

// The routed cord leaves the outlet downwards and enters the inlet from above, with corners only where it turns.
void t_jpatchline::route()
{
    if (!box1 || !box2)
        return;
    t_pt first { start().x, start().y + distance_to_boxes }, last { end().x, end().y - distance_to_boxes };
    Cell from = cell_at(first), to = cell_at(last);
    auto way = find_way(patcher, from, to);
    if (way.empty())
        return;
    auto point = [&](Cell c) {
        return t_pt { c.x == from.x ? first.x
                : c.x == to.x       ? last.x
                                    : (c.x + 0.5) * cell_size,
            c.y == from.y     ? first.y
                : c.y == to.y ? last.y
                              : (c.y + 0.5) * cell_size };
    };
    way.insert(way.begin(), { from.x, from.y - 1 });
    way.push_back({ to.x, to.y + 1 });
    midpoints.clear();
    for (size_t i = 1; i + 1 < way.size(); ++i)
        if (way[i].x - way[i - 1].x != way[i + 1].x - way[i].x || way[i].y - way[i - 1].y != way[i + 1].y - way[i].y)
            midpoints.push_back(point(way[i]));
    changed();
}
