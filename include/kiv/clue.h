// The window with the clue about whatever the user points at.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

void jclue_show(void) noexcept;      // on the main thread

KIV_END
