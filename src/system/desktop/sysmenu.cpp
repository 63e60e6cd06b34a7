#include "system/desktop/sysmenu.h"

#include <kiv/charset.h>
#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "core/base/post.h"

static constexpr size_t longest_text = 511;
static auto& menus = *new std::map<const t_sysmenu*, std::shared_ptr<t_sysmenu>>;

// Null for anything but a menu that still exists.
static std::shared_ptr<t_sysmenu> find(const t_sysmenu* menu)
{
    auto found = menus.find(menu);
    return found == menus.end() ? nullptr : found->second;
}

static SysmenuItem* item_at(const t_sysmenu* menu, int32_t item)
{
    auto found = find(menu);
    return found && item >= 1 && size_t(item) <= found->items.size() ? &found->items[size_t(item) - 1] : nullptr;
}

static bool is_readable(const char* text) { return text && charset_isvalidutf8(text, -1, nullptr); }

// ---- menus ---------------------------------------------------------------------------------------------------------------

t_sysmenu* sysmenu_new(int32_t id, const char* title) noexcept
{
    auto menu = std::make_shared<t_sysmenu>();
    menu->title = title ? title : "";
    menu->record = { id, menu->title.data(), 0 };
    menus[menu.get()] = menu;
    return menu.get();
}

void sysmenu_dispose(t_sysmenu* menu) noexcept { menus.erase(menu); }
void sysmenu_destroyhmenu(t_sysmenu* menu) noexcept { menus.erase(menu); }
void sysmenu_delete(t_sysmenu*) noexcept { }
void sysmenu_deletemh(t_sysmenu*) noexcept { }

int32_t sysmenu_fromhmenu(t_sysmenu* menu, t_sysmenu_record** record) noexcept
{
    bool is_there = find(menu) && menu != sysmenu_bar();
    *record = is_there ? &menu->record : nullptr;
    return is_there ? 0 : -1;
}

int16_t sysmenu_getid(t_sysmenu* menu) noexcept { return find(menu) ? int16_t(menu->record.id) : 0; }

void sysmenu_gettitle(t_sysmenu* menu, char* title) noexcept
{
    if (find(menu))
        std::strcpy(title, menu->title.c_str());
}

void sysmenu_setreference(t_sysmenu* menu, t_word, t_word reference) noexcept
{
    if (find(menu))
        menu->record.reference = reference;
}

// ---- items ---------------------------------------------------------------------------------------------------------------

int32_t sysmenu_itemcount(t_sysmenu* menu) noexcept { return find(menu) ? int32_t(menu->items.size()) : 0; }

// Doubles each "&" and keeps as many whole characters as fit.
static std::string shown_as_written(const char* text)
{
    std::string result;
    while (*text) {
        std::string character(*text == '&' ? 2 : 1, *text);
        while ((*++text & 0xc0) == 0x80)
            character += *text;
        if (result.size() + character.size() > longest_text)
            break;
        result += character;
    }
    return result;
}

void sysmenu_settext(t_sysmenu* menu, int32_t item, const char* text) noexcept
{
    if (auto* found = item_at(menu, item); found && is_readable(text))
        found->text = shown_as_written(text);
}

void sysmenu_appendrawitem(t_sysmenu* menu, const char* text) noexcept
{
    if (find(menu) && is_readable(text))
        menu->items.push_back({ .text = text });
}

// "Save/S" brings its own shortcut.
void sysmenu_appenditem(t_sysmenu* menu, const char* text) noexcept
{
    if (!find(menu) || !is_readable(text))
        return;
    size_t length = std::strlen(text);
    bool is_raw = length >= 2 && text[length - 2] == '/' && !(text[0] >= '0' && text[0] <= '9');
    menu->items.push_back({ .text = is_raw ? text : shown_as_written(text) });
}

void sysmenu_appendseparator(t_sysmenu* menu) noexcept
{
    if (find(menu))
        menu->items.push_back({ .is_separator = true });
}

static std::string composed(const std::string& text)
{
    char* made = nullptr;
    int32_t size = 0;
    std::string result = charset_utf8normalize(text.c_str(), int32_t(text.size()), &size, &made) ? made : text.c_str();
    sysmem_freeptr(made);
    return result;
}

// Copies at most 511 units of UTF-16, which is the capacity of the callers' buffers.
int32_t sysmenu_gettext(t_sysmenu* menu, int32_t item, char* text) noexcept
{
    auto* found = item_at(menu, item);
    if (!found)
        return 0;
    auto own = composed(found->text);
    size_t units = 0, end = 0;
    for (size_t i = 0; i < own.size() && units <= longest_text; ++i) {
        auto byte = static_cast<unsigned char>(own[i]);
        if ((byte & 0xc0) == 0x80)
            continue;
        end = i;
        units += byte >= 0xf0 ? 2 : 1;
    }
    if (units <= longest_text)
        end = own.size();
    std::memcpy(text, own.data(), end);
    text[end] = 0;
    return 1;
}

