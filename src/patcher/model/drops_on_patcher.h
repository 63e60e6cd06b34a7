// What a patcher does with drags: in an unlocked view, an item of the role "object" or "patcher" makes its box.
#pragma once

#include <kiv/object.h>

void add_patcher_drag_messages(t_class* c);
