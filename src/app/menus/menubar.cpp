#include "app/menus/menubar.h"

#include <kiv/translation.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "app/keys/accelerators.h"
#include "app/kiv/kiv_menus.h"
#include "app/lifecycle/waiting.h"
#include "app/menus/menu_dispatch.h"
#include "app/menus/navigation_keys.h"
#include "app/menus/shortcut_watcher.h"
#include "app/services/to_shown.h"
#include "core/atoms/known_symbols.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"

namespace {

std::vector<WindowMenuBar*> bars;

// To bring one menu up to date may fill others anew, so this comes before any of them is shown.
void update_with_submenus(const t_sysmenu& menu)
{
    for (auto& item : std::vector(menu.items))
        if (auto submenu = item.submenu.lock())
            update_with_submenus(*submenu);
    kiv_updatemenu(const_cast<t_sysmenu*>(&menu));
}

juce::PopupMenu shown_menu(const t_sysmenu& menu);

juce::PopupMenu::Item shown_item(const SysmenuItem& item)
{
    auto text = without_marks(item.text);
    juce::PopupMenu::Item shown(text.upToFirstOccurrenceOf("\t", false, false));
    shown.shortcutKeyDescription = text.fromFirstOccurrenceOf("\t", false, false);
    shown.itemID = item.id;
    shown.isEnabled = item.is_enabled;
    shown.isTicked = item.is_checked;
    if (auto submenu = item.submenu.lock()) {
        shown.subMenu = std::make_unique<juce::PopupMenu>(shown_menu(*submenu));
        shown.isEnabled &= shown.subMenu->getNumItems() > 0;
    }
    return shown;
}

juce::PopupMenu shown_menu(const t_sysmenu& menu)
{
    juce::PopupMenu popup;
    for (auto& item : menu.items)
        if (item.is_separator)
            popup.addSeparator();
        else
            popup.addItem(shown_item(item));
    return popup;
}

// How far the middle of an item lies below the upper edge of its menu; 0 when there is none.
int middle_of_item(const juce::PopupMenu& menu, int32_t id)
{
    int top = 0;
    for (juce::PopupMenu::MenuItemIterator i(menu); id != 0 && i.next();) {
        auto& item = i.getItem();
        int width = 0, height = 0;
        juce::LookAndFeel::getDefaultLookAndFeel().getIdealPopupMenuItemSize(item.text, item.isSeparator, 0, width, height);
        if (item.itemID == id)
            return top + height / 2;
        top += height;
    }
    return 0;
}

int32_t show_popup(const t_sysmenu& menu, int32_t x, int32_t y, int32_t at_point)
{
    if (!has_display())
        return 0;
    auto popup = popup_from(menu);
    y -= middle_of_item(popup, at_point);
    return wait_for_choice(popup, juce::PopupMenu::Options().withTargetScreenArea({ x, y, 1, 1 }));
}

void show_bar(const t_sysmenu&)
{
    for (auto* bar : bars)
        bar->menusChanged();
}

t_sysmenu* help_menu()
{
    auto* menu = jmenu_lookup(sym::helpmenu);
    return menu ? menu->native : nullptr;
}

}

juce::PopupMenu popup_from(const t_sysmenu& menu)
{
    update_with_submenus(menu);
    return shown_menu(menu);
}

// ---- keys ----------------------------------------------------------------------------------------------------------------

static PressedKey pressed(const juce::KeyPress& key)
{
    auto modifiers = key.getModifiers();
    int code = key.getKeyCode(), function = code - juce::KeyPress::F1Key + 1;
    bool is_function = function >= 1 && function <= 35;
    return { is_function                        ? 0
            : code == juce::KeyPress::deleteKey ? int32_t(JSHORTCUT_KEY_DELETE)
                                                : code,
        is_function ? function : 0,
        (modifiers.isShiftDown() ? JSHORTCUT_SHIFT : 0) | (modifiers.isAltDown() ? JSHORTCUT_ALT : 0)
            | (modifiers.isCtrlDown() ? JSHORTCUT_CONTROL : 0) };
}

