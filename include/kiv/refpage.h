// What classes and their messages are to the documentation. These functions read no reference page and open none: pages are
// opened by their file names, in the documentation window.
#pragma once

#include <kiv/dictionary.h>

KIV_BEGIN

// No information about a class is kept here, so both answer null.
t_dictionary* object_refpage_get_class_info(void* x) noexcept;
t_dictionary* object_refpage_get_class_info_fromclassname(t_symbol* name) noexcept;

// `method` is a method object (class_getmethod_object). It is undocumented when its attribute "undocumented" or "obsolete" is
// set, or when its attribute "undocumentedfor" lists what the object answers to "helpname".
char object_refpage_method_is_undocumented(void* x, void* method) noexcept;
char object_refpage_method_is_groupreference(void* x, void* method) noexcept;

// Sends the kiv object "newfilebrowser" with a query for the files that contain the name.
void classname_openquery(const char* name) noexcept;

// Plug-ins and the reference bar call these two, and they have no effect.
void classname_openhelp(const char* name) noexcept;
void classname_openrefpage(const char* name) noexcept;

KIV_END
