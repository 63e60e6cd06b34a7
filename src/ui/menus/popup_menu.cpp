#include "ui/menus/popup_menu.h"

#include <kiv/jbox.h>
#include <kiv/patcherview.h>

#include "app/lifecycle/waiting.h"
#include "graphics/drawing/context.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "graphics/images/surface.h"

using juce::PopupMenu;

static constexpr t_jrgba text_color { 0.88, 0.88, 0.88, 1 }, background_color { 0.3, 0.3, 0.3, 1 }, lit_text_color { 1, 1, 1, 1 },
    lit_background_color { 0.4, 0.4, 0.4, 1 };

// ---- who hears of the lit item --------------------------------------------------------------------------------------------

namespace {

// Items are drawn lit and unlit in any order, so the listener is notified only after all have been drawn.
class HighlightNotifier : public juce::AsyncUpdater {
public:
    void set(HighlightCallback callback, void* data)
    {
        m_callback = callback;
        m_data = data;
        m_lit = m_notified = {};
        cancelPendingUpdate();
    }
    void itemDrawn(const PopupMenu::Item& item, bool is_lit)
    {
        if (!m_callback || is_lit == (item.itemID == m_lit.itemID && item.text == m_lit.text))
            return;
        m_lit = is_lit ? item : PopupMenu::Item();
        triggerAsyncUpdate();
    }

private:
    void handleAsyncUpdate() override
    {
        if (!m_callback || (m_lit.itemID == m_notified.itemID && m_lit.text == m_notified.text))
            return;
        m_notified = m_lit;
        bool is_any = m_notified.text.isNotEmpty() || m_notified.itemID != 0;
        m_callback(m_data, m_notified.text.toRawUTF8(), m_notified.itemID, is_any && m_notified.isEnabled, m_notified.isTicked,
            m_notified.isSeparator, m_notified.customComponent.get());
    }

    HighlightCallback m_callback = nullptr;
    void* m_data = nullptr;
    PopupMenu::Item m_lit, m_notified;
};

}

void jpopupmenu_sethighlightcallback(HighlightCallback callback, void* data)
{
    static auto& notifier = *new HighlightNotifier;
    notifier.set(callback, data);
    KivLookAndFeel::menu_item_drawn = [](const PopupMenu::Item& item, bool is_lit) { notifier.itemDrawn(item, is_lit); };
}

// ---- looks ----------------------------------------------------------------------------------------------------------------

JPopupMenuLookAndFeel& t_jpopupmenu::own_look()
{
    if (!look) {
        look = std::make_unique<JPopupMenuLookAndFeel>();
        menu.setLookAndFeel(look.get());
    }
    return *look;
}

static juce::Font usual_font(double size)
{
    return KivLookAndFeel::systemFont(float((size == 0 ? 10.5 : size) * jgraphics_getfontscale()), true);
}

void jpopupmenu_setfont(t_jpopupmenu* menu, t_jfont* font) noexcept
{
    if (menu && font)
        menu->own_look().menu_font = font->font;
}

void jpopupmenu_setcolors(
    t_jpopupmenu* menu, t_jrgba text, t_jrgba background, t_jrgba highlightedtext, t_jrgba highlightedbackground) noexcept
{
    if (!menu)
        return;
    auto& look = menu->own_look();
    look.setColour(PopupMenu::textColourId, color_of(text));
    look.setColour(PopupMenu::backgroundColourId, color_of(background));
    look.setColour(PopupMenu::highlightedTextColourId, color_of(highlightedtext));
    look.setColour(PopupMenu::highlightedBackgroundColourId, color_of(highlightedbackground));
}

void jpopupmenu_setlookcolour(t_jpopupmenu* menu, const t_jrgba* color)
{
    menu->own_look().setColour(PopupMenu::headerTextColourId, color_of(*color));
}

std::unique_ptr<JPopupMenuLookAndFeel> jpopupmenu_makedefaultlook(PopupMenu& menu, double size)
{
    auto look = std::make_unique<JPopupMenuLookAndFeel>();
    look->setColour(PopupMenu::backgroundColourId, color_of(background_color));
    look->setColour(PopupMenu::textColourId, color_of(text_color));
    look->setColour(PopupMenu::headerTextColourId, color_of(text_color));
    look->setColour(PopupMenu::highlightedBackgroundColourId, color_of(lit_background_color));
    look->setColour(PopupMenu::highlightedTextColourId, color_of(lit_text_color));
    look->menu_font = usual_font(size);
    menu.setLookAndFeel(look.get());
    return look;
}

