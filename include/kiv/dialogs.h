// Short questions to the user. Each waits for the answer, on the main thread, while the program goes on around it. A box that asks,
// and its patcher, are freed only when the box has returned, whoever closes them meanwhile; that answers the question as if it had
// been cancelled. Where nothing can be shown they answer at once, as if cancelled, but "Save changes?" with "Don't Save", or nobody
// could quit.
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
void wind_nocancel(void) noexcept;      // the next alert has no third button

// An alert with the one button "OK". Any thread may call it. A thread other than the main one doesn't wait, and its alert is
// dropped while an earlier one of this kind is still to be shown.
int32_t ouchstring(const char* format, ...) noexcept KIV_FORMAT(1, 2);

// ---- dialogs --------------------------------------------------------------------------------------------------------
// Asks for a text. 1 when the user confirmed: `text` is valid until the next such dialog. Else 0, and `text` is null.
int32_t jdialog_showtext(const char* title, const char* initial_text, t_word unused, const char** text) noexcept;

// Proposes both texts, and replaces them and answers 1 when the user chose "Connect". Each buffer holds 256 bytes, or is null.
int32_t jdialog_nameandpassword(char* name, char* password) noexcept;

// Edits the script of a "menubar" box, beside that box. 0 when the user confirmed; the caller then frees `edited` with
// sysmem_freeptr. -1 when the user cancelled, or the box isn't shown anywhere.
int32_t menubar_editscript(void* box, const char* script, char** edited) noexcept;

KIV_END
