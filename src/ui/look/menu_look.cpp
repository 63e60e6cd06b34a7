// How popup menus look.
#include "app/menus/navigation_keys.h"
#include "graphics/text/typeface.h"
#include "ui/look/look_and_feel.h"
#include <cmath>

using juce::Justification;
using juce::PopupMenu;

juce::Font KivLookAndFeel::getPopupMenuFont() { return systemFont(14, true); }

int KivLookAndFeel::getMenuWindowFlags()
{
    return juce::ComponentPeer::windowHasDropShadow | juce::ComponentPeer::windowIsSemiTransparent;
}

namespace {

// The press that opens a menu chooses only when the pointer has moved meanwhile. JUCE chooses the item that is lit when a press ends, so
// none is while it looks.
struct OpeningPress : juce::MouseListener {
    juce::Component::SafePointer<juce::Component> menu;

    void mouseUp(const juce::MouseEvent& event) override
    {
        using Action = juce::AccessibilityActionType;
        juce::Desktop::getInstance().removeGlobalMouseListener(this);
        auto* handler = menu && !event.source.hasMovedSignificantlySincePressed() ? menu->getAccessibilityHandler() : nullptr;
        auto* lit = handler ? handler->getChildFocus() : nullptr;
        if (!lit || !lit->getActions().invoke(Action::toggle))
            return;
        auto& item = lit->getComponent();
        item.setInterceptsMouseClicks(false, false);
        juce::MessageManager::callAsync([item = juce::Component::SafePointer(&item)] {
            if (auto* again = item ? item->getAccessibilityHandler() : nullptr) {
                item->setInterceptsMouseClicks(true, true);
                again->getActions().invoke(Action::focus);
            }
        });
    }
};

}

void KivLookAndFeel::preparePopupMenuWindow(juce::Component& window)
{
    static auto& press = *new OpeningPress;
    heed_navigation_keys(window);
    if (juce::ModifierKeys::currentModifiers.isAnyMouseButtonDown()) {
        press.menu = &window;
        juce::Desktop::getInstance().addGlobalMouseListener(&press);      // after the menu itself, and so told before it
    }
}

void KivLookAndFeel::drawPopupMenuBackground(Graphics& g, int width, int height)
{
    if (toolbarMenuStyle) {
        auto light = grey(202);
        g.setGradientFill({ light, 0, 0, light.darker(0.3f), 0, float(g.getClipBounds().getHeight() - 1), false });
        g.fillAll();
        return;
    }
    g.setColour(findColour(PopupMenu::backgroundColourId));
    g.fillRoundedRectangle(0, 0, float(width), float(height), 3);
}

static void draw_separator(juce::Graphics& g, float width, float y)
{
    g.setColour(juce::Colour(0x33000000));
    g.drawLine(5.5f, y, width - 5.5f, y);
    g.setColour(juce::Colour(0x66ffffff));
    g.drawLine(5.5f, y + 1, width - 5.5f, y + 1);
}

static void underline_navigation_key(juce::Graphics& g, const juce::String& text, float left, float middle)
{
    int index = marked_index(text);
    if (index < 0)
        return;
    auto font = g.getCurrentFont();
    auto x = [&](int letters) { return std::round(left + font.getStringWidthFloat(text.substring(0, letters))); };
    g.fillRect(x(index), std::round(middle - font.getHeight() / 2 + font.getAscent()) + 1, x(index + 1) - x(index), 1.0f);
}

void KivLookAndFeel::drawPopupMenuItem(Graphics& g, const juce::Rectangle<int>& area, bool is_separator, bool is_active,
    bool is_highlighted, bool is_ticked, bool has_submenu, const String& text, const String& shortcut, const juce::Drawable* icon,
    const Colour* own_color)
{
    Graphics::ScopedSaveState saved(g);
    g.setOrigin(area.getPosition());
    int width = area.getWidth(), height = area.getHeight();
    float middle = float(height) * 0.5f;
    if (is_separator)
        return draw_separator(g, float(width), middle);

    auto color = own_color ? *own_color : findColour(PopupMenu::textColourId);
    if (is_highlighted) {
        auto background = findColour(PopupMenu::highlightedBackgroundColourId);
        g.setGradientFill({ background, 0, 0, background.darker(0.3f), 0, float(height - 2), false });
        g.fillRect(1, 1, width - 2, height - 2);
        color = findColour(PopupMenu::highlightedTextColourId);
    }
    float opacity = is_active ? 1.0f : 0.3f;
    g.setColour(is_active ? color : color.withAlpha(opacity));
    auto menu_font = getPopupMenuFont();
    auto font = menu_font.withHeight(std::min(menu_font.getHeight(), float(height) / 1.3f));
    g.setFont(font);

    int border = popupMenuItemBorder ? popupMenuItemBorder : height;
    if (icon) {
        icon->drawWithin(g, juce::Rectangle(2, 2, border - 4, height - 4).toFloat(),
            juce::RectanglePlacement::centred | juce::RectanglePlacement::onlyReduceInSize, opacity);
    } else if (is_ticked) {
        auto tick = getTickShape(1);
        float size = font.getAscent();
        g.fillPath(tick, tick.getTransformToScaleToFit(2, middle - size / 2, float(border - 4), size, true));
    }
    g.drawFittedText(text, border, 0, width - border - 4, height, Justification::centredLeft, 1, 0.7f);
    underline_navigation_key(g, text, float(border), middle);
    if (shortcut.isNotEmpty()) {
        auto small = font.withHeight(font.getHeight() * 0.75f);
        small.setHorizontalScale(0.95f);
        g.setFont(small);
        g.drawText(shortcut, border, 0, width - border - 8, height, Justification::centredRight, true);
    }
    if (has_submenu) {
        float arrow = 0.6f * menu_font.getAscent(), x = float(width) - float(height) * 0.6f;
        juce::Path triangle;
        triangle.addTriangle(x, middle - arrow / 2, x, middle + arrow / 2, x + arrow * 0.6f, middle);
        g.fillPath(triangle);
    }
}

void KivLookAndFeel::drawPopupMenuItemWithOptions(Graphics& g, const juce::Rectangle<int>& area, bool is_highlighted,
    const PopupMenu::Item& item, const PopupMenu::Options& options)
{
    LookAndFeel_V1::drawPopupMenuItemWithOptions(g, area, is_highlighted, item, options);
    if (menu_item_drawn)
        menu_item_drawn(item, is_highlighted);
}

void KivLookAndFeel::getIdealPopupMenuItemSize(
    const String& text, bool is_separator, int standard_height, int& width, int& height)
{
    if (is_separator) {
        width = 50;
        height = standard_height > 0 ? standard_height / 2 : 10;
        return;
    }
    auto font = getPopupMenuFont();
    if (standard_height > 0 && font.getHeight() > float(standard_height) / 1.5f)
        font.setHeight(float(standard_height) / 1.5f);
    height = standard_height > 0 ? standard_height : juce::roundToInt(font.getHeight() * popupMenuItemHeightFactor);
    width = font.getStringWidth(text) + 2 * (popupMenuItemBorder ? popupMenuItemBorder : height);
}

void KivLookAndFeel::drawMenuBarBackground(Graphics& g, int width, int height, bool, juce::MenuBarComponent& bar)
{
    drawBarBackground(g, width, height, false, isInActiveWindow(bar));
}

juce::Font KivLookAndFeel::getMenuBarFont(juce::MenuBarComponent&, int, const String&) { return systemFont(14, false); }
