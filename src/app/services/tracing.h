// Messages are followed on their way while tracing is on; core/messages/message_stack.h says what is then seen of them.
#pragma once

void set_tracing_hooks();
void trace_disable();      // while a message is held, it is only let go on: tracing ends with it
