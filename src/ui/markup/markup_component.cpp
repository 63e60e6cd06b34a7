#include "ui/markup/markup_component.h"

#include "ui/input/event_scope.h"
#include "ui/markup/to_markup.h"
#include "ui/widgets/scroll_bars.h"

// A viewport that scrolls only vertically, and keeps its content as wide as what its scroll bar leaves.
class MarkupComponent::Scroller : public juce::Viewport {
public:
    explicit Scroller(juce::Component& content)
    {
        setWantsKeyboardFocus(false);
        setScrollBarsShown(true, false);
        setViewedComponent(&content, false);
        m_scrollBars = std::make_unique<DynamicScrollBarManager>(*this);
    }

    // Text can be taller where it is wider. Without its scroll bar it would then need one, and so on for ever: it stays narrow.
    void fitContent()
    {
        auto* content = getViewedComponent();
        if (!content || m_isFitting)
            return;
        juce::ScopedValueSetter<bool> fitting(m_isFitting, true);
        do
            content->setSize(getMaximumVisibleWidth(), content->getHeight());
        while (content->getWidth() > getMaximumVisibleWidth());
    }

private:
    void visibleAreaChanged(const juce::Rectangle<int>&) override { fitContent(); }

    std::unique_ptr<DynamicScrollBarManager> m_scrollBars;
    bool m_isFitting = false;
};

MarkupComponent::MarkupComponent(t_object* owner, bool scrolls)
    : m_owner(owner)
    , m_hypertext(scrolls)
{
    if (scrolls) {
        m_viewport = std::make_unique<Scroller>(m_hypertext);
        addAndMakeVisible(*m_viewport);
    } else {
        addAndMakeVisible(m_hypertext);
    }
    m_hypertext.addListener(this);
    setBorder(2);
}

MarkupComponent::~MarkupComponent()
{
    if (m_viewport)
        m_viewport->setViewedComponent(nullptr);
}

void MarkupComponent::setBorder(int border) { m_hypertext.setMargins(border, border); }

void MarkupComponent::setBackgroundColour(juce::Colour colour)
{
    m_background = colour;
    repaint();
}

void MarkupComponent::scrollToTop()
{
    if (m_viewport)
        m_viewport->setViewPosition(0, 0);
}

void MarkupComponent::paint(juce::Graphics& g) { g.fillAll(m_background); }

void MarkupComponent::resized()
{
    if (!m_viewport)
        return m_hypertext.setBounds(getLocalBounds());
    m_viewport->setBounds(getLocalBounds());
    m_viewport->fitContent();
}

void MarkupComponent::linkClicked(HypertextComponent&, const juce::String& action)
{
    EventScope scope(EventScope::MOUSE, *this);
    to_markup::action(m_owner, action.toRawUTF8());
}
