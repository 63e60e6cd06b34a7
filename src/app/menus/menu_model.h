// Commands, menus, menu bars and toolbars as plain data. A menu's entries stand one for one with the items of its native menu,
// and an id leads to its entry as long as the entry is there. Main thread only.
#pragma once

#include <kiv/box.h>
#include <kiv/menus.h>

#include <functional>
#include <span>
#include <vector>

#include "system/desktop/sysmenu.h"

enum {
    JCOMMAND_CHECKABLE = 1,        // choosing it sends the new state
    JCOMMAND_NO_NOTIFY = 2,        // no "optionsdirty" behind that
    JCOMMAND_OWN_SUBMENU = 8,      // for the entries made while the program runs
    JCOMMAND_CHECKED = 16,         // at first
    JCOMMAND_TOGGLES = 64,         // as a button of a toolbar
    JCOMMAND_DIAL = 128,
    JCOMMAND_SHOWN_DIAL = 256,      // the user can't turn it
    JCOMMAND_HEADER = 512           // of a circle menu
};

// A value that the command's entries show: the one that matches it is checked.
struct CommandValue {
    t_symbol* name;
    t_symbol* type;      // "name", "number" or "index"
};

struct CommandDescription {
    t_symbol* name;
    t_symbol* label = sym::empty;
    t_symbol* target = sym::kiv;
    t_symbol* enumeration_target = nullptr;
    t_symbol* enumeration_message = sym::empty;
    t_symbol* inverse_message = sym::empty;
    t_symbol* inverse_label = sym::empty;
    t_symbol* shortcut_text = sym::empty;
    int32_t flags = 0;
    t_symbol* icon = nullptr;
    t_symbol* downicon = nullptr;
    t_symbol* caption = nullptr;
    t_symbol* downcaption = nullptr;
    t_symbol* clue_name = sym::empty;
    char navigation_key = 0;
    std::vector<CommandValue> values;
};

struct t_jcommand : kiv::Object, CommandDescription {
    explicit t_jcommand(const CommandDescription& description);
    void closed();
    bool is_enumerated() const { return enumeration_message != sym::empty; }

    int32_t state;
    t_jshortcut shortcut = {};
    int32_t id = 0;                   // of the entry made last
    std::vector<t_jmenu*> menus;      // that show it
};

enum {
    JMENU_ENUMERATED = 1,      // its entries are made while the program runs
    JMENU_FOLDER = 2           // and they are a folder's
};

struct t_jmenu : kiv::Object {
    void closed();

    t_symbol* name;
    t_symbol* label;
    t_symbol* enabler;
    t_symbol* icon;
    t_symbol* downicon;
    t_symbol* caption;
    t_symbol* downcaption;
    t_symbol* default_command;
    char navigation_key;
    int32_t flags = 0;
    std::vector<t_jmenuitem*> items;
    t_sysmenu* native;
};

struct t_jmenubar : kiv::Object {
    void closed();

    t_symbol* id;
    std::vector<t_jmenu*> menus;
};

// A word that names neither a command nor a menu is a gap, or an item that the toolbar's window makes.
struct t_jtoolbaritem : kiv::Object {
    t_symbol* name;
    t_jcommand* command = nullptr;
    t_jmenu* menu = nullptr;
};

struct t_jtoolbar : kiv::Object {
    void closed();

    t_symbol* id;
    std::vector<t_jtoolbaritem*> items;
    int32_t flags = 0;
};

// ---- commands ------------------------------------------------------------------------------------------------------------
t_jcommand* jcommand_new(const CommandDescription& description);      // takes the place of one of that name
void add_command_values(t_jcommand* command);
t_jcommand* jcommand_fromid(int32_t id);
t_jmenuitem* jcommand_menuitem_fromid(int32_t id);
std::vector<t_jmenuitem*> registered_entries();      // in the order of their ids
std::span<t_jcommand* const> all_commands();

int32_t jgraphics_commandid_fromsymbol(t_symbol* name);      // JUCE's id for the command, or 0

// Every entry of the command, wherever it is shown. The function must not change menus.
void each_entry(const t_jcommand* command, const std::function<void(t_jmenuitem&)>& function);

t_jshortcut jcommand_parseshortcut(const char* text);
void jcommand_setshortcut(const char* text, t_jcommand* command);
std::string shortcut_text(const t_jshortcut& shortcut);

// ---- menus ---------------------------------------------------------------------------------------------------------------
t_jmenu* menu_fromnative(t_sysmenu* native);      // or null
void jmenu_appendcommand(t_jcommand* command, t_jmenu* menu);
t_jmenuitem* append_entry(t_jcommand* command, t_jmenu* menu, const char* text, bool enabled = true);
void jmenu_removecommand(t_jmenu* menu, t_jcommand* command);
void remove_all_entries(t_jmenu* menu);
void attach_submenu(t_jmenuitem& item, t_jmenu* submenu);
int32_t jmenu_renumberitems(t_jmenu* menu);

void jmenu_enableitematposition(int32_t position, t_jmenu* menu, bool enabled);
void jmenu_checkitematposition(int32_t position, t_jmenu* menu, bool checked);
int32_t jmenu_item_getchecked(const t_jmenuitem* item, int16_t* checked);
void enable_entry(t_jmenuitem& item, bool enabled);
void check_entry(t_jmenuitem& item, bool checked);
bool is_enabled(const t_jmenuitem& item);
void set_entry_text(t_jmenuitem& item, t_symbol* text);

// ---- what the interface file defines -------------------------------------------------------------------------------------
t_dictionary* interface_definition();      // or null
t_jmenubar* menubar_new(t_symbol* id);
t_jmenubar* jmenubar_newfromdictionary(t_symbol* id, t_symbol* list, t_dictionary* d);      // without an id: the dictionary's
void menubar_append(t_jmenubar* bar, t_jmenu* menu);      // also to the bar that all windows show
t_jtoolbar* jtoolbar_lookup(t_symbol* id);
t_jtoolbar* toolbar_new(t_symbol* id, std::span<t_symbol* const> items, int32_t flags);
