// The remote control's start-up steps. Plug-ins use it through kiv/remote.h.
#pragma once

void kivremote_initclasses();          // also gives `kiv` its messages for the server
void kivremote_watchsearchpath();      // from now on a change of the search path asks for the peer's URL
