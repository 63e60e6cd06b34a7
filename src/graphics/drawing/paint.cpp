// Filling, stroking and painting, and what is drawn without a path.
#include "core/base/number.h"
#include "graphics/drawing/blit.h"
#include "graphics/drawing/context.h"

namespace {

juce::PathStrokeType stroke_type(const DrawingState& state, double width)
{
    using Stroke = juce::PathStrokeType;
    constexpr Stroke::JointStyle joins[] = { Stroke::mitered, Stroke::curved, Stroke::beveled };
    constexpr Stroke::EndCapStyle caps[] = { Stroke::butt, Stroke::rounded, Stroke::square };
    auto kind = [](int32_t number) { return number == 0 || number == 1 ? number : 2; };
    return { within_reach(static_cast<float>(width)), joins[kind(state.line_join)], caps[kind(state.line_cap)] };
}

// The factor by which a transform stretches a diagonal.
float scale_of(const juce::AffineTransform& t)
{
    constexpr float half_diagonal = 0.70710677f;
    return t.isIdentity() ? 1.0f : std::hypot(t.mat00 + t.mat01, t.mat10 + t.mat11) * half_diagonal;
}

juce::Rectangle<int> whole_pixels(const t_rect& area, const juce::AffineTransform& transform)
{
    auto corner = mapped(area.x, area.y, transform);
    auto size = mapped(area.x + area.width, area.y + area.height, transform) - corner;
    return { jgraphics_round(corner.x), jgraphics_round(corner.y), jgraphics_round(size.x), jgraphics_round(size.y) };
}

}

juce::Graphics* t_jgraphics::prepare_source(float opacity, const juce::Path* shape, const juce::AffineTransform& placement) const
{
    auto* target = graphics();
    if (!target)
        return nullptr;
    if (state.pattern) {
        auto fill = state.pattern->fill(state.source_matrix.followedBy(state.device), opacity);
        if (shape && fill.isTiledImage())
            fill = picture_within(*shape, placement, fill, *target);
        target->setFillType(fill);
    } else if (state.has_color)
        target->setColour(opacity < 1.0f ? state.color.withMultipliedAlpha(std::max(opacity, 0.0f)) : state.color);
    return target;
}

// A lone rectangle that lies on whole pixels, which JUCE fills several times faster than a path.
bool t_jgraphics::fill_whole_pixels(juce::Graphics& target) const
{
    if (!m_is_rectangle || state.device.mat01 != 0 || state.device.mat10 != 0)
        return false;
    auto area = m_rectangle.transformedBy(state.device);
    auto pixels = area.toNearestIntEdges();
    auto lies_at = [](float edge, int pixel) { return std::abs(edge - float(pixel)) < 1.0f / 512; };
    if (!lies_at(area.getX(), pixels.getX()) || !lies_at(area.getY(), pixels.getY())
        || !lies_at(area.getRight(), pixels.getRight()) || !lies_at(area.getBottom(), pixels.getBottom()))
        return false;
    target.fillRect(pixels);
    return true;
}

void t_jgraphics::fill(float opacity)
{
    m_path.setUsingNonZeroWinding(state.fill_rule == FILL_WINDING);
    auto* target = prepare_source(opacity, &m_path, state.device);
    if (!target || fill_whole_pixels(*target))
        return;
    auto transform = state.device;
    juce::Path copy;
    auto& near = path_within_reach(m_path, transform, copy);
    target->fillPath(near, transform);
}

// Dashes that are too fine to be seen apart, or that never advance, would keep JUCE busy without end.
static bool can_be_dashed(const juce::Path& path, const std::vector<float>& dashes)
{
    constexpr double most_dashes = 100000;
    double round = 0;
    for (float dash : dashes)
        round += std::max(dash, 0.0f);
    return round > 0 && std::isfinite(round) && path.getLength() / round * double(dashes.size()) < most_dashes;
}

