// Names of files as text: parts of them, and how two names are compared. Nothing here looks at the disk.
#pragma once

#include <kiv/path.h>

#include <string>
#include <string_view>

constexpr size_t name_size = 2048;            // the capacity of every buffer that is given for a name
constexpr size_t longest_own_name = 255;      // of a file in its folder

// Names that differ only in case, or in how their accents are coded, have the same key.
std::string name_key(std::string_view name);

std::string_view last_component(std::string_view name);      // a separator at the end does not count
std::string_view suffix_of(std::string_view name);           // with its dot

// The folder in which a file or folder with this full name lies. The root is empty, so that "/" and a name can follow each of them.
std::string folder_of(std::string_view full_name);
std::string openable_folder_of(std::string_view full_name);      // the same as a name by itself: the root is "/"

// The name with "/" between its parts, whatever separator it had; "~" becomes the home folder.
std::string with_slashes(std::string_view name);

inline bool is_full_name(std::string_view name) { return name.starts_with('/'); }

// Whether this is a plain file name: not empty, "." or "..", and without a separator. Every name for a new file that comes
// from outside must be one.
bool is_own_name(std::string_view name);

// Copies a name into a buffer; false when it does not fit.
bool put_name(char* buffer, std::string_view name, size_t capacity = name_size);
