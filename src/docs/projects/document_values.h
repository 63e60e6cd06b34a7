// Values in the documents that a project reads. Those may come from anywhere, so a value of the wrong type counts as absent.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/path.h>

#include <memory>
#include <optional>

struct FreeDictionary {
    void operator()(t_dictionary* d) const { object_free(d); }
};
using OwnedDictionary = std::unique_ptr<t_dictionary, FreeDictionary>;

t_symbol* composed(t_symbol* text);      // with each accent joined to its letter

// These take a null dictionary as an empty one.
t_symbol* composed_text_in(t_dictionary* d, t_symbol* key);      // empty when absent
std::optional<double> number_in(t_dictionary* d, t_symbol* key);
t_dictionary* dictionary_in(t_dictionary* d, t_symbol* key);

t_pathid folder_named(const char* full_name);      // 0 unless the whole name is that of a folder
