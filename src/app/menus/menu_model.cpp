#include "app/menus/menu_model.h"

#include <kiv/memory.h>
#include <kiv/post.h>

#include <algorithm>
#include <deque>
#include <map>
#include <string>
#include <unordered_map>

#include "app/menus/menu_dispatch.h"
#include "app/menus/menu_filling.h"
#include "core/atoms/known_symbols.h"

namespace {

constexpr int32_t first_id = 4353, last_id = 65535;
constexpr int32_t first_menu_id = 256;

template<class T> using ByName = std::unordered_map<t_symbol*, T*>;

ByName<t_jcommand> commands;
ByName<t_jmenu> menus;
std::vector<t_jcommand*> every_command;      // also those whose name another one has now
std::vector<t_jmenu*> every_menu;
std::vector<t_jmenubar*> every_menubar;

// Entries share an id where JUCE knows the command, "copy" for one; the last one made answers for it.
std::multimap<int32_t, t_jmenuitem*> entries;
std::map<int32_t, t_jcommand*> reserved_ids;
std::deque<int32_t> free_ids;      // the one that was given back first is taken first
int32_t next_id = first_id;
int32_t next_menu_id = first_menu_id;

template<class T> void forget(ByName<T>& table, T* x)
{
    if (auto found = table.find(x->name); found != table.end() && found->second == x)
        table.erase(found);
}

SysmenuItem* native_item(const t_jmenuitem& item)
{
    auto* native = item.menu ? item.menu->native : nullptr;
    bool is_there = native && item.position >= 1 && size_t(item.position) <= native->items.size();
    return is_there ? &native->items[size_t(item.position) - 1] : nullptr;
}

// ---- texts ---------------------------------------------------------------------------------------------------------------

// What a native menu takes: "&" marks the letter that chooses the item, and "&&" is one to be read.
std::string marked(const char* text, char key)
{
    std::string result;
    for (; *text; ++text) {
        if (key && *text == key) {
            result += '&';
            key = 0;
        }
        if (*text == '&')
            result += '&';
        result += *text == '\t' ? ' ' : *text;
    }
    return result;
}

char navigation_key(const t_jmenuitem& item)
{
    return item.submenu ? item.submenu->navigation_key : item.command ? item.command->navigation_key : 0;
}

std::string shown_text(const t_jmenuitem& item)
{
    auto text = marked(item.text->name, navigation_key(item));
    return item.command ? text + shortcut_text(item.shortcut) : text;
}

// ---- ids -----------------------------------------------------------------------------------------------------------------

void register_entry(t_jmenuitem& item)
{
    entries.emplace(item.id, &item);
    if (item.command)
        item.command->id = item.id;
}

void unregister_entry(t_jmenuitem& item)
{
    auto [begin, end] = entries.equal_range(item.id);
    auto found = std::find_if(begin, end, [&](auto& entry) { return entry.second == &item; });
    if (found == end)
        return;
    entries.erase(found);
    if (item.id >= first_id && !entries.contains(item.id) && !reserved_ids.contains(item.id))
        free_ids.push_back(item.id);
}

// ---- entries -------------------------------------------------------------------------------------------------------------

void remove_entry(t_jmenu* menu, size_t index)
{
    auto* item = menu->items[index];
    if (native_item(*item))
        sysmenu_deleteitem(menu->native, item->position);
    menu->items.erase(menu->items.begin() + ptrdiff_t(index));
    if (item->kind == JMENUITEM_COMMAND)
        unregister_entry(*item);
    sysmem_freeptr(item);
    jmenu_renumberitems(menu);
}

bool leads_to(const t_jmenu* menu, const t_jmenu* wanted)
{
    return menu == wanted
        || std::ranges::any_of(menu->items, [=](auto* item) { return item->submenu && leads_to(item->submenu, wanted); });
}

}

int32_t jgraphics_commandid_fromsymbol(t_symbol* name)
{
    constexpr std::pair<std::string_view, int32_t> known[] = { { "cut", 4099 }, { "copy", 4100 }, { "paste", 4101 },
        { "selectall", 4102 }, { "undo", 4104 }, { "redo", 4105 } };
    for (auto& [text, id] : known)
        if (name->name == text)
            return id;
    return 0;
}

