#include "ui/look/look_and_feel.h"

#include <kiv/attribute.h>

#include "core/atoms/known_symbols.h"
#include "core/text/one_line.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/input/pointer.h"

using juce::Justification;

KivLookAndFeel::KivLookAndFeel()
{
    setColour(juce::PopupMenu::headerTextColourId, Colour(0xff808080));
    setColour(juce::PopupMenu::backgroundColourId, Colour(198, 198, 198).withAlpha(0.95f));
    m_shadow.setShadowProperties({ juce::Colours::black.withAlpha(0.5f), 2, {} });
}

KivLookAndFeel& KivLookAndFeel::instance()
{
    static auto& look = *new KivLookAndFeel;
    return look;
}

juce::Typeface::Ptr KivLookAndFeel::getTypefaceForFont(const Font& font)
{
    auto name = font.getTypefaceName();
    return find_typeface(name == "Sans Serif" ? Font::getDefaultSansSerifFontName() : name, font.isBold(), font.isItalic());
}

juce::Font KivLookAndFeel::systemFont(float size, bool is_bold)
{
    auto* name = object_attr_getsym(sym::kiv->thing, sym::system_fontname);
    return make_font(name && *name->name ? text_of(name->name) : String("Arial"), is_bold, false, size);
}

juce::MouseCursor KivLookAndFeel::getMouseCursorFor(juce::Component& component)
{
    return is_pointer_hidden || is_pointer_resting ? juce::MouseCursor::NoCursor : LookAndFeel_V1::getMouseCursorFor(component);
}

bool KivLookAndFeel::isInActiveWindow(const juce::Component& component)
{
    auto* window = component.findParentComponentOfClass<juce::TopLevelWindow>();
    return window && window->isActiveWindow();
}

// Gradients from one colour to another, down or across.
static juce::ColourGradient down(juce::Colour from, float y1, juce::Colour to, float y2)
{
    return { from, 0, y1, to, 0, y2, false };
}
static juce::ColourGradient across(juce::Colour from, float x1, juce::Colour to, float x2)
{
    return { from, x1, 0, to, x2, 0, false };
}

// ---- buttons ------------------------------------------------------------------------------------------------------------------

void KivLookAndFeel::addRoundedRectangleWithCorners(juce::Path& path, juce::Rectangle<float> area, float corner_size, int corners)
{
    path.addRoundedRectangle(area.getX(), area.getY(), area.getWidth(), area.getHeight(), corner_size, corner_size,
        corners & TOP_LEFT, corners & TOP_RIGHT, corners & BOTTOM_LEFT, corners & BOTTOM_RIGHT);
}

void KivLookAndFeel::drawButtonBackground(Graphics& g, juce::Button& button, const Colour&, bool, bool is_down)
{
    bool joins_left = button.isConnectedOnLeft(), joins_right = button.isConnectedOnRight();
    float width = float(button.getWidth()), height = float(button.getHeight());
    juce::Path shape;
    addRoundedRectangleWithCorners(shape, { 0.5f, 2.5f, joins_right ? width : width - 1, height - 5 }, 3,
        (joins_left ? 0 : TOP_LEFT | BOTTOM_LEFT) | (joins_right ? 0 : TOP_RIGHT | BOTTOM_RIGHT));

    auto top = button.getToggleState() ? grey(250) : grey(202).brighter(0.5f);
    auto bottom = top.darker(0.3f);
    if (is_down)
        std::swap(top, bottom);
    if (!isInActiveWindow(button)) {
        top = top.brighter(0.4f);
        bottom = bottom.brighter(0.4f);
    }
    g.setGradientFill(down(top, 0, bottom, height - 6));
    g.fillPath(shape);
    bool has_keyboard = button.hasKeyboardFocus(false);      // Return presses this one
    g.setColour(has_keyboard ? Colour(70, 136, 197) : Colour(0x4c000000));
    g.strokePath(shape, juce::PathStrokeType(has_keyboard ? 2 : 1));
}

juce::Font KivLookAndFeel::getTextButtonFont(juce::TextButton& button, int height)
{
    return LookAndFeel_V1::getTextButtonFont(button, height);
}

juce::Label* KivLookAndFeel::createSliderTextBox(juce::Slider& slider)
{
    using juce::Label, juce::Slider, juce::TextEditor;
    auto* label = new Label("n", {});
    bool is_in_bar = slider.getSliderStyle() == Slider::LinearBar;
    auto background = slider.findColour(Slider::textBoxBackgroundColourId);
    label->setJustificationType(Justification::centred);
    label->setFont(make_font("Arial", false, false, 14));
    label->setColour(Label::textColourId, slider.findColour(Slider::textBoxTextColourId));
    label->setColour(Label::backgroundColourId, is_in_bar ? juce::Colours::transparentBlack : background);
    label->setColour(Label::outlineColourId, slider.findColour(Slider::textBoxOutlineColourId));
    label->setColour(TextEditor::textColourId, slider.findColour(Slider::textBoxTextColourId));
    label->setColour(TextEditor::backgroundColourId, background.withAlpha(is_in_bar ? 0.7f : 1.0f));
    label->setColour(TextEditor::outlineColourId, slider.findColour(Slider::textBoxOutlineColourId));
    return label;
}

