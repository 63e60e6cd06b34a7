#include "ui/widgets/find_bar.h"

#include <kiv/translation.h>

#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/input/event_scope.h"

static juce::Font bar_font(bool is_bold = false) { return make_font("Arial", is_bold, false, 14); }
static juce::String translated(const char* text) { return text_of(str_tr(text)); }

// ---- parts -------------------------------------------------------------------------------------------------------------------

FindComponentTextEditor::FindComponentTextEditor()
{
    setColour(backgroundColourId, juce::Colours::transparentBlack);
    setFont(bar_font());
    setIndents(8, 3);
}

void FindComponentTextEditor::paint(juce::Graphics& g)
{
    auto area = getLocalBounds().toFloat().reduced(2);
    auto corner = float(std::min(juce::roundToInt(getHeight() * 0.4), juce::roundToInt(getWidth() * 0.4)));
    g.setColour(juce::Colours::white);
    g.fillRoundedRectangle(area, corner);
    g.setColour(juce::Colours::black.withAlpha(0.5f));
    g.drawRoundedRectangle(area, corner, 1.4f);
    TextEditor::paint(g);
}

FindComponentLabel::FindComponentLabel(FindComponent& bar, const char* name, to_find_target::ResultsClick message, bool is_bold)
    : juce::Label(translated(name))
    , m_bar(bar)
    , m_message(message)
{
    setFont(bar_font(is_bold));
}

void FindComponentLabel::mouseDown(const juce::MouseEvent&)
{
    EventScope scope(EventScope::MOUSE, *this);
    auto corner = getScreenBounds().getBottomLeft().toDouble();
    m_message(m_bar.target(), corner.x, corner.y);
}

// ---- the bar -----------------------------------------------------------------------------------------------------------------

FindComponent::FindComponent(bool shows_select_all)
    : m_select_all(translated("Select All"))
    , m_previous(translated("Prev"))
    , m_next(translated("Next"))
    , m_done(translated("Done"))
    , m_top_results(*this, "TopResults", to_find_target::findresults1clicked, false)
    , m_subpatcher_results(*this, "SubpatcherResults", to_find_target::findresults2clicked, true)
{
    m_text.addListener(this);
    addAndMakeVisible(m_top_results);
    addAndMakeVisible(m_subpatcher_results);
    addAndMakeVisible(m_text);
    for (auto* button : { &m_select_all, &m_previous, &m_next, &m_done }) {
        button->addListener(this);
        if (button != &m_select_all || shows_select_all)
            addAndMakeVisible(button);
    }
}

void FindComponent::setSelectAllShown(bool is_shown)
{
    if (is_shown)
        addAndMakeVisible(m_select_all);
    else
        removeChildComponent(&m_select_all);
    resized();
}

void FindComponent::setNavigationEnabled(bool is_enabled)
{
    for (auto* button : { &m_select_all, &m_previous, &m_next })
        button->setEnabled(is_enabled);
}

void FindComponent::takeFocus()
{
    m_text.selectAll();
    if (isShowing())
        m_text.grabKeyboardFocus();
}

void FindComponent::setTopResultsText(const juce::String& text)
{
    m_top_results.setText(text, juce::dontSendNotification);
    resized();
}

void FindComponent::setSubpatcherResultsText(const juce::String& text)
{
    m_subpatcher_results.setText(text, juce::dontSendNotification);
    resized();
}

// Sends a message to the bar's target, which may close the window that the bar is in.
void FindComponent::notifyTarget(const to_find_target::Action& message)
{
    EventScope scope(EventScope::COMMAND, *this);
    message(m_target);
}

void FindComponent::buttonClicked(juce::Button* button)
{
    notifyTarget(button == &m_select_all ? to_find_target::findselectallclicked
            : button == &m_previous      ? to_find_target::findprevclicked
            : button == &m_next          ? to_find_target::findnextclicked
                                         : to_find_target::finddoneclicked);
}

void FindComponent::paint(juce::Graphics& g)
{
    g.setGradientFill(juce::ColourGradient::vertical(juce::Colour(213, 220, 231), juce::Colour(190, 200, 218), getLocalBounds()));
    g.fillAll();
    g.setColour(juce::Colour(182, 186, 192));
    g.drawHorizontalLine(getHeight() - 1, 0, float(getWidth()));
}

void FindComponent::resized()
{
    int width = getWidth(), h = getHeight();
    int free_width = width - 32;
    for (auto* button : { &m_select_all, &m_next, &m_previous, &m_done }) {
        button->changeWidthToFitText(h - 6);
        free_width -= button->getWidth();
    }
    m_text.setSize(std::clamp(free_width / 3, 100, 250), h - 4);

    int right = width;
    auto place = [&](juce::Component& c, int y) {
        right -= c.getWidth() + 4;
        c.setTopLeftPosition(right, y);
    };
    place(m_done, 3);
    place(m_text, 2);
    place(m_next, 3);
    place(m_previous, 3);
    place(m_select_all, 3);

    int left = 4, end = (m_select_all.getParentComponent() ? m_select_all : m_previous).getX() - 4;
    for (auto* label : { &m_top_results, &m_subpatcher_results }) {
        int wanted = label->getFont().getStringWidth(label->getText()) + h - 4 + 6;
        label->setBounds(left, 2, std::clamp(end - left, 0, wanted), h - 4);
        left += label->getWidth();
    }
}
