// The video and the audio extension. Neither is loaded before somebody needs it: making any of its objects does that. Until
// the video extension has put its own object under the name "prastle", a placeholder stands there, and the first message
// that it gets loads the extension.
#pragma once

#include <kiv/object.h>

void prastledummy_initclass();      // and binds the placeholder

t_object* make_extension_object(t_symbol* class_name);      // the caller frees it; null when there is none
