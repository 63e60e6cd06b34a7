// What the explorer's toolbar asks of it, and the preferences behind that.
#include <kiv/convenience.h>
#include <kiv/menus.h>
#include <kiv/preferences.h>
#include <kiv/refpage.h>

#include <algorithm>
#include <string_view>

#include "app/menus/command_table.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "dataview/browsers/explorer.h"
#include "files/preferences/preferences.h"

namespace {

constexpr int32_t icon_step = 8;

struct Option {
    const char* name;
    const char* label;
    char value;
};

Option options[] = {
    { "explorer_createobjectbox", "Explorer Create Object Box", 0 },
    { "explorer_hideaftercreate", "Explorer Hide After Create Object", 1 },
    { "explorer_movebelowtarget", "Explorer Show Below Target", 1 },
    { "explorer_listexamples", "Explorer List Patchers in Examples Folder", 0 },
    { "explorer_startup", "Explorer Window at Startup", 0 },
};

bool has_selection(Explorer& x) { return x.selected_name() != sym::empty; }
int32_t icon_width() { return preferences_getlong("explorer_iconwidth"); }

template<Explorer::Browser Which> constexpr Command<Explorer> view_command(const char* name)
{
    return { name, [](Explorer& x) { x.show_browser(Which); }, always, [](Explorer& x) { return x.browser == Which; } };
}

template<size_t Index> constexpr Command<Explorer> option_command(const char* name)
{
    auto toggle = [](Explorer& x) {
        object_attr_setlong(sym::kiv->thing, gensym(options[Index].name), !options[Index].value);
        if (std::string_view(options[Index].name) == "explorer_listexamples")
            x.refilter();
    };
    return { name, toggle, always, [](Explorer&) { return options[Index].value != 0; } };
}

constexpr Command<Explorer> commands[] = {
    { "makeone", [](Explorer& x) { x.make_selected(); }, [](Explorer& x) { return has_selection(x) && x.view_for_insertion(); } },
    { "help", [](Explorer& x) { classname_openhelp(x.selected_name()->name); }, has_selection },
    { "reference", [](Explorer& x) { classname_openrefpage(x.selected_name()->name); }, has_selection },
    { "showdetails", [](Explorer& x) { x.toggle_details(); }, always, [](Explorer& x) { return x.shows_details; } },
    { "iconzoomin", [](Explorer& x) { x.grow_icons(icon_step); },
        [](Explorer& x) { return x.browser == Explorer::ICONS && icon_width() < Explorer::largest_icon; } },
    { "iconzoomout", [](Explorer& x) { x.grow_icons(-icon_step); },
        [](Explorer& x) { return x.browser == Explorer::ICONS && icon_width() > Explorer::smallest_icon; } },
    view_command<Explorer::ICONS>("viewbyicon"),
    view_command<Explorer::NAMES>("viewbyname"),
    option_command<0>("explorer_option_createobjectbox"),
    option_command<1>("explorer_option_hideaftercreate"),
    option_command<2>("explorer_option_movebelowtarget"),
    option_command<3>("explorer_option_listexamples"),
};

int32_t window_rect[4] { 100, 100, 450, 450 };

int32_t get_rect(int32_t* argc, t_atom** argv)
{
    auto atoms = atoms_of(window_rect[0], window_rect[1], window_rect[2], window_rect[3]);
    return atoms_copyout(argc, argv, 4, atoms.data());
}

int32_t set_rect(int32_t argc, t_atom* argv)
{
    if (argc < 4)
        return -1;
    std::transform(argv, argv + 4, window_rect, atom_as<int32_t>);
    return 0;
}

}

void add_explorer_commands(kiv::Class<Explorer>& c) { add_commands<commands>(c, OtherCommands::PASSED_ON); }

void define_explorer_preferences()
{
    constexpr const char* category = "Explorer";
    preferences_define("explorer_rect", "atom", "Explorer Window Location", "rect", category, 0, get_rect, set_rect, 0);
    preferences_definestored("explorer_iconwidth", "long", "Explorer Icon Width", nullptr, category, "56");
    preferences_definestored("explorer_iconheight", "long", "Explorer Icon Height", nullptr, category, "56");
    preferences_definestored("explorer_tab", "long", "Explorer Tab", nullptr, category, "1");
    for (auto& option : options)
        preferences_defineoption(option.name, option.label, category, &option.value, nullptr, 0);
}
