// Drags the right or the bottom edge of the area that the patcher's window shows when it opens.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include "patcherview/editing/editing_in.h"

class OpeningAreaDrag {
public:
    OpeningAreaDrag(t_patcherview* view, t_pt place);      // finds the edges at this point of the canvas

    bool is_on_edge() const { return m_is_right || m_is_bottom; }
    juce::MouseCursor cursor() const;
    void drag_by(t_pt offset, GestureTransaction& transaction);

private:
    t_patcherview* m_view;
    t_rect m_start;
    bool m_is_right = false, m_is_bottom = false;
    bool m_is_device = false;      // the patcher's owner fixes the height: the width is then "devicewidth"
    bool m_is_recorded = false;
};
