#include "patcherview/typing/box_text_editor.h"

#include <kiv/textfield.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/messages/message_stack.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/components/text_field_component.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/typing/completion_popup.h"
#include "ui/input/keyboard.h"
#include "ui/input/text_commands.h"

using juce::KeyPress;
using juce::ModifierKeys;
using Self = juce::Component::SafePointer<TextfieldTextEditor>;

TextfieldTextEditor::TextfieldTextEditor(BoxComponent& box)
    : m_box(box)
    , m_field(box.box()->textfield)
{
    setBorder({});
    setIndents(0, 0);
    setPopupMenuEnabled(false);
    setScrollbarsShown(false);
    setReturnKeyStartsNewLine(true);
    setTabKeyUsedAsCharacter(true);
    setEscapeAndReturnKeysConsumed(false);
    for (int id : { backgroundColourId, outlineColourId, focusedOutlineColourId, shadowColourId })
        setColour(id, juce::Colours::transparentWhite);
    onTextChange = [this] { reportChange(); };      // for changes that came neither by a key nor by a command
    juce::Desktop::getInstance().addFocusChangeListener(this);
}

TextfieldTextEditor::~TextfieldTextEditor()
{
    juce::Desktop::getInstance().removeFocusChangeListener(this);
    m_completion.reset();
}

// ---- the look -------------------------------------------------------------------------------------------------------

void TextfieldTextEditor::applyOptions()
{
    using J = juce::Justification;
    setReadOnly(textfield_get_readonly(m_field));
    setMultiLine(textfield_get_wordwrap(m_field), textfield_get_wordwrap(m_field));
    setScrollToShowCursor(textfield_get_autoscroll(m_field));
    int bits = textfield_get_justification(m_field);
    auto first_of = [=](int a, int b, int otherwise) { return bits & a ? a : bits & b ? b : otherwise; };
    setJustification(first_of(J::right, J::horizontallyCentred, J::left) | first_of(J::bottom, J::verticallyCentred, J::top));
}

void TextfieldTextEditor::applyFont()
{
    auto* b = m_box.box();
    auto name = b->fontname && *b->fontname->name ? text_of(b->fontname->name) : "Courier";
    t_jrgba color { 0, 0, 0, 1 };
    textfield_get_textcolor(m_field, &color);
    setColour(juce::CaretComponent::caretColourId, color_of(color));
    setColour(highlightedTextColourId, color_of(color));
    applyColourToAllText(color_of(color));
    applyFontToAllText(make_font(name, b->fontface & 1, b->fontface & 2, float(b->fontsize * m_box.view()->zoom())));
}

// ---- the text -------------------------------------------------------------------------------------------------------

void TextfieldTextEditor::completeFrom(t_object* source)
{
    m_completion = std::make_unique<AutoCompletionComponent>(*this, source);
}

void TextfieldTextEditor::takeKeyboard()
{
    m_has_taken_keyboard = isShowing();
    if (isShowing())
        grabKeyboardFocus();
}

// An edit may begin before the window has heard that it has the keyboard back from a menu. When it hears, it gives the keyboard
// to whoever had it before the menu, and the editor gets no focusLost.
void TextfieldTextEditor::globalFocusChanged(Component* focused)
{
    if (m_has_taken_keyboard && focused && focused->getPeer() == getPeer() && !hasKeyboardFocus(true))
        takeKeyboard();
}

void TextfieldTextEditor::select(juce::Range<int> selection)
{
    setCaretPosition(selection.getStart());
    setHighlightedRegion(selection);
}

void TextfieldTextEditor::showText(const juce::String& text, std::optional<juce::Range<int>> selection)
{
    setText(text, false);
    m_reported = text;
    if (selection)
        select(*selection);
}

// JUCE's setText would forget all steps.
void TextfieldTextEditor::addStep(const juce::String& text, juce::Range<int> selection)
{
    newTransaction();
    if (text != getText()) {
        select({ 0, getTotalNumChars() });
        TextEditor::insertTextAtCaret(text);
    }
    newTransaction();
    m_reported = text;
    select(selection);
}

