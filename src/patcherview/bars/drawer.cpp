#include "patcherview/bars/drawer.h"

#include <kiv/attribute.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/to_drawer_controller.h"
#include "ui/input/event_scope.h"
#include "ui/look/look_and_feel.h"

void paint_bar_background(juce::Graphics& g, const juce::Component& bar)
{
    KivLookAndFeel::drawBarBackground(g, bar.getWidth(), bar.getHeight(), false, KivLookAndFeel::isInActiveWindow(bar));
}

// ---- the buttons ----------------------------------------------------------------------------------------------------

DrawerBarComponent::DrawerBarComponent(t_object* controller)
{
    setMouseClickGrabsKeyboardFocus(false);
    ReceivedAtoms tabs;
    if (is_object(controller))
        object_attr_getvalueof(controller, sym::tabs, &tabs.argc, &tabs.argv);
    for (int32_t i = 0; i < tabs.argc; ++i)
        addTab(controller, name_in(tabs.argv[i]), i == 0, i == tabs.argc - 1);
    setSize(0, 26);
}

void DrawerBarComponent::addTab(t_object* controller, t_symbol* name, bool is_first, bool is_last)
{
    auto* button = m_buttons.add(new juce::TextButton(text_of(name->name)));
    button->setWantsKeyboardFocus(false);
    button->setMouseClickGrabsKeyboardFocus(false);
    button->setRadioGroupId(1);
    button->setClickingTogglesState(true);
    button->setConnectedEdges((is_first ? 0 : juce::Button::ConnectedOnLeft) | (is_last ? 0 : juce::Button::ConnectedOnRight));
    button->onClick = [=] {
        EventScope scope(EventScope::COMMAND, *button);
        if (button->getToggleState())      // JUCE also reports the button that goes off
            to_drawer_controller::selecttab(controller, name);
    };
    addAndMakeVisible(button);
}

void DrawerBarComponent::setSelectedTab(t_symbol* name)
{
    for (auto* button : m_buttons)
        button->setToggleState(name && button->getButtonText() == text_of(name->name), juce::dontSendNotification);
}

void DrawerBarComponent::resized()
{
    int free_width = getWidth();
    for (auto* button : m_buttons) {
        button->changeWidthToFitText(getHeight());
        free_width -= button->getWidth();
    }
    int x = free_width / 2;
    for (auto* button : m_buttons) {
        button->setTopLeftPosition(x, 0);
        x += button->getWidth();
    }
}

// ---- the panel ------------------------------------------------------------------------------------------------------

DrawerComponent::DrawerComponent(t_object* controller)
    : bar(controller)
    , m_controller(controller)
{
    addAndMakeVisible(bar);
    setWantedWidth(is_object(controller) ? object_attr_getlong(controller, sym::drawerwidth) : 0);
}

void DrawerComponent::setWantedWidth(int width)
{
    constexpr int least = 310, widest = 8192;      // all tabs and the explorer's filters can be read
    m_wanted_width = std::clamp(width, least, widest);
    if (is_object(m_controller))
        object_attr_setlong(m_controller, sym::drawerwidth, m_wanted_width);
    if (auto* frame = getParentComponent())
        frame->resized();
}

void DrawerComponent::setContent(juce::Component* content)
{
    if (content == m_content)
        return;
    removeChildComponent(m_content);
    m_content = content;
    if (content)
        addAndMakeVisible(content);
    resized();
}

void DrawerComponent::resized()
{
    auto area = getLocalBounds();
    bar.setBounds(0, 0, getWidth(), bar.getHeight());
    if (m_content)
        m_content->setBounds(area.withTrimmedTop(bar.getHeight()));
}

// ---- the strip ------------------------------------------------------------------------------------------------------

DividerComponent::DividerComponent(DrawerComponent& drawer)
    : m_drawer(drawer)
{
    setSize(6, 0);
    setMouseClickGrabsKeyboardFocus(false);
    setMouseCursor(juce::MouseCursor::LeftRightResizeCursor);
}

void DividerComponent::mouseDrag(const juce::MouseEvent& e)
{
    m_drawer.setWantedWidth(std::min(m_width_at_press - e.getDistanceFromDragStartX(), getParentWidth() - getWidth()));
}

void DividerComponent::paint(juce::Graphics& g)
{
    g.setGradientFill(juce::ColourGradient::horizontal(grey(202), 0, grey(155), float(getWidth() - 1)));
    g.fillAll();
    auto middle = getLocalBounds().toFloat().getCentre();
    float r = 0.4f * float(std::min(getWidth(), getHeight()));
    g.setGradientFill(
        { juce::Colours::white, middle.translated(0.1f * r, r), juce::Colours::black, middle.translated(0, -4 * r), true });
    g.fillEllipse(middle.x - r, middle.y - r, 2 * r, 2 * r);
}
