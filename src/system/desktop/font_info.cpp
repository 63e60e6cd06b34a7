#include "system/desktop/font_info.h"

#include <kiv/fontinfo.h>
#include <kiv/symbol.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/text/lower_case.h"

namespace {

// A font name for the numbers after the previous row's, up to this row's own.
struct Row {
    int16_t last;
    const char* name;
};

// clang-format off
constexpr Row built_in[] = {
    { 1, "Arial" }, { 2, "Times New Roman" }, { 3, "Arial" }, { 4, "Courier New" }, { 9, "Times New Roman" },
    { 10, "Arial" }, { 11, "Wingdings" }, { 12, "Baskerville Old Face" }, { 19, "Arial" }, { 20, "Times New Roman" },
    { 21, "Arial" }, { 22, "Courier New" }, { 23, "Symbol" }, { 24, "Wingdings" }, { 127, "Arial" },
    { 128, "MS Serif" }, { 129, "Baskerville Old Face" }, { 130, "MS Serif" }, { 133, "MS Sans Serif" },
    { 134, "Courier" }, { 135, "Modern" }, { 136, "Roman" }, { 137, "Script" }, { 138, "Terminal" }, { 139, "Arial" },
    { 140, "Times New Roman" }, { 141, "Courier New" }, { 142, "@Arial Unicode MS" }, { 143, "@MS Mincho" },
    { 144, "ADMUI3Lg" }, { 145, "ADMUI3Sm" }, { 146, "Agency FB" }, { 147, "Algerian" }, { 148, "Arial Black" },
    { 149, "Arial Narrow" }, { 150, "Arial Rounded MT Bold" }, { 151, "Arial Unicode MS" },
    { 152, "Baskerville Old Face" }, { 153, "Bauhaus 93" }, { 154, "Bell MT" }, { 155, "Berlin Sans FB" },
    { 156, "Berlin Sans FB Demi" }, { 157, "Bernard MT Condensed" }, { 158, "Blackadder ITC" }, { 159, "Bodoni MT" },
    { 160, "Bodoni MT Black" }, { 161, "Bodoni MT Condensed" }, { 162, "Bodoni MT Poster Compressed" },
    { 163, "Book Antiqua" }, { 164, "Bookman Old Style" }, { 165, "Bookshelf Symbol 7" }, { 166, "Bradley Hand ITC" },
    { 167, "Britannic Bold" }, { 168, "Broadway" }, { 169, "Brush Script MT" }, { 170, "Calibri" },
    { 171, "Californian FB" }, { 172, "Calisto MT" }, { 173, "Cambria" }, { 174, "Cambria Math" }, { 175, "Candara" },
    { 176, "Castellar" }, { 177, "Centaur" }, { 178, "Century" }, { 179, "Century Gothic" },
    { 180, "Century Schoolbook" }, { 181, "Chiller" }, { 182, "Colonna MT" }, { 183, "Comic Sans MS" },
    { 184, "Consolas" }, { 185, "Constantia" }, { 186, "Cooper Black" }, { 187, "Copperplate Gothic Bold" },
    { 188, "Copperplate Gothic Light" }, { 189, "Corbel" }, { 190, "Curlz MT" }, { 191, "Edwardian Script ITC" },
    { 192, "Elephant" }, { 193, "Engravers MT" }, { 194, "Eras Bold ITC" }, { 195, "Eras Demi ITC" },
    { 196, "Eras Light ITC" }, { 197, "Eras Medium ITC" }, { 198, "Estrangelo Edessa" }, { 199, "Felix Titling" },
    { 200, "Fixedsys" }, { 201, "Footlight MT Light" }, { 202, "Forte" }, { 203, "Franklin Gothic Book" },
    { 204, "Franklin Gothic Demi" }, { 205, "Franklin Gothic Demi Cond" }, { 206, "Franklin Gothic Heavy" },
    { 207, "Franklin Gothic Medium" }, { 208, "Franklin Gothic Medium Cond" }, { 209, "Freestyle Script" },
    { 210, "French Script MT" }, { 211, "Garamond" }, { 212, "Gautami" }, { 213, "Georgia" }, { 214, "Gigi" },
    { 215, "Gill Sans MT" }, { 216, "Gill Sans MT Condensed" }, { 217, "Gill Sans MT Ext Condensed Bold" },
    { 218, "Gill Sans Ultra Bold" }, { 219, "Gill Sans Ultra Bold Condensed" },
    { 220, "Gloucester MT Extra Condensed" }, { 221, "Goudy Old Style" }, { 222, "Goudy Stout" },
    { 223, "Haettenschweiler" }, { 224, "Harlow Solid Italic" }, { 225, "Harrington" }, { 226, "High Tower Text" },
    { 227, "Impact" }, { 228, "Imprint MT Shadow" }, { 229, "Informal Roman" }, { 230, "Jokerman" },
    { 231, "Juice ITC" }, { 232, "Kartika" }, { 233, "Kristen ITC" }, { 234, "Kunstler Script" }, { 235, "Latha" },
    { 236, "Lucida Bright" }, { 237, "Lucida Calligraphy" }, { 238, "Lucida Console" }, { 239, "Lucida Fax" },
    { 240, "Lucida Handwriting" }, { 241, "Lucida Sans" }, { 242, "Lucida Sans Typewriter" },
    { 243, "Lucida Sans Unicode" }, { 244, "Magneto" }, { 245, "Maiandra GD" }, { 246, "Mangal" }, { 247, "Marlett" },
    { 248, "Matura MT Script Capitals" }, { 249, "Microsoft Sans Serif" }, { 250, "Mistral" }, { 251, "Modern No. 20" },
    { 252, "Monotype Corsiva" }, { 253, "MS Mincho" }, { 254, "MS Outlook" }, { 255, "MS Reference Sans Serif" },
    { 256, "MS Reference Specialty" }, { 257, "MT Extra" }, { 258, "MV Boli" }, { 259, "Myriad Condensed Web" },
    { 260, "Myriad Web" }, { 261, "Myriad Web Pro" }, { 262, "Myriad Web Pro Condensed" }, { 263, "Niagara Engraved" },
    { 264, "Niagara Solid" }, { 265, "OCR A Extended" }, { 266, "Old English Text MT" }, { 267, "Onyx" },
    { 268, "Palace Script MT" }, { 269, "Palatino Linotype" }, { 270, "Papyrus" }, { 271, "Parchment" },
    { 272, "Perpetua" }, { 273, "Perpetua Titling MT" }, { 274, "Playbill" }, { 275, "Poor Richard" },
    { 276, "Pristina" }, { 277, "Raavi" }, { 278, "Rage Italic" }, { 279, "Ravie" }, { 280, "Rockwell" },
    { 281, "Rockwell Condensed" }, { 282, "Rockwell Extra Bold" }, { 283, "Script MT Bold" }, { 284, "Segoe UI" },
    { 285, "Showcard Gothic" }, { 286, "Shruti" }, { 287, "Small Fonts" }, { 288, "Snap ITC" }, { 289, "Stencil" },
    { 290, "Sydnie" }, { 291, "Sylfaen" }, { 292, "System" }, { 293, "Tahoma" }, { 294, "Tempus Sans ITC" },
    { 295, "Trebuchet MS" }, { 296, "Tunga" }, { 297, "Tw Cen MT" }, { 298, "Tw Cen MT Condensed" },
    { 299, "Tw Cen MT Condensed Extra Bold" }, { 300, "Verdana" }, { 301, "Viner Hand ITC" }, { 302, "VisualUI" },
    { 303, "Vivaldi" }, { 304, "Vladimir Script" }, { 305, "Vrinda" }, { 306, "Webdings" }, { 307, "Wide Latin" },
    { 308, "Wingdings 2" }, { 309, "Wingdings 3" }, { 310, "WST_Czec" }, { 311, "WST_Engl" }, { 312, "WST_Fren" },
    { 313, "WST_Germ" }, { 314, "WST_Ital" }, { 315, "WST_Span" },
};
// clang-format on

std::string key_of(std::string_view name) { return in_lower_case(name.substr(0, 1023)); }

struct Fonts {
    std::unordered_map<int16_t, t_symbol*> names;
    std::unordered_map<std::string, int16_t> numbers;      // of several numbers with one name, the last

