#include <kiv/auxtable.h>
#include <kiv/object.h>

#include "core/atoms/known_symbols.h"

t_class* auxtable_checksym(t_symbol* name) noexcept { return class_findbyname_nocase(sym::box, name); }

void* auxtable_newobject(const char* name, int32_t argc, t_atom* argv) noexcept
{
    auto* c = auxtable_checksym(gensym(name));
    return c ? object_new_typed(sym::box, c->name, argc, argv) : nullptr;
}
