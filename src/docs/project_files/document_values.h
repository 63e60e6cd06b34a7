// Values in the documents that a project reads. Those may come from anywhere, so a value of the wrong type counts as absent.
#pragma once

#include <kiv/path.h>

#include <optional>
#include <vector>

#include "core/containers/dictionary.h"

t_symbol* composed(t_symbol* text);      // with each accent joined to its letter

// These take a null dictionary as an empty one.
t_symbol* composed_text_in(t_dictionary* d, t_symbol* key);      // empty when absent
std::optional<double> number_in(t_dictionary* d, t_symbol* key);
bool is_set(t_dictionary* d, t_symbol* key);
std::vector<t_symbol*> keys_of(t_dictionary* d);

t_pathid folder_named(const char* full_name);      // 0 unless the whole name is that of a folder
