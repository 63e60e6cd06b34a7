// The one object that changes the font of whatever the active window names as its "fonttarget". Its dialog sets the
// "fontpanel…" attributes of `kiv`; the panel hears them and applies them, to boxes with undo.
#pragma once

#include <kiv/dictionary.h>

// The panel, made on first use. It answers "set" (count, atoms of targets, client), "show" and "hide".
t_object* fontpanel_get();

// Makes the objects of a class clients of the panel. They share one font, and are sent "fontinfochanged" when it changes.
void fontpanel_addclientattrs(t_class* c);
// Only the commands "showfontpanel" and "hidefontpanel", for a class that has a "fonttarget" of its own.
void fontpanel_addcommands(t_class* c);
// A client changes its own font.
void fontpanel_setfont(int32_t face, double size, t_symbol* name, t_object* target);

// The lists are dictionaries whose keys are font names, in the order of their first use.
t_dictionary* fontpanel_getrecentfonts();
t_dictionary* fontpanel_getfavoritefonts();
void fontpanel_addrecentfont(t_symbol* name);
void fontpanel_addfavoritefont(t_symbol* name);
