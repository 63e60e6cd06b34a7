#include "objects/conversions.h"

#include <kiv/post.h>

t_object* receiver_named(void* x, kiv::Atoms arguments)
{
    if (!arguments.empty() && arguments[0].type == ATOM_SYMBOL)
        return symbol_from(arguments[0])->thing;
    object_error(x, "missing or incorrect arguments to send");
    return nullptr;
}
