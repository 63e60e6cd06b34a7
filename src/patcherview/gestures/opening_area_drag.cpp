#include "patcherview/gestures/opening_area_drag.h"

#include <algorithm>
#include <cmath>

#include "core/atoms/known_symbols.h"
#include "patcherview/gestures/sizing.h"

OpeningAreaDrag::OpeningAreaDrag(t_patcherview* view, t_pt place)
    : m_view(view)
{
    constexpr double reach = 2;
    auto* p = view->patcher;
    int32_t may_change_width = 1, may_change_height = 1;
    if (auto* question = sym::cansizeopenrect; is_object(p->owner) && zgetfn(p->owner, question))
        object_method(p->owner, question, &may_change_width, &may_change_height);
    m_is_device = !may_change_height;
    m_start = { p->openrect[0], p->openrect[1], m_is_device ? p->devicewidth : p->openrect[2],
        m_is_device ? p->deviceheight : p->openrect[3] };
    if (view->presentation != p->openinpresentation)
        return;      // the area isn't shown
    double width = m_start.width, height = m_start.height;
    m_is_right = may_change_width && width > 0 && std::abs(place.x - width) <= reach && (height < 1 || place.y < height + reach);
    m_is_bottom =
        may_change_height && height != 0 && std::abs(place.y - height) <= reach && (width < 1 || place.x < width + reach);
}

juce::MouseCursor OpeningAreaDrag::cursor() const
{
    using Cursor = juce::MouseCursor;
    if (m_is_right)
        return m_is_bottom ? Cursor::BottomRightCornerResizeCursor : Cursor::RightEdgeResizeCursor;
    return m_is_bottom ? Cursor::BottomEdgeResizeCursor : Cursor::NormalCursor;
}

void OpeningAreaDrag::drag_by(t_pt offset, GestureTransaction& transaction)
{
    double width = m_is_right ? std::max(m_start.width + offset.x, smallest_side) : m_start.width;
    double height = m_is_bottom ? std::max(m_start.height + offset.y, smallest_side) : m_start.height;
    auto* name = m_is_device ? sym::devicewidth : sym::openrect;
    std::vector value { as_atom(width) };
    if (!m_is_device)
        value = { as_atom(m_start.x), as_atom(m_start.y), as_atom(width), as_atom(height) };
    transaction.open(m_is_device ? "Change Device Width" : "Change Initial Window Position");
    EditingIn editing(m_view);
    if (!editing.controller)
        return;
    if (std::exchange(m_is_recorded, true)) {
        object_attr_setvalueof(m_view->patcher, name, int32_t(value.size()), value.data());
    } else {
        auto message = edits::setpatcherattr(name, value);
        editing.controller->set_patcher_attribute(message.name, message.atoms);
    }
    jpatcher_patchernotify(m_view->patcher, sym::redraw);
}