void TextfieldTextEditor::offerText(const juce::String& text, juce::Range<int> completion)
{
    addStep(text, completion);
    m_offered = completion;
}

void TextfieldTextEditor::replaceText(const juce::String& text, juce::Range<int> selection)
{
    CanvasEvent event(m_box.canvas());
    bool is_new = text != m_reported;
    addStep(text, selection);
    if (is_new)
        m_box.textField()->textChanged(text, {});
}

void TextfieldTextEditor::insertTextAtCaret(const juce::String& text)
{
    if (isReadOnly())
        return;
    if (text.isNotEmpty()) {
        m_inserted = text;
        if (!m_offered.isEmpty() && m_offered == getHighlightedRegion())
            undo();      // or a letter that agrees with the completion would be a step that changes nothing
    }
    TextEditor::insertTextAtCaret(text);
}

void TextfieldTextEditor::insertText(const juce::String& text)
{
    insertTextAtCaret(text);
    reportChange();
}

// A letter that is typed over the same letter of an inline completion leaves the text as it was, and counts all the same.
void TextfieldTextEditor::reportChange(bool completes_inline)
{
    auto inserted = std::exchange(m_inserted, std::nullopt);
    if (!inserted && getText() == m_reported)
        return;
    m_offered = {};
    CanvasEvent event(m_box.canvas());
    Self self(this);
    if (m_completion)
        m_completion->update(completes_inline && inserted);
    if (self)
        m_box.textField()->textChanged(m_reported = getText(), inserted.value_or(juce::String()));
}

// ---- commands -------------------------------------------------------------------------------------------------------

std::optional<bool> TextfieldTextEditor::canPerform(t_symbol* command)
{
    if (command == sym::dup)
        return {};      // it means the box
    if (command == sym::paste || command == sym::contextualpaste)
        return !isReadOnly()
            && (clipboard_getdatatypes() & (CLIPBOARD_TEXT | CLIPBOARD_PATCHER | CLIPBOARD_OLD_PATCHER)) == CLIPBOARD_TEXT;
    if (msg_stack_isactive() && (command == sym::cut || command == sym::clr))
        return false;
    return can_edit_text(this, command);
}

void TextfieldTextEditor::perform(t_symbol* command)
{
    if (canPerform(command) != true)
        return;
    CanvasEvent event(m_box.canvas(), EVENTVARIANT_COMMAND);
    Self self(this);
    auto before = getText();
    if (command == sym::paste || command == sym::contextualpaste)
        insertTextAtCaret(text_of(clipboard_composed_text().c_str()));
    else
        edit_text(*this, command);
    reportChange();
    if (auto* message = sym::textchangedfrommenu; self && getText() != before && zgetfn(m_box.box(), message))
        object_method(m_box.box(), message);
}

// JUCE would use a clipboard of its own for these keys.
static t_symbol* clipboard_command(const KeyPress& key)
{
    auto is = [&](int code, int modifiers) { return key == KeyPress(code, modifiers, 0); };
    constexpr int ctrl = ModifierKeys::ctrlModifier, shift = ModifierKeys::shiftModifier;
    if (is('c', ctrl) || is(KeyPress::insertKey, ctrl))
        return sym::copy;
    if (is('x', ctrl) || is(KeyPress::deleteKey, shift))
        return sym::cut;
    return is('v', ctrl) || is(KeyPress::insertKey, shift) ? sym::paste : nullptr;
}

// ---- keys -----------------------------------------------------------------------------------------------------------

