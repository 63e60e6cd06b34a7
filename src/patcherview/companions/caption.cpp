#include "patcherview/companions/caption.h"

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "ui/look/look_and_feel.h"
#include "ui/windows/window_shape.h"

namespace {

class BoxCaption : public juce::Component, private juce::DeletedAtShutdown {
public:
    BoxCaption(BoxComponent& box, const juce::String& text, juce::Rectangle<int> area)
        : box(&box)
        , text(text)
    {
        using Peer = juce::ComponentPeer;
        setOpaque(true);
        setBounds(area);
        addToDesktop(Peer::windowIsTemporary | Peer::windowIgnoresMouseClicks | Peer::windowIgnoresKeyPresses);
        set_window_ignores_pointer(*this, true);
        setVisible(true);
    }
    void paint(juce::Graphics& g) override
    {
        g.fillAll(grey(56));
        g.setColour(juce::Colours::white);
        g.setFont(KivLookAndFeel::systemFont(14, true));
        g.drawFittedText(text, getLocalBounds().reduced(2, 0), juce::Justification::centred, 1);
    }

    const SafePointer<juce::Component> box;
    const juce::String text;
};

juce::Component::SafePointer<BoxCaption> caption;

}

void show_caption(BoxComponent& box)
{
    constexpr int32_t largest = 4096;
    char text[128] = "";
    int32_t x = 0, y = 0, width = 0, height = 0;
    juce::Component::SafePointer<BoxComponent> safe_box(&box);
    auto* object = object_of(box.box());
    if (!box.isShowing() || !zgetfn(object, sym::getcaptioninfo))
        return;
    object_method(object, sym::getcaptioninfo, text, &x, &y, &width, &height);
    text[sizeof text - 1] = 0;
    if (!safe_box)
        return;
    juce::Rectangle area(box.getScreenX() + x, box.getScreenY() + y, width > 0 ? std::min(width, largest) : box.getWidth(),
        height > 0 ? std::min(height, largest) : box.getHeight());
    if (caption && caption->getBounds() == area && caption->text == text_of(text))
        return;
    hide_caption();
    caption = new BoxCaption(box, text_of(text), area);
}

void hide_caption() { caption.deleteAndZero(); }

void remove_caption_of(const juce::Component& c)
{
    if (caption && (caption->box == &c || c.isParentOf(caption->box)))
        hide_caption();
}
