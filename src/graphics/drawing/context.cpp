#include "graphics/drawing/context.h"

#include "graphics/graphics.h"
#include "graphics/text/typeface.h"

namespace {

constexpr double largest_zoom = 1000;

const juce::Font& default_font()
{
    static auto& font = *new juce::Font(make_font(juce::Font::getDefaultSansSerifFontName(), false, false, 14));
    return font;
}

Ref<t_jsurface> surface_or_pixel(t_jsurface* surface)
{
    return surface ? Ref(surface) : Ref<t_jsurface>::adopt(jgraphics_image_surface_create(SURFACE_ARGB, 1, 1));
}

void change_matrix(t_jgraphics* g, const juce::AffineTransform& matrix)
{
    if (g && is_finite(matrix))
        g->state.set_user_matrix(matrix);
}

// A matrix that applies the new transform first, then what the matrix does already.
void put_before(t_jgraphics* g, const juce::AffineTransform& transform)
{
    if (g)
        change_matrix(g, transform.followedBy(g->state.user));
}

void transform_point(const juce::AffineTransform& t, double* x, double* y)
{
    auto fx = static_cast<float>(*x), fy = static_cast<float>(*y);
    t.transformPoint(fx, fy);
    *x = fx;
    *y = fy;
}

}

void DrawingState::set_user_matrix(const juce::AffineTransform& matrix)
{
    user = matrix;
    inverse = matrix.inverted();      // the matrix itself when it has no inverse
}

juce::Colour DrawingState::adjusted(const t_jrgba& c) const
{
    return color_of({ c.red * color_scale.red + color_offset.red, c.green * color_scale.green + color_offset.green,
        c.blue * color_scale.blue + color_offset.blue, c.alpha * color_scale.alpha + color_offset.alpha });
}

t_jgraphics::t_jgraphics(Ref<t_jsurface> s)
    : surface(std::move(s))
    , state { .target = surface, .font = default_font() }
{
}

// What was saved and never restored would stay on the stack of a surface's graphics.
t_jgraphics::~t_jgraphics()
{
    while (!saved.empty())
        jgraphics_restore(this);
}

t_jgraphics* jgraphics_create(t_jsurface* surface) noexcept { return new t_jgraphics(surface_or_pixel(surface)); }

t_jgraphics* jgraphics_create_zoomed(t_jsurface* surface, double zoom) noexcept
{
    auto* g = jgraphics_create(surface);
    if (zoom > 0)
        g->state.device = juce::AffineTransform::scale(static_cast<float>(std::min(zoom, largest_zoom)));
    return g;
}

t_jgraphics* jgraphics_create_forpaint(
    juce::Graphics& graphics, const juce::AffineTransform& transform, double width, double height)
{
    auto* surface = new t_jsurface;
    surface->graphics = &graphics;
    surface->width = width;
    surface->height = height;
    auto* g = new t_jgraphics(Ref<t_jsurface>::adopt(surface));
    g->state.device = transform;
    return g;
}

t_jgraphics* jgraphics_reference(t_jgraphics* g) noexcept { return reference(g); }
void jgraphics_destroy(t_jgraphics* g) noexcept { release(g); }

t_jsurface* jgraphics_get_target(t_jgraphics* g) noexcept { return g ? g->surface.get() : nullptr; }
t_jsurface* jgraphics_get_group_target(t_jgraphics* g) noexcept { return g ? g->state.target.get() : nullptr; }

void jgraphics_save(t_jgraphics* g) noexcept
{
    if (!g)
        return;
    g->saved.push_back(g->state);
    if (auto* graphics = g->graphics())
        graphics->saveState();
}

void jgraphics_restore(t_jgraphics* g) noexcept
{
    if (!g || g->saved.empty())
        return;
    g->state = std::move(g->saved.back());
    g->saved.pop_back();
    if (auto* graphics = g->graphics())
        graphics->restoreState();
}

// ---- groups ------------------------------------------------------------------------------------------------------

void jgraphics_push_group(t_jgraphics* g)
{
    if (!g)
        return;
    jgraphics_save(g);
    auto size = mapped(g->surface->width, g->surface->height, g->state.device);
    auto* group =
        jgraphics_image_surface_create(SURFACE_ARGB, std::max(1, jgraphics_round(size.x)), std::max(1, jgraphics_round(size.y)));
    g->state.target = group ? Ref<t_jsurface>::adopt(group) : surface_or_pixel(nullptr);
}

t_jsurface* jgraphics_pop_group_surface(t_jgraphics* g) noexcept
{
    if (!g)
        return nullptr;
    auto* group = reference(g->state.target.get());
    jgraphics_restore(g);
    return group;
}

t_jpattern* jgraphics_pop_group(t_jgraphics* g) noexcept
{
    if (!g)
        return nullptr;
    auto* pattern = jgraphics_pattern_create_for_surface(g->state.target.get());
    jgraphics_restore(g);
    pattern->matrix = g->state.user;
    pattern->placement = g->state.device.inverted();
    return pattern;
}

void jgraphics_pop_group_to_source(t_jgraphics* g)
{
    auto* pattern = jgraphics_pop_group(g);
    jgraphics_set_source(g, pattern);
    jgraphics_pattern_destroy(pattern);
}