void jpopupmenu_setdefaultlook(t_jpopupmenu* menu, int32_t padding, double size)
{
    jpopupmenu_setcolors(menu, text_color, background_color, lit_text_color, lit_background_color);
    auto& look = menu->own_look();
    look.menu_font = usual_font(size);
    if (padding) {
        look.popupMenuItemHeightFactor = 1.4;
        look.popupMenuItemBorder = padding;
    }
}

// ---- items ----------------------------------------------------------------------------------------------------------------

t_jpopupmenu* jpopupmenu_create() noexcept
{
    display_init();
    return new t_jpopupmenu;
}

void jpopupmenu_destroy(t_jpopupmenu* menu) noexcept { delete menu; }

void jpopupmenu_clear(t_jpopupmenu* menu) noexcept
{
    if (menu)
        menu->menu.clear();
}

void jpopupmenu_additem(t_jpopupmenu* menu, int32_t itemid, const char* text, const t_jrgba* textcolor, int32_t checked,
    int32_t disabled, t_jsurface* icon) noexcept
{
    if (!menu)
        return;
    PopupMenu::Item item(text_of(text));
    item.itemID = itemid;
    item.isTicked = checked != 0;
    item.isEnabled = disabled == 0;
    if (textcolor)
        item.colour = color_of(*textcolor);
    if (icon && icon->image.isValid())
        item.image = std::make_unique<juce::DrawableImage>(icon->image);
    menu->menu.addItem(std::move(item));
}

void jpopupmenu_addsubmenu(t_jpopupmenu* menu, const char* text, t_jpopupmenu* submenu, int32_t disabled) noexcept
{
    if (menu && submenu)
        menu->menu.addSubMenu(text_of(text), submenu->menu, disabled == 0);
}

void jpopupmenu_addseperator(t_jpopupmenu* menu) noexcept
{
    if (menu)
        menu->menu.addSeparator();
}

void jpopupmenu_addownerdrawitem(t_jpopupmenu*, ...) noexcept { }
void jpopupmenu_addheader(t_jpopupmenu* menu, const char* text) { menu->menu.addSectionHeader(text_of(text)); }

// ---- showing --------------------------------------------------------------------------------------------------------------

static int32_t show(t_jpopupmenu* menu, juce::Rectangle<int> area, int32_t default_item = 0)
{
    if (!menu || !has_display())
        return 0;
    return wait_for_choice(menu->menu, PopupMenu::Options().withTargetScreenArea(area).withItemThatMustBeVisible(default_item));
}

static juce::Rectangle<int> screen_area_of(t_object* box, t_object* view)
{
    t_rect rect {};
    jbox_get_rect_for_view(reinterpret_cast<t_jbox*>(box), view, &rect);
    int32_t x = 0, y = 0;
    patcherview_canvas_to_screen(view, rect.x, rect.y, &x, &y);
    return { x, y, int(rect.width), int(rect.height) };
}

int32_t jpopupmenu_popup(t_jpopupmenu* menu, double x, double y, int32_t defitemid) noexcept
{
    return show(menu, { jgraphics_round(x), jgraphics_round(y), 1, 1 }, defitemid);
}

int32_t jpopupmenu_popup_nearbox(t_jpopupmenu* menu, t_object* box, t_object* view, int32_t defitemid) noexcept
{
    return show(menu, screen_area_of(box, view), defitemid);
}

int32_t jpopupmenu_popup_atrect(t_jpopupmenu* menu, double x, double y, double width, double height)
{
    return show(menu, rounded({ x, y, width, height }));
}

int32_t jpopupmenu_popup_forbox(t_object* view, t_jpopupmenu* menu, t_object* box)
{
    auto area = screen_area_of(box, view);
    if (auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForPoint(area.getPosition()))
        area.setBottom(std::max(area.getY(), display->userArea.getBottom()));
    return show(menu, area);
}

int32_t jpopupmenu_closeall() noexcept
{
    return juce::MessageManager::getInstanceWithoutCreating() && PopupMenu::dismissAllActiveMenus();
}
