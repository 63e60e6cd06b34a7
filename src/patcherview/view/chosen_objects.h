// Objects that the user has chosen in a browser become boxes of an unlocked view, each as one step to undo.
#pragma once

#include <kiv/jdrag.h>

struct t_patcherview;

// The atoms are the object's name, a number without meaning, and perhaps a point of the canvas. Without a point, or with 0 0,
// the box stands in the middle of what is visible. Both functions answer -1 when no box was made.
t_word patcherview_insertincenter(t_patcherview* v, t_symbol*, int32_t argc, t_atom* argv);
t_word patcherview_dragincenter(t_patcherview* v, t_jdrag* drag);
