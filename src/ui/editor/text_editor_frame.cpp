#include "ui/editor/text_editor_frame.h"

#include <kiv/attribute.h>
#include <kiv/dictionary.h>
#include <kiv/translation.h>

#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/editor/text_editor.h"
#include "ui/editor/tokenisers.h"
#include "ui/input/event_scope.h"

// ---- the text ----------------------------------------------------------------------------------------------------------------

JedTextEditor::JedTextEditor(t_object* object, t_symbol* syntax)
    : m_object(object)
    , m_tokeniser(make_tokeniser(syntax))
    , m_component(std::make_unique<JedCodeAnnotationComponent>(m_document, m_tokeniser.get(), object))
{
    m_document.setSavePoint();
    m_document.addListener(this);
}

JedTextEditor::~JedTextEditor() { m_document.removeListener(this); }

void JedTextEditor::reset(const juce::String& text)
{
    {
        juce::ScopedValueSetter resetting(m_is_resetting, true);
        m_document.replaceAllContent(text);
    }
    m_document.clearUndoHistory();
    markSaved();
    editor().moveCaretTo({ m_document, 0 }, false);
}

void JedTextEditor::replace(const juce::String& text)
{
    m_document.newTransaction();
    m_document.replaceAllContent(text);
    m_document.newTransaction();
    editor().moveCaretTo({ m_document, 0 }, false);
}

void JedTextEditor::showError(t_dictionary* error)
{
    int32_t line = 1;
    const char *message = "", *description = "";
    dictionary_getlong(error, sym::line, &line);
    dictionary_getstring(error, sym::msg, &message);
    dictionary_getstring(error, sym::description, &description);
    m_component->addAnnotation(line, text_of(description && *description ? description : message));
}

void JedTextEditor::markSaved()
{
    m_document.setSavePoint();
    m_is_saved_lost = false;
    updateDirty();
}

void JedTextEditor::markChanged()
{
    m_is_saved_lost = true;
    updateDirty();
}

// JUCE's document only counts its undo steps. A new step that arrives at the count of the saved text has come another way,
// after some were undone, so the text is not the saved one.
void JedTextEditor::changed()
{
    if (!m_document.getUndoManager().isPerformingUndoRedo() && !m_document.hasChangedSinceSavePoint())
        m_is_saved_lost = true;
    m_component->update();
    editor().sendChangeMessage();      // the caret may move with its text, as by Undo: JUCE doesn't tell
    if (!m_is_resetting)
        updateDirty();
}

void JedTextEditor::updateDirty()
{
    char is_dirty = m_is_saved_lost || m_document.hasChangedSinceSavePoint();
    if (object_attr_getchar(m_object, sym::dirty) != is_dirty)
        object_attr_setchar(m_object, sym::dirty, is_dirty);
}

// ---- the strip ---------------------------------------------------------------------------------------------------------------

static juce::Font strip_font() { return make_font("Arial", true, false, 12.5f); }

JedLineComponent::JedLineComponent(t_jed* editor, JedTextEditor& record)
    : m_editor(editor)
    , m_record(record)
    , m_caret_line(record.editor().getCaretPos().getLineNumber())
{
    record.editor().addMouseListener(this, false);
    record.editor().addChangeListener(this);
}

JedLineComponent::~JedLineComponent()
{
    m_record.editor().removeMouseListener(this);
    m_record.editor().removeChangeListener(this);
}

juce::String JedLineComponent::errorText() const
{
    char text[1024] = "";
    m_editor->get_error_status(text);
    return text_of(text);
}

int JedLineComponent::errorWidth(const juce::String& text) const
{
    int width = strip_font().getStringWidth(text) + 15;
    return width > getWidth() / 2 ? getWidth() : width;
}

void JedLineComponent::paint(juce::Graphics& g)
{
    g.fillAll(juce::Colour(210, 210, 210));
    g.setColour(juce::Colour(83, 83, 83));
    g.drawHorizontalLine(0, 0, float(getWidth()));
    auto font = strip_font();
    g.setFont(font);

    auto describe = [](const char* what, int line) { return text_of(str_tr(what)) + ": " + juce::String(line + 1); };
    juce::String lines;
    if (m_pointer_line >= 0)
        lines << describe("Cursor Line", m_pointer_line) << "   ";
    if (m_caret_line >= 0)
        lines << describe("Insertion Point Line", m_caret_line);
    g.drawText(lines, 10, 0, font.getStringWidth(lines) + 5, getHeight(), juce::Justification::centredLeft, true);

    if (auto error = errorText(); error.isNotEmpty()) {
        int width = errorWidth(error);
        font.setUnderline(m_is_over_error);
        g.setFont(font);
        g.drawText(error, getWidth() - width, 0, width - 15, getHeight(), juce::Justification::centredRight, true);
    }
}

void JedLineComponent::pointAt(int line, bool is_over_error)
{
    if (line == m_pointer_line && is_over_error == m_is_over_error)
        return;
    m_pointer_line = line;
    m_is_over_error = is_over_error;
    setMouseCursor(is_over_error ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    repaint();
}

void JedLineComponent::mouseMove(const juce::MouseEvent& e)
{
    if (e.eventComponent != this)
        return pointAt(m_record.editor().getPositionAt(e.x, e.y).getLineNumber(), false);
    auto error = errorText();
    pointAt(-1, error.containsIgnoreCase("line") && e.x > getWidth() - errorWidth(error));
}

void JedLineComponent::mouseUp(const juce::MouseEvent& e)
{
    if (e.eventComponent != this)
        return updateCaret();
    constexpr int word_and_space = 5;
    auto error = errorText();
    int found = error.indexOf("line");
    auto number = error.substring(found + word_and_space).trimStart();
    if (m_is_over_error && found >= 0 && juce::CharacterFunctions::isDigit(number[0]))
        m_editor->select_line(number.getIntValue());
}

void JedLineComponent::updateCaret()
{
    int line = m_record.editor().getCaretPos().getLineNumber();
    if (std::exchange(m_caret_line, line) != line)
        repaint();
}

// ---- the frame ---------------------------------------------------------------------------------------------------------------

JedFrameComponent::JedFrameComponent(t_jed* editor, t_symbol* syntax)
    : m_editor(editor)
{
    rebuild(syntax);
}

void JedFrameComponent::rebuild(t_symbol* syntax)
{
    bool had_keyboard = hasKeyboardFocus(true);
    m_status.reset();      // it listens to the text
    m_find_bar.reset();
    m_record = std::make_unique<JedTextEditor>(m_editor, syntax);
    m_find_bar = std::make_unique<FindComponent>(false);
    m_find_bar->setTarget(m_editor);
    m_status = std::make_unique<JedLineComponent>(m_editor, *m_record);
    addAndMakeVisible(m_record->component());
    addChildComponent(*m_find_bar);
    addAndMakeVisible(*m_status);
    resized();
    if (had_keyboard)
        m_record->editor().grabKeyboardFocus();
}

void JedFrameComponent::setFindBarVisible(bool is_visible)
{
    m_find_bar->setVisible(is_visible);
    resized();
    if (is_visible)
        m_find_bar->takeFocus();
    else if (m_record->editor().isShowing())
        m_record->editor().grabKeyboardFocus();
}

void JedFrameComponent::resized()
{
    int top = m_find_bar->isVisible() ? FindComponent::height : 0;
    m_find_bar->setBounds(0, 0, getWidth(), top);
    m_record->component().setBounds(0, top, getWidth(), std::max(0, getHeight() - top - JedLineComponent::height));
    m_status->setBounds(0, getHeight() - JedLineComponent::height, getWidth(), JedLineComponent::height);
}
