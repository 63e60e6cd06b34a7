#include "ui/editor/code_editor.h"

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "ui/input/event_scope.h"
#include "ui/input/text_clipboard.h"
#include "ui/look/look_and_feel.h"
#include "ui/widgets/to_find_target.h"

using Position = juce::CodeDocument::Position;

JedCodeEditorComponent::JedCodeEditorComponent(juce::CodeDocument& document, juce::CodeTokeniser* tokeniser, t_object* owner)
    : juce::CodeEditorComponent(document, tokeniser)
    , m_owner(owner)
    , m_indents(tokeniser != nullptr)
{
    setLineNumbersShown(false);      // the line numbers are a component beside the editor
    setTabSize(4, false);
}

void JedCodeEditorComponent::paint(juce::Graphics& g)
{
    {
        juce::Graphics::ScopedSaveState saved(g);      // JUCE leaves the clip without the bars
        CodeEditorComponent::paint(g);
    }
    int side = getScrollbarThickness();
    KivLookAndFeel::instance().drawScrollbarCorner(g, getWidth() - side, getHeight() - side, side, side);
    paintHighlights(g);
}

// ---- highlights --------------------------------------------------------------------------------------------------------------

void JedCodeEditorComponent::addHighlight(juce::Range<int> range)
{
    m_highlights.push_back(range);
    repaint();
}

void JedCodeEditorComponent::clearHighlights()
{
    m_highlights.clear();
    repaint();
}

void JedCodeEditorComponent::paintHighlights(juce::Graphics& g)
{
    g.setColour(findColour(highlightColourId));
    auto corner_of = [this](int character) { return getCharacterBounds({ getDocument(), character }).getTopLeft(); };
    int height = getLineHeight();
    for (auto range : m_highlights) {
        auto from = corner_of(range.getStart()), to = corner_of(range.getEnd());
        for (int y = std::max(from.y, 0); y <= to.y && y < getHeight(); y += height) {
            int left = y == from.y ? from.x : corner_of(0).x, right = y == to.y ? to.x : getWidth();
            g.fillRect(left, y, std::max(right - left, 0), height);
        }
    }
}

// ---- keys --------------------------------------------------------------------------------------------------------------------

bool JedCodeEditorComponent::keyPressed(const juce::KeyPress& key)
{
    using juce::KeyPress, juce::ModifierKeys;
    EventScope scope(EventScope::KEYBOARD, *this);
    auto modifiers = key.getModifiers();
    // JUCE's own key handling must not follow a paste: the owner can close the window.
    if (key == KeyPress('v', ModifierKeys::ctrlModifier, 0)
        || key == KeyPress(KeyPress::insertKey, ModifierKeys::shiftModifier, 0))
        return pasteFromClipboard();
    if (key.isKeyCode(KeyPress::returnKey) && modifiers.isCtrlDown()) {
        auto compile = compile_key_pressed;      // the copy outlives the editor
        compile();
        return true;
    }
    if (key.isKeyCode(KeyPress::tabKey) || key.getTextCharacter() == '\t')
        pressTab(modifiers.isShiftDown());
    else if (key == KeyPress(']', ModifierKeys::ctrlModifier, 0))
        indentSelectedLines();
    else if (key == KeyPress('[', ModifierKeys::ctrlModifier, 0))
        unindentSelectedLines();
    else if (!CodeEditorComponent::keyPressed(key))
        return false;
    if (key.isKeyCode(KeyPress::escapeKey))
        to_find_target::finddoneclicked(m_owner);
    return true;
}

bool JedCodeEditorComponent::copyToClipboard()
{
    getDocument().newTransaction();
    if (auto selected = getTextInRange(getHighlightedRegion()); selected.isNotEmpty())
        copy_to_clipboard(selected);
    return true;
}

bool JedCodeEditorComponent::pasteFromClipboard()
{
    t_atom answer;
    if (is_object(m_owner))
        object_method_typed(m_owner, sym::paste, 0, nullptr, &answer);
    return true;
}

void JedCodeEditorComponent::insertAsTyped(const juce::String& text)
{
    getDocument().newTransaction();
    insertTextAtCaret(text);
    getDocument().newTransaction();
}

void JedCodeEditorComponent::handleReturnKey()
{
    getDocument().newTransaction();
    insertNewLine(getDocument().getNewLineCharacters());
}

