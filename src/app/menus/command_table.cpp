#include "app/menus/command_table.h"

int32_t update_own_command(t_object* x, t_symbol* name, int32_t* is_handled)
{
    if (is_handled)
        *is_handled = 1;
    return object_commandenabled(x, name);
}

int32_t update_or_pass_on(t_object* x, t_symbol* name, int32_t* is_handled)
{
    t_method enabler = nullptr;
    if (is_handled)
        *is_handled = object_getenabler(x, name, &enabler) == 0;
    return object_commandenabled(x, name);
}
