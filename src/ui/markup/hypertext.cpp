#include "ui/markup/hypertext.h"

#include <algorithm>
#include <utility>

HypertextComponent::HypertextComponent(bool hasAutoHeight)
    : Component("hypertext")
    , m_hasAutoHeight(hasAutoHeight)
{
}

// ---- the text -------------------------------------------------------------------------------------------------------------

static bool is_punctuation(juce::juce_wchar c) { return c != 0 && juce::CharPointer_ASCII(":;\"'.,)!?/><&=").indexOf(c) >= 0; }
static bool is_whitespace(juce::juce_wchar c) { return juce::CharacterFunctions::isWhitespace(c); }

void HypertextComponent::appendText(const juce::String& text, const juce::Font& font, juce::Colour colour)
{
    auto run = text.trimCharactersAtStart(" ");
    if (m_lastCharacter != 0 && !is_whitespace(m_lastCharacter) && !is_punctuation(run[0])) {
        run = text;
        if (!is_whitespace(run[0]))
            m_layout.append(" ", font, colour);
    }
    m_layout.append(run, font, colour);
    if (run.isNotEmpty())
        m_lastCharacter = run.getLastCharacter();
    m_isLaidOut = false;
    triggerAsyncUpdate();
}

void HypertextComponent::appendLink(const juce::String& text, const juce::String& action, const juce::String& tooltip,
    const juce::Font& font, juce::Colour colour)
{
    int first = m_layout.size();
    appendText(text.trimCharactersAtEnd(" "), font, colour);
    m_links.push_back({ action, tooltip, first, m_layout.size() - 1 });
}

void HypertextComponent::clear()
{
    m_layout.clear();
    m_links.clear();
    m_lastCharacter = 0;
    m_pressedLink = -1;
}

// ---- layout and painting --------------------------------------------------------------------------------------------------

const TokenLayout& HypertextComponent::getTextLayout()
{
    if (!m_isLaidOut || m_laidOutWidth != getTextWidth()) {
        m_isLaidOut = true;
        m_laidOutWidth = getTextWidth();
        m_layout.lay_out(m_laidOutWidth, m_justification);
    }
    return m_layout;
}

void HypertextComponent::updateLayout()
{
    cancelPendingUpdate();
    int height = getTextLayout().height();
    if (m_hasAutoHeight)
        setSize(getWidth(), height + 2 * m_margins.y);
    repaint();
}

void HypertextComponent::setMargins(int x, int y)
{
    constexpr int widest = 1 << 15;
    m_margins = { juce::jlimit(-widest, widest, x), juce::jlimit(-widest, widest, y) };
    updateLayout();
}

void HypertextComponent::setJustification(juce::Justification justification)
{
    if (justification == m_justification)
        return;
    m_justification = justification;
    m_isLaidOut = false;
    updateLayout();
}

void HypertextComponent::paint(juce::Graphics& g) { getTextLayout().draw(g, m_margins.toFloat(), juce::Colours::black); }

// ---- links ----------------------------------------------------------------------------------------------------------------

void HypertextComponent::addListener(Listener* listener)
{
    if (listener && std::ranges::count(m_listeners, listener) == 0)
        m_listeners.push_back(listener);
}

int HypertextComponent::findLinkAt(juce::Point<float> point)
{
    int token = getTextLayout().token_at(point - m_margins.toFloat());
    auto found = std::ranges::find_if(m_links, [=](auto& link) { return link.firstToken <= token && token <= link.lastToken; });
    return found == m_links.end() ? -1 : int(found - m_links.begin());
}

void HypertextComponent::mouseMove(const juce::MouseEvent& e)
{
    int link = findLinkAt(e.position);
    setTooltip(link >= 0 ? m_links[size_t(link)].tooltip : juce::String());
    setMouseCursor(link >= 0 ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
}

void HypertextComponent::mouseDown(const juce::MouseEvent& e)
{
    m_pressedLink = findLinkAt(e.position);
    if (m_pressedLink >= 0)
        setMouseCursor(juce::MouseCursor::PointingHandCursor);
    setTooltip({});
}

// A listener may change the text, remove listeners or delete the component.
void HypertextComponent::mouseUp(const juce::MouseEvent& e)
{
    int link = std::exchange(m_pressedLink, -1);
    if (link < 0 || link != findLinkAt(e.position))
        return;
    auto action = m_links[size_t(link)].action;
    SafePointer<Component> self(this);
    for (auto* listener : std::vector(m_listeners))
        if (self && std::ranges::count(m_listeners, listener) != 0)
            listener->linkClicked(*this, action);
}
