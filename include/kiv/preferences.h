// The user's preferences. Each one is an attribute of the kiv object, kept in a file from one run to the next. A module
// that has more to remember writes files of its own into the preferences folder: dictionaries, or lines of message
// text.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/path.h>

typedef int32_t (*t_preference_getter)(int32_t* argc, t_atom** argv);
typedef int32_t (*t_preference_setter)(int32_t argc, t_atom* argv);
typedef void (*t_preference_notifier)(int32_t value);

enum { PREFERENCE_INVISIBLE = 1 };

KIV_BEGIN

int32_t preferences_define(const char* name, const char* type, const char* label, const char* style, const char* category,
    int32_t attribute_flags, t_preference_getter getter, t_preference_setter setter, int32_t flags) noexcept;
int32_t preferences_defineoption(const char* name, const char* label, const char* category, char* option,
    t_preference_notifier notifier, int32_t flags) noexcept;
int32_t preferences_class_define(t_class* c, const char* name, const char* type, const char* label, const char* style,
    const char* category, int32_t attribute_flags) noexcept;      // for the objects of another class
int32_t preferences_getlong(const char* name) noexcept;

// The folder, or one inside it; `create` makes it when it isn't there.
int32_t preferences_getfolder(const char* subfolder, int32_t create, t_pathid* path) noexcept;

// Lines of message text. In a format "s" is a symbol, "l" an int32_t, "f" a double and "o" an object; the kiv object
// hears the line, or with addraw whoever its first symbol names. Closing writes the file and frees the text.
t_binbuf* textpreferences_open(void) noexcept;
void textpreferences_add(t_binbuf* text, const char* format, ...) noexcept;
void textpreferences_addraw(t_binbuf* text, const char* format, ...) noexcept;
int32_t textpreferences_close(t_binbuf* text, const char* name, t_pathid path) noexcept;
int32_t textpreferences_read(const char* name, t_pathid path, int32_t flags) noexcept;      // runs the file's lines

KIV_END
