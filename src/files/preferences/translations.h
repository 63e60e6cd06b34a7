// Reads the tables of translations: English texts and their counterparts in another language.
#pragma once

#include <string_view>

#include "core/text/translation.h"

// "English,translated" on each line. A text with a comma, a quote or a line break stands between double quotes, in
// which a quote is written twice.
void translation_parsecsv(std::string_view text, Translation& translation);

// Pairs of texts between double quotes; what stands between them does not count.
void translation_parsestrings(std::string_view text, Translation& translation);
