// Explains the inlet or outlet under the pointer: a ring around it, a bubble with the object's words, and a hint in the clue window.
#include <kiv/preferences.h>
#include <kiv/translation.h>

#include "app/services/clues.h"
#include "graphics/drawing/convert.h"
#include "patcherview/companions/companion.h"
#include "patcherview/gestures/mouse.h"
#include "patcherview/listeners/listeners.h"
#include "patcherview/listeners/owned_bubble.h"

namespace {

// The ring lies on the canvas, since a window can't be translucent without a compositor.
class AssistanceComponent : public Companion {
public:
    AssistanceComponent(BoxComponent& box, int32_t port, bool is_outlet)
        : Companion(box.canvas())
    {
        auto* b = box.box();
        t_rect area {}, box_rect = b->patching_rect;
        jbox_getioletrect(b, m_canvas.view, port, &area, nullptr, is_outlet);
        m_centre = { box_rect.x + area.x + area.width / 2, box_rect.y + area.y + area.height / 2, 0, 0 };
        m_radius = area.width;
        char text[2048] = "";
        jbox_getassist(text, b, is_outlet ? 2 : 1, port, &m_is_cold);
        setInterceptsMouseClicks(false, false);
        showIn(m_canvas.layer(PatcherComponent::COMPANIONS));
        if (!preferences_getlong("assistance")) {
            jclue_settext(is_object(b) ? object_classname(named_object(b))->name : "", 0, text);
        } else if (m_canvas.getPeer() && *text) {
            m_bubble.reset(new MyBubbleMessageComponent);
            m_bubble->setTimes(200, 250, 0);
            // JUCE drops the clicks within the rectangle of the bubble's window, so that must not reach the port.
            auto tip = m_canvas.canvasToScreen(m_centre).getPosition().translated(0, is_outlet ? 8 : -8);
            m_bubble->showAtPoint(text_of(text), tip, m_canvas.canvasToScreen(box_rect));
        }
    }

    t_rect getUnzoomedBounds() const override { return grown(m_centre, m_radius + line_width); }
    void paintZoomed(juce::Graphics& g, const juce::AffineTransform&) override
    {
        g.addTransform(canvasToLocal());
        g.setColour((m_is_cold ? juce::Colours::blue : juce::Colours::red).withAlpha(0.3f));
        g.drawEllipse(float_rect(grown(m_centre, m_radius)), line_width);
    }

private:
    static constexpr float line_width = 3;

    t_rect m_centre {};
    double m_radius = 0;
    char m_is_cold = 0;
    OwnedBubble<> m_bubble;
};

class AssistancePatcherComponentListener : public PatcherComponentListener {
    void inletEntered(PatcherComponent& canvas) override { show(canvas, false); }
    void outletEntered(PatcherComponent& canvas) override { show(canvas, true); }
    void inletExited(PatcherComponent&) override { hide(); }
    void outletExited(PatcherComponent&) override { hide(); }
    void connectionStarted(PatcherComponent&) override { setConnecting(true); }
    void connectionEnded(PatcherComponent&) override { setConnecting(false); }

    void setConnecting(bool flag)
    {
        m_is_connecting = flag;
        m_assistance.reset();
    }

    const char* connectionHint(bool is_outlet, bool is_button_down) const
    {
        if (!m_is_connecting)
            return is_outlet ? "Click and drag to connect from the outlet" : "Drag to connect from this inlet";
        if (is_button_down)
            return is_outlet ? "Release mouse button to connect to highlighted outlet"
                             : "Release mouse button to connect to highlighted inlet";
        return is_outlet ? "Click and drag to connect to highlighted outlet" : "Click to connect to highlighted inlet";
    }

    // Without bubbles the object's words take the clue window, so the hint goes there first.
    void show(PatcherComponent& canvas, bool is_outlet)
    {
        m_assistance.reset();
        jclue_settext(str_tr("connect"), 0, str_tr(connectionHint(is_outlet, canvas.mouse->isButtonDown())));
        if (auto* box = canvas.hover().box(); box && !canvas.view->presentation)
            m_assistance = std::make_unique<AssistanceComponent>(*box, canvas.hover().index, is_outlet);
    }

    void hide()
    {
        m_assistance.reset();
        jclue_settext("", -1, "");
    }

    std::unique_ptr<AssistanceComponent> m_assistance;
    bool m_is_connecting = false;
};

}

std::unique_ptr<PatcherComponentListener> make_assistance_listener()
{
    return std::make_unique<AssistancePatcherComponentListener>();
}
