// YAML text and dictionaries. A mapping is a dictionary, a sequence an atom array. A plain scalar is a number when it reads
// as one, true is 1, false and null are 0; whatever else and all that is quoted is text. Tags, anchors and aliases are
// refused, since a dictionary could not hold what they say.
#pragma once

#include <kiv/dictionary.h>

#include <optional>
#include <string>
#include <string_view>

constexpr int deepest_nesting = 512;

// The meaning of a plain scalar that is no text.
std::optional<t_atom> plain_value(std::string_view text);

t_dictionary* read_yaml(const std::string& text);      // null when it is no single mapping
std::optional<std::string> write_yaml(t_dictionary* d);
