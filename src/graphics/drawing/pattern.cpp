#include "graphics/drawing/pattern.h"

namespace {

constexpr int32_t pad = 3;      // how gradients go on beyond their ends

t_jpattern* make_pattern(decltype(t_jpattern::content) content, int32_t extend = 0)
{
    auto* p = new t_jpattern;
    p->content = std::move(content);
    p->extend = extend;
    return p;
}

t_jpattern* make_gradient(double x1, double y1, double x2, double y2, bool is_radial)
{
    return make_pattern(Gradient { mapped(x1, y1, {}), mapped(x2, y2, {}), is_radial, {} }, pad);
}

// The end of a transformed linear gradient: of all points with its last shade, the one that lies nearest to the beginning.
juce::Point<float> end_across(juce::Point<float> from, juce::Point<float> to, const juce::AffineTransform& transform)
{
    auto across = juce::Point(from.y - to.y, to.x - from.x);
    auto start = from.transformedBy(transform), end = to.transformedBy(transform);
    auto shade = (to + across).transformedBy(transform) - end;
    float length = shade.getDotProduct(shade);
    return length > 0 ? end + shade * ((start - end).getDotProduct(shade) / length) : end;
}

// Whether a picture is only moved, by whole pixels of the screen or nearly so.
bool is_on_whole_pixels(const juce::AffineTransform& t)
{
    auto is_near = [](float a, float b) { return std::abs(a - b) < 0.002f; };
    return is_near(t.mat00, 1) && is_near(t.mat11, 1) && is_near(t.mat01, 0) && is_near(t.mat10, 0)
        && is_near(t.mat02, std::round(t.mat02)) && is_near(t.mat12, std::round(t.mat12));
}

// The pixels of a repeated picture in `part`. What lies outside of `shown` has the colour of its nearest pixel there.
juce::Image copy_repeated(const juce::Image& picture, juce::Rectangle<int> part, juce::Rectangle<int> shown)
{
    juce::Image copy(picture.getFormat(), part.getWidth(), part.getHeight(), false);
    juce::Image::BitmapData from(picture, juce::Image::BitmapData::readOnly), to(copy, juce::Image::BitmapData::writeOnly);
    std::vector<int> columns;
    for (int x = part.getX(); x < part.getRight(); x++)
        columns.push_back(juce::negativeAwareModulo(std::clamp(x, shown.getX(), shown.getRight() - 1), from.width));
    for (int y = 0; y < to.height; y++) {
        int row = juce::negativeAwareModulo(std::clamp(part.getY() + y, shown.getY(), shown.getBottom() - 1), from.height);
        for (int x = 0; x < to.width; x++)
            memcpy(to.getPixelPointer(x, y), from.getPixelPointer(columns[size_t(x)], row), size_t(from.pixelStride));
    }
    return copy;
}

void set_matrix(t_jpattern* p, const juce::AffineTransform& matrix)
{
    if (is_finite(matrix))
        p->matrix = matrix;
}

}

// JUCE needs a colour at the very beginning of a gradient, and draws the last one in all that lies beyond.
// A transform that stretches or slants a linear gradient turns its shades against the line between its ends, and JUCE gets
// that wrong on one side. So such a gradient is given its ends as they lie after the transform.
juce::FillType Gradient::fill(const juce::AffineTransform& transform) const
{
    if (stops.empty())
        return juce::Colours::transparentBlack;
    juce::ColourGradient gradient;
    gradient.point1 = is_radial ? from : from.transformedBy(transform);
    gradient.point2 = is_radial ? to : end_across(from, to, transform);
    gradient.isRadial = is_radial;
    gradient.addColour(0, stops.front().color);
    for (auto& stop : stops)
        gradient.addColour(stop.offset, stop.color);
    gradient.addColour(1, stops.back().color);
    juce::FillType fill(gradient);
    if (is_radial)
        fill.transform = transform;
    return fill;
}

juce::FillType t_jpattern::fill(const juce::AffineTransform& transform, float opacity) const
{
    juce::FillType fill(juce::Colours::transparentBlack);
    auto to_target = placement.followedBy(matrix.inverted()).followedBy(transform);
    if (auto* color = std::get_if<juce::Colour>(&content))
        fill = juce::FillType(*color);
    else if (auto* gradient = std::get_if<Gradient>(&content))
        fill = gradient->fill(to_target);
    else if (auto& surface = std::get<Ref<t_jsurface>>(content); surface && surface->image.isValid())
        fill = juce::FillType(surface->image, to_target);
    if (opacity < 1.0f)
        fill.setOpacity(fill.getOpacity() * std::max(opacity, 0.0f));
    return fill;
}

