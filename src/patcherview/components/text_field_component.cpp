#include "patcherview/components/text_field_component.h"

#include <kiv/preferences.h>
#include <kiv/textfield.h>

#include "app/keys/input_method.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "patcher/box/to_text_field.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/canvas/paint_context.h"
#include "patcherview/components/box_clue.h"
#include "patcherview/editing/editing_in.h"
#include "patcherview/typing/box_text_editor.h"
#include "patcherview/view/search.h"
#include "ui/input/pointer.h"

using Self = juce::Component::SafePointer<TextfieldComponent>;

TextfieldComponent::TextfieldComponent(BoxComponent& box, ViewTransform& transform, t_patcherview* view)
    : ZoomableComponent(transform)
    , m_box(box)
    , m_view(view)
{
    refreshClicks();
}

TextfieldComponent::~TextfieldComponent() = default;

// Null once the box is being freed.
t_object* TextfieldComponent::field() const
{
    return is_object(m_box.box()) && !m_box.is_leaving ? m_box.box()->textfield : nullptr;
}

bool TextfieldComponent::isEditedWhenUnlocked() const { return field() && object_attr_getchar(field(), sym::editwhenunlocked); }

// ---- geometry and painting ------------------------------------------------------------------------------------------

t_rect TextfieldComponent::getUnzoomedBounds() const
{
    t_rect r {};
    double left = 0, top = 0, right = 0, bottom = 0;
    jbox_get_rect_for_view(m_box.box(), m_view, &r);
    textfield_get_textmargins(m_box.box()->textfield, &left, &top, &right, &bottom);
    return { r.x + left, r.y + top, std::max(0.0, r.width - left - right), std::max(0.0, r.height - top - bottom) };
}

void TextfieldComponent::paintZoomed(juce::Graphics& g, const juce::AffineTransform& transform)
{
    if (m_editor || !field() || !object_attr_getchar(field(), sym::visible))
        return;
    PaintContext context(m_view, g, transform, getWidth(), getHeight());
    to_text_field::paint(field(), m_view);
}

// JUCE's editor keeps its last pixels free of text; they lie outside, so that it breaks lines where the text field does.
void TextfieldComponent::resized()
{
    constexpr int unused_width = 3;
    if (!m_editor)
        return;
    m_editor->setBounds(0, 0, getWidth() + unused_width, getHeight());
    m_editor->applyFont();
}

void TextfieldComponent::refreshClicks()
{
    bool takes_clicks = m_editor || (m_view->is_locked() && !m_box.box()->ignoreclick && textfield_get_editonclick(field()));
    setInterceptsMouseClicks(takes_clicks, takes_clicks);
}

void TextfieldComponent::loadText(t_object* view)
{
    auto* text = to_text_field::getptr_forview(field(), view);
    if (text && text_of(text) != m_editor->getText())
        m_editor->showText(text_of(text), juce::Range<int>::emptyRange(text_of(text).length()));
}

void TextfieldComponent::refresh()
{
    refreshClicks();
    if (!m_editor || m_is_writing || !field())
        return;
    m_editor->applyOptions();
    resized();
    loadText(nullptr);
}

// ---- the beginning and the end of an edit ---------------------------------------------------------------------------

void TextfieldComponent::beginEditing(const juce::KeyPress* key)
{
    if (m_editor)
        return m_editor->takeKeyboard();
    CanvasEvent event(m_box.canvas());
    Self self(this);
    m_box.canvas().setEditingBox(&m_box);
    if (!self || m_editor || !field())
        return;
    m_has_changed = false;
    m_editor = std::make_unique<TextfieldTextEditor>(m_box);
    addAndMakeVisible(*m_editor);
    m_editor->applyOptions();
    resized();
    loadText(m_view);
    int length = m_editor->getTotalNumChars();
    m_editor->select({ textfield_get_selectallonedit(field()) ? 0 : length, length });
    to_text_field::seteditview(field(), m_view);
    refreshClicks();
    m_box.repaint();
    if (auto* source = jbox_autocompletion_query(m_box.box()); source && self && m_editor)
        m_editor->completeFrom(source);
    if (self && m_editor)
        m_editor->takeKeyboard();
    if (self && m_editor && key && !key->isKeyCode(juce::KeyPress::returnKey) && !input_method_takes_opening_key())
        m_editor->keyPressed(*key);
}

void TextfieldComponent::setEditText(const char* text)
{
    if (m_editor)
        m_editor->replaceText(text_of(text), juce::Range<int>::emptyRange(text_of(text).length()));
}

