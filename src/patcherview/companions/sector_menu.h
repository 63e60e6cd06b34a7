// The pop-up menu of one sector of a box's circle menu. It holds no component, so the ring may go while it is open.
#pragma once

#include <kiv/linklist.h>

#include <map>
#include <memory>

#include "app/menus/menu_model.h"
#include "patcherview/view/view.h"
#include "ui/menus/popup_menu.h"

class SectorMenu {
public:
    SectorMenu(t_jmenu* menu, const t_jrgba& color, t_patcherview* view, t_jbox* box);
    ~SectorMenu();

    bool is_empty() const { return m_entries.empty(); }
    juce::Point<int> size();
    int32_t ask(juce::Point<int> corner);      // the id of the user's choice, or 0
    void perform(int32_t id);

private:
    struct Entry {
        t_jcommand* command;
        t_symbol* text;
        bool is_checked;
        int32_t index = 0;      // among the names that the view has enumerated
        t_linklist* names = nullptr;
    };

    void add_command(const t_jmenuitem& item);
    void add_enumerated(const t_jmenuitem& item);
    void track(const char* text, int32_t id);

    t_patcherview* m_view;
    t_jbox* m_box;
    std::unique_ptr<t_jpopupmenu> m_popup { jpopupmenu_create() };
    std::map<int32_t, Entry> m_entries;
    std::vector<t_linklist*> m_owned_lists;
    t_jcommand* m_tracked = nullptr;
};
