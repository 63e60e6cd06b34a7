// What file dialogs remember. The dialogs themselves are the hook ask_for_file.
#pragma once

#include <kiv/filedialog.h>

void fileutils_init();       // also reads the folders of the last run
void fileutils_write();      // when quitting
void fileutils_setdialogpath(t_symbol* folder, t_symbol* type);

inline int32_t suppresses_dialogs = 0;      // while it isn't 0 every dialog is cancelled at once
