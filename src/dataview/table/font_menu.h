// The menu of a cell that holds a font's name: the font panel, the fonts that were used last, and the user's favourites.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/dictionary.h>

#include <vector>

class FontMenu {
public:
    enum { SHOW_FONTS = 1, ADD_FAVORITE, FIRST_FONT };      // the ids of its items

    FontMenu(t_symbol* present, bool has_panel, bool can_clear);
    t_symbol* font_of(int id) const { return m_fonts[size_t(id - FIRST_FONT)]; }      // "Clear" gives the empty symbol

    juce::PopupMenu menu;

private:
    void add_font(const char* text, t_symbol* font, bool is_ticked);
    void add_section(const char* title, t_dictionary* fonts, t_symbol* present);

    std::vector<t_symbol*> m_fonts;
};
