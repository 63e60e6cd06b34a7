#include "app/menus/menu_filling.h"

#include <kiv/fileformat.h>
#include <kiv/hashtab.h>

#include <algorithm>
#include <cstdio>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "files/formats/file_formats.h"
#include "files/paths/folder_walk.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

constexpr size_t text_size = 512;

t_symbol* named(const std::string& text) { return gensym(text.c_str()); }
t_symbol* own_submenu_name(const t_jcommand* command) { return named(std::string(command->name->name) + "_submenu"); }

t_jmenu* empty_menu(t_symbol* name, t_symbol* label, char navigation_key, int32_t flags)
{
    auto* menu = jmenu_lookup(name);
    if (menu)
        remove_all_entries(menu);
    else
        menu = jmenu_new(name, label, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, navigation_key, 0, nullptr);
    menu->flags |= flags;
    return menu;
}

// Where a filling without a menu goes.
std::vector<t_jmenu*> menus_to_fill(t_jmenu* menu, const t_jcommand* command)
{
    if (menu)
        return { menu };
    if (!(command->flags & JCOMMAND_OWN_SUBMENU))
        return command->menus;
    auto* submenu = jmenu_lookup(own_submenu_name(command));
    return submenu ? std::vector { submenu } : std::vector<t_jmenu*> {};
}

void open_with(t_jmenu* menu, t_jcommand* command, t_jmenu* submenu)
{
    for (auto* item : menu->items)
        if (item->kind == JMENUITEM_COMMAND && item->command == command)
            return attach_submenu(*item, submenu);
    if (auto* item = jmenu_addsubmenu(menu, submenu, command)) {
        item->kind = JMENUITEM_COMMAND;
        item->flags |= JMENUITEM_STAYS;
    }
}

// ---- the files of a folder -----------------------------------------------------------------------------------------------

struct FolderMenu {
    t_jcommand* command;
    int32_t flags;
    t_jmenu_filter filter;
    std::vector<uint32_t> types;
    t_hashtab* table;

    void add_folder(t_jmenu* menu, t_pathid path, const char* name, const FolderStep& above)
    {
        t_pathid folder = folder_on_walk(path, name);
        FolderStep step(folder, &above);
        if (folder == 0 || !step.may_enter())
            return;
        auto own_name = "enumeratepath_" + std::string(name) + '_' + std::to_string(folder) + '_' + command->name->name;
        auto* submenu = empty_menu(named(own_name), gensym(name), 0, JMENU_ENUMERATED | JMENU_FOLDER);
        fill(submenu, folder, step);
        jmenu_addsubmenu(menu, submenu, command);
    }

    void add_file(t_jmenu* menu, t_pathid path, uint32_t type, const char* name)
    {
        char text[name_size + 3];
        std::snprintf(text, sizeof text, "%s", name);
        if (flags & JMENU_PATH_STRIP)
            fileformat_stripsuffixfortypes(text, types.data(), int32_t(types.size()), 1);
        auto shown = std::string(text) + (flags & JMENU_PATH_DOTS ? "..." : "");
        int32_t id = append_entry(command, menu, shown.c_str())->id;
        if (!table)
            return;
        auto* file = kiv::make<t_jenum>();
        file->name = gensym(name);
        file->path = path;
        file->type = type;
        hashtab_store(table, reinterpret_cast<void*>(t_word(id)), file);
    }

    void fill(t_jmenu* menu, t_pathid path, const FolderStep& step)
    {
        auto* folder = path_openfolder(path);
        if (!folder)
            return;
        uint32_t type;
        char name[name_size];
        int32_t is_folder;
        while (path_foldernextfile(folder, &type, name, &is_folder)) {
            if (*name == '.')
                continue;
            bool is_wanted = types.empty() || std::ranges::find(types, type) != types.end();
            if (is_wanted && !(filter && filter(type, name, path)))
                add_file(menu, path, type, name);
            else if (!is_wanted && is_folder && (flags & JMENU_PATH_SUBFOLDERS))
                add_folder(menu, path, name, step);
        }
        path_closefolder(folder);
    }
};

}