void t_jgraphics::stroke(float opacity)
{
    auto* target = prepare_source(opacity);
    if (!target || !are_finite(state.line_width))
        return;
    auto transform = state.device;
    juce::Path copy;

    if (!state.dashes.empty()) {
        auto dashes = state.dashes;
        float scale = scale_of(state.user);
        for (auto& dash : dashes)
            dash *= scale;
        if (can_be_dashed(m_path, dashes)) {
            juce::Path outline;
            stroke_type(state, state.line_width * scale).createDashedStroke(outline, m_path, dashes.data(), int(dashes.size()));
            auto& near = path_within_reach(outline, transform, copy);
            target->fillPath(near, transform);
            return;
        }
    }

    m_path.setUsingNonZeroWinding(state.fill_rule == FILL_WINDING);
    auto& near = path_within_reach(m_path, transform, copy);
    target->strokePath(near, stroke_type(state, state.line_width * scale_of(state.to_device())), transform);
}

void t_jgraphics::paint(float opacity)
{
    auto& s = *state.target.get();
    auto area = s.image.isValid() ? s.image.getBounds().toFloat().translated(float(-s.offset_x), float(-s.offset_y))
                                  : juce::Rectangle(float(s.width), float(s.height)).transformedBy(state.device);
    juce::Path whole;
    whole.addRectangle(area);
    if (auto* target = prepare_source(opacity, &whole))
        target->fillAll();
}

void jgraphics_fill_preserve_with_alpha(t_jgraphics* g, double alpha)
{
    if (g)
        g->fill(static_cast<float>(alpha));
}

void jgraphics_fill_with_alpha(t_jgraphics* g, double alpha)
{
    jgraphics_fill_preserve_with_alpha(g, alpha);
    jgraphics_new_path(g);
}

void jgraphics_stroke_preserve_with_alpha(t_jgraphics* g, double alpha)
{
    if (g)
        g->stroke(static_cast<float>(alpha));
}

void jgraphics_stroke_with_alpha(t_jgraphics* g, double alpha)
{
    jgraphics_stroke_preserve_with_alpha(g, alpha);
    jgraphics_new_path(g);
}

void jgraphics_fill(t_jgraphics* g) noexcept { jgraphics_fill_with_alpha(g, 1); }
void jgraphics_fill_preserve(t_jgraphics* g) noexcept { jgraphics_fill_preserve_with_alpha(g, 1); }
void jgraphics_stroke(t_jgraphics* g) noexcept { jgraphics_stroke_with_alpha(g, 1); }
void jgraphics_stroke_preserve(t_jgraphics* g) noexcept { jgraphics_stroke_preserve_with_alpha(g, 1); }
void jgraphics_paint(t_jgraphics* g) noexcept { jgraphics_paint_with_alpha(g, 1); }

void jgraphics_paint_with_alpha(t_jgraphics* g, double alpha) noexcept
{
    if (g)
        g->paint(static_cast<float>(alpha));
}

// ---- without a path ----------------------------------------------------------------------------------------------

// The juce::Graphics, with the last colour that was set, or null.
static juce::Graphics* in_plain_color(t_jgraphics* g)
{
    auto* target = g ? g->graphics() : nullptr;
    if (target)
        target->setColour(g->state.color);
    return target;
}

void jgraphics_line_draw_fast(t_jgraphics* g, double x1, double y1, double x2, double y2, double linewidth) noexcept
{
    auto* target = in_plain_color(g);
    if (!target || !are_finite(x1, y1, x2, y2, linewidth))
        return;
    auto m = g->state.to_device();
    auto from = mapped(x1, y1, m);
    target->drawLine({ from, mapped(x2, y2, m) }, mapped(x1 + linewidth, y1 + linewidth, m).x - from.x);
}

void jgraphics_rectangle_draw_fast(t_jgraphics* g, double x, double y, double width, double height, double linewidth) noexcept
{
    auto* target = in_plain_color(g);
    if (!target || !are_finite(x, y, width, height, linewidth))
        return;
    auto m = g->state.to_device();
    auto area = whole_pixels({ x, y, width, height }, m);
    if (!area.isEmpty())
        target->drawRect(area, whole_pixels({ x, y, linewidth, linewidth }, m).getWidth());
}

void jgraphics_rectangle_fill_fast(t_jgraphics* g, double x, double y, double width, double height) noexcept
{
    auto* target = in_plain_color(g);
    if (target && are_finite(x, y, width, height))
        target->fillRect(whole_pixels({ x, y, width, height }, g->state.to_device()));
}