// The keyboard is handed on before the editor goes: a box that lost it and got it back would begin to edit again.
void TextfieldComponent::endEditing()
{
    auto& canvas = m_box.canvas();
    CanvasEvent event(canvas, EVENTVARIANT_ENTERTEXT);
    Self self(this);
    if (m_editor)
        m_editor->reportChange();
    if (!self || !m_editor)
        return;
    auto editor = std::move(m_editor);
    m_box.refreshFocus();
    if (editor->hasKeyboardFocus(true))
        (m_box.getWantsKeyboardFocus() ? static_cast<Component&>(m_box) : canvas.content).grabKeyboardFocus();
    editor.reset();
    if (self && canvas.editingBox() == &m_box)
        canvas.setEditingBox(nullptr);
    if (!self || !field())
        return;
    to_text_field::seteditview(field(), nullptr);
    refreshClicks();
    m_box.repaint();
    if (std::exchange(m_has_changed, false))
        commit();
}

bool TextfieldComponent::fixesWidth() const { return preferences_getlong("autofixwidth") && textfield_get_autofixwidth(field()); }

void TextfieldComponent::commit()
{
    auto* view = m_view;
    auto* b = m_box.box();
    if (isEditedWhenUnlocked()) {
        bool fixes_width = !view->is_locked() && fixesWidth() != juce::ModifierKeys::currentModifiers.isAltDown();
        auto message = edits::entertext(as_atom(static_cast<t_object*>(b)), fixes_width);
        if (EditingIn editing(view); editing.controller)
            editing.controller->enter_text(message.name, message.atoms);
    } else {
        to_text_box::enter(b);
    }
    if (is_object(view))
        view->search->schedule();
}

// ---- changes --------------------------------------------------------------------------------------------------------

// The box grows with its text. It shrinks only when the edit ends.
void TextfieldComponent::fitBoxToText()
{
    constexpr double widest = 600, gap_to_edge = 5, spare = 3;
    t_rect r = m_box.rect(), seen = m_box.canvas().visibleArea();
    double available = fixesWidth() ? std::max(r.width, std::min(seen.x + seen.width - r.x - gap_to_edge, widest)) : r.width;
    auto layout = lay_out_text(m_box.box(), available, r.height);
    if (layout.least_width > r.width)
        layout = lay_out_text(m_box.box(), std::max(available, r.width = layout.least_width), r.height);
    double size[] { r.x, r.y, layout.width > r.width ? layout.width + spare : r.width,
        std::max(layout.height, layout.least_height) };
    object_attr_setdouble_array(m_box.box(), m_view->presentation ? sym::presentation_rect : sym::patching_rect, 4, size);
}

// While the box gets its text, the symbol "textfield_inserted" holds the beginning of what was inserted, as UTF-16.
void TextfieldComponent::textChanged(const juce::String& text, const juce::String& inserted)
{
    static juce::CharPointer_UTF16::CharType last_inserted[16];
    if (!field())
        return;
    Self self(this);
    auto* b = m_box.box();
    if (getPeer())
        hide_pointer_until_used();
    if (!std::exchange(m_has_changed, true) && isEditedWhenUnlocked())
        if (EditingIn editing(m_view); editing.controller)
            editing.controller->begin_text(b);

    inserted.copyToUTF16(last_inserted, sizeof last_inserted);
    auto* published = sym::textfield_inserted;
    published->thing = reinterpret_cast<t_object*>(last_inserted);
    m_is_writing = true;
    auto copy = text;
    to_text_box::settext(b, copy.toRawUTF8());
    published->thing = nullptr;
    if (self && isEditedWhenUnlocked())
        fitBoxToText();
    if (!self)
        return;
    m_is_writing = false;
    if (m_box.isMouseOver(true))
        show_hint_as_clue(b);
}

// ---- the mouse ------------------------------------------------------------------------------------------------------

void TextfieldComponent::mouseDown(const juce::MouseEvent& e)
{
    CanvasEvent event(m_box.canvas(), EVENTVARIANT_MOUSE);
    Self self(this);
    if (!m_editor && textfield_get_editonclick(field())) {
        m_click_started_edit = true;
        beginEditing(nullptr);
    }
    if (self && m_editor)
        m_editor->mouseDown(e.getEventRelativeTo(m_editor.get()));
}

void TextfieldComponent::mouseDrag(const juce::MouseEvent& e)
{
    if (m_editor)
        m_editor->mouseDrag(e.getEventRelativeTo(m_editor.get()));
}

void TextfieldComponent::mouseUp(const juce::MouseEvent& e)
{
    bool is_first_click = std::exchange(m_click_started_edit, false) && e.mouseWasClicked();
    if (!m_editor)
        return;
    m_editor->mouseUp(e.getEventRelativeTo(m_editor.get()));
    if (is_first_click && textfield_get_selectallonedit(field()))
        m_editor->select({ 0, m_editor->getTotalNumChars() });
}
