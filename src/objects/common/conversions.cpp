#include "objects/common/conversions.h"

#include <kiv/post.h>

#include "core/messages/audience.h"
#include "core/object/object_range.h"

t_object* receiver_named(void* x, kiv::Atoms arguments)
{
    if (arguments.empty() || arguments[0].type != ATOM_SYMBOL) {
        object_error(x, "missing or incorrect arguments to send");
        return nullptr;
    }
    auto* receiver = symbol_from(arguments[0])->thing;
    return is_object(receiver) && is_reached(receiver) ? receiver : nullptr;      // some names lead to functions
}

void send_number_to(t_object* receiver, t_atom number)
{
    auto* selector = number.type == ATOM_LONG ? sym::int_ : sym::float_;
    if (zgetfn(receiver, selector))
        typedmess(receiver, selector, 1, &number);
}
