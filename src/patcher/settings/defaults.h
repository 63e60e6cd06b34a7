// What the user wants attributes to be when nothing else is said, for every object of a class. Each default is an
// attribute of the one object below, named after class and attribute: "comment_fontsize". A patcher or an object may have
// a holder of its own, of the same class, under "defaults"; it goes before the program's. Main thread only.
#pragma once

#include <kiv/geometry.h>
#include <kiv/object.h>

// The data of the "defaultvaluechanged" notification, which is sent before the default changes.
struct t_defaultchange {
    t_object* defaults;
    int32_t old_count;
    t_atom* old_values;
    t_symbol* attribute;
    t_symbol* class_name;
    int32_t count;
    t_atom* values;
    t_symbol* name;      // of the default
};

t_object* defaults_getobject();

// The atoms are the caller's to free only when `is_copied` is set.
int32_t defaults_lookup(t_object* x, t_symbol* attribute, int32_t* count, t_atom** atoms, char* is_copied);
int32_t defaults_isdefault(t_object* x, t_symbol* attribute);
int32_t defaults_iscordcolordefault(t_object* x, const t_jrgba* color);
int32_t defaults_getvalue_cb(t_symbol* class_name, t_symbol* attribute, t_atom* value, t_object* holder);

void defaults_applychange(t_object* x, const t_defaultchange* change);      // unless x has a value of its own
void defaults_defineattr(t_class* c, t_attribute* attribute);

void defaults_sethooks();
bool defaults_startup();      // reads the definitions, and what the user has changed
void defaults_save();         // when the program ends

void patcher_forgetdefaults(t_object* patcher);      // called when the patcher is freed
