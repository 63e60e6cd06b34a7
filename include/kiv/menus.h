// Commands, and the menus that show them. A command names a message, who gets it, and how it is shown; menus, shortcuts and
// toolbars all lead to one. Each has a name under which it is found. All of this is for the main thread only.
#pragma once

#include <kiv/object.h>

typedef struct t_jcommand t_jcommand;
typedef struct t_jmenu t_jmenu;

enum { JMENUITEM_COMMAND = 1, JMENUITEM_SUBMENU, JMENUITEM_SEPARATOR };

enum {
    JSHORTCUT_NONE,
    JSHORTCUT_CHARACTER,      // always with Control
    JSHORTCUT_FUNCTION
};

enum { JSHORTCUT_SHIFT = 1, JSHORTCUT_ALT = 2, JSHORTCUT_CONTROL = 4 };
enum { JSHORTCUT_KEY_DELETE = 9, JSHORTCUT_KEY_FUNCTION = 16 };      // the other keys are characters

typedef struct t_jshortcut {
    int32_t key;
    int16_t kind;
    int16_t function_key;
    int16_t modifiers;
} t_jshortcut;

enum { JMENUITEM_STAYS = 1 };      // the entry stays when its command's entries are cleared

// An entry of a menu. Whoever appends one takes cleared memory (sysmem_newptrclear) and fills in the kind, the command, an id
// from jmenu_newid, and whether it is enabled; the menu then owns it.
typedef struct t_jmenuitem {
    int32_t kind;
    t_jmenu* menu;
    t_jmenu* submenu;
    t_jcommand* command;
    int32_t id;           // what choosing it gives to jmenu_process
    int32_t enabled;      // whether it is enabled at first
    t_jshortcut shortcut;
    int16_t position;          // from 1
    int16_t text_changed;      // since the menu was brought up to date
    int32_t flags;
    t_word data;      // for whoever filled the menu
    t_symbol* text;
} t_jmenuitem;

// Writes an entry's text, into a buffer of 512 bytes, and the entry's data. Answers 0 when there are no more entries.
typedef t_word (*t_jmenu_enumerator)(int32_t index, void* argument, char* text, t_word* data);
// Answers non-zero for a file that is to be left out.
typedef t_word (*t_jmenu_filter)(uint32_t type, const char* name, int16_t path);

enum {
    JMENU_PATH_SUBFOLDERS = 1,      // as submenus, when only some types are shown
    JMENU_PATH_STRIP = 2,           // leaves out the suffix that gives the file's type
    JMENU_PATH_DOTS = 4,            // "..." behind each name
    JMENU_PATH_APPEND = 8           // behind the entries that are there
};

KIV_BEGIN

void jmenu_init(void) noexcept;
int32_t jmenu_interface_fromfile(const char* name, int16_t path) noexcept;

t_jcommand* jcommand_lookup(t_symbol* name) noexcept;
t_jmenu* jmenu_lookup(t_symbol* name) noexcept;

// The atoms name commands and menus; "-" is a separator. Words that don't apply are the empty symbol, or null.
t_jmenu* jmenu_new(t_symbol* name, t_symbol* label, t_symbol* enabler, t_symbol* icon, t_symbol* downicon, t_symbol* caption,
    t_symbol* downcaption, t_symbol* default_command, char navigation_key, int32_t argc, const t_atom* argv) noexcept;
int32_t jmenu_newid(t_jcommand* command) noexcept;
int32_t jmenu_appenditem(t_jmenu* menu, t_jmenuitem* item, const char* text) noexcept;      // its position
t_jmenuitem* jmenu_addsubmenu(t_jmenu* menu, t_jmenu* submenu, t_jcommand* command) noexcept;
void jmenu_addseparator(t_jmenu* menu) noexcept;

// ---- choosing, and what the menus show -----------------------------------------------------------------------------------
int32_t jmenu_process(int32_t id, t_object* window) noexcept;      // carries out the chosen entry for this window
void jmenu_update(t_jmenu* menu, t_object* owner) noexcept;

// The jmenu_command_… functions answer -1 when there is no such command.
int32_t jmenu_command_enable(t_symbol* name, int16_t enabled) noexcept;
void jmenu_command_enableall_fortarget(t_symbol* target, int32_t enabled) noexcept;
int32_t jmenu_command_setstate(t_symbol* name, int32_t state) noexcept;
int32_t jmenu_command_getstate(t_symbol* name, int32_t* state) noexcept;
int32_t jmenu_command_invert(t_symbol* name, int16_t inverted) noexcept;
int32_t jmenu_command_settext(t_symbol* name, const char* text) noexcept;
int32_t jmenu_command_setid(t_symbol* name, int32_t id) noexcept;

// Shows these words, with "-" between groups and "(" before what can't be chosen. The index of the user's choice, or -1.
int32_t jmenu_proxy_popup(int32_t count, t_symbol* const* words, t_object* view, int32_t x, int32_t y) noexcept;

// ---- entries made while the program runs -----------------------------------------------------------------------------------
// A command with an "enummsg" asks its "enumtarget" to fill the menu, which calls one of these. Without a menu they work on
// all that show the command. A table, if there is one, remembers what each id stands for.
void jmenu_clearenums(t_jmenu* menu, t_jcommand* command) noexcept;
void jmenu_enumerate_data(
    t_jmenu* menu, t_jcommand* command, t_word unused, t_jmenu_enumerator next, void* argument, t_hashtab* table) noexcept;
void jmenu_enumerate_path(t_jmenu* menu, t_jcommand* command, int16_t path, int32_t flags, t_jmenu_filter filter, int32_t kinds,
    t_hashtab* table) noexcept;
int32_t jmenu_enumerate_getfile(t_hashtab* table, int32_t id, uint32_t* type, char* name, int16_t* path, int32_t* extra) noexcept;
void jmenu_command_invalidate(t_symbol* name, t_jmenu* menu, t_object* owner) noexcept;      // fills it again

KIV_END
