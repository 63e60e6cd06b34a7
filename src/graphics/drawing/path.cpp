// Building and asking the context's path.
#include "graphics/drawing/context.h"

namespace {

constexpr double full_turn = 2 * juce::MathConstants<double>::pi;
constexpr double quarter_turn = full_turn / 4;

bool is_bare(const juce::Path& path) { return !juce::Path::Iterator(path).next(); }

// A copy of the path within reach. Each sub-path gets a beginning of its own, also one that goes on from a closed one.
juce::Path rebuilt(const juce::Path& path, const juce::AffineTransform& transform)
{
    using Element = juce::Path::Iterator;
    auto at = [&](float x, float y) { return mapped(x, y, transform); };
    juce::Path result;
    result.setUsingNonZeroWinding(path.isUsingNonZeroWinding());
    juce::Point<float> begin;
    bool is_closed = false;
    for (Element i(path); i.next();) {
        if (std::exchange(is_closed, i.elementType == Element::closePath) && i.elementType != Element::startNewSubPath)
            result.startNewSubPath(begin);
        switch (i.elementType) {
        case Element::startNewSubPath: result.startNewSubPath(begin = at(i.x1, i.y1)); break;
        case Element::lineTo: result.lineTo(at(i.x1, i.y1)); break;
        case Element::quadraticTo: result.quadraticTo(at(i.x1, i.y1), at(i.x2, i.y2)); break;
        case Element::cubicTo: result.cubicTo(at(i.x1, i.y1), at(i.x2, i.y2), at(i.x3, i.y3)); break;
        case Element::closePath: result.closeSubPath(); break;
        }
    }
    return result;
}

struct Oval {
    double x, y, radius_x, radius_y;
};

// Angles as in the interface. The arc begins a path, or is joined to it by a line.
void add_arc(juce::Path& path, const Oval& oval, double from, double sweep, const juce::AffineTransform& transform)
{
    auto at = [&](double angle, double tangent) {
        double c = std::cos(angle), s = std::sin(angle);
        return mapped(oval.x + oval.radius_x * (c - tangent * s), oval.y + oval.radius_y * (s + tangent * c), transform);
    };
    int pieces = std::max(1, static_cast<int>(std::ceil(std::abs(sweep) / quarter_turn - 1e-9)));
    double step = sweep / pieces, reach = 4.0 / 3.0 * std::tan(step / 4);

    if (is_bare(path))
        path.startNewSubPath(at(from, 0));
    else
        path.lineTo(at(from, 0));
    for (int i = 0; i < pieces && sweep != 0; i++, from += step)
        path.cubicTo(at(from, reach), at(from + step, -reach), at(from + step, 0));
}

// How far it is from one angle to the other in the positive direction: one turn at most.
double turn(double from, double to)
{
    double angle = to - from;
    return std::min(angle < 0 ? angle - full_turn * std::floor(angle / full_turn) : angle, full_turn);
}

void add_arc_of_context(t_jgraphics* g, const Oval& oval, double from, double to, bool is_negative)
{
    if (g && are_finite(oval.x, oval.y, oval.radius_x, oval.radius_y, from, to))
        add_arc(g->path_to_change(), oval, from, is_negative ? -turn(to, from) : turn(from, to), g->state.user);
}

juce::Point<double> current_point(const t_jgraphics* g)
{
    return g->path().getCurrentPosition().transformedBy(g->state.inverse).toDouble();
}

juce::Path rounded_rectangle(double x, double y, double width, double height, double oval_width, double oval_height)
{
    juce::Path path;
    double rx = std::min(oval_width, width) / 2, ry = std::min(oval_height, height) / 2;
    if (!(rx > 0 && ry > 0)) {
        path.startNewSubPath(mapped(x, y, {}));
        path.lineTo(mapped(x + width, y, {}));
        path.lineTo(mapped(x + width, y + height, {}));
        path.lineTo(mapped(x, y + height, {}));
    } else {
        double right = x + width - rx, bottom = y + height - ry;
        add_arc(path, { x + rx, y + ry, rx, ry }, 2 * quarter_turn, quarter_turn, {});
        add_arc(path, { right, y + ry, rx, ry }, 3 * quarter_turn, quarter_turn, {});
        add_arc(path, { right, bottom, rx, ry }, 0, quarter_turn, {});
        add_arc(path, { x + rx, bottom, rx, ry }, quarter_turn, quarter_turn, {});
    }
    path.closeSubPath();
    return path;
}

}

const juce::Path& path_within_reach(const juce::Path& path, juce::AffineTransform& transform, juce::Path& copy)
{
    auto bounds = path.getBoundsTransformed(transform);
    if (is_within_reach(bounds.getTopLeft()) && is_within_reach(bounds.getBottomRight()))
        return path;
    copy = rebuilt(path, transform);
    transform = {};
    return copy;
}

