// How a box is painted. Background and frame are kept in layers, which are drawn again when what they show has changed; the
// frame lies over the text and over what the class draws while the patcher is edited, else under it.
#include <kiv/convenience.h>
#include <kiv/patcherview.h>

#include "core/atoms/known_symbols.h"
#include "core/messages/watched_call.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "patcher/box/iolet_places.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/canvas/paint_context.h"
#include "patcherview/components/box_component.h"
#include "patcherview/components/box_layer.h"
#include "patcherview/components/text_field_component.h"

constexpr t_jrgba salmon { 250 / 255.0, 128 / 255.0, 114 / 255.0, 0.25 };
constexpr t_jrgba pale_goldenrod { 238 / 255.0, 232 / 255.0, 170 / 255.0, 0.7 };
constexpr t_jrgba file_drag_blue { 173 / 255.0, 216 / 255.0, 230 / 255.0, 0.65 };
constexpr t_jrgba goldenrod { 218 / 255.0, 165 / 255.0, 32 / 255.0, 0.25 };
constexpr t_jrgba interaction_green { 0.03, 0.86, 0.24, 0.15 };
constexpr t_jrgba drag_blue { 0, 0, 205 / 255.0, 0.25 };

// The geometry and look for one paint of the box, in canvas units.
struct BoxComponent::Frame {
    Frame(t_patcherview* view, t_jbox* b, int inset)
        : is_locked(view->is_locked())
        , is_presented(view->presentation != 0)
        , is_on_top(!is_locked || b->drawinlast)
        , margin(inset / view->zoom())
    {
        jbox_get_rect_for_view(b, view, &rect);
        jbox_getiometrics(b, view, &look);
        has_border = look.outline_width > 0 && look.outline_color.alpha > 0;
        has_background = b->bglayerflag && look.fill_color.alpha > 0;
    }
    double full_width() const { return rect.width + 2 * margin; }
    double full_height() const { return rect.height + 2 * margin; }

    // The box's outline, moved inwards by half the width of a line that shall lie within.
    void add_outline(t_jgraphics* g, double line_width = 0) const
    {
        jgraphics_rectangle_rounded(g, line_width / 2, line_width / 2, rect.width - line_width, rect.height - line_width,
            look.corner_radius, look.corner_radius);
    }
    void stroke_outline(t_jgraphics* g, const t_jrgba& color, double line_width) const
    {
        jgraphics_set_source_jrgba(g, &color);
        jgraphics_set_line_width(g, line_width);
        add_outline(g);
        jgraphics_stroke(g);
    }

    bool is_locked, is_presented, is_on_top;
    double margin;
    t_rect rect {};
    jbox_drawparams look;
    bool has_border, has_background;
};

// ---- geometry -------------------------------------------------------------------------------------------------------

int BoxComponent::inset() const { return juce::roundToInt(margin * m_transform.zoom()); }

t_rect BoxComponent::getUnzoomedBounds() const
{
    t_rect r = rect();
    return { r.x - margin, r.y - margin, r.width + 2 * margin, r.height + 2 * margin };
}

void BoxComponent::resized()
{
    refreshBuffering();
    invalidateFrame();
    layOutContained();
    if (m_text_field)
        m_text_field->updateZoomedBounds();
}

void BoxComponent::layOutContained()
{
    if (m_contained)
        m_contained->setBounds(getLocalBounds().reduced(inset()));
}

// ---- painting -------------------------------------------------------------------------------------------------------

static t_jgraphics* as_origin(t_jgraphics* g, double margin)
{
    jgraphics_translate(g, margin, margin);
    return g;
}

void BoxComponent::callPaint(t_symbol* selector, juce::Graphics& g, t_jgraphics* context)
{
    if (!zgetfn(m_box, selector))
        return;
    jgraphics_save(context);
    g.reduceClipRegion(getLocalBounds().reduced(inset()));
    jgraphics_new_path(context);
    call_watched_method(m_box, selector, m_view);
    jgraphics_new_path(context);
    jgraphics_restore(context);
}

void BoxComponent::paintFrame(t_jgraphics* g, const Frame& f)
{
    if (f.has_border) {
        jgraphics_set_source_jrgba(g, &f.look.outline_color);
        jgraphics_set_line_width(g, f.look.outline_width);
        f.add_outline(g, f.look.outline_width);
        jgraphics_stroke(g);
    }
    if (f.is_presented)
        return;
    if (!f.is_locked || m_box->lockediolets) {
        auto& color = f.is_locked ? m_box->patcher->locked_iocolor : m_box->patcher->unlocked_iocolor;
        jgraphics_set_source_rgba(g, color[0], color[1], color[2], color[3]);
        double corner = m_box->patcher->inlet_corner_radius;
        for (bool is_outlet : { false, true }) {
            IoletPlaces places(m_box, m_view, is_outlet);
            for (int32_t i = 0; i < places.count; ++i) {
                t_rect r = places[i];
                jgraphics_rectangle_rounded(g, r.x, r.y, r.width, r.height, corner, corner);
                jgraphics_fill(g);
            }
        }
    }
    if (!f.is_locked && m_box->presentation)
        f.stroke_outline(g, salmon, 5);
}

