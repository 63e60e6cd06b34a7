// Dialogs that ask the user for a file. They answer 0 with the choice, and something else when there is none: the user
// cancelled, dialogs are suppressed, or nothing can be shown.
#pragma once

#include <kiv/path.h>

KIV_BEGIN

int32_t open_dialog(char* name, t_pathid* path, uint32_t* type, const uint32_t* types, int32_t count) noexcept;

// The dialog proposes what `name`, `path` and `type` hold.
int32_t saveas_dialog(char* name, t_pathid* path, uint32_t* type) noexcept;
int32_t saveasdialog_extended(char* name, t_pathid* path, uint32_t* type, const uint32_t* types, int32_t count) noexcept;
int32_t getfolder(t_pathid* path) noexcept;

// For the next dialog only: its prompt, the key under which its folder is remembered, and the folder where it begins.
void saveas_promptset(const char* text) noexcept;
void dialog_setkey(uint32_t key) noexcept;
void dialog_setfolder(t_pathid path) noexcept;

KIV_END