void t_jgraphics::append(const juce::Path& shape)
{
    auto transform = state.user;
    juce::Path copy;
    auto& near = path_within_reach(shape, transform, copy);
    path_to_change().addPath(near, transform);
}

void t_jgraphics::append_rectangle(juce::Rectangle<float> area)
{
    bool is_alone = is_bare(m_path) && state.user.mat01 == 0 && state.user.mat10 == 0;
    juce::Path shape;
    shape.addRectangle(area);
    append(shape);
    if (is_alone) {
        m_rectangle = m_path.getBounds();
        m_is_rectangle = true;
    }
}

void jgraphics_new_path(t_jgraphics* g) noexcept
{
    if (g)
        g->path_to_change().clear();
}

void jgraphics_move_to(t_jgraphics* g, double x, double y) noexcept
{
    if (g && are_finite(x, y))
        g->path_to_change().startNewSubPath(mapped(x, y, g->state.user));
}

void jgraphics_line_to(t_jgraphics* g, double x, double y) noexcept
{
    if (g && are_finite(x, y))
        g->path_to_change().lineTo(mapped(x, y, g->state.user));
}

void jgraphics_curve_to(t_jgraphics* g, double x1, double y1, double x2, double y2, double x3, double y3) noexcept
{
    if (g && are_finite(x1, y1, x2, y2, x3, y3))
        g->path_to_change().cubicTo(mapped(x1, y1, g->state.user), mapped(x2, y2, g->state.user), mapped(x3, y3, g->state.user));
}

void jgraphics_rel_move_to(t_jgraphics* g, double dx, double dy) noexcept
{
    if (!g)
        return;
    auto from = current_point(g);
    jgraphics_move_to(g, from.x + dx, from.y + dy);
}

void jgraphics_rel_line_to(t_jgraphics* g, double dx, double dy) noexcept
{
    if (!g)
        return;
    auto from = current_point(g);
    jgraphics_line_to(g, from.x + dx, from.y + dy);
}

void jgraphics_rel_curve_to(t_jgraphics* g, double dx1, double dy1, double dx2, double dy2, double dx3, double dy3) noexcept
{
    if (!g)
        return;
    auto from = current_point(g);
    jgraphics_curve_to(g, from.x + dx1, from.y + dy1, from.x + dx2, from.y + dy2, from.x + dx3, from.y + dy3);
}

void jgraphics_close_path(t_jgraphics* g) noexcept
{
    if (g)
        g->path_to_change().closeSubPath();
}

void jgraphics_arc(t_jgraphics* g, double xc, double yc, double radius, double angle1, double angle2) noexcept
{
    add_arc_of_context(g, { xc, yc, radius, radius }, angle1, angle2, false);
}

void jgraphics_arc_negative(t_jgraphics* g, double xc, double yc, double radius, double angle1, double angle2) noexcept
{
    add_arc_of_context(g, { xc, yc, radius, radius }, angle1, angle2, true);
}

void jgraphics_ovalarc(
    t_jgraphics* g, double xc, double yc, double radiusx, double radiusy, double angle1, double angle2) noexcept
{
    add_arc_of_context(g, { xc, yc, radiusx, radiusy }, angle1, angle2, false);
}

void jgraphics_rectangle(t_jgraphics* g, double x, double y, double width, double height) noexcept
{
    if (g && are_finite(x, y, width, height))
        g->append_rectangle({ float(x), float(y), float(width), float(height) });
}

void jgraphics_ellipse(t_jgraphics* g, double x, double y, double width, double height) noexcept
{
    if (!g || !are_finite(x, y, width, height))
        return;
    juce::Path shape;
    shape.addEllipse(float(x), float(y), float(width), float(height));
    g->append(shape);
}

void jgraphics_oval(t_jgraphics* g, double x, double y, double width, double height) noexcept
{
    if (!g || !are_finite(x, y, width, height))
        return;
    juce::Path shape;
    add_arc(shape, { x + width / 2, y + height / 2, width / 2, height / 2 }, -quarter_turn, full_turn, {});
    shape.closeSubPath();
    g->path_to_change().addPath(shape);
}

void jgraphics_rectangle_rounded(
    t_jgraphics* g, double x, double y, double width, double height, double ovalwidth, double ovalheight) noexcept
{
    if (g && are_finite(x, y, width, height, ovalwidth, ovalheight))
        g->append(rounded_rectangle(x, y, width, height, ovalwidth, ovalheight));
}

