#include "patcherview/typing/completion_popup.h"

#include <kiv/hashtab.h>

#include "core/atoms/known_symbols.h"
#include "patcherview/typing/box_text_editor.h"
#include "ui/look/look_and_feel.h"
#include "ui/markup/markup.h"

using juce::KeyPress;

constexpr int strip_height = 20, description_height = 64;
constexpr juce::uint32 backdrop = 0xffdee4ea;

static juce::Point<int> user_size;      // 0 until a popup was resized

AutoCompletionComponent::AutoCompletionComponent(TextfieldTextEditor& editor, t_object* source)
    : CompletionOffers(source)
    , ComponentMovementWatcher(&editor)
    , m_editor(editor)
{
    setOpaque(true);
    setAlwaysOnTop(true);
    m_limits.setSizeLimits(250, 150, 5000, 5000);
    m_description.setBorder(5);
    m_description.setBackgroundColour(juce::Colour(backdrop));
    m_list.setColour(juce::ListBox::backgroundColourId, juce::Colours::white);
    m_list.setWantsKeyboardFocus(false);
    for (auto* part : std::initializer_list<Component*> { &m_list, &m_description, &m_corner }) {
        addAndMakeVisible(part);
        part->addMouseListener(this, true);
    }
}

// ---- showing and hiding ---------------------------------------------------------------------------------------------

void AutoCompletionComponent::update(bool completes_inline)
{
    m_list.deselectAllRows();
    describe({});
    m_has_inline_completion = false;
    m_typed = m_editor.getText();
    if (!ask(m_typed))
        return hide();
    show();

    int caret = m_editor.getCaretPosition();
    auto name = completes_inline && caret == m_typed.length() ? inlineName() : std::nullopt;
    if (auto completed = name ? withName(*name, m_typed, caret) : std::nullopt) {
        m_has_inline_completion = true;
        m_editor.offerText(completed->text, juce::Range(caret, caret + name->length() - token().length()));
    }
}

void AutoCompletionComponent::show()
{
    m_list.updateContent();
    m_list.repaint();
    auto size = user_size.isOrigin() ? juce::Point(350, std::clamp(m_list.countRows(), 7, 10) * getRowHeight() + 67) : user_size;
    setSize(size.x, size.y);
    m_list.scrollToSection(getSection(0));
    place();
    if (!isOnDesktop() && m_editor.getPeer())
        addToDesktop(juce::ComponentPeer::windowIsTemporary | juce::ComponentPeer::windowIgnoresKeyPresses);
    setVisible(true);
}

// Under the editor, or above it where the screen ends.
void AutoCompletionComponent::place()
{
    constexpr int gap = 4;
    auto editor = m_editor.getScreenBounds();
    m_editor_place = editor.getPosition();
    auto area = getLocalBounds().withPosition(editor.getX(), editor.getBottom() + gap);
    if (auto* screen = m_editor.getPeer() ? juce::Desktop::getInstance().getDisplays().getDisplayForRect(editor) : nullptr) {
        if (area.getBottom() > screen->userArea.getBottom())
            area.setY(editor.getY() - gap - getHeight());
        area = area.constrainedWithin(screen->userArea);
    }
    setTopLeftPosition(area.getPosition());
}

void AutoCompletionComponent::hide()
{
    forgetHints();
    setVisible(false);
    removeFromDesktop();
}

void AutoCompletionComponent::componentMovedOrResized(juce::Component&, bool, bool)
{
    if (isVisible() && m_editor.getScreenPosition() != m_editor_place)
        hide();
    else if (isVisible())
        place();
}

// Should a click into the popup take the keyboard from the editor, that gets it back at the release.
void AutoCompletionComponent::editorLostFocus()
{
    if (!isMouseButtonDown(true))
        hide();
}

void AutoCompletionComponent::mouseUp(const juce::MouseEvent& e)
{
    if (e.eventComponent == &m_corner)
        user_size = { getWidth(), getHeight() };
    m_editor.takeKeyboard();
}

