// The system's clipboard, which holds text or a picture. Boxes travel as the JSON text of a patcher; patchers of the older form
// are understood. Without a display only this program sees what is put there.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/dictionary.h>
#include <kiv/surface.h>

#include <string>

enum {
    CLIPBOARD_TEXT = 1,      // any
    CLIPBOARD_OLD_PATCHER = 2,
    CLIPBOARD_PATCHER = 4,
    CLIPBOARD_IMAGE = 8,      // a bitmap without its file's header
    CLIPBOARD_ATTRIBUTES = 16
};

int32_t clipboard_getdatatypes();      // the sum of those that are there
std::string clipboard_composed_text();
bool clipboard_settext(const std::string& text);

t_dictionary* clipboard_dictionary();      // the caller frees it; null, with an error, when it is no JSON
int32_t clipboard_setdictionary(t_dictionary* d, bool is_compressed);

// Answers the old patcher's text, for the caller, and whether that was a whole document. Bare lines can be made one.
t_binbuf* clipboard_oldpatcher(bool makes_whole, bool& is_whole);