int32_t jmenu_newid(t_jcommand* command) noexcept
{
    if (int32_t known = command ? jgraphics_commandid_fromsymbol(command->name) : 0)
        return known;
    if (free_ids.empty())
        return next_id <= last_id ? next_id++ : 0;
    int32_t id = free_ids.front();
    free_ids.pop_front();
    return id;
}

int32_t jmenu_appenditem(t_jmenu* menu, t_jmenuitem* item, const char* text) noexcept
{
    item->menu = menu;
    item->text = gensym(text ? text : "");
    menu->items.push_back(item);
    if (item->kind == JMENUITEM_SEPARATOR) {
        sysmenu_appendseparator(menu->native);
        return item->position = int16_t(sysmenu_itemcount(menu->native));
    }
    if (item->command)
        item->shortcut = item->command->shortcut;
    auto shown = shown_text(*item);
    if (shown == "-")
        sysmenu_appendseparator(menu->native);
    else if (menu->native)
        menu->native->items.push_back({ .text = shown });
    item->position = int16_t(sysmenu_itemcount(menu->native));

    if (item->kind == JMENUITEM_COMMAND) {
        if (item->id)
            sysmenu_cmdid_set(menu->native, item->position, item->id);
        check_entry(*item, item->command && item->command->state);
        register_entry(*item);
    }
    if (item->submenu)
        sysmenu_assignsubmenu(menu->native, item->position, item->submenu->native);
    if (!item->enabled)
        enable_entry(*item, false);
    return item->position;
}

t_jmenuitem* append_entry(t_jcommand* command, t_jmenu* menu, const char* text, bool enabled)
{
    auto* item = static_cast<t_jmenuitem*>(sysmem_newptrclear(sizeof(t_jmenuitem)));
    item->kind = JMENUITEM_COMMAND;
    item->command = command;
    item->id = jmenu_newid(command);
    item->enabled = enabled;
    jmenu_appenditem(menu, item, text);
    return item;
}

t_jmenuitem* jmenu_addsubmenu(t_jmenu* menu, t_jmenu* submenu, t_jcommand* command) noexcept
{
    if (!menu || !submenu || leads_to(submenu, menu))
        return nullptr;
    auto* item = static_cast<t_jmenuitem*>(sysmem_newptrclear(sizeof(t_jmenuitem)));
    item->kind = JMENUITEM_SUBMENU;
    item->submenu = submenu;
    item->command = command;
    item->enabled = 1;
    jmenu_appenditem(menu, item, submenu->label->name);
    if (command && std::ranges::find(command->menus, submenu) == command->menus.end())
        command->menus.push_back(submenu);
    return item;
}

void jmenu_addseparator(t_jmenu* menu) noexcept
{
    auto* item = static_cast<t_jmenuitem*>(sysmem_newptrclear(sizeof(t_jmenuitem)));
    item->kind = JMENUITEM_SEPARATOR;
    jmenu_appenditem(menu, item, nullptr);
}

void attach_submenu(t_jmenuitem& item, t_jmenu* submenu)
{
    if (submenu && leads_to(submenu, item.menu))
        return;
    item.submenu = submenu;
    sysmenu_assignsubmenu(item.menu->native, item.position, submenu ? submenu->native : nullptr);
}

int32_t jmenu_renumberitems(t_jmenu* menu)
{
    int16_t position = 0;
    for (auto* item : menu->items)
        item->position = ++position;
    return position;
}

// A submenu is only emptied where its entry is the command's own, and goes with the entry where it is one of a folder.
void jmenu_removecommand(t_jmenu* menu, t_jcommand* command)
{
    for (size_t i = menu->items.size(); i-- > 0;) {
        auto* item = menu->items[i];
        if (item->command != command || item->kind == JMENUITEM_SEPARATOR)
            continue;
        if (item->submenu)
            jmenu_removecommand(item->submenu, command);
        bool stays = (command->flags & JCOMMAND_OWN_SUBMENU) && (item->flags & JMENUITEM_STAYS);
        if (item->kind == JMENUITEM_SUBMENU || (!item->submenu && !stays))
            remove_entry(menu, i);
    }
}

