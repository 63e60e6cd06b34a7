// A dictionary as the rows of a tree, copied out at one moment. Each branch is followed by the rows that are in it.
#pragma once

#include <kiv/dictionary.h>

#include <string>
#include <vector>

struct DictionaryRow {
    std::string name;
    std::string value;
    int depth = 0;
    bool is_branch = false;
    size_t end = 0;      // the number of the first row that is neither this one nor in it
};

// The dictionary's strings become symbols. A dictionary that holds itself is shown as an empty branch there.
std::vector<DictionaryRow> rows_of_dictionary(t_dictionary* d);
