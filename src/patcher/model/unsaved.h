// What would be lost with a patcher, and with its text. The program saves no patchers, but their text can be saved: over the file that a
// patcher came from, or elsewhere.
#pragma once

#include <vector>

#include "patcher/model/patcher.h"

// When its files were changed last, as far as it knows them: under "filepath" the one that was loaded, and under "savefilepath" the one where
// its text was saved last.
t_dictionary* known_dates(t_jpatcher* p);
void set_known_dates(t_jpatcher* p, t_dictionary* dates);      // a copy
void note_date(t_jpatcher* p, t_symbol* which);

// What boxes store in the document is a change when a click or a key led there, by whatever boxes, but not in a help patcher: that is there to
// be tried. What clocks have them store is none, or the question on closing would come as long as the song plays.
void changed_by_person(t_jpatcher* p);      // by a choice in a box
bool is_persons_act();                      // a click or a key led to what this thread does
void stored_by_message(t_jpatcher* p);

void text_saved_as(
    t_jpatcher* p, t_symbol* file, bool is_as_shown = true);      // else the file has what somebody typed into the text
bool has_changed_file(t_jpatcher* p);                             // the one that its text would replace

// The others of its file in the same document that have changes and no window on the screen. Who is asked about its changes is asked about theirs.
std::vector<t_jpatcher*> changed_without_window(t_jpatcher* p);