void remove_all_entries(t_jmenu* menu)
{
    while (!menu->items.empty())
        remove_entry(menu, menu->items.size() - 1);
}

// ---- what an entry shows -------------------------------------------------------------------------------------------------

void enable_entry(t_jmenuitem& item, bool enabled)
{
    if (auto* native = native_item(item))
        native->is_enabled = enabled;
}

void check_entry(t_jmenuitem& item, bool checked)
{
    if (auto* native = native_item(item))
        native->is_checked = checked;
}

bool is_enabled(const t_jmenuitem& item)
{
    auto* native = native_item(item);
    return native && native->is_enabled;
}

void set_entry_text(t_jmenuitem& item, t_symbol* text)
{
    item.text = text;
    item.text_changed = 1;
    if (auto* native = native_item(item))
        native->text = shown_text(item);
}

int32_t jmenu_item_getchecked(const t_jmenuitem* item, int16_t* checked)
{
    auto* native = native_item(*item);
    *checked = native && native->is_checked;
    return *checked;
}

static t_jmenuitem* item_at(t_jmenu* menu, int32_t position)
{
    bool is_there = menu && position >= 1 && size_t(position) <= menu->items.size();
    return is_there ? menu->items[size_t(position) - 1] : nullptr;
}

void jmenu_enableitematposition(int32_t position, t_jmenu* menu, bool enabled)
{
    if (auto* item = item_at(menu, position))
        enable_entry(*item, enabled);
}

void jmenu_checkitematposition(int32_t position, t_jmenu* menu, bool checked)
{
    if (auto* item = item_at(menu, position))
        check_entry(*item, checked);
}

// ---- commands ------------------------------------------------------------------------------------------------------------

t_jcommand* jcommand_lookup(t_symbol* name) noexcept
{
    auto found = commands.find(name);
    return found == commands.end() ? nullptr : found->second;
}

t_jmenuitem* jcommand_menuitem_fromid(int32_t id)
{
    auto end = entries.upper_bound(id);
    return end != entries.begin() && std::prev(end)->first == id ? std::prev(end)->second : nullptr;
}

std::vector<t_jmenuitem*> registered_entries()
{
    std::vector<t_jmenuitem*> all;
    for (auto& entry : entries)
        all.push_back(entry.second);
    return all;
}

t_jcommand* jcommand_fromid(int32_t id)
{
    if (auto* item = jcommand_menuitem_fromid(id))
        return item->command;
    auto found = reserved_ids.find(id);
    return found == reserved_ids.end() ? nullptr : found->second;
}

int32_t jmenu_command_setid(t_symbol* name, int32_t id) noexcept
{
    auto* command = jcommand_lookup(name);
    if (!command)
        return -1;
    if (!jcommand_fromid(id)) {
        reserved_ids[id] = command;
        std::erase(free_ids, id);
    }
    command->id = id;
    return 0;
}

std::span<t_jcommand* const> all_commands() { return every_command; }

void each_entry(const t_jcommand* command, const std::function<void(t_jmenuitem&)>& function)
{
    for (auto* menu : command->menus)
        for (auto* item : menu->items)
            if (item->command == command)
                function(*item);
}

t_jcommand::t_jcommand(const CommandDescription& description)
    : CommandDescription(description)
    , state(description.flags & JCOMMAND_CHECKED ? 1 : 0)
{
    jcommand_setshortcut(shortcut_text->name, this);
}

void t_jcommand::closed()
{
    for (auto* menu : every_menu) {
        jmenu_removecommand(menu, this);
        for (auto* item : menu->items)
            if (item->command == this)
                item->command = nullptr;
    }
    std::erase(every_command, this);
    std::erase_if(reserved_ids, [this](auto& id) { return id.second == this; });
    forget(commands, this);
}

t_jcommand* jcommand_new(const CommandDescription& description)
{
    if (commands.contains(description.name))
        cpost("jcommand_new: duplicate command for %s", description.name->name);
    auto* command = kiv::make<t_jcommand>(description);
    add_command_values(command);
    every_command.push_back(command);
    return commands[description.name] = command;
}