// Invalidates the cached layers whose look has changed since they were drawn.
void BoxComponent::noteFrame(const Frame& f)
{
    auto& now = f.look;
    auto &frame = m_painted_frame, &background = m_painted_background;
    bool has_new_frame = !jrgba_compare(&now.outline_color, &frame.outline_color) || now.outline_width != frame.outline_width
        || now.corner_radius != frame.corner_radius;
    bool has_new_background =
        !jrgba_compare(&now.fill_color, &background.fill_color) || now.corner_radius != background.corner_radius;
    if (has_new_frame)
        jbox_invalidate_layer(m_box, m_view, sym::framelayer);
    if (has_new_frame || has_new_background)
        jbox_invalidate_layer(m_box, m_view, sym::bglayer);
    frame = background = now;
}

void BoxComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    if (is_leaving)
        return;
    Frame f(m_view, m_box, inset());
    PaintContext context(m_view, g, transform.translated(float(inset()), float(inset())), f.full_width(), f.full_height());
    noteFrame(f);

    bool is_frame_here = !f.is_on_top;
    if (f.has_background || (is_frame_here && f.has_border)) {
        if (auto* layer = jbox_start_layer(m_box, m_view, sym::bglayer, f.full_width(), f.full_height())) {
            as_origin(layer, f.margin);
            if (f.has_background) {
                jgraphics_set_source_jrgba(layer, &f.look.fill_color);
                f.add_outline(layer, f.look.outline_width);
                jgraphics_fill(layer);
            }
            if (is_frame_here)
                paintFrame(layer, f);
            jbox_end_layer(m_box, m_view, sym::bglayer);
        }
        jbox_paint_layer(m_box, m_view, sym::bglayer, -f.margin, -f.margin);
    } else if (is_frame_here) {
        paintFrame(context, f);
    }
    if (m_has_files_over)
        f.stroke_outline(context, file_drag_blue, 4);
    callPaint(sym::paint, g, context);
}

void BoxComponent::paintOverChildrenZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    static const juce::Identifier tint_property("tint");      // a colour as a whole number; it lies over the whole box
    auto tint = juce::Colour(uint32_t(int(getProperties()[tint_property])));
    bool is_locked = m_view->is_locked();
    if (is_leaving || !is_object(m_box)
        || (is_locked && !m_box->drawinlast && !m_box->paintoverchildren && !m_box->dragactive && tint.isTransparent()))
        return;
    Frame f(m_view, m_box, inset());
    PaintContext context(m_view, g, transform.translated(float(inset()), float(inset())), f.full_width(), f.full_height());
    if (m_box->paintoverchildren)
        callPaint(sym::paintoverchildren, g, context);
    if (f.is_on_top && f.has_border) {
        if (auto* layer = jbox_start_layer(m_box, m_view, sym::framelayer, f.full_width(), f.full_height())) {
            paintFrame(as_origin(layer, f.margin), f);
            jbox_end_layer(m_box, m_view, sym::framelayer);
        }
        jbox_paint_layer(m_box, m_view, sym::framelayer, -f.margin, -f.margin);
    } else if (f.is_on_top) {
        paintFrame(context, f);
    }
    if (!tint.isTransparent()) {
        auto color = jrgba_from_argb(tint.getARGB());
        jgraphics_set_source_jrgba(context, &color);
        f.add_outline(context, 0);
        jgraphics_fill(context);
    }
    if (m_box->dragactive) {
        jgraphics_set_source_jrgba(context, &drag_blue);
        jgraphics_set_line_width(context, 6);
        jgraphics_rectangle_rounded(
            context, 3, 3, f.rect.width - 6, f.rect.height - 6, f.look.corner_radius, f.look.corner_radius);
        jgraphics_stroke(context);
    }
    if (!is_locked && !is_leaving)
        paintEditingMarks(context, f);
}

void BoxComponent::paintEditingMarks(t_jgraphics* g, const Frame& f)
{
    auto& edit = m_box->patcher->edit_framecolor;
    if (m_view->explorertarget == m_box)
        f.stroke_outline(g, goldenrod, 5);
    else if (m_canvas.editingBox() == this && hasKeyboardFocus(true))
        f.stroke_outline(g, { edit[0], edit[1], edit[2], edit[3] }, 5);
    if (m_canvas.interactingBox() == this)
        f.stroke_outline(g, interaction_green, 7);
    if (*text_at(m_box->hint)) {
        jgraphics_set_source_jrgba(g, &pale_goldenrod);
        jgraphics_ellipse(g, f.rect.width - 9, 3, 6, 6);
        jgraphics_fill(g);
    }
    if (!f.is_presented && !m_box->editactive && isSelected() && !m_canvas.is_painting_to_image) {
        auto color = jrgba_from_argb(m_canvas.selectionColour(m_view->active).getARGB());
        jgraphics_set_source_jrgba(g, &color);
        f.add_outline(g, f.look.outline_width);
        jgraphics_fill(g);
    }
}