// ---- scroll bars --------------------------------------------------------------------------------------------------------------

bool KivLookAndFeel::useDynamicScrollbars() { return object_attr_getlong(sym::kiv->thing, sym::setscrollbarmode) == 0; }

static juce::ColourGradient track_gradient(bool is_vertical, int thickness)
{
    auto gradient =
        is_vertical ? across(grey(242), 0, grey(239), float(thickness)) : down(grey(242), 0, grey(239), float(thickness));
    gradient.addColour(0.7, grey(253));
    return gradient;
}

void KivLookAndFeel::drawScrollbar(Graphics& g, juce::ScrollBar& bar, int x, int y, int width, int height, bool is_vertical,
    int thumb_start, int thumb_size, bool, bool is_down)
{
    bool is_dynamic = useDynamicScrollbars();
    int inset = is_dynamic ? 2 : 4, thickness = is_dynamic ? 7 : 8;
    juce::Path thumb;
    if (thumb_size >= 1) {
        auto area = is_vertical ? juce::Rectangle(x + inset, thumb_start + 4, thickness, thumb_size - 8)
                                : juce::Rectangle(thumb_start + 4, y + inset, thumb_size - 8, thickness);
        thumb.addRoundedRectangle(area.toFloat(), 4);
    }
    if (is_dynamic) {
        g.setColour(grey(115).withAlpha(is_down ? 0.67f : 0.6f));
        g.fillPath(thumb);
        g.setColour(juce::Colours::white.withAlpha(0.92f));
        g.strokePath(thumb, juce::PathStrokeType(0.4f));
        return;
    }
    g.setGradientFill(track_gradient(is_vertical, is_vertical ? width : height));
    g.fillRect(0, 0, width, height);
    g.setColour(grey(228));
    g.drawLine(0, 0, is_vertical ? 0 : float(width), is_vertical ? float(height) : 0);
    if (bar.getCurrentRange().getLength() < bar.getRangeLimit().getLength()) {
        g.setColour(grey(195));
        g.fillPath(thumb);
    }
}

void KivLookAndFeel::drawScrollbarCorner(Graphics& g, int x, int y, int width, int height)
{
    Graphics::ScopedSaveState saved(g);
    g.setOrigin(x, y);
    juce::Path right, bottom;
    right.addTriangle(0, 0, float(width), 0, float(width), float(height));
    bottom.addTriangle(0, 0, 0, float(height), float(width), float(height));
    g.setGradientFill(track_gradient(true, width));
    g.fillPath(right);
    g.setGradientFill(track_gradient(false, height));
    g.fillPath(bottom);
}

// ---- tips and windows -----------------------------------------------------------------------------------------------------

static juce::TextLayout layout_tip(const juce::String& text, juce::Colour color)
{
    juce::AttributedString words;
    words.setJustification(Justification::left);
    words.append(text, KivLookAndFeel::systemFont(13, false), color);
    juce::TextLayout layout;
    layout.createLayoutWithBalancedLineLengths(words, 400);
    return layout;
}

juce::Rectangle<int> KivLookAndFeel::getTooltipBounds(const String& text, juce::Point<int> mouse, juce::Rectangle<int> screen)
{
    auto layout = layout_tip(text, juce::Colours::black);
    int width = int(layout.getWidth()) + 8, height = int(layout.getHeight()) + 4;
    int x = mouse.x > screen.getCentreX() ? mouse.x - (width + 12) : mouse.x + 24;
    int y = mouse.y > screen.getCentreY() ? mouse.y - (height + 6) : mouse.y + 6;
    return juce::Rectangle(x, y, width, height).constrainedWithin(screen);
}

void KivLookAndFeel::drawTooltip(Graphics& g, const String& text, int width, int height)
{
    g.fillAll(findColour(juce::TooltipWindow::backgroundColourId));
    auto layout = layout_tip(text, findColour(juce::TooltipWindow::textColourId));
    auto area = juce::Rectangle(width, height).toFloat();
    layout.draw(g, area.withSizeKeepingCentre(layout.getWidth(), layout.getHeight()));
}

void KivLookAndFeel::drawResizableWindowBorder(
    Graphics& g, int width, int height, const juce::BorderSize<int>& border, juce::ResizableWindow&)
{
    float thickness = float(border.getTop());
    g.setColour(Colour(0xff555555));
    g.drawRoundedRectangle(thickness / 2, thickness / 2, float(width) - thickness, float(height) - thickness, 15, thickness);
}

// ---- lists and bars -------------------------------------------------------------------------------------------------------

