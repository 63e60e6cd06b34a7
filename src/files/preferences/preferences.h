// Preferences inside the program: the file that keeps them, and objects whose attributes are kept in files of the same
// form.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/preferences.h>

// Another flag of preferences_define: whoever defines the preference keeps its value in a file of his own.
constexpr int32_t PREFERENCE_KEPT_ELSEWHERE = 2;

void preferences_definecore(t_class* kiv_class);      // defines the built-in preferences; this class gets all of them
void preferences_setclass(t_class* kiv_class);
void preferences_preload();      // reads the file, as far as anybody has asked for it
void preferences_startup();
void preferences_setdefaults();
int32_t preferences_write();

// Defines a preference that stores its own value, beginning with the given one.
int32_t preferences_definestored(
    const char* name, const char* type, const char* label, const char* style, const char* category, const char* value);

// Defines a preference whose value is another attribute of the kiv object.
int32_t preferences_definealias(
    const char* name, const char* type, const char* label, const char* category, const char* attribute);

// Keeps a damaged file under another name before the program writes it again, so that the user can mend it.
void keep_damaged_file(const char* name, t_pathid folder);

// Called after the file was read and after it was written, with the folder that it is in.
enum PreferencesEvent { PREFERENCES_READ = 1, PREFERENCES_WRITTEN };
using PreferencesListener = void (*)(PreferencesEvent event, t_pathid folder);
void preferences_listen(PreferencesListener listener);

// Objects' attributes in files, as {key: {attribute: value}}.
enum { ALL_ATTRIBUTES = 1, WITHOUT_DEFAULTS = 2 };
int32_t preferences_writeobjectattrs(int32_t flags, t_symbol* key, t_object* x, const char* name, t_pathid path);
int32_t preferences_readobjectattrs(
    t_pathid path, const char* name, t_object* x, t_symbol* key, t_dictionary** file, t_dictionary** attributes);

// The folders that the user has added to the search path, by slot, for the next run. Slots below 0 are not kept.
void path_setprefstring(int32_t slot, t_symbol* folder, bool with_subfolders);
void path_searchprefs();      // adds those that the file has