void fill_command(t_jmenu* menu, t_jcommand* command)
{
    if (menu->flags & JMENU_ENUMERATED)
        return;
    bool has_own = command->flags & JCOMMAND_OWN_SUBMENU;
    auto* filled =
        !has_own ? menu : empty_menu(own_submenu_name(command), command->label, command->navigation_key, JMENU_ENUMERATED);
    auto* target = command->enumeration_target ? command->enumeration_target->thing : nullptr;
    if (!is_object(target))
        append_entry(command, filled, "standin")->flags |= JMENUITEM_STAYS;
    else if (zgetfn(target, command->enumeration_message))
        object_method(target, command->enumeration_message, filled, command);
    if (has_own)
        open_with(menu, command, filled);
}

static void fill_all(t_jcommand* command)
{
    for (auto* menu : std::vector(command->menus))
        if (std::ranges::find(command->menus, menu) != command->menus.end())      // it may be gone by now
            fill_command(menu, command);
}

void refill_command(t_jcommand* command)
{
    if (!command || !command->enumeration_target)
        return;
    jmenu_clearenums(nullptr, command);
    fill_all(command);
}

t_jenum* enumerated_file(t_hashtab* table, int32_t id)
{
    void* file = nullptr;
    if (table)
        hashtab_lookup(table, reinterpret_cast<void*>(t_word(id)), &file);
    return static_cast<t_jenum*>(file);
}

t_jenum* enumerated_file(t_hashtab* table, t_symbol* name)
{
    struct Search {
        t_symbol* name;
        t_jenum* found;
    } search { name, nullptr };
    auto compare = [](t_hashtab_entry* entry, void* argument) -> t_word {
        auto& search = *static_cast<Search*>(argument);
        if (auto* file = reinterpret_cast<t_jenum*>(entry->value); file->name == search.name)
            search.found = file;
        return 0;
    };
    if (table)
        hashtab_funall(table, compare, &search);
    return search.found;
}

// ---- the interface -------------------------------------------------------------------------------------------------------

void jmenu_clearenums(t_jmenu* menu, t_jcommand* command) noexcept
{
    if (menu)
        return jmenu_removecommand(menu, command);
    for (auto* shown : std::vector(command->menus))
        jmenu_removecommand(shown, command);
    std::erase_if(command->menus, [](auto* shown) { return shown->flags & JMENU_FOLDER; });
}

void jmenu_enumerate_data(
    t_jmenu* menu, t_jcommand* command, t_word, t_jmenu_enumerator next, void* argument, t_hashtab* table) noexcept
{
    jmenu_clearenums(menu, command);
    for (auto* filled : menus_to_fill(menu, command))
        for (int32_t index = 0;; ++index) {
            char text[text_size] = {};
            t_word data = 0;
            if (!next(index, argument, text, &data))
                break;
            text[text_size - 1] = 0;
            auto* item = append_entry(command, filled, text);
            item->data = data;
            if (table && data)
                hashtab_store(table, reinterpret_cast<void*>(t_word(item->id)), reinterpret_cast<void*>(data));
        }
}

void jmenu_enumerate_path(t_jmenu* menu, t_jcommand* command, int16_t path, int32_t flags, t_jmenu_filter filter, int32_t kinds,
    t_hashtab* table) noexcept
{
    if (!(flags & JMENU_PATH_APPEND))
        jmenu_clearenums(menu, command);
    for (auto* filled : menus_to_fill(menu, command)) {
        FolderMenu folder { command, flags, filter, kinds ? typelist_make(kinds) : std::vector<uint32_t> {}, table };
        if (FolderStep step(path, nullptr); step.may_enter())
            folder.fill(filled, path, step);
    }
}

int32_t jmenu_enumerate_getfile(t_hashtab* table, int32_t id, uint32_t* type, char* name, int16_t* path, int32_t* extra) noexcept
{
    auto* file = enumerated_file(table, id);
    if (!file)
        return -1;
    *type = file->type;
    put_name(name, file->name->name);
    *path = file->path;
    if (extra)
        *extra = file->extra;
    return 0;
}

void jmenu_command_invalidate(t_symbol* name, t_jmenu* menu, t_object* owner) noexcept
{
    auto* command = jcommand_lookup(name);
    if (!command || !command->is_enumerated())
        return;
    bool rebinds = owner && command->enumeration_target == sym::owner;
    auto* bound = sym::owner->thing;
    if (rebinds)
        sym::owner->thing = owner;
    jmenu_clearenums(menu, command);
    if (menu)
        fill_command(menu, command);
    else
        fill_all(command);
    if (rebinds)
        sym::owner->thing = bound;
}
