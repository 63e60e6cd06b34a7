#include "ui/panels/font_dialog.h"

#include <kiv/attribute.h>
#include <kiv/font.h>
#include <kiv/translation.h>
#include <kiv/typednumber.h>
#include <kiv/window.h>

#include "app/menus/menubar.h"
#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/font.h"
#include "ui/input/event_scope.h"
#include "ui/look/look_and_feel.h"

namespace {

constexpr int title_height = 18, field_height = 22, sample_height = 64, margin = 10;

juce::Font list_font() { return KivLookAndFeel::systemFont(14, false); }

// In the order of the values of "fontface".
juce::StringArray style_names()
{
    juce::StringArray names;
    for (auto* name : { "Regular", "Bold", "Italic", "Bold Italic" })
        names.add(text_of(str_tr(name)));
    return names;
}

juce::String size_text(double size) { return juce::String(size, 3).trimCharactersAtEnd("0").trimCharactersAtEnd("."); }

}

// ---- one list ----------------------------------------------------------------------------------------------------------------

FontChoiceList::FontChoiceList(const char* title, bool takes_typing)
    : Component(text_of(str_tr(title)))
{
    m_field.setFont(list_font());
    m_field.setReadOnly(!takes_typing);
    m_field.setWantsKeyboardFocus(takes_typing);
    m_field.setSelectAllWhenFocused(true);
    m_field.setEscapeAndReturnKeysConsumed(true);
    m_field.setColour(juce::TextEditor::outlineColourId, grey(150));
    m_field.setColour(juce::TextEditor::shadowColourId, juce::Colours::transparentBlack);
    m_field.onFocusLost = [this] { commitTyping(); };
    m_field.onEscapeKey = [this] { showChoice(m_shown); };
    m_field.onReturnKey = [this] {
        commitTyping();
        m_list.grabKeyboardFocus();
    };
    m_list.setRowHeight(18);
    m_list.setOutlineThickness(1);
    m_list.setColour(juce::ListBox::outlineColourId, grey(150));
    addAndMakeVisible(m_field);
    addAndMakeVisible(m_list);
}

void FontChoiceList::setItems(const juce::StringArray& items)
{
    juce::ScopedValueSetter quiet(m_is_showing_choice, true);
    m_items = items;
    m_list.updateContent();
    m_list.repaint();
}

void FontChoiceList::showChoice(const juce::String& text)
{
    juce::ScopedValueSetter quiet(m_is_showing_choice, true);
    m_shown = text;
    m_field.setText(text, false);
    if (int row = m_items.indexOf(text, true); row >= 0)
        m_list.selectRow(row);
    else
        m_list.deselectAllRows();
}

void FontChoiceList::commitTyping()
{
    if (m_field.getText() != m_shown)
        chosen(m_field.getText().trim());
}

void FontChoiceList::selectedRowsChanged(int row)
{
    if (!m_is_showing_choice && row >= 0 && row < m_items.size())
        chosen(juce::String(m_items[row]));
}

void FontChoiceList::paintListBoxItem(int row, juce::Graphics& g, int width, int height, bool is_selected)
{
    if (is_selected)
        g.fillAll(findColour(juce::TextEditor::highlightColourId));
    g.setColour(juce::Colours::black);
    g.setFont(list_font());
    KivLookAndFeel::drawTextFrom(g, m_items[row], 4, width, height);
}

void FontChoiceList::paint(juce::Graphics& g)
{
    g.setColour(juce::Colours::black);
    g.setFont(list_font());
    KivLookAndFeel::drawTextFrom(g, getName(), 0, getWidth(), title_height);
}

void FontChoiceList::resized()
{
    auto area = getLocalBounds().withTrimmedTop(title_height);
    m_field.setBounds(area.removeFromTop(field_height));
    m_list.setBounds(area.withTrimmedTop(2));
}

// ---- the window --------------------------------------------------------------------------------------------------------------

void FontDialog::Content::paint(juce::Graphics& g)
{
    auto sample = getLocalBounds().reduced(margin).removeFromBottom(sample_height);
    g.setColour(juce::Colours::white);
    g.fillRect(sample);
    g.setColour(grey(150));
    g.drawRect(sample);
    g.reduceClipRegion(sample.reduced(1));
    g.setColour(juce::Colours::black);
    g.setFont(sample_font);
    g.drawText(text_of(str_tr("The quick brown fox 0123")), sample, juce::Justification::centred, false);
}

