#include "files/preferences/saved_colors.h"

#include <kiv/preferences.h>

#include "core/atoms/known_symbols.h"
#include "system/system.h"

static constexpr const char* file_name = "kivboxcolors.txt";

static void save(const RGBColor colors[16])
{
    t_pathid folder;
    if (preferences_getfolder(nullptr, 1, &folder) != 0)
        return;
    auto* text = textpreferences_open();
    for (int32_t i = 0; i < 16; ++i)
        textpreferences_add(text, "slllll", sym::boxcolor, i, colors[i].red >> 8, colors[i].green >> 8, colors[i].blue >> 8, 0);
    textpreferences_close(text, file_name, folder);
}

void boxcolor_init()
{
    system_hooks.save_box_colors = save;
    textpreferences_read(file_name, 0, 0);
}