// ---- what is drawn with ------------------------------------------------------------------------------------------

void jgraphics_set_source(t_jgraphics* g, t_jpattern* source) noexcept
{
    if (!g || (source && source == g->state.pattern.get()))
        return;
    g->state.pattern = source;
    g->state.has_color = false;
    if (source)
        g->state.source_matrix = g->state.user;
    else if (auto* graphics = g->graphics())
        graphics->setFillType({});
}

void jgraphics_set_source_jrgba(t_jgraphics* g, const t_jrgba* color) noexcept
{
    if (!g || !color)
        return;
    g->state.color = g->state.adjusted(*color);
    g->state.pattern = {};
    g->state.has_color = true;
}

void jgraphics_set_source_rgba(t_jgraphics* g, double red, double green, double blue, double alpha) noexcept
{
    t_jrgba color = { red, green, blue, alpha };
    jgraphics_set_source_jrgba(g, &color);
}

void jgraphics_set_source_rgb(t_jgraphics* g, double red, double green, double blue) noexcept
{
    jgraphics_set_source_rgba(g, red, green, blue, 1);
}

void jgraphics_set_source_surface(t_jgraphics* g, t_jsurface* surface, double x, double y) noexcept
{
    auto* pattern = jgraphics_pattern_create_for_surface(surface);
    jgraphics_pattern_translate(pattern, -x, -y);
    jgraphics_set_source(g, pattern);
    jgraphics_pattern_destroy(pattern);
}

void jgraphics_set_source_shared(t_jgraphics* g, int32_t number) noexcept
{
    if (number == 0)
        jgraphics_set_source(g, shared_source());
}

void jgraphics_scale_source_rgba(t_jgraphics* g, double red, double green, double blue, double alpha) noexcept
{
    if (!g)
        return;
    auto& scale = g->state.color_scale;
    scale = { scale.red * red, scale.green * green, scale.blue * blue, scale.alpha * alpha };
}

void jgraphics_translate_source_rgba(t_jgraphics* g, double red, double green, double blue, double alpha) noexcept
{
    if (!g)
        return;
    auto& offset = g->state.color_offset;
    offset = { offset.red + red, offset.green + green, offset.blue + blue, offset.alpha + alpha };
}

double jgraphics_get_line_width(const t_jgraphics* g) noexcept { return g ? g->state.line_width : 0; }
int32_t jgraphics_get_line_cap(const t_jgraphics* g) noexcept { return g ? g->state.line_cap : CAP_BUTT; }
int32_t jgraphics_get_line_join(const t_jgraphics* g) noexcept { return g ? g->state.line_join : JOIN_MITER; }
int32_t jgraphics_get_fill_rule(const t_jgraphics* g) noexcept { return g ? g->state.fill_rule : FILL_WINDING; }

void jgraphics_set_line_width(t_jgraphics* g, double width) noexcept
{
    if (g)
        g->state.line_width = width;
}

void jgraphics_set_line_cap(t_jgraphics* g, int32_t cap) noexcept
{
    if (g)
        g->state.line_cap = cap;
}

void jgraphics_set_line_join(t_jgraphics* g, int32_t join) noexcept
{
    if (g)
        g->state.line_join = join;
}

void jgraphics_set_fill_rule(t_jgraphics* g, int32_t rule) noexcept
{
    if (g)
        g->state.fill_rule = rule;
}

void jgraphics_set_dash(t_jgraphics* g, const double* dashes, int32_t count, double) noexcept
{
    if (!g)
        return;
    g->state.dashes.clear();
    for (int32_t i = 0; dashes && i < count; i++)
        g->state.dashes.push_back(static_cast<float>(dashes[i]));
}

// ---- transforms --------------------------------------------------------------------------------------------------

void jgraphics_translate(t_jgraphics* g, double tx, double ty) noexcept
{
    put_before(g, juce::AffineTransform::translation(float(tx), float(ty)));
}

void jgraphics_scale(t_jgraphics* g, double sx, double sy) noexcept
{
    put_before(g, juce::AffineTransform::scale(float(sx), float(sy)));
}
void jgraphics_rotate(t_jgraphics* g, double angle) noexcept { put_before(g, juce::AffineTransform::rotation(float(angle))); }

void jgraphics_transform(t_jgraphics* g, const t_jmatrix* matrix) noexcept
{
    if (matrix)
        put_before(g, transform_of(*matrix));
}

void jgraphics_set_matrix(t_jgraphics* g, const t_jmatrix* matrix) noexcept
{
    if (matrix)
        change_matrix(g, transform_of(*matrix));
}

void jgraphics_identity_matrix(t_jgraphics* g) noexcept { change_matrix(g, {}); }

void jgraphics_get_matrix(const t_jgraphics* g, t_jmatrix* matrix) noexcept
{
    if (g)
        *matrix = matrix_of(g->state.user);
}

void jgraphics_user_to_device(const t_jgraphics* g, double* x, double* y) noexcept
{
    if (g)
        transform_point(g->state.user, x, y);
}

void jgraphics_device_to_user(const t_jgraphics* g, double* x, double* y) noexcept
{
    if (g)
        transform_point(g->state.inverse, x, y);
}

void jgraphics_init()
{
    install_typefaces();
    shared_source();
}
