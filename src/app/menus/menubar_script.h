// The script of a "menubar" box: messages that say which menus and items there are, and which items stand for commands of the
// program itself. It is written as it was read.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/box.h>

#include <string>
#include <vector>

// The first menus are the program's, the others the script's own.
enum { HELP_MENU, FILE_MENU, EDIT_MENU, WINDOW_MENU, FIRST_OWN_MENU };

// As a script says it: "(" before an item that can't be chosen, "/" and a character behind one with a shortcut.
struct MenubarItem {
    MenubarItem(int32_t number, std::string words, bool is_appended);
    std::string words() const;

    int32_t number;
    std::string text, shortcut;
    bool is_enabled, is_appended;
};

struct MenubarMenu {
    bool is_defined = false;
    std::string title;
    std::vector<MenubarItem> items;
};

// The part of the box that takes the script's messages.
class MenubarScript : public kiv::Object {
public:
    MenubarScript(int32_t menus, int32_t flags);

    void about(t_symbol* s, kiv::Atoms atoms);
    void open(int32_t number) { m_open_item = number; }
    void newitem(int32_t number) { m_new_item = number; }
    void saveas(int32_t number) { m_saveas_item = number; }
    void closeitem() { m_can_close = true; }
    void add_to_fixed_menu(t_symbol* s, kiv::Atoms atoms);
    void item(t_symbol* s, kiv::Atoms atoms);

    void save(t_binbuf* script);      // with the line that makes the box
    std::string script_for_user() const;

protected:
    // Null, with an error, for a message that says nothing.
    MenubarMenu* define_menu(t_symbol* s, kiv::Atoms atoms);
    MenubarMenu* append_item(t_symbol* s, kiv::Atoms atoms);

    void reset_script();      // to what it says before the first message
    int32_t count() const { return int32_t(m_menus.size()); }
    bool is_own(int32_t n) const { return n > FIRST_OWN_MENU && n <= count(); }

    std::vector<MenubarMenu> m_menus;
    std::string m_about;
    int32_t m_open_item = 0, m_new_item = 0, m_saveas_item = 0;
    bool m_can_close = true;
    bool m_is_reading = false;

private:
    void write_to(t_binbuf* script) const;
    void complain(t_symbol* s);
    bool is_reading(t_symbol* s);
    bool names_item(t_symbol* s, kiv::Atoms atoms);

    int32_t m_flags;
};
