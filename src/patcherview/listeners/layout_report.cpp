#include "patcherview/listeners/layout_report.h"

#include <kiv/preferences.h>
#include <kiv/translation.h>

#include "app/services/clues.h"
#include "patcherview/canvas/canvas.h"

bool LayoutReport::uses_bubble() { return preferences_getlong("layoutbubbles") != 0; }

void LayoutReport::show(const char* headline, const juce::String& text, t_rect bounds)
{
    if (!uses_bubble()) {
        m_has_clue = true;
        return jclue_settext(str_tr(headline), 0, text.toRawUTF8());
    }
    if (!m_canvas.getPeer())
        return;
    if (!m_bubble)
        m_bubble.reset(new MyBubbleMessageComponent);
    m_bubble->showAroundRect(text, m_canvas.canvasToScreen(bounds).getIntersection(m_canvas.getScreenBounds()).expanded(10));
}

void LayoutReport::end()
{
    m_bubble.reset();
    if (std::exchange(m_has_clue, false))
        jclue_settext("", -1, "");
}
