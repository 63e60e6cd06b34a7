// A menu that opens below a box and looks like it.
#pragma once

#include <kiv/popupmenu.h>

#include "look.h"

class BoxMenu {
public:
    explicit BoxMenu(t_jbox* b)
        : m_box(b)
    {
        auto* font = jbox_createfont(b);
        jpopupmenu_setfont(m_menu, font);
        jfont_destroy(font);
        jpopupmenu_setcolors(m_menu, look::text, look::button, look::paper, look::strong);
    }
    ~BoxMenu() { jpopupmenu_destroy(m_menu); }
    BoxMenu(const BoxMenu&) = delete;
    BoxMenu& operator=(const BoxMenu&) = delete;

    void add(const char* name, bool is_ticked = false)
    {
        jpopupmenu_additem(m_menu, ++m_count, name, nullptr, is_ticked, 0, nullptr);
        if (is_ticked)
            m_ticked = m_count;
    }
    // The index of the chosen item. -1 when there is none, or when the box was freed meanwhile, with its patcher perhaps.
    int32_t ask(t_object* view)
    {
        int32_t id = jpopupmenu_popup_nearbox(m_menu, m_box, view, m_ticked);
        return m_box->magic == OBJECT_MAGIC ? id - 1 : -1;
    }

private:
    t_jbox* m_box;
    t_jpopupmenu* m_menu = jpopupmenu_create();
    int32_t m_count = 0, m_ticked = 0;
};
