// Bounds, neighbours, alignment and references of sets of boxes.
#include "patcher/box/sets.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "patcher/cords/patchline.h"

static t_rect rect_of(t_jbox* b, void* view) { return *jbox_rect(b, rect_shown_in(view)); }

static bool overlap(const t_rect& a, const t_rect& b)
{
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

// ---- sets -----------------------------------------------------------------------------------------------------------

t_rect jpatcher_getboundsofobjects(void* view, Boxes boxes)
{
    t_rect all {};
    bool is_first = true;
    auto* which = rect_shown_in(view);
    for (auto* b : boxes) {
        if (view && (b->hidden || which == sym::presentation_rect) && jbox_hiddeninview(view, b))
            continue;
        t_rect r = *jbox_rect(b, which);
        if (!is_first) {
            double right = std::max(all.x + all.width, r.x + r.width), bottom = std::max(all.y + all.height, r.y + r.height);
            r.x = std::min(all.x, r.x);
            r.y = std::min(all.y, r.y);
            r.width = right - r.x;
            r.height = bottom - r.y;
        }
        all = r;
        is_first = false;
    }
    return all;
}

template<class Choose> static std::vector<t_jpatchline*> lines_at(t_jpatcher* p, Boxes boxes, Choose choose)
{
    std::unordered_set<t_object*> wanted(boxes.begin(), boxes.end());
    std::vector<t_jpatchline*> found;
    for (auto* l : p->lines())
        if (l->is_whole() && choose(wanted.contains(l->box1), wanted.contains(l->box2)))
            found.push_back(l);
    return found;
}

std::vector<t_jpatchline*> jpatcher_getlines_touching(t_jpatcher* p, Boxes boxes)
{
    return lines_at(p, boxes, std::logical_or());
}
std::vector<t_jpatchline*> jpatcher_getlines_between(t_jpatcher* p, Boxes boxes)
{
    return lines_at(p, boxes, std::logical_and());
}

void jpatcher_filterboxes_inrect(std::vector<t_jbox*>& boxes, t_symbol* which, t_rect rect)
{
    std::erase_if(boxes, [&](auto* b) { return !overlap(*jbox_rect(b, which), rect); });
}

bool jpatcher_sortboxes_bypos_cb(t_jbox* a, t_jbox* b)
{
    auto &first = a->patching_rect, &second = b->patching_rect;
    return first.x != second.x ? first.x < second.x : first.y < second.y;
}

// ---- neighbours -----------------------------------------------------------------------------------------------------

static double squared_distance(const t_rect& r, t_pt point)
{
    double x = point.x - std::clamp(point.x, r.x, r.x + r.width), y = point.y - std::clamp(point.y, r.y, r.y + r.height);
    return x * x + y * y;
}

static bool lies_before(t_jbox* b, t_jbox* other)      // nearer to the front
{
    while (other && other != b)
        other = other->place->before;
    return other != nullptr;
}

t_jbox* jpatcher_nearestbox(Boxes boxes, t_pt point, void* view)
{
    t_jbox* nearest = nullptr;
    double least = HUGE_VAL;
    for (auto* b : boxes) {
        double distance = squared_distance(rect_of(b, view), point);
        if (distance < least || (distance == 0 && lies_before(b, nearest))) {
            nearest = b;
            least = distance;
        }
    }
    return nearest;
}

int32_t jbox_nearestiolet(t_jbox* b, void* view, bool is_outlet, t_pt point)
{
    t_rect box = b->patching_rect;
    int32_t nearest = -1, count = is_outlet ? jbox_countoutlets(b) : jbox_countinlets(b);
    double least = HUGE_VAL;
    for (int32_t i = 0; i < count; ++i) {
        t_rect r;
        jbox_getioletrect(b, view, i, &r, nullptr, is_outlet);
        double distance = std::hypot(box.x + r.x + r.width / 2 - point.x, box.y + r.y + r.height / 2 - point.y);
        if (distance < least) {
            least = distance;
            nearest = i;
        }
    }
    return nearest;
}

static t_pt centre_of(const t_rect& r) { return { r.x + r.width / 2, r.y + r.height / 2 }; }

// What lies straight ahead is nearer than what lies to the side.
t_jbox* jpatcher_nearestboxindirection(void* view, t_jpatcher* p, t_jbox* from, Direction direction)
{
    t_pt start = centre_of(rect_of(from, view));
    t_jbox* nearest = nullptr;
    double least = HUGE_VAL;
    for (auto* b : p->boxes()) {
        if (b == from || (view && jbox_hiddeninview(view, b)))
            continue;
        t_pt centre = centre_of(rect_of(b, view));
        double dx = centre.x - start.x, dy = centre.y - start.y;
        bool is_vertical = direction == Direction::UP || direction == Direction::DOWN;
        double ahead = direction == Direction::UP ? -dy
            : direction == Direction::DOWN        ? dy
            : direction == Direction::LEFT        ? -dx
                                                  : dx;
        double aside = std::fabs(is_vertical ? dx : dy);
        if (ahead > 0 && ahead + 2 * aside < least) {
            least = ahead + 2 * aside;
            nearest = b;
        }
    }
    return nearest;
}

// ---- alignment ------------------------------------------------------------------------------------------------------

static bool is_across(Edge edge) { return edge == Edge::LEFT || edge == Edge::RIGHT || edge == Edge::CENTRE; }

static double place_of(const t_rect& r, Edge edge)
{
    switch (edge) {
    case Edge::LEFT: return r.x;
    case Edge::TOP: return r.y;
    case Edge::RIGHT: return r.x + r.width;
    case Edge::BOTTOM: return r.y + r.height;
    case Edge::MIDDLE: return r.y + r.height / 2;
    case Edge::CENTRE: return r.x + r.width / 2;
    }
    return 0;
}

t_jbox* jpatcher_alignbox(t_jpatcher* p, void* view, t_pt& point, Boxes candidates, Boxes moving, Edge edge, double tolerance)
{
    double& coordinate = is_across(edge) ? point.x : point.y;
    t_rect visible;
    bool has_limits = view && object_attr_get_rect(view, sym::visiblecanvasrect, &visible) == 0;
    auto boxes = candidates.empty() ? p->boxes() : std::vector(candidates.begin(), candidates.end());
    auto* which = rect_shown_in(view);
    std::erase_if(boxes, [&](auto* b) {
        t_rect r = *jbox_rect(b, which);
        return std::fabs(place_of(r, edge) - coordinate) > tolerance || (has_limits && !overlap(r, visible))
            || std::find(moving.begin(), moving.end(), b) != moving.end() || (view && jbox_hiddeninview(view, b));
    });
    auto* found = jpatcher_nearestbox(boxes, point, view);
    if (found)
        coordinate = place_of(rect_of(found, view), edge);
    return found;
}

CordAlignment jpatcher_findcordalignment(t_jpatcher* p, t_jbox* reference, Boxes moving, bool is_resizing, double tolerance)
{
    CordAlignment best;
    if (reference->patcher != p)
        return best;
    for (auto* l : reference->place->cords) {
        if (!l->is_whole() || !l->midpoints.empty())
            continue;
        bool is_inlet = l->box2 == reference;
        auto* other = as_box(is_inlet ? l->box1 : l->box2);
        int32_t port = is_inlet ? l->inletnum : l->outletnum;
        t_pt top = l->start(), bottom = l->end();
        bool is_meant = top.y < bottom.y && std::fabs(top.x - bottom.x) <= tolerance && !(is_resizing && port == 0)
            && std::find(moving.begin(), moving.end(), other) == moving.end();
        bool is_better = is_inlet != best.is_inlet ? is_inlet : port >= best.port;
        if (is_meant && is_better)
            best = { port, is_inlet, is_inlet ? bottom : top, is_inlet ? top : bottom };
    }
    return best;
}

// ---- references -----------------------------------------------------------------------------------------------------

t_dictionary* jpatcher_make_objectref(t_object* x)
{
    auto* reference = dictionary_new();
    if (is_box(x))
        dictionary_appendsym(reference, sym::id, as_box(x)->id);
    else if (auto* l = static_cast<t_jpatchline*>(x); object_class(x) == kiv::class_of<t_jpatchline> && l->is_whole())
        l->write_ends(reference);
    return reference;
}

static t_object* cord_between(t_dictionary* reference, t_jpatcher* p)
{
    auto source = entry_atoms(reference, sym::source), destination = entry_atoms(reference, sym::destination);
    if (source.size() != 2 || destination.size() != 2)
        return nullptr;
    auto *from = p->box_by_id(atom_getsym(&source[0])), *to = p->box_by_id(atom_getsym(&destination[0]));
    if (!from || !to)
        return nullptr;
    for (auto* l : from->place->cords)
        if (l->box1 == from && l->box2 == to && l->outletnum == atom_getlong(&source[1])
            && l->inletnum == atom_getlong(&destination[1]))
            return l;
    return nullptr;
}

t_object* jpatcher_resolve_objectref(t_object* reference, t_jpatcher* p)
{
    if (is_box(reference) || object_class(reference) == kiv::class_of<t_jpatchline>)
        return reference;
    if (!p || !object_classname_compare(reference, sym::dictionary))
        return nullptr;
    auto* d = reinterpret_cast<t_dictionary*>(reference);
    t_symbol* id = nullptr;
    return dictionary_getsym(d, sym::id, &id) == 0 ? p->box_by_id(id) : cord_between(d, p);
}

void jpatcher_removeboxlistener(t_jpatcher* p, t_object* x) { std::erase(p->box_listeners, x); }
