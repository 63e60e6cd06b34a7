// The window with the clue about whatever the user points at.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

// The program's one clue object, made on first use without showing anything. Its attributes "headline" and "text" hold the
// current clue, and whoever is attached to it hears "attr_modified" for both with every clue, also while the window is closed.
t_object* jclue_get(void) noexcept;      // on the main thread

void jclue_show(void) noexcept;      // on the main thread

KIV_END