t_rect seen_part(t_jgraphics* g)
{
    auto* target = g ? g->graphics() : nullptr;
    if (!target)
        return {};
    auto seen = target->getClipBounds().toFloat().transformedBy(g->state.to_device().inverted());
    return { seen.getX(), seen.getY(), seen.getWidth(), seen.getHeight() };
}

void jgraphics_diagonal_line_fill(t_jgraphics* g, double weight, t_rect rect) noexcept
{
    constexpr int most_lines = 10000;
    auto* target = g ? g->graphics() : nullptr;
    if (!target || !are_finite(weight, rect.y, rect.width, rect.height) || !(weight > 0 && rect.width > 0 && rect.height > 0))
        return;
    auto transform = g->state.to_device();
    double distance = 2.5 * weight * scale_of(transform);
    if (!(distance > 0.01 && distance < farthest))      // in pixels: such lines are no hatching
        return;
    auto clip = target->getClipBounds().toFloat().transformedBy(transform.inverted());
    jgraphics_save(g);
    jgraphics_scale(g, rect.width, rect.width);
    jgraphics_set_line_width(g, weight / rect.width);
    double slope = rect.height / rect.width, limit = std::max(2 * slope, 2 / slope), step = 2.5 * weight / rect.width;
    // The lines of a tall or wide rectangle are many and long: only what can be seen of them is drawn, all at once.
    auto seen = (clip.toDouble() / rect.width).expanded(step);
    for (int i = 0; i < most_lines && i * step < limit; i++) {
        double first = std::max({ 0.0, i * step - seen.getRight(), seen.getY() - rect.y });
        double length = std::min({ slope, i * step - seen.getX(), seen.getBottom() - rect.y }) - first;
        if (!(length > 0))
            continue;
        jgraphics_move_to(g, i * step - first, rect.y + first);
        jgraphics_rel_line_to(g, -length, length);
    }
    jgraphics_stroke(g);
    jgraphics_restore(g);
}

void jgraphics_image_surface_draw(t_jgraphics* g, t_jsurface* s, t_rect srcrect, t_rect destrect) noexcept
{
    auto* target = s && s->image.isValid() ? in_plain_color(g) : nullptr;
    if (!target || !are_finite(destrect.x, destrect.y, destrect.width, destrect.height))
        return;
    auto to = whole_pixels(destrect, g->state.to_device()), from = whole_pixels(srcrect, {});
    if (to.isEmpty() || from.isEmpty())
        return;
    if (from == s->image.getBounds() && to.getWidth() == from.getWidth() && to.getHeight() == from.getHeight()) {
        blit(*target, s->image, to.getPosition());
        return;
    }
    if (from == s->image.getBounds() && !s->graphics) {      // nothing tells what is drawn into an image
        auto seen =
            to.toFloat() * target->getInternalContext().getPhysicalPixelScaleFactor();      // on a fine screen, or zoomed in
        auto reduced = s->reduced.forSize(s->image, to_int(std::ceil(seen.getWidth())), to_int(std::ceil(seen.getHeight())));
        auto fit = juce::AffineTransform::scale(
            float(to.getWidth()) / float(reduced.getWidth()), float(to.getHeight()) / float(reduced.getHeight()));
        return target->drawImageTransformed(reduced, fit.translated(to.getPosition().toFloat()));
    }
    // Only a part of what is asked for may lie in the image; it stays in its place.
    auto part = from.getIntersection(s->image.getBounds());
    if (part.isEmpty())
        return;
    auto place = juce::AffineTransform::translation((part.getPosition() - from.getPosition()).toFloat())
                     .scaled(float(to.getWidth()) / float(from.getWidth()), float(to.getHeight()) / float(from.getHeight()))
                     .translated(to.getPosition().toFloat());
    target->drawImageTransformed(s->image.getClippedImage(part), place);
}

void jgraphics_image_surface_draw_fast(t_jgraphics* g, t_jsurface* s) noexcept
{
    auto* target = s && s->image.isValid() ? in_plain_color(g) : nullptr;
    if (!target)
        return;
    auto corner = mapped(0, 0, g->state.to_device());
    blit(*target, s->image, { juce::roundToInt(corner.x), juce::roundToInt(corner.y) });
}
