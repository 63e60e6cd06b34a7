// The part of kiv/dialogs.h that is the program's own.
#pragma once

#include <kiv/dialogs.h>

void dialogs_init();      // from then on the rooms below alert and ask the user, too

void filechooser_init();

void wind_allowcancel();      // takes wind_nocancel back
