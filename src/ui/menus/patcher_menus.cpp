// The popup menus that patchers and boxes open through hooks.
#include <kiv/attribute.h>
#include <kiv/menus.h>
#include <kiv/parameter.h>
#include <kiv/popupmenu.h>
#include <kiv/window.h>

#include <memory>

#include "core/atoms/known_symbols.h"
#include "patcher/hooks.h"
#include "ui/ui.h"

namespace {

struct MenuDeleter {
    void operator()(t_jpopupmenu* menu) const { jpopupmenu_destroy(menu); }
};
using Menu = std::unique_ptr<t_jpopupmenu, MenuDeleter>;

// Numbers the items from 1; "---" is a separator and has none.
Menu menu_of(const std::vector<std::string>& items, double font_size, const char* checks = nullptr)
{
    Menu menu(jpopupmenu_create());
    auto* program = sym::kiv->thing;
    auto* name =
        object_attr_get(program, sym::system_fontname) ? object_attr_getsym(program, sym::system_fontname) : gensym("Arial");
    auto* font = jfont_create(name->name, 0, 0, font_size);
    jpopupmenu_setfont(menu.get(), font);
    jfont_destroy(font);
    int32_t number = 0;
    for (size_t i = 0; i < items.size(); ++i)
        if (items[i] == "---")
            jpopupmenu_addseperator(menu.get());
        else
            jpopupmenu_additem(menu.get(), ++number, items[i].c_str(), nullptr, checks && checks[i], 0, nullptr);
    return menu;
}

}

void patchermenus_init()
{
    patcher_hooks.choose_from_menu = [](const std::vector<std::string>& items, int32_t x, int32_t y) {
        return jpopupmenu_popup(menu_of(items, 12).get(), x, y, 0);
    };
    patcher_hooks.show_box_menu = [](t_jbox* b, void* view, const std::vector<std::string>& items, const char* checks) {
        t_jrgba text, background, selection;
        object_parameter_color_get(b, sym::control_fg, &text);
        object_parameter_color_get(b, sym::control_text_bg, &background);
        object_parameter_color_get(b, sym::selection, &selection);
        auto menu = menu_of(items, 10.5, checks);
        jpopupmenu_setcolors(menu.get(), text, background, text, selection);
        return jpopupmenu_popup_nearbox(menu.get(), b, static_cast<t_object*>(view), 0);
    };
    patcher_hooks.next_untitled = jwind_nextuntitled;
}
