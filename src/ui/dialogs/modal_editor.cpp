#include "ui/dialogs/modal_editor.h"

#include <kiv/translation.h>

#include "graphics/drawing/convert.h"
#include "ui/look/look_and_feel.h"

ModalEditorComponent::ModalEditorComponent(
    juce::Component& window, const juce::String& text, const juce::String& prompt, bool return_confirms)
    : m_window(window)
    , m_ok(text_of(str_tr("OK")))
    , m_cancel(text_of(str_tr("Cancel")))
    , m_prompt({}, prompt)
{
    m_editor.setFont(KivLookAndFeel::systemFont(13, false));
    m_editor.setMultiLine(true, true);
    m_editor.setReturnKeyStartsNewLine(!return_confirms);
    m_editor.setBorder(juce::BorderSize<int>(1));
    m_editor.setScrollbarsShown(true);
    for (auto* child : m_editor.getChildren())
        if (auto* viewport = dynamic_cast<juce::Viewport*>(child))
            m_scroll_bars.emplace(*viewport);
    m_editor.setText(text);
    m_editor.addListener(this);
    for (auto* button : { &m_ok, &m_cancel })
        button->addListener(this);
    for (Component* part : std::initializer_list<Component*> { &m_editor, &m_ok, &m_cancel, &m_prompt })
        addAndMakeVisible(part);
}

ModalEditorComponent::~ModalEditorComponent() { m_editor.removeListener(this); }

void ModalEditorComponent::resized()
{
    int w = getWidth(), h = getHeight();
    m_editor.setBounds(21, 44, w - 43, h - 91);
    m_ok.setBounds(w - 74, h - 36, 51, 18);
    m_cancel.setBounds(w - 133, h - 36, 51, 18);
    m_prompt.setBounds(21, 17, m_prompt.getFont().getStringWidth(m_prompt.getText()) + 7, 18);
}

void ModalEditorComponent::paint(juce::Graphics& g)
{
    g.setColour(juce::Colours::black);
    g.drawRect(m_editor.getBounds().expanded(1));
}

static constexpr int distance = 25;      // from the component's corner

ModalEditorWindow::ModalEditorWindow(
    juce::Component& edited, const juce::String& text, const juce::String& prompt, bool return_confirms)
    : ResizableWindow({}, juce::Colours::white, true)
    , ComponentMovementWatcher(&edited)
{
    setWantsKeyboardFocus(false);
    setResizable(true, true);
    setContentOwned(new ModalEditorComponent(*this, text, prompt, return_confirms), false);
    constexpr int width = 418, height = 260;
    auto corner = edited.getScreenPosition();
    auto screen = juce::Desktop::getInstance().getDisplays().getDisplayForPoint(corner)->userArea;
    setBounds(std::min(corner.x + distance, screen.getRight() - width),
        std::min(corner.y + distance, screen.getBottom() - height), width, height);
}

void ModalEditorWindow::componentMovedOrResized(bool was_moved, bool)
{
    if (!was_moved || !getComponent())
        return;
    setTopLeftPosition(getComponent()->getScreenPosition().translated(distance, distance));
    toFront(true);
}
