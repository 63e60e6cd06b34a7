// Short questions to the user. Each waits for the answer, on the main thread, while the program goes on around it. Where
// nothing can be shown they answer at once, as if cancelled, but "Save changes?" with "Don't Save", or nobody could quit.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

// ---- alerts: a message and up to three buttons; the answer is 1, 2 or 3 ---------------------------------------------
// An empty caption, or null, leaves a button out. Closing the window counts as the third.
int32_t advise(const char* format, ...) noexcept KIV_FORMAT(1, 2);                         // "Yes", "No", "Cancel"
int32_t wind_advise(void* window, const char* format, ...) noexcept KIV_FORMAT(2, 3);      // "Save", "Don't Save", "Cancel"
int32_t advise_explain(
    const char* message, const char* explanation, const char* first, const char* second, const char* third) noexcept;
int32_t wind_advise_explain(void* window, const char* message, const char* explanation, const char* first, const char* second,
    const char* third) noexcept;
void wind_nocancel(void) noexcept;      // the next one has no third button

// The one button "OK". Any thread may call it; another one doesn't wait, and is not heard while an alert of this kind is
// still to be shown.
int32_t ouchstring(const char* format, ...) noexcept KIV_FORMAT(1, 2);

// ---- dialogs --------------------------------------------------------------------------------------------------------
// 1 when the user confirmed; the text is the program's, and lasts until the next one. Else 0, and null.
int32_t jdialog_showtext(const char* title, const char* initial_text, t_word unused, const char** text) noexcept;

// Both texts are proposed, and replaced when the user chose "Connect", which is 1. Their buffers hold 256 bytes, or are null.
int32_t jdialog_nameandpassword(char* name, char* password) noexcept;

// The script of the box "menubar", beside that box. 0 when the user confirmed; the text is the caller's then, to be freed with
// sysmem_freeptr. -1 also when the box isn't shown anywhere.
int32_t menubar_editscript(void* box, const char* script, char** edited) noexcept;

KIV_END