// In a script a line begins where the one before does, and one step further behind each brace.
void JedCodeEditorComponent::insertNewLine(const juce::String& text)
{
    auto caret = getCaretPos();
    auto line = caret.getLineText(), indent = line.initialSectionContainingOnly("\t");
    bool is_at_end = caret.getCharacter() == '\r' || caret.getCharacter() == '\n' || caret.getIndexInLine() >= line.length() - 1;
    insertTextAtCaret(text);
    if (!m_indents || !is_at_end)
        return;
    int braces = line.length() - line.removeCharacters("{").length();
    if (int tabs = indent.length() + braces; tabs > 0)
        insertTextAtCaret(juce::String::repeatedString("\t", tabs));
}

// ---- whole lines -------------------------------------------------------------------------------------------------------------

void JedCodeEditorComponent::pressTab(bool is_shift_down)
{
    if (blocks_tab)
        return;
    if (getHighlightedRegion().isEmpty())
        insertTextAtCaret("\t");
    else if (is_shift_down)
        unindentSelectedLines();
    else
        indentSelectedLines();
}

// Puts a tab in front of each selected line, or takes one away, and selects the same characters afterwards: of a whole line the new tab,
// too. The lines are replaced as one text: JUCE goes through all lines behind each change.
void JedCodeEditorComponent::changeIndents(int tabs)
{
    auto& document = getDocument();
    Position start = getSelectionStart(), end = getSelectionEnd();
    int first = start.getLineNumber(), last = end.getLineNumber();
    auto change_of = [&](int line) { return tabs > 0 || document.getLine(line).startsWithChar('\t') ? tabs : 0; };
    auto after_change = [&](const Position& p) {
        return std::pair(p.getLineNumber(), std::max(p.getIndexInLine() + change_of(p.getLineNumber()), 0));
    };
    auto new_start = start.getIndexInLine() == 0 ? std::pair(first, 0) : after_change(start), new_end = after_change(end);
    juce::MemoryOutputStream lines;
    for (int i = first; i <= last; ++i) {
        auto line = document.getLine(i);
        lines << (tabs > 0 ? "\t" + line : line.substring(-change_of(i)));
    }
    int behind = Position(document, last, 0).getPosition() + document.getLine(last).length();
    document.newTransaction();
    document.replaceSection(Position(document, first, 0).getPosition(), behind, lines.toUTF8());
    document.newTransaction();
    selectRegion({ document, new_start.first, new_start.second }, { document, new_end.first, new_end.second });
}

void JedCodeEditorComponent::indentSelectedLines() { changeIndents(1); }
void JedCodeEditorComponent::unindentSelectedLines() { changeIndents(-1); }

// ---- double clicks -----------------------------------------------------------------------------------------------------------

// Names with digits and underscores are words, and so are numbers with a point; names on both sides of a point are two.
void JedCodeEditorComponent::findWordAt(Position& start, Position& end) const
{
    bool has_letter = false, has_underscore = false;
    auto belongs = [&](juce::juce_wchar c) {
        bool is_letter = juce::CharacterFunctions::isLetter(c);
        has_letter |= is_letter;
        has_underscore |= c == '_';
        return is_letter || c == '_' || juce::CharacterFunctions::isDigit(c) || (c == '.' && !has_letter && !has_underscore);
    };
    while (belongs(end.getCharacter()))
        end.moveBy(1);
    start = end;
    while (start.getIndexInLine() > 0 && belongs(start.movedBy(-1).getCharacter()))
        start.moveBy(-1);
}

// The range from the bracket at a place to its partner, both included; empty when it has no partner.
static juce::Range<int> bracketed(const juce::CodeDocument& document, int place)
{
    constexpr std::u32string_view brackets = U"([{)]}";
    auto content = document.getAllContent();
    auto characters = content.toUTF32();
    std::u32string_view text(reinterpret_cast<const char32_t*>(characters.getAddress()), characters.length());
    size_t kind = brackets.find(text[size_t(place)]);
    int step = kind < 3 ? 1 : -1;
    char32_t partner = brackets[(kind + 3) % 6];
    int depth = 0;
    for (int i = place; i >= 0 && i < int(text.size()); i += step) {
        depth += text[size_t(i)] == text[size_t(place)];
        depth -= text[size_t(i)] == partner;
        if (depth == 0)
            return juce::Range<int>::between(std::min(i, place), std::max(i, place) + 1);
    }
    return { place, place };
}

void JedCodeEditorComponent::mouseDoubleClick(const juce::MouseEvent& e)
{
    auto start = getPositionAt(e.x, e.y), end = start;
    if (e.getNumberOfClicks() > 2)
        getDocument().findLineContaining(start, start, end);
    else if (juce::String("()[]{}").containsChar(start.getCharacter()))
        return setHighlightedRegion(bracketed(getDocument(), start.getPosition()));
    else
        findWordAt(start, end);
    selectRegion(start, end);
}