// ---- choosing -------------------------------------------------------------------------------------------------------

bool AutoCompletionComponent::takeKey(const KeyPress& key)
{
    if (auto selection = m_editor.getHighlightedRegion(); key.getTextCharacter() == ' ' && !selection.isEmpty())
        if (std::exchange(m_has_inline_completion, false))
            m_editor.setCaretPosition(selection.getEnd());
    if (!isVisible())
        return false;
    if (key.isKeyCode(KeyPress::escapeKey)) {
        hide();
        return true;
    }
    bool is_up = key.isKeyCode(KeyPress::upKey);
    if (!is_up && !key.isKeyCode(KeyPress::downKey) && !key.isKeyCode(KeyPress::tabKey))
        return false;
    SafePointer<Component> self(this);
    if (is_up || key.getModifiers().isShiftDown())
        m_list.selectPreviousRow();
    else
        m_list.selectNextRow();
    if (auto item = self ? m_list.getItemForRow(m_list.getLastRowSelected()) : std::nullopt)
        choose(item->section, item->index);
    return true;
}

void AutoCompletionComponent::choose(Section section, int index)
{
    m_has_inline_completion = false;
    describe(description(section, index));
    if (auto chosen = withItem(section, index, m_editor.getText(), m_editor.getCaretPosition()))
        m_editor.replaceText(chosen->text, chosen->selection);
}

void AutoCompletionComponent::itemDoubleClicked(Section section, int index, const juce::MouseEvent&)
{
    if (mode() != COMPLETE_NAME)
        return;
    SafePointer<Component> self(this);
    choose(section, index);
    if (!self)
        return;
    setVisible(false);
    m_editor.takeKeyboard();
    m_editor.keyPressed(KeyPress(KeyPress::returnKey, 0, '\r'));
}

void AutoCompletionComponent::selectionRanOffEnd()
{
    describe({});
    m_editor.replaceText(m_typed, juce::Range<int>::emptyRange(m_typed.length()));
}

// ---- the look -------------------------------------------------------------------------------------------------------

// In descriptions <o> marks the name of an object.
static t_hashtab* description_elements()
{
    static auto* elements = [] {
        auto* table = hashtab_new(0);
        hashtab_storeflags(table, sym::o, markup_newrun(nullptr, sym::o, sym::object_format, 1, 0, 0, 0), OBJPTR_MEMORY);
        return table;
    }();
    return elements;
}

void AutoCompletionComponent::describe(const juce::String& markup)
{
    if (!std::exchange(m_has_description, markup.isNotEmpty()) && markup.isEmpty())
        return;
    MarkupStyle style { sym::Arial, 11, { 0, 0, 0, 1 }, false, true, { 0, 0, 1, 1 } };
    markup_layout(&m_description, markup.toRawUTF8(), style, description_elements());
}

void AutoCompletionComponent::paint(juce::Graphics& g)
{
    g.fillAll(juce::Colour(backdrop));
    auto strip = getLocalBounds().removeFromBottom(strip_height).toFloat();
    g.setGradientFill(juce::ColourGradient::vertical(grey(202), grey(202).brighter(0.3f), strip));
    g.fillRect(strip);
    g.setColour(grey(85));
    g.fillRect(0.0f, float(m_list.getBottom()), float(getWidth()), 0.5f);
}

// The window has no shadow, and its list is as white as most patchers.
void AutoCompletionComponent::paintOverChildren(juce::Graphics& g)
{
    g.setColour(grey(170));
    g.drawRect(getLocalBounds());
}

void AutoCompletionComponent::resized()
{
    auto area = getLocalBounds();
    m_corner.setBounds(area.removeFromBottom(strip_height).removeFromRight(strip_height).withTrimmedTop(2).withTrimmedLeft(2));
    m_description.setBounds(area.removeFromBottom(description_height));
    m_list.setBounds(area.withTrimmedBottom(1));
}