// The body is walked from the left end of its top edge clockwise, and each side may hold the arrow.
void jgraphics_bubble(t_jgraphics* g, double x, double y, double width, double height, double cornersize, double arrowtipx,
    double arrowtipy, int32_t whichside, double arrowedgeprop, double arrowwidth) noexcept
{
    if (!g || !are_finite(x, y, width, height, cornersize, arrowtipx, arrowtipy, arrowedgeprop, arrowwidth))
        return;
    double corner = std::clamp(cornersize, 0.0, std::max(0.0, std::min(width, height) / 2));
    double right = x + width, bottom = y + height;
    enum { top, left, below, at_right };
    struct Side {
        int number;
        double from_x, from_y, to_x, to_y;
        double corner_x, corner_y, corner_angle;      // of the corner at its end
    };
    const Side sides[] = {
        { top, x + corner, y, right - corner, y, right - corner, y + corner, 3 * quarter_turn },
        { at_right, right, y + corner, right, bottom - corner, right - corner, bottom - corner, 0 },
        { below, right - corner, bottom, x + corner, bottom, x + corner, bottom - corner, quarter_turn },
        { left, x, bottom - corner, x, y + corner, x + corner, y + corner, 2 * quarter_turn },
    };

    juce::Path shape;
    shape.startNewSubPath(mapped(x + corner, y, {}));
    for (auto& side : sides) {
        if (side.number == whichside) {
            // The proportion counts from the left and the top.
            bool goes_back = side.number == below || side.number == left;
            double length = std::abs(side.to_x - side.from_x) + std::abs(side.to_y - side.from_y);
            double half = length > 0 ? std::clamp(arrowwidth / 2 / length, 0.0, 0.5) : 0.0;
            double middle = std::clamp(goes_back ? 1 - arrowedgeprop : arrowedgeprop, half, 1 - half);
            auto along = [&](double part) {
                return mapped(std::lerp(side.from_x, side.to_x, part), std::lerp(side.from_y, side.to_y, part), {});
            };
            shape.lineTo(along(middle - half));
            shape.lineTo(mapped(arrowtipx, arrowtipy, {}));
            shape.lineTo(along(middle + half));
        }
        shape.lineTo(mapped(side.to_x, side.to_y, {}));
        if (corner > 0)
            add_arc(shape, { side.corner_x, side.corner_y, corner, corner }, side.corner_angle, quarter_turn, {});
    }
    shape.closeSubPath();
    g->append(shape);
}

void jgraphics_path_roundcorners(t_jgraphics* g, double radius) noexcept
{
    if (!g || !are_finite(radius))
        return;
    auto path = rebuilt(g->path(), {});
    path.preallocateSpace(8);      // JUCE reads a few numbers ahead, also at the end
    g->path_to_change() = path.createPathWithRoundedCorners(static_cast<float>(radius));
}

void jgraphics_append_path(t_jgraphics* g, const t_jpath* path) noexcept
{
    if (g && path)
        g->append(path->path);
}

t_jpath* jgraphics_copy_path(const t_jgraphics* g) noexcept { return new t_jpath { g ? g->path() : juce::Path() }; }
void jgraphics_path_destroy(t_jpath* path) noexcept { delete path; }

t_jpath* jgraphics_path_createstroked(const t_jpath* path, double width)
{
    auto* outline = new t_jpath;
    if (path && are_finite(width))
        juce::PathStrokeType(within_reach(float(width))).createStrokedPath(outline->path, path->path);
    return outline;
}

void jgraphics_get_current_point(const t_jgraphics* g, double* x, double* y) noexcept
{
    if (!g)
        return;
    auto at = current_point(g);
    if (x)
        *x = at.x;
    if (y)
        *y = at.y;
}

void jgraphics_fill_extents(const t_jgraphics* g, double* x1, double* y1, double* x2, double* y2) noexcept
{
    if (!g)
        return;
    juce::Point<float> least(1e9f, 1e9f), most(-1e9f, -1e9f);
    for (juce::PathFlatteningIterator i(g->path(), {}, 0.6f); i.next();) {
        least = { std::min({ least.x, i.x1, i.x2 }), std::min({ least.y, i.y1, i.y2 }) };
        most = { std::max({ most.x, i.x1, i.x2 }), std::max({ most.y, i.y1, i.y2 }) };
    }
    auto first = least.transformedBy(g->state.inverse), second = most.transformedBy(g->state.inverse);
    auto answer = [](double* out, float value) {
        if (out)
            *out = value;
    };
    answer(x1, first.x);
    answer(y1, first.y);
    answer(x2, second.x);
    answer(y2, second.y);
}

int32_t jgraphics_in_fill(const t_jgraphics* g, double x, double y) noexcept
{
    return g && are_finite(x, y) && g->path().contains(mapped(x, y, g->state.user));
}

int32_t jgraphics_path_intersects_line(const t_jgraphics* g, double x1, double y1, double x2, double y2) noexcept
{
    return g && are_finite(x1, y1, x2, y2)
        && const_cast<juce::Path&>(g->path()).intersectsLine({ mapped(x1, y1, g->state.user), mapped(x2, y2, g->state.user) });
}
