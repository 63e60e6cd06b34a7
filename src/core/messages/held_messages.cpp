#include "core/messages/held_messages.h"

#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/thread_state.h"
#include "core/hooks.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"

void hold_messages(Extra* x)
{
    ++x->held_messages;
    ++attention;
}

void let_messages_pass(Extra* x)
{
    --x->held_messages;
    --attention;
}

// The first atom is the inlet that the message came to, or the box itself.
static void deliver(t_object*, t_symbol* selector, int32_t argc, t_atom* argv)
{
    if (is_object(argv->o) && selector == sym::list)
        stdlist(argv->o, selector, argc - 1, argv + 1);
    else if (is_object(argv->o))
        typedmess(argv->o, selector, argc - 1, argv + 1);
}

bool is_held(t_object* receiver, t_symbol* selector, int32_t argc, const t_atom* argv)
{
    auto* x = owner_of_receiver(receiver);
    auto* extra = on_main_thread() ? nullptr : extra_of(x);
    if (!extra || extra->held_messages == 0)
        return false;
    std::vector atoms { as_atom(receiver) };
    if (selector != sym::bang)
        atoms.insert(atoms.end(), argv, argv + argc);
    hooks.call_in_order(x, reinterpret_cast<t_method>(deliver), selector, int32_t(atoms.size()), atoms.data());
    return true;
}
