// Regular expressions as objects of the class "kivpcre" in "nobox", made with a pattern and a substitution text, where "%1"
// to "%9" stand for what the groups matched; either may be null. Code sends "set" and "set_substitution_string" with another
// text, and "execute" with a subject, a t_atomarray** for the matches and a t_string** or null for the subject with every
// match replaced. Both answers are the caller's to free. An expression that needs too long for a subject fails.
#pragma once

#include <kiv/object.h>

void kivpcre_init();
int kivpcre_execute(t_object* expression, const char* subject, t_atomarray** found, t_string** replaced);
