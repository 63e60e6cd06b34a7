#include "patcherview/components/text_field_component.h"

#include <kiv/textfield.h>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcherview/canvas/paint_context.h"
#include "patcherview/components/box_component.h"

TextfieldComponent::TextfieldComponent(BoxComponent& box, ViewTransform& transform, t_patcherview* view)
    : ZoomableComponent(transform)
    , m_box(box)
    , m_view(view)
{
    setInterceptsMouseClicks(false, false);
}

t_rect TextfieldComponent::getUnzoomedBounds() const
{
    t_rect r {};
    double left = 0, top = 0, right = 0, bottom = 0;
    jbox_get_rect_for_view(m_box.box(), m_view, &r);
    textfield_get_textmargins(m_box.box()->textfield, &left, &top, &right, &bottom);
    return { r.x + left, r.y + top, std::max(0.0, r.width - left - right), std::max(0.0, r.height - top - bottom) };
}

void TextfieldComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    auto* field = is_object(m_box.box()) && !m_box.is_leaving ? m_box.box()->textfield
                                                              : nullptr;      // the box may have freed itself just now
    if (!field || !object_attr_getchar(field, sym::visible))
        return;
    PaintContext context(m_view, g, transform, getWidth(), getHeight());
    object_method(field, sym::paint, m_view);
}
