#pragma once

#include <kiv/class.h>

void add_view_commands(t_class* c);
