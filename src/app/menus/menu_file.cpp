// Reads the interface file: the program's commands, menus, menu bar and toolbars.
#include "app/menus/menu_model.h"

#include <kiv/fileformat.h>
#include <kiv/string.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>
#include <unordered_map>

#include "app/keys/accelerators.h"
#include "core/atoms/atom.h"
#include "patcher/settings/interface_file.h"

namespace {

t_dictionary* definition;
std::unordered_map<t_symbol*, t_jtoolbar*> toolbars;

t_symbol* with_suffix(t_symbol* key, const char* suffix) { return gensym((std::string(key->name) + suffix).c_str()); }

// The texts of one platform stand behind those for all.
t_symbol* text_in(t_dictionary* d, t_symbol* key)
{
    return symbol_in(d, has_symbol(d, key) ? key : with_suffix(key, "_windows"));
}

t_symbol* translated(t_symbol* s) { return s ? symbol_tr(s) : s; }

int32_t flags_in(t_dictionary* d)
{
    int32_t flags = 0;
    if (dictionary_getlong(d, sym::flags, &flags) != 0)
        dictionary_getlong(d, with_suffix(sym::flags, "_windows"), &flags);
    return flags;
}

char key_in(t_dictionary* d) { return *symbol_in(d, sym::navkey)->name; }

std::vector<t_atom> list_in(t_dictionary* d, t_symbol* key)
{
    for (auto* suffix : { "_runtime", "_runtime_windows", "", "_windows" }) {
        auto* name = with_suffix(key, suffix);
        if (!dictionary_hasentry(d, name))
            continue;
        auto atoms = entry_atoms(d, name);
        std::vector<t_atom> list(atoms.begin(), atoms.end());
        for (auto& atom : list)
            if (atomisstring(&atom))
                atom = as_atom(gensym(string_getptr(reinterpret_cast<t_string*>(atom.o))));
        return list;
    }
    return {};
}

void define_command(t_dictionary* d)
{
    auto* name = symbol_in(d, sym::message);
    if (name == sym::empty)
        return;
    std::vector<CommandValue> values;
    each_dictionary(d, sym::attributes, [&](t_dictionary* value) {
        if (auto* value_name = symbol_in(value, sym::name); value_name != sym::empty)
            values.push_back({ value_name, symbol_in(value, sym::type) });
    });
    jcommand_new({
        .name = name,
        .label = translated(text_in(d, sym::label)),
        .target = has_symbol(d, sym::target) ? symbol_in(d, sym::target) : sym::kiv,
        .enumeration_target = symbol_in(d, sym::enumtarget, nullptr),
        .enumeration_message = symbol_in(d, sym::enummsg),
        .inverse_message = symbol_in(d, sym::invmsg),
        .inverse_label = translated(text_in(d, sym::invlabel)),
        .shortcut_text = text_in(d, sym::shortcut),
        .flags = flags_in(d),
        .icon = symbol_in(d, sym::icon, nullptr),
        .downicon = symbol_in(d, sym::downicon, nullptr),
        .caption = translated(symbol_in(d, sym::caption, nullptr)),
        .downcaption = translated(symbol_in(d, sym::downcaption, nullptr)),
        .clue_name = symbol_in(d, sym::cluename),
        .navigation_key = key_in(d),
        .values = std::move(values),
    });
}

void define_menu(t_dictionary* d)
{
    auto entries = list_in(d, sym::commands);
    jmenu_new(symbol_in(d, sym::id), translated(text_in(d, sym::label)), symbol_in(d, sym::enabler),
        symbol_in(d, sym::icon, nullptr), symbol_in(d, sym::downicon, nullptr), translated(symbol_in(d, sym::caption, nullptr)),
        translated(symbol_in(d, sym::downcaption, nullptr)), symbol_in(d, sym::defaultcommand, nullptr), key_in(d),
        int32_t(entries.size()), entries.data());
}

void define_toolbar(t_dictionary* d)
{
    std::vector<t_symbol*> names;
    for (auto& atom : list_in(d, sym::commands))
        names.push_back(atom.type == ATOM_SYMBOL ? atom.s : sym::empty);
    int32_t flags = 0;
    dictionary_getlong(d, sym::flags, &flags);
    if (!names.empty())
        toolbar_new(symbol_in(d, sym::id), names, flags);
}

}

t_dictionary* interface_definition() { return definition; }

int32_t jmenu_interface_fromfile(const char* given, int16_t path) noexcept
{
    t_fileinfo info;
    std::string name(given);
    if (path_extendedfileinfo(name.c_str(), path, &info, nullptr, 0, 0) != 0)
        return -1;
    if (info.type != kiv::file_type("JSON") && info.type != kiv::file_type("TEXT"))
        return 0;
    t_dictionary *file = nullptr, *interface = nullptr;
    if (int32_t result = dictionary_read(name.c_str(), path, &file); result != 0 || !file)
        return result;
    if (dictionary_getdictionary(file, sym::interface, &interface) == 0 && interface) {
        each_dictionary(interface, sym::commands, define_command);
        each_dictionary(interface, sym::menus, define_menu);
        if (t_dictionary * bar; dictionary_getdictionary(interface, sym::menubar, &bar) == 0 && bar)
            jmenubar_newfromdictionary(nullptr, sym::menus_runtime, bar);
        each_dictionary(interface, sym::toolbars, define_toolbar);
        jcommand_buildaccelerators();
        dictionary_chuckentry(file, sym::interface);
        definition = interface;      // what an earlier file defined may still be in use
    }
    object_free(file);
    return 0;
}

// Only the program's own menus go into the bar that all windows show: a circle of menus is no bar.
t_jmenubar* jmenubar_newfromdictionary(t_symbol* id, t_symbol* list, t_dictionary* d)
{
    auto* bar = menubar_new(id ? id : symbol_in(d, sym::id));
    bool is_shown = list == sym::menus_runtime || list == sym::menus_menubar;
    for (auto& atom : list_in(d, list)) {
        auto* menu = atom.type == ATOM_SYMBOL ? jmenu_lookup(atom.s) : nullptr;
        if (menu && is_shown)
            menubar_append(bar, menu);
        else if (menu)
            bar->menus.push_back(menu);
    }
    return bar;
}

// ---- toolbars ------------------------------------------------------------------------------------------------------------

t_jtoolbar* jtoolbar_lookup(t_symbol* id)
{
    auto found = toolbars.find(id);
    return found == toolbars.end() ? nullptr : found->second;
}

t_jtoolbar* toolbar_new(t_symbol* id, std::span<t_symbol* const> items, int32_t flags)
{
    auto* toolbar = kiv::make<t_jtoolbar>();
    toolbar->id = id;
    toolbar->flags = flags;
    for (auto* name : items) {
        auto* item = kiv::make<t_jtoolbaritem>();
        item->name = name;
        item->command = jcommand_lookup(name);
        if (!item->command)
            item->menu = jmenu_lookup(name);
        if (item->menu)
            item->command = jcommand_lookup(item->menu->default_command);
        toolbar->items.push_back(item);
    }
    return toolbars[id] = toolbar;
}

void t_jtoolbar::closed()
{
    for (auto* item : items)
        object_free(item);
    if (auto found = toolbars.find(id); found != toolbars.end() && found->second == this)
        toolbars.erase(found);
}
