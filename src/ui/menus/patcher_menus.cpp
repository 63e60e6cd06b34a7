// The popup menus that patchers and boxes open through hooks.
#include <kiv/attribute.h>
#include <kiv/menus.h>
#include <kiv/parameter.h>
#include <kiv/popupmenu.h>
#include <kiv/window.h>

#include <memory>

#include "core/atoms/known_symbols.h"
#include "patcher/hooks.h"
#include "ui/menus/popup_menu.h"
#include "ui/ui.h"

namespace {

struct MenuDeleter {
    void operator()(t_jpopupmenu* menu) const { jpopupmenu_destroy(menu); }
};
using Menu = std::unique_ptr<t_jpopupmenu, MenuDeleter>;

// Numbers the items from 1; "---" is a separator and has none.
Menu menu_of(const std::vector<std::string>& items, const char* checks = nullptr)
{
    Menu menu(jpopupmenu_create());
    int32_t number = 0;
    for (size_t i = 0; i < items.size(); ++i)
        if (items[i] == "---")
            jpopupmenu_addseperator(menu.get());
        else
            jpopupmenu_additem(menu.get(), ++number, items[i].c_str(), nullptr, checks && checks[i], 0, nullptr);
    return menu;
}

void use_system_font(t_jpopupmenu* menu, double size)
{
    auto* program = sym::kiv->thing;
    auto* name = object_attr_get(program, sym::system_fontname) ? object_attr_getsym(program, sym::system_fontname) : sym::Arial;
    auto* font = jfont_create(name->name, 0, 0, size);
    jpopupmenu_setfont(menu, font);
    jfont_destroy(font);
}

}

void patchermenus_init()
{
    patcher_hooks.choose_from_menu = [](const std::vector<std::string>& items, int32_t x, int32_t y) {
        auto menu = menu_of(items);
        jpopupmenu_setdefaultlook(menu.get(), 0, 12);
        return jpopupmenu_popup(menu.get(), x, y, 0);
    };
    patcher_hooks.show_box_menu = [](t_jbox* b, void* view, const std::vector<std::string>& items, const char* checks) {
        t_jrgba text, background, selection;
        object_parameter_color_get(b, sym::control_fg, &text);
        object_parameter_color_get(b, sym::control_text_bg, &background);
        object_parameter_color_get(b, sym::selection, &selection);
        auto menu = menu_of(items, checks);
        use_system_font(menu.get(), 10.5);
        jpopupmenu_setcolors(menu.get(), text, background, text, selection);
        return jpopupmenu_popup_nearbox(menu.get(), b, static_cast<t_object*>(view), 0);
    };
    patcher_hooks.next_untitled = jwind_nextuntitled;
}
