// A patcher's "project": the one that it was made for, or was given. No patcher keeps a project that has been freed.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jpatcher.h>
#include <kiv/path.h>

t_object* jpatcher_getproject(t_jpatcher* p);      // for any thread
void jpatcher_setproject(t_jpatcher* p, t_object* project);
void jpatcher_forgetproject(t_object* project);      // in every patcher that has it

// The project of a device is embedded in its patcher, whose document holds it under the key "project".
void jpatcher_embedproject(t_jpatcher* p, t_object* project);
void jpatcher_readproject(t_jpatcher* p, t_dictionary* d);
void jpatcher_writeproject(t_jpatcher* p, t_dictionary* d);

// The patcher's file was moved. It is still the one from which the patcher comes, with the date that it had then.
void jpatcher_followfile(t_jpatcher* p, const char* name, t_pathid path);

// Looks for the files of the patcher's abstractions again, which may have been moved, and has its boxes do so for theirs.
void jpatcher_updatepathids(t_jpatcher* p);
