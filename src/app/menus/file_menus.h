// Menus of the files in all folders of one name, beside the program and in the packages: extras, clippings, templates. The
// folders are looked for when such a menu is filled first.
#pragma once

#include <kiv/path.h>

#include <vector>

#include "app/menus/menu_filling.h"

class FileMenu {
public:
    using FindFolder = t_pathid (*)();      // beside the program, or 0

    FileMenu(const char* folder, FindFolder own, t_jmenu_filter filter = nullptr)
        : m_folder(folder)
        , m_own(own)
        , m_filter(filter)
    {
    }

    void fill(t_jmenu* menu, t_jcommand* command);
    void watch(t_jcommand* command);      // fills its menus again when a file comes or goes
    void find_folders();

    t_hashtab* files() const { return m_files; }      // of t_jenum, by the entry's id; null before the first filling

private:
    void forget_old_files(const t_jcommand* command);

    const char* m_folder;
    FindFolder m_own;
    t_jmenu_filter m_filter;
    std::vector<t_pathid> m_folders;
    t_hashtab* m_files = nullptr;
    bool m_is_watched = false;
};

void list_extras(t_jmenu* menu, t_jcommand* command);
void list_clippings(t_jmenu* menu, t_jcommand* command);
void list_templates(t_jmenu* menu, t_jcommand* command);
void extras_refresh();      // the packages have changed
void extras_open(int32_t id);
void extras_openbyname(t_symbol* name);