void sysmenu_checkitem(t_sysmenu* menu, int32_t item, int32_t on) noexcept
{
    if (auto* found = item_at(menu, item))
        found->is_checked = on;
}

int32_t sysmenu_getcheck(t_sysmenu* menu, int32_t item, int32_t* on) noexcept
{
    auto* found = item_at(menu, item);
    int32_t is_checked = found && found->is_checked;
    if (on)
        *on = is_checked;
    return is_checked;
}

void sysmenu_setitem(t_sysmenu* menu, int32_t item, int32_t enable) noexcept
{
    if (auto* found = item_at(menu, item))
        found->is_enabled = enable;
}

void sysmenu_cmdid_set(t_sysmenu* menu, int32_t item, int32_t id) noexcept
{
    if (id < 0 || id > 65535)
        return post("sysmenu_cmdid_set: id out of range");
    if (auto* found = item_at(menu, item))
        found->id = id;
}

void sysmenu_assignsubmenu(t_sysmenu* menu, int32_t item, t_sysmenu* submenu) noexcept
{
    if (auto* found = item_at(menu, item))
        found->submenu = find(submenu);
}

void sysmenu_deleteitem(t_sysmenu* menu, int32_t item) noexcept
{
    if (item_at(menu, item))
        menu->items.erase(menu->items.begin() + item - 1);
}

void sysmenu_deleteallitems(t_sysmenu* menu) noexcept
{
    if (find(menu))
        menu->items.clear();
}

// Copies only the texts: the new items have no ids.
void sysmenu_copyitems(t_sysmenu* source, int32_t first, int32_t count, t_sysmenu* destination, int32_t after) noexcept
{
    if (!item_at(source, first) || !find(destination) || count <= 0)
        return;
    auto begin = source->items.begin() + first - 1;
    std::vector<SysmenuItem> copies;
    for (auto item = begin; item != begin + std::min<ptrdiff_t>(count, source->items.end() - begin); ++item)
        if (!item->text.empty())
            copies.push_back({ .text = item->text });
    auto& items = destination->items;
    items.insert(items.begin() + std::clamp<ptrdiff_t>(after, 0, ptrdiff_t(items.size())), copies.begin(), copies.end());
}

void sysmenu_copyhmenuitems(t_sysmenu* source, t_sysmenu* destination) noexcept
{
    if (!find(source) || !find(destination))
        return;
    auto copies = source->items;
    destination->items.insert(destination->items.end(), copies.begin(), copies.end());
}

int32_t sysmenu_popup_over_item(t_sysmenu* menu, int32_t id, int32_t x, int32_t y)
{
    auto shown = find(menu);      // keeps the menu alive while it is shown
    return shown ? sysmenu_hooks.show(*shown, x, y, id) : 0;
}

int32_t sysmenu_cmdid_popup(t_sysmenu* menu, int32_t y, int32_t x, int32_t) noexcept
{
    return sysmenu_popup_over_item(menu, 0, x, y);
}

// ---- the menu bar --------------------------------------------------------------------------------------------------------

t_sysmenu* sysmenu_bar()
{
    static t_sysmenu* bar = sysmenu_new(0, nullptr);
    return bar;
}

void sysmenu_menubar_apply() noexcept { sysmenu_hooks.show_bar(*sysmenu_bar()); }

void sysmenu_insert(t_sysmenu* menu, int32_t before) noexcept
{
    auto inserted = find(menu);
    if (!inserted || before < 0)
        return;
    auto& items = sysmenu_bar()->items;
    auto place = items.end();
    if (before != 0) {
        place = std::find_if(items.begin(), items.end(), [=](auto& item) { return item.id == before; });
        if (place == items.end())
            return;
    }
    items.insert(place, { .text = inserted->title, .id = inserted->record.id, .submenu = inserted });
    sysmenu_menubar_apply();
}

void sysmenu_menubar_clear() noexcept
{
    sysmenu_bar()->items.clear();
    sysmenu_menubar_apply();
}

void sysmenu_menubar_rebuild() noexcept
{
    sysmenu_bar()->items.clear();
    sysmenu_copyhmenuitems(saved_sysmenu_bar, sysmenu_bar());
    sysmenu_menubar_apply();
}

int32_t sysmenu_gethelp(t_sysmenu** menu) noexcept
{
    *menu = sysmenu_hooks.help_menu();
    return *menu ? 0 : -1;
}

// ---- obsolete functions --------------------------------------------------------------------------------------------------

int32_t sysmenu_popup() noexcept
{
    error("sysmenu_popup: not supported on windows");
    return 0;
}

int32_t sysmenu_menufromid() noexcept
{
    error("sysmenu_menufromid: not implemented on windows yet");
    return 0;
}

void sysmenu_setfont() noexcept { post_bug("sysmenu_setfont: no longer supported"); }
void sysmenu_setshortcut() noexcept { }
void sysmenu_insertsubmenu() noexcept { }
