#pragma once

#include "patcherview/view/view.h"

void add_view_commands(kiv::Class<t_patcherview>& c);