// The box may swallow a key or make another of it. A key whose classic code it leaves alone keeps its character.
std::optional<KeyPress> TextfieldTextEditor::filtered(const KeyPress& key, bool is_repeat)
{
    constexpr int32_t without_character[] { 1, 4, 11, 12, 16, 28, 29, 30, 31, 127 };
    auto* b = m_box.box();
    if (!zgetfn(b, sym::keyfilter))
        return key;
    const int32_t given_code = jkeyboard_keycode_fromjuce(key.getKeyCode()), given_classic = jkeyboard_keypress_tokeycode(key);
    int32_t code = given_code, classic = given_classic,
            modifiers = modifiers_of(key.getModifiers()) | (is_repeat ? MODIFIER_REPEATED : 0);
    if (int32_t(object_method(b, sym::keyfilter, m_box.view(), &code, &modifiers, &classic)) == 0)
        return {};
    auto character = classic == given_classic            ? key.getTextCharacter()
        : std::ranges::count(without_character, classic) ? 0
                                                         : juce::juce_wchar(std::max(classic, 0));
    int flags = (modifiers & MODIFIER_SHIFT ? ModifierKeys::shiftModifier : 0)
        | (modifiers & (MODIFIER_COMMAND | MODIFIER_CONTROL) ? ModifierKeys::ctrlModifier : 0)
        | (modifiers & MODIFIER_ALT ? ModifierKeys::altModifier : 0);
    return KeyPress(code == given_code ? key.getKeyCode() : jkeyboard_keycode_tojuce(code), flags, character);
}

void TextfieldTextEditor::finish(bool selects_box)
{
    auto& canvas = m_box.canvas();
    auto* edited = canvas.endEditingBox();
    if (canvas.isClosed() || canvas.view->is_locked() || canvas.editingBox())
        return;
    if (edited && selects_box)
        canvas.selectOnly(*edited);
    if (canvas.hasKeyboardFocus(true))
        canvas.content.grabKeyboardFocus();
}

bool TextfieldTextEditor::type(const KeyPress& key)
{
    if (auto* command = clipboard_command(key)) {
        perform(command);
        return true;
    }
    bool is_used = TextEditor::keyPressed(key);
    reportChange(true);
    return is_used;
}

bool TextfieldTextEditor::keyPressed(const KeyPress& pressed)
{
    CanvasEvent event(m_box.canvas(), EVENTVARIANT_KEYBOARD);
    Self self(this);
    bool is_repeat = std::exchange(m_held_key, pressed.getKeyCode()) == pressed.getKeyCode();
    if (m_completion && m_completion->takeKey(pressed))
        return true;
    auto key = filtered(pressed, is_repeat);
    if (!key || !self)
        return true;
    bool is_return = key->isKeyCode(KeyPress::returnKey);
    bool wants_return = (textfield_get_wantsreturn(m_field) != 0) != key->getModifiers().isShiftDown();
    if (is_return ? !wants_return : key->isKeyCode(KeyPress::tabKey) && !textfield_get_wantstab(m_field)) {
        finish(is_return);
        return true;
    }
    return type(is_return ? KeyPress(KeyPress::returnKey) : *key) || !self;
}

bool TextfieldTextEditor::keyStateChanged(bool is_down)
{
    if (!is_down)
        m_held_key = 0;
    return TextEditor::keyStateChanged(is_down);
}

// ---- the mouse and the focus ----------------------------------------------------------------------------------------

void TextfieldTextEditor::mouseDown(const juce::MouseEvent& e)
{
    CanvasEvent event(m_box.canvas(), EVENTVARIANT_MOUSE);
    Self self(this);
    TextEditor::mouseDown(e);
    auto text = getText();
    int caret = getCaretPosition(), start = caret, end = caret;
    while (start > 0 && juce::CharacterFunctions::isLetterOrDigit(text[start - 1]))
        --start;
    while (end < text.length() && juce::CharacterFunctions::isLetterOrDigit(text[end]))
        ++end;
    if (auto* message = sym::mousedownonchar; text.isNotEmpty() && zgetfn(m_box.box(), message))
        object_method(m_box.box(), message, int32_t(caret), int32_t(text[std::min(caret, text.length() - 1)]),
            text.substring(start, end).toRawUTF8());
    if (self && m_completion)
        m_completion->update(false);
}

void TextfieldTextEditor::focusLost(FocusChangeType cause)
{
    m_has_taken_keyboard = false;
    TextEditor::focusLost(cause);
    m_held_key = 0;
    if (m_completion)
        m_completion->editorLostFocus();
}
