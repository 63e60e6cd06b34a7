// Names for objects that others wait for, such as sample buffers. Who refers to a name and a class gets the object
// bound there, or null, and is notified of "globalsymbol_binding" and "globalsymbol_unbinding" when one comes or goes.
#pragma once

#include <kiv/api.h>

KIV_BEGIN

// Each reference needs its dereference, by the same object.
void* globalsymbol_reference(void* x, const char* name, const char* class_name) noexcept;
void globalsymbol_dereference(void* x, const char* name, const char* class_name) noexcept;

// An object is bound under its own class; a later one of the same class takes the name over.
int32_t globalsymbol_bind(void* x, const char* name, int32_t unused) noexcept;
void globalsymbol_unbind(void* x, const char* name, int32_t unused) noexcept;
void globalsymbol_notify(void* x, const char* name, t_symbol* message, void* data) noexcept;

KIV_END