void KivLookAndFeel::drawHeaderGradient(Graphics& g, int width, int height, bool is_highlighted, bool has_bottom_line)
{
    auto shade = [=](Colour color) { return is_highlighted ? color.darker(0.4f) : color; };
    auto gradient = down(shade({ 236, 237, 250 }), 0, shade({ 189, 192, 212 }), float(height - 1));
    gradient.addColour(0.5, shade({ 225, 228, 243 }));
    gradient.addColour(0.51, shade({ 219, 221, 239 }));
    g.setGradientFill(gradient);
    g.fillAll();
    g.setColour(shade(grey(153)));
    g.fillRect(0, 0, width, 1);
    if (has_bottom_line)
        g.fillRect(0, height - 1, width, 1);
}

juce::Path KivLookAndFeel::disclosureTriangle(int height, bool is_open)
{
    float c = float(height) * 0.5f;
    juce::Path triangle;
    if (is_open)
        triangle.addTriangle(9, c - 4, 13.5f, c + 4, 18, c - 4);
    else
        triangle.addTriangle(10, c - 4.5f, 17, c, 10, c + 4.5f);
    return triangle;
}

void KivLookAndFeel::drawDisclosureTriangle(Graphics& g, Colour color, int height, bool is_open)
{
    g.setColour(color);
    g.fillPath(disclosureTriangle(height, is_open));
}

void KivLookAndFeel::drawTextFrom(Graphics& g, const String& text, int x, int width, int height)
{
    g.drawText(text, x, 0, width - x, height, Justification::centredLeft, true);
}

void KivLookAndFeel::drawListSectionHeader(Graphics& g, int width, int height, bool is_highlighted, const String& title,
    bool has_triangle, bool is_open, const String& count, bool has_bottom_line, const Font& font)
{
    drawHeaderGradient(g, width, height, is_highlighted, has_bottom_line);
    auto color = is_highlighted ? juce::Colours::white : grey(60);
    if (has_triangle)
        drawDisclosureTriangle(g, color, height, is_open);
    g.setColour(color);
    g.setFont(font);
    int title_x = has_triangle ? 23 : 4;
    drawTextFrom(g, title, title_x, width, height);
    int count_x = width - font.getStringWidth(count) - 5;
    if (is_open && count.isNotEmpty() && count_x > title_x + font.getStringWidth(title))
        drawTextFrom(g, count, count_x, width, height);
}

void KivLookAndFeel::drawListItemRow(const juce::Image& icon, Graphics& g, int width, int height, bool is_selected,
    bool is_alternate, const String& name, const String& description, const Font& font)
{
    g.setColour(is_selected ? Colour(70, 136, 197) : is_alternate ? juce::Colours::white : Colour(243, 246, 249));
    g.fillRect(0, 0, width, height);
    g.setColour(is_selected ? juce::Colours::white : grey(60));
    if (icon.isValid())
        g.drawImageAt(icon, 12, 4);
    auto bold = font.boldened();
    g.setFont(bold);
    drawTextFrom(g, name, 36, width, height);
    if (description.isEmpty())
        return;
    g.setFont(font.withStyle(Font::plain));
    drawTextFrom(g, " - " + description, 36 + bold.getStringWidth(name), width, height);
}

// Cuts a text in the middle when it is wider.
static juce::String fitted(const juce::String& text, const juce::Font& font, int width)
{
    int full_width = font.getStringWidth(text);
    if (full_width <= width)
        return text;
    auto cut = [&](int kept) { return text.substring(0, kept - kept / 3) + text_of("…") + text.getLastCharacters(kept / 3); };
    int kept = text.length() * width / full_width;
    while (kept > 0 && font.getStringWidth(cut(kept)) > width)
        --kept;
    return cut(kept);
}

void KivLookAndFeel::drawFileBrowserRow(Graphics& g, int width, int height, const juce::File& file, const String& name,
    juce::Image* icon, const String& size, const String& time, bool is_folder, bool is_selected, int row,
    juce::DirectoryContentsDisplayComponent& list)
{
    constexpr int icon_width = 32, narrow = 450;      // only wider lists show sizes and times, beside the names of files
    int name_end = width > narrow && !is_folder ? width * 7 / 10 : width;
    auto shown = fitted(text_of(on_one_line(name.toStdString())), Font(float(height) * 0.7f), name_end - icon_width);
    LookAndFeel_V1::drawFileBrowserRow(g, width, height, file, shown, icon, size, time, is_folder, is_selected, row, list);
}

void KivLookAndFeel::drawBarBackground(Graphics& g, int width, int height, bool is_vertical, bool is_active)
{
    auto light = grey(is_active ? 202 : 232), dark = light.darker(is_active ? 0.25f : 0.1f);
    g.setGradientFill(is_vertical ? across(light, 0, dark, float(width - 1)) : down(light, 0, dark, float(height - 1)));
    g.fillAll();
}

void KivLookAndFeel::drawStatusBarBackground(Graphics& g, int width, int height, bool is_active)
{
    g.fillAll(grey(is_active ? 202 : 232));
    g.setColour(Colour(0x4c000000));
    for (float y : { 0.5f, float(height) - 0.5f })
        g.fillRect(0.5f, y, float(width - 1), 0.5f);
}
