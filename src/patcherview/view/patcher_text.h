// Keeps a patcher. The program saves none, but the whole document is text, which the user can save from a text window: with what the
// present view doesn't show or let him select, and also while it is locked. A document has no changes once its text was saved
// as it was shown, and nobody has edited it since.
#pragma once

struct t_jpatcher;

void show_patcher_text(t_jpatcher* p);
