// Prototypes: saved settings for the boxes of a class, each a file "object-prototypes/CLASS/NAME" of the program or of a package.
// The table of them is made while the program starts and never changes. A file is JSON (".kivproto") or old message text.
#pragma once

#include <kiv/dictionary.h>
#include <kiv/path.h>

#include <string>

void prototype_init5();
void prototype_addfolder(t_pathid folder);      // one more folder "object-prototypes"

t_symbol* prototype_nameoffile(std::string file_name);      // without its folder and its suffix
int32_t prototype_exists(t_symbol* class_name, t_symbol* name);
bool class_has_prototypes(t_symbol* class_name);

// The next three answer -1 when there is no such prototype. What they hand out is the caller's.
int32_t objectprototype_getclassnames(t_symbol* class_name, t_pathid* folder, int32_t* argc, t_atom** argv);
int32_t objectprototype_readdictionary(t_symbol* name, t_symbol* class_name, t_dictionary** d);      // null: of any class
int32_t objectprototype_readbinbuf(t_symbol* class_name, t_symbol* name, t_binbuf** text);
