// Box classes by name, whatever its case. A class that nobody has registered yet is loaded from its plug-in.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

t_class* auxtable_checksym(t_symbol* name) noexcept;
void* auxtable_newobject(const char* name, int32_t argc, t_atom* argv) noexcept;

KIV_END
