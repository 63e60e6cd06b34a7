// Dictionaries as text that tells whether it was changed: the text of the dictionary in JSON, and a digest of it that only the
// holder of a private key can have made. Keys are the caller's: two hexadecimal numbers with a comma between them.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/memory.h>

#include <optional>
#include <string>
#include <string_view>

std::string signedtext_digest(std::string_view bytes);                                             // 32 characters
std::optional<std::string> signedtext_applykey(std::string_view key, std::string_view bytes);      // nothing for a bad key

// They answer 0 when they have written the text, or the dictionary, which the caller owns.
int32_t signedtext_fromdictionary(const char* key, t_dictionary* d, t_handle text);
int32_t signedtext_todictionary(const char* key, const char* text, int32_t length, t_dictionary** d);
