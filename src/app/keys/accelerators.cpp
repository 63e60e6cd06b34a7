#include "app/keys/accelerators.h"

#include <algorithm>
#include <vector>

#include "app/menus/menu_model.h"

namespace {

std::vector<int32_t> accelerators;      // the ids of entries

bool is_letter(int32_t c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
int32_t capital(int32_t c) { return is_letter(c) ? c & ~0x20 : c; }

// Shift counts only for letters: whether another character needs it depends on the keyboard.
bool matches(const t_jshortcut& shortcut, const PressedKey& key)
{
    if (shortcut.kind == JSHORTCUT_NONE)
        return false;
    bool is_function = shortcut.kind == JSHORTCUT_FUNCTION;
    bool is_sign = !is_function && shortcut.key != JSHORTCUT_KEY_DELETE && !is_letter(shortcut.key);
    int32_t wanted = shortcut.modifiers | (is_function ? 0 : JSHORTCUT_CONTROL);
    int32_t compared = is_sign ? ~JSHORTCUT_SHIFT : ~0;
    return (wanted & compared) == (key.modifiers & compared)
        && (is_function ? shortcut.function_key == key.function_key
                        : key.function_key == 0 && capital(shortcut.key) == capital(key.character));
}

bool shows(const t_sysmenu& shown, const t_sysmenu* wanted)
{
    return &shown == wanted || std::ranges::any_of(shown.items, [=](auto& item) {
        auto submenu = item.submenu.lock();
        return submenu && shows(*submenu, wanted);
    });
}

}

void jcommand_buildaccelerators()
{
    accelerators.clear();
    for (auto* item : registered_entries())
        if (item->shortcut.key && item->shortcut.kind != JSHORTCUT_NONE)
            accelerators.push_back(item->id);
}

t_jmenuitem* accelerated_entry(const PressedKey& key)
{
    t_jmenuitem* hidden = nullptr;
    for (int32_t id : accelerators) {
        auto* item = jcommand_menuitem_fromid(id);
        if (!item || !matches(item->shortcut, key))      // another entry may have the id by now
            continue;
        if (item->menu && shows(*sysmenu_bar(), item->menu->native))
            return item;
        if (!hidden)
            hidden = item;
    }
    return hidden;
}
