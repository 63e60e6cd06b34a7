#include "app/services/tracing.h"

#include <kiv/console.h>
#include <kiv/menus.h>

#include "app/lifecycle/overdrive.h"
#include "app/services/wiretap.h"
#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/messages/message_stack.h"

void set_tracing_hooks()
{
    hooks.reveal_sender = [](t_object* x) { object_reveal(x, 1); };
    hooks.tracing_ended = [] {
        wiretap_cleardisplays();
        kiv_unlockoverdrive(0);
    };
}

void trace_disable()
{
    if (!is_tracing_messages())
        return;
    wiretap_cleardisplays();      // they are painted later, when tracing is off
    if (is_message_held())
        return debugger_resume();
    trace_messages(false);
    jmenu_command_setstate(sym::traceenable, 0);
    kiv_unlockoverdrive(0);
}