    Fonts()
    {
        int16_t number = 0;
        for (auto& row : built_in)
            while (number <= row.last)
                add(number++, gensym(row.name));
        add(12077, gensym("Arial Black"));
    }

    void add(int16_t number, t_symbol* name)
    {
        names[number] = name;
        numbers[key_of(name->name)] = number;
    }
};

Fonts& fonts()
{
    static Fonts fonts;
    return fonts;
}

struct Mapping {
    t_symbol* font;
    t_symbol* mapped;
};

std::vector<Mapping> mappings;
std::mutex mappings_mutex;      // text is measured on other threads, too

}

t_symbol* fontinfo_find(int16_t number)
{
    auto found = fonts().names.find(number);
    return found == fonts().names.end() || found->second == sym::empty ? nullptr : found->second;
}

void fontinfo_add(int16_t number, t_symbol* name) { fonts().add(number, name); }

t_symbol* fontinfo_getname(int16_t number) noexcept
{
    auto* name = fontinfo_find(number);
    return name ? name : sym::Arial;
}

int32_t fontinfo_getnumber(t_symbol* font) noexcept
{
    auto found = fonts().numbers.find(key_of(font->name));
    return found == fonts().numbers.end() ? -1 : found->second;
}

double fontinfo_getsize(int32_t size) noexcept { return static_cast<int16_t>(size); }

static Mapping* find_mapping(t_symbol* font)
{
    auto found = std::find_if(mappings.begin(), mappings.end(), [=](auto& mapping) { return mapping.font == font; });
    return found == mappings.end() ? nullptr : &*found;
}

void fontmap_set(t_symbol* font, t_symbol* mapped)
{
    std::lock_guard lock(mappings_mutex);
    if (auto* mapping = find_mapping(font))
        mapping->mapped = mapped;
    else
        mappings.push_back({ font, mapped });
}

t_symbol* fontmap_getmapping(t_symbol* font, char* found) noexcept
{
    std::lock_guard lock(mappings_mutex);
    auto* mapping = find_mapping(font);
    *found = mapping != nullptr;
    return mapping ? mapping->mapped : font;
}

static auto& save_mappings = *new std::vector<FontSaveMapping>;

void fontmap_addsave(t_symbol* font, t_symbol* mapped, bool is_generic) { save_mappings.push_back({ font, mapped, is_generic }); }
std::span<const FontSaveMapping> fontmap_savemappings() { return save_mappings; }