t_symbol* command_of_key(const juce::KeyPress& key)
{
    auto* item = accelerated_entry(pressed(key));
    return item && item->command ? item->command->name : nullptr;
}

bool choose_by_key(t_object* window, const juce::KeyPress& key)
{
    auto* item = accelerated_entry(pressed(key));
    if (!item)
        return std::ranges::any_of(bars, [&](auto* bar) { return bar->openByKey(window, key); });
    int32_t id = item->id;
    {
        MenuTarget target(window);
        // The key of the documentation's home page may mean the page of what is selected.
        if (item->command && item->command->name == sym::docintro && to_shown::helpkey(MenuTarget::owner()))
            return true;
        kiv_updatemenu(item->menu->native);
    }
    item = jcommand_menuitem_fromid(id);
    return item && is_enabled(*item) && jmenu_process(id, window) == 0;
}

// ---- the bar -------------------------------------------------------------------------------------------------------------

WindowMenuBar::WindowMenuBar(t_object* window)
    : m_window(window)
{
    watch_shortcuts();
    bars.push_back(this);
}

// JUCE leaves a menu on the screen whose bar has gone.
WindowMenuBar::~WindowMenuBar()
{
    std::erase(bars, this);
    if (m_is_open)
        juce::PopupMenu::dismissAllActiveMenus();
}

void WindowMenuBar::menusChanged()
{
    menuItemsChanged();
    if (m_bar)
        fit(*m_bar);
}

void WindowMenuBar::fit(juce::MenuBarComponent& bar)
{
    m_bar = &bar;
    auto& look = bar.getLookAndFeel();
    auto width_of = [&](const juce::String& name) { return look.getMenuBarItemWidth(bar, 0, name); };
    auto& menus = sysmenu_bar()->items;
    std::vector<int> widths;
    for (auto& menu : menus)
        widths.push_back(width_of(without_marks(menu.text)));
    int left = bar.getWidth(), shown = 0;
    bool all_fit = std::accumulate(widths.begin(), widths.end(), 0) <= left;
    for (left -= all_fit ? 0 : width_of(">>"); shown < int(widths.size()) && left >= widths[size_t(shown)]; ++shown)
        left -= widths[size_t(shown)];
    if (shown != std::exchange(m_shown, all_fit ? INT_MAX : shown))
        menuItemsChanged();
}

bool WindowMenuBar::openByKey(t_object* window, const juce::KeyPress& key)
{
    if (window != m_window || !m_bar || !key.getModifiers().isAltDown())
        return false;
    auto& menus = sysmenu_bar()->items;
    auto found = std::ranges::find_if(menus, [&](auto& menu) { return is_chosen_by(without_marks(menu.text), key); });
    if (found == menus.end())
        return false;
    m_bar->showMenu(std::min(int(found - menus.begin()), m_shown));
    return true;
}

juce::StringArray WindowMenuBar::getMenuBarNames()
{
    juce::StringArray names;
    for (auto& menu : sysmenu_bar()->items) {
        if (names.size() == m_shown) {
            names.add(">>");
            break;
        }
        names.add(without_marks(menu.text));
    }
    return names;
}

juce::PopupMenu WindowMenuBar::getMenuForIndex(int index, const juce::String&)
{
    handleMenuBarActivate(true);      // JUCE tells the listeners only of the first menu that opens, not of one beside it
    MenuTarget target(m_window);
    auto menus = sysmenu_bar()->items;
    if (size_t(index) >= menus.size())
        return {};
    juce::PopupMenu popup;
    if (index == m_shown) {
        t_sysmenu rest;
        rest.items.assign(menus.begin() + index, menus.end());
        popup = popup_from(rest);
    } else if (auto menu = menus[size_t(index)].submenu.lock()) {
        popup = popup_from(*menu);
    }
    if (popup.getNumItems() == 0)
        popup.addItem(-1, text_of(str_tr("(empty)")), false);      // JUCE never learns that a menu without items has closed
    return popup;
}

void WindowMenuBar::menuItemSelected(int id, int) { jmenu_process(id, m_window); }

void sysmenu_init() { sysmenu_hooks = { show_popup, show_bar, help_menu }; }
