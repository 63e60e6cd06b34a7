#include "patcherview/listeners/snapping.h"

#include <kiv/jpatcher.h>

#include <algorithm>
#include <cmath>

namespace {

// The rules are the same across and down. An axis names the members and edges that they use.
struct Axis {
    double t_pt::*coordinate;
    Edge first, centre, last;
    bool (*moves_first)(Handle);
    bool (*moves_last)(Handle);
};
constexpr Axis across { &t_pt::x, Edge::LEFT, Edge::CENTRE, Edge::RIGHT, moves_left_edge, moves_right_edge };
constexpr Axis down { &t_pt::y, Edge::TOP, Edge::MIDDLE, Edge::BOTTOM, moves_top_edge, moves_bottom_edge };

struct AxisSnap {
    double first = 0, last = 0;      // how far the two edges have to go
    t_jbox* box = nullptr;           // that they are in line with
    double line = 0;
};

class Snapper {
public:
    explicit Snapper(const SnapRequest& request)
        : m_request(request)
        , m_which(rect_shown_in(request.view))
        , m_rect(*jbox_rect(request.reference, m_which))
        , m_is_move(request.handle == Handle::WHOLE)
        , m_near(request.others.begin(), request.others.end())
    {
        jpatcher_filterboxes_inrect(m_near, m_which, grown(m_rect, 10));
    }

    Snap snap()
    {
        auto cord = m_request.to_objects && m_which == sym::patching_rect ? jpatcher_findcordalignment(
                        m_request.view->patcher, m_request.reference, m_request.moving, !m_is_move, m_request.tolerance)
                                                                          : CordAlignment();
        auto x = cord.port >= 0 ? straighten(cord) : snap_along(across), y = snap_along(down);
        Snap result { x.first, y.first, x.last, y.last, {}, {} };
        t_rect now { m_rect.x + x.first, m_rect.y + y.first, m_rect.width + x.last - x.first, m_rect.height + y.last - y.first };
        if (cord.port >= 0)
            result.vertical_guide = guide_along(cord, y.first);
        if (x.box)
            result.vertical_guide = t_rect { x.line, span(now, x.box).y, 0, span(now, x.box).height };
        if (y.box)
            result.horizontal_guide = t_rect { span(now, y.box).x, y.line, span(now, y.box).width, 0 };
        return result;
    }

private:
    // Only the edges that follow the pointer go; in a move both do.
    AxisSnap limited(const Axis& axis, AxisSnap s) const
    {
        if (m_is_move)
            s.last = s.first;
        else
            s = { axis.moves_first(m_request.handle) ? s.first : 0, axis.moves_last(m_request.handle) ? s.last : 0, s.box,
                s.line };
        return s;
    }

    AxisSnap straighten(const CordAlignment& cord) const
    {
        auto* b = m_request.reference;
        double way = cord.there.x - cord.here.x;
        int32_t ports = cord.is_inlet ? jbox_countinlets(b) : jbox_countoutlets(b);
        return limited(across, m_is_move ? AxisSnap { way } : AxisSnap { 0, way * (ports - 1) / cord.port });
    }

    AxisSnap snap_along(const Axis& axis) const
    {
        if (auto s = m_request.to_objects ? snap_to_boxes(axis) : AxisSnap(); s.box)
            return limited(axis, s);
        if (!m_request.to_grid)
            return {};
        auto way_to_grid = [&](Handle corner) {
            t_pt from = place_of_handle(m_rect, corner), to = from;
            jpatcher_snaptogrid(&to.x, m_request.view->patcher, &to.y);
            return to.*axis.coordinate - from.*axis.coordinate;
        };
        return limited(axis, { way_to_grid(Handle::TOP_LEFT), way_to_grid(Handle::BOTTOM_RIGHT) });
    }

    // The first rule that finds a box holds. A rule for an edge that doesn't follow the pointer would only get in the way.
    AxisSnap snap_to_boxes(const Axis& axis) const
    {
        bool has_first = m_is_move || axis.moves_first(m_request.handle),
             has_last = m_is_move || axis.moves_last(m_request.handle);
        Boxes all = m_request.others, near = m_near;
        const struct {
            bool applies;
            Handle from;
            Edge to;
            Boxes among;
        } rules[] {
            { has_first, Handle::TOP_LEFT, axis.first, all },
            { has_first, Handle::WHOLE, axis.centre, all },
            { has_last, Handle::BOTTOM_RIGHT, axis.last, all },
            { has_first, Handle::TOP_LEFT, axis.last, near },
            { has_last, Handle::BOTTOM_RIGHT, axis.first, near.empty() ? all : near },
        };
        for (auto& rule : rules) {
            if (!rule.applies || rule.among.empty())
                continue;
            t_pt from = place_of_handle(m_rect, rule.from), to = from;
            auto* view = m_request.view;
            if (auto* found = jpatcher_alignbox(view->patcher, view, to, rule.among, {}, rule.to, m_request.tolerance)) {
                double way = to.*axis.coordinate - from.*axis.coordinate;
                bool moves_last = !m_is_move && rule.from == Handle::BOTTOM_RIGHT;
                return { moves_last ? 0 : way, moves_last ? way : 0, found, to.*axis.coordinate };
            }
        }
        return {};
    }

    t_rect span(t_rect r, t_jbox* other) const
    {
        t_rect o = *jbox_rect(other, m_which);
        double x = std::min(r.x, o.x), y = std::min(r.y, o.y);
        return { x, y, std::max(r.x + r.width, o.x + o.width) - x, std::max(r.y + r.height, o.y + o.height) - y };
    }

    // The guide runs beside the cord, and keeps clear of both boxes.
    static std::optional<t_rect> guide_along(const CordAlignment& cord, double way_down)
    {
        double clearance = std::clamp((std::abs(cord.here.y - cord.there.y) - 6) / 2, 0.0, 4.0), here = cord.here.y + way_down;
        double top = (cord.is_inlet ? cord.there.y : here) + clearance,
               bottom = (cord.is_inlet ? here : cord.there.y) - clearance;
        return bottom > top ? std::optional(t_rect { cord.there.x + 4, top, 0, bottom - top }) : std::nullopt;
    }

    const SnapRequest& m_request;
    t_symbol* m_which;
    t_rect m_rect;
    bool m_is_move;
    std::vector<t_jbox*> m_near;
};

}

Snap snapBoxes(const SnapRequest& request) { return Snapper(request).snap(); }
