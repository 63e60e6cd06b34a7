// What the program's own popup menus have beyond the interface: a look of their own, and who hears which item is lit.
#pragma once

#include <kiv/popupmenu.h>

#include "ui/look/look_and_feel.h"

class JPopupMenuLookAndFeel : public KivLookAndFeel {
public:
    Font menu_font { 17 };

    Font getPopupMenuFont() override { return menu_font; }
};

struct t_jpopupmenu {
    ~t_jpopupmenu() { menu.setLookAndFeel(nullptr); }
    JPopupMenuLookAndFeel& own_look();      // made when it is first asked for

    std::unique_ptr<JPopupMenuLookAndFeel> look;
    juce::PopupMenu menu;
};

void jpopupmenu_addheader(t_jpopupmenu* menu, const char* text);
void jpopupmenu_setlookcolour(t_jpopupmenu* menu, const t_jrgba* color);      // of headers
int32_t jpopupmenu_popup_atrect(t_jpopupmenu* menu, double x, double y, double width, double height);
int32_t jpopupmenu_popup_forbox(t_object* view, t_jpopupmenu* menu, t_object* box);      // down to the end of the screen

// The usual colours, and the system's font in bold; size 0 is the usual one. The look must live as long as the menu uses it.
std::unique_ptr<JPopupMenuLookAndFeel> jpopupmenu_makedefaultlook(juce::PopupMenu& menu, double size);
void jpopupmenu_setdefaultlook(t_jpopupmenu* menu, int32_t padding, double size);

// Whoever pops a menu up may hear which item is lit, until it takes this back. No item: an empty text and id 0.
using HighlightCallback = void (*)(
    void* data, const char* text, int32_t id, char is_enabled, char is_ticked, char is_separator, juce::Component* component);
void jpopupmenu_sethighlightcallback(HighlightCallback callback, void* data);
