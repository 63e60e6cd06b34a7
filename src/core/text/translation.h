// How a translation of the interface's texts is brought in. Until then every text is its own translation.
#pragma once

#include <kiv/translation.h>

#include <unordered_map>

// English texts and theirs in the user's language.
using Translation = std::unordered_map<t_symbol*, t_symbol*>;

// Replaces the current translation.
void set_translation(Translation translation);

// The format in the user's language, where its conversions are those of the English one.
const char* translated_format(const char* format) __attribute__((format_arg(1)));
