#include "dataview/table/font_menu.h"

#include <kiv/translation.h>

#include <cstdio>

#include "core/atoms/known_symbols.h"
#include "core/text/translation.h"
#include "graphics/drawing/convert.h"
#include "ui/panels/font_panel.h"

FontMenu::FontMenu(t_symbol* present, bool has_panel, bool can_clear)
{
    menu.addItem(SHOW_FONTS, text_of(str_tr("Show Fonts")), has_panel);
    if (can_clear)
        add_font(str_tr("Clear"), sym::empty, false);
    add_section("Recently Used", fontpanel_getrecentfonts(), present);
    add_section("Favorites", fontpanel_getfavoritefonts(), present);
    if (present == sym::empty || dictionary_hasentry(fontpanel_getfavoritefonts(), present))
        return;
    char text[512];
    std::snprintf(text, sizeof text, translated_format("Add %s to Favorites"), present->name);
    menu.addItem(ADD_FAVORITE, text_of(text));
}

void FontMenu::add_font(const char* text, t_symbol* font, bool is_ticked)
{
    menu.addItem(FIRST_FONT + int(m_fonts.size()), text_of(text), true, is_ticked);
    m_fonts.push_back(font);
}

void FontMenu::add_section(const char* title, t_dictionary* fonts, t_symbol* present)
{
    menu.addSectionHeader(text_of(str_tr(title)) + ":");
    int32_t count = 0;
    t_symbol** names = nullptr;
    dictionary_getkeys(fonts, &count, &names);
    symbolarray_sort(count, names);
    for (int32_t i = 0; i < count; ++i)
        add_font(names[i]->name, names[i], names[i] == present);
    dictionary_freekeys(fonts, count, names);
}
