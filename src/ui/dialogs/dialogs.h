// The part of kiv/dialogs.h that is the program's own.
#pragma once

#include <kiv/dialogs.h>

void dialogs_init();      // sets the hooks through which the lower layers alert and ask the user

void filechooser_init();

void tell_saving_failed(const char* name, int32_t error);      // the system's number for the reason, or -1

void wind_allowcancel();      // takes wind_nocancel back
