// The panels' steps of the start and of the end, and the file of swatches.
#pragma once

#include <kiv/path.h>

void colorpanel_initclass();
void fontpanel_init();      // the panel itself is made when it is first used

void colorpanel_saveswatches();      // in the preferences folder, if they have changed
void fontpanel_savelists();

// Both answer 0 when they succeed. An entry that holds no colour leaves its swatch as it is.
int32_t colorpanel_readswatches(t_pathid folder, const char* name);
int32_t colorpanel_writeswatches(const char* name, t_pathid folder);