void jmenu_appendcommand(t_jcommand* command, t_jmenu* menu)
{
    if (std::ranges::find(command->menus, menu) == command->menus.end())
        command->menus.push_back(menu);
    if (command->is_enumerated())
        return fill_command(menu, command);
    append_entry(command, menu, command->label->name);
    if (menu->default_command == sym::empty)
        menu->default_command = command->name;
}

// ---- menus ---------------------------------------------------------------------------------------------------------------

t_jmenu* jmenu_lookup(t_symbol* name) noexcept
{
    auto found = menus.find(name);
    return found == menus.end() ? nullptr : found->second;
}

t_jmenu* menu_fromnative(t_sysmenu* native)
{
    t_sysmenu_record* record;
    auto* menu = sysmenu_fromhmenu(native, &record) == 0 ? reinterpret_cast<t_jmenu*>(record->reference) : nullptr;
    return std::ranges::find(every_menu, menu) == every_menu.end() ? nullptr : menu;
}

static void fill(t_jmenu* menu, std::span<const t_atom> words)
{
    for (auto& word : words) {
        if (word.type != ATOM_SYMBOL)
            continue;
        if (word.s == sym::minus_sign)
            jmenu_addseparator(menu);
        else if (auto* command = jcommand_lookup(word.s))
            jmenu_appendcommand(command, menu);
        else if (auto* submenu = jmenu_lookup(word.s))
            jmenu_addsubmenu(menu, submenu, jcommand_lookup(submenu->enabler));
        else
            error("jmenu: %s: reference to undefined command or submenu", word.s->name);
    }
}

t_jmenu* jmenu_new(t_symbol* name, t_symbol* label, t_symbol* enabler, t_symbol* icon, t_symbol* downicon, t_symbol* caption,
    t_symbol* downcaption, t_symbol* default_command, char navigation_key, int32_t argc, const t_atom* argv) noexcept
{
    auto given = [](t_symbol* s) { return s ? s : sym::empty; };
    auto* menu = kiv::make<t_jmenu>();
    menu->name = given(name);
    menu->label = given(label);
    menu->enabler = given(enabler);
    menu->icon = icon;
    menu->downicon = downicon;
    menu->caption = caption;
    menu->downcaption = downcaption;
    menu->default_command = given(default_command);
    menu->navigation_key = navigation_key;
    menu->native = sysmenu_new(next_menu_id++, marked(menu->label->name, navigation_key).c_str());
    sysmenu_setreference(menu->native, 0, reinterpret_cast<t_word>(menu));
    every_menu.push_back(menu);
    menus[menu->name] = menu;
    fill(menu, { argv, argv ? size_t(std::max(argc, 0)) : 0 });
    return menu;
}

void t_jmenu::closed()
{
    forget(menus, this);
    std::erase(every_menu, this);
    remove_all_entries(this);
    for (auto* command : every_command)
        std::erase(command->menus, this);
    for (auto* bar : every_menubar)
        std::erase(bar->menus, this);
    for (auto* menu : every_menu)
        for (auto* item : menu->items)
            if (item->submenu == this)
                item->submenu = nullptr;
    sysmenu_dispose(native);
    native = nullptr;
}

// ---- the bar -------------------------------------------------------------------------------------------------------------

t_jmenubar* menubar_new(t_symbol* id)
{
    auto* bar = kiv::make<t_jmenubar>();
    bar->id = id;
    every_menubar.push_back(bar);
    return bar;
}

void t_jmenubar::closed() { std::erase(every_menubar, this); }

void menubar_append(t_jmenubar* bar, t_jmenu* menu)
{
    bar->menus.push_back(menu);
    sysmenu_insert(menu->native, 0);
}

void jmenu_init() noexcept
{
    if (kiv::class_of<t_jcommand>)
        return;
    kiv::Class<t_jcommand>("command", sym::nobox);
    kiv::Class<t_jmenu>("menu", sym::nobox).raw<jmenu_update>("update");
    kiv::Class<t_jmenubar>("jmenubar", sym::nobox);
    kiv::Class<t_jtoolbar>("toolbar", sym::nobox);
    kiv::Class<t_jtoolbaritem>("toolbaritem", sym::nobox);
    kiv::Class<t_jenum>("jenum", sym::nobox);
    menu_proxy_initclass();
}
