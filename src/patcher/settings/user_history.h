// What the user has typed before, for autocompletion: the words in object boxes ("newobj") and other kinds. The history
// is kept from one run to the next. Main thread only.
#pragma once

#include <kiv/symbol.h>

#include <string_view>
#include <vector>

struct HistoryMatch {
    t_symbol* text;
    t_symbol* kind;      // of the entry: "object" for an object box
};

// The newest stands first; a text that comes again moves there.
void userhistory_addentry(t_symbol* history, t_symbol* text, t_symbol* kind, t_symbol* other_text);
std::vector<HistoryMatch> userhistory_getmatches(t_symbol* history, std::string_view part);
void userhistory_write();      // when quitting