juce::FillType picture_within(
    const juce::Path& shape, const juce::AffineTransform& placement, juce::FillType fill, juce::Graphics& target)
{
    constexpr int64_t most_copied = 1 << 24;
    constexpr float rounding = 1.0f / 64;
    float scale = target.getInternalContext().getPhysicalPixelScaleFactor();
    auto& t = fill.transform;
    if (scale == 1.0f && is_on_whole_pixels(t)) {
        t = juce::AffineTransform::translation(std::round(t.mat02), std::round(t.mat12));
        return fill;
    }
    if (t.isSingularity())
        return fill;

    auto in_picture = shape;
    in_picture.applyTransform(placement.followedBy(t.inverted()));
    auto to_picture = [back = t.inverted()](juce::Rectangle<float> r) { return r.transformedBy(back); };
    auto clip = to_picture(target.getClipBounds().toFloat()), shown = in_picture.getBounds().reduced(rounding);
    auto pixel = to_picture({ 1 / scale, 1 / scale });
    float border = 2 + std::max(pixel.getWidth(), pixel.getHeight());
    auto part = shown.expanded(border).getIntersection(clip.expanded(border));
    if (!is_within_reach(shown.getTopLeft()) || !is_within_reach(shown.getBottomRight()) || shown.isEmpty() || part.isEmpty()
        || double(part.getWidth()) * part.getHeight() > most_copied)
        return fill;
    auto pixels = part.getSmallestIntegerContainer();
    fill.image = copy_repeated(fill.image, pixels, shown.getSmallestIntegerContainer());
    t = juce::AffineTransform::translation(pixels.getPosition().toFloat()).followedBy(t);
    return fill;
}

t_jpattern* jgraphics_pattern_create_rgba(double red, double green, double blue, double alpha) noexcept
{
    return make_pattern(color_of({ red, green, blue, alpha }));
}

t_jpattern* jgraphics_pattern_create_linear(double x1, double y1, double x2, double y2) noexcept
{
    return make_gradient(x1, y1, x2, y2, false);
}

t_jpattern* jgraphics_pattern_create_radial(double cx0, double cy0, double, double cx1, double cy1, double) noexcept
{
    return make_gradient(cx0, cy0, cx1, cy1, true);
}

t_jpattern* jgraphics_pattern_create_for_surface(t_jsurface* surface) noexcept { return make_pattern(Ref(surface)); }

t_jpattern* jgraphics_pattern_reference(t_jpattern* p) noexcept { return reference(p); }
void jgraphics_pattern_destroy(t_jpattern* p) noexcept { release(p); }

void jgraphics_pattern_add_color_stop_rgba(
    t_jpattern* p, double offset, double red, double green, double blue, double alpha) noexcept
{
    auto* gradient = p ? std::get_if<Gradient>(&p->content) : nullptr;
    if (!gradient || std::isnan(offset))
        return;
    offset = std::clamp(offset, 0.0, 1.0);
    auto& stops = gradient->stops;
    auto behind = std::find_if(stops.begin(), stops.end(), [&](auto& stop) { return stop.offset > offset; });
    stops.insert(behind, { offset, color_of({ red, green, blue, alpha }) });
}

int32_t jgraphics_pattern_get_type(const t_jpattern* p) noexcept
{
    if (!p || std::holds_alternative<juce::Colour>(p->content))
        return PATTERN_SOLID;
    if (auto* gradient = std::get_if<Gradient>(&p->content))
        return gradient->is_radial ? PATTERN_RADIAL : PATTERN_LINEAR;
    return PATTERN_SURFACE;
}

void jgraphics_pattern_set_extend(t_jpattern* p, int32_t extend) noexcept
{
    if (p)
        p->extend = extend;
}

int32_t jgraphics_pattern_get_extend(const t_jpattern* p) noexcept { return p ? p->extend : 0; }

void jgraphics_pattern_set_matrix(t_jpattern* p, const t_jmatrix* matrix) noexcept
{
    if (p && matrix)
        set_matrix(p, transform_of(*matrix));
}

void jgraphics_pattern_get_matrix(const t_jpattern* p, t_jmatrix* matrix) noexcept
{
    if (p)
        *matrix = matrix_of(p->matrix);
}

void jgraphics_pattern_translate(t_jpattern* p, double tx, double ty)
{
    if (p)
        set_matrix(p, p->matrix.translated(float(tx), float(ty)));
}

void jgraphics_pattern_scale(t_jpattern* p, double sx, double sy)
{
    if (p)
        set_matrix(p, p->matrix.scaled(float(sx), float(sy)));
}

void jgraphics_pattern_rotate(t_jpattern* p, double radians)
{
    if (p)
        set_matrix(p, p->matrix.rotated(float(radians)));
}

void jgraphics_pattern_identity_matrix(t_jpattern* p)
{
    if (p)
        p->matrix = {};
}

t_jpattern* shared_source()
{
    static t_jpattern* checkerboard = [] {
        auto* surface = jgraphics_image_surface_create(SURFACE_RGB, 8, 8);
        for (int i = 0; i < 8; i++)
            for (int j = 0; j < 8; j++)
                surface->image.setPixelAt(i, j, (i ^ j) & 1 ? juce::Colours::white : juce::Colours::black);
        auto* pattern = jgraphics_pattern_create_for_surface(surface);
        jgraphics_surface_destroy(surface);
        return pattern;
    }();
    return checkerboard;
}
