// A message that changes what a box holds, such as "read", may have to wait for the main thread. Until it is done there, what other
// threads send the box waits behind it, so that "read two.mid, start" plays what was read (defer_inorder in kiv/queue.h).
#pragma once

#include "core/object/extra.h"

void hold_messages(Extra* x);          // those to the box with this extra data
void let_messages_pass(Extra* x);      // once for each call of the other

// Whether a message has to wait. It comes later then.
bool is_held(t_object* receiver, t_symbol* selector, int32_t argc, const t_atom* argv);
