// What boxes hold and no document keeps (kiv/contents.h). A patcher answers for all of its boxes, by their ids, and for itself when it
// differs from its file: so it also comes back from within subpatchers, panels and abstractions.
#pragma once

#include <kiv/jbox.h>

t_object* contents_of(t_jbox* b);                      // the caller frees it; null when there is nothing
void set_contents(t_jbox* b, t_object* contents);      // of a box that was made anew; null does nothing

// The bytes that all kept contents may take together. Beyond them the oldest boxes come back without.
inline int64_t most_contents = int64_t(1) << 30;

void add_contents_messages(t_class* c);      // to the class of patchers