void FontDialog::Content::resized()
{
    auto area = getLocalBounds().reduced(margin).withTrimmedBottom(sample_height + margin);
    const int widths[] { area.getWidth() - 170 - 2 * margin, 100, 70 };
    for (int i = 0; i < getNumChildComponents(); ++i)
        getChildComponent(i)->setBounds(area.removeFromLeft(widths[i] + margin).withWidth(widths[i]));
}

FontDialog::FontDialog(std::function<CommonFont()> font_of_targets)
    : DocumentWindow(text_of(str_tr("Fonts")), grey(230), closeButton, false)
    , m_font_of_targets(std::move(font_of_targets))
{
    styles.setItems(style_names());
    sizes.setItems(juce::StringArray::fromTokens("8 9 10 11 12 13 14 16 18 20 22 24 28 36 48 72", false));
    names.chosen = [this](auto& text) { chooseName(text); };
    styles.chosen = [this](auto& text) { chooseStyle(text); };
    sizes.chosen = [this](auto& text) { chooseSize(text); };
    for (auto* list : { &names, &styles, &sizes })
        m_content.addAndMakeVisible(list);
    setUsingNativeTitleBar(true);
    setAlwaysOnTop(true);
    m_content.setSize(440, 330);
    setContentNonOwned(&m_content, true);
    centreWithSize(getWidth(), getHeight());
}

int FontDialog::getDesktopWindowStyleFlags() const
{
    return DocumentWindow::getDesktopWindowStyleFlags() & ~juce::ComponentPeer::windowAppearsOnTaskbar;
}

void FontDialog::show()
{
    if (!isOnDesktop())
        addToDesktop();
    setVisible(true);
    refresh();
    toFront(true);
}

void FontDialog::hide()
{
    setVisible(false);
    removeFromDesktop();
}

void FontDialog::listNames(bool only_fixed_width)
{
    if (std::exchange(m_lists_only_fixed_width, only_fixed_width) == only_fixed_width)
        return;
    juce::StringArray listed;
    for (auto& name : installed_typefaces())
        if (!only_fixed_width || jfont_name_isfixedwidth(name.c_str()))
            listed.add(text_of(name.c_str()));
    names.setItems(listed);
}

void FontDialog::refresh()
{
    if (!isVisible())
        return;
    auto font = m_font_of_targets();
    auto name = text_of(font.name.value_or(sym::empty)->name);
    int32_t face = font.face.value_or(0);
    listNames(font.wants_fixed_width);
    names.showChoice(name);
    styles.showChoice(font.face ? style_names()[face] : "");
    sizes.showChoice(font.size > 0 ? size_text(*font.size) : "");
    double size = font.size > 0 ? std::min(*font.size, double(sample_height)) : 12;
    m_content.sample_font = make_font(name, face & 1, face & 2, float(size * jgraphics_getfontscale()));
    m_content.repaint();
}

void FontDialog::chooseName(const juce::String& text)
{
    EventScope scope(EventScope::MOUSE, *this);
    if (auto* name = gensym(text.toRawUTF8()); text.isNotEmpty() && name != m_font_of_targets().name)
        object_attr_setsym(sym::kiv->thing, sym::fontpanelfontname, name);
    refresh();
}

void FontDialog::chooseStyle(const juce::String& text)
{
    EventScope scope(EventScope::MOUSE, *this);
    if (int32_t face = style_names().indexOf(text); face >= 0 && face != m_font_of_targets().face)
        object_attr_setlong(sym::kiv->thing, sym::fontpanelfontface, face);
    refresh();
}

void FontDialog::chooseSize(const juce::String& text)
{
    constexpr double least_change = 0.05;
    EventScope scope(EventScope::MOUSE, *this);
    auto typed = kiv::typed_number(text.toStdString(), "pt");
    double size = std::min(typed ? double(atom_getfloat(&*typed)) : 0, largest_font_size);
    auto common = m_font_of_targets().size;
    if (size > 0 && !(common && std::abs(size - *common) <= least_change))
        object_attr_setfloat(sym::kiv->thing, sym::fontpanelfontsize, float(size));
    refresh();
}

// All shortcuts but "Close" are meant for the window that the user worked in before.
bool FontDialog::keyPressed(const juce::KeyPress& key)
{
    if (key.isKeyCode(juce::KeyPress::escapeKey) || command_of_key(key) == sym::close) {
        hide();
        return true;
    }
    SafePointer<FontDialog> self(this);
    auto* window = object_attr_getobj(sym::kiv->thing, sym::activewindow);
    if (!window)
        window = jwind_gettopmost();
    if (!window || !choose_by_key(window, key))
        return false;
    if (self)
        refresh();
    return true;
}
