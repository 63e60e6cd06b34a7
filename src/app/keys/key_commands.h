// Messages that single keys stand for, each in its context: in a patcher "n" makes an object box, for example. Texts in the
// folders "init" define them.
#pragma once

#include <kiv/box.h>

void define_keycommand(t_symbol*, kiv::Atoms atoms);      // key, context, selector and arguments

// As "lookupcommand" answers it: a t_atomarray that stays as long as the command; the number of arguments, 0, the selector
// and the arguments. Null when there is none.
t_object* keycommand(t_symbol* context, t_symbol* key);

// The text that explains a key command to the user.
void define_keycommand_instructions(t_symbol*, kiv::Atoms atoms);      // key, context and text
t_symbol* keycommand_instructions(t_symbol* context, t_symbol* key);

// Whether the command makes something that can stand among classes of this namespace.
bool keycommand_isinsertion(t_object* command, t_symbol* name_space);
