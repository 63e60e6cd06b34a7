// The attributes of a view: where it stands and what it shows, its mode, and its names. Some are its owner's or its patcher's.
#pragma once

#include "patcherview/view/view.h"

void add_view_attributes(kiv::Class<t_patcherview>& c);
