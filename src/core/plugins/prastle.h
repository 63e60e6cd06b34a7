// The video extension, a plug-in whose objects answer in their own way. What the program calls of it are functions of the
// object that is bound to "prastle"; without the extension its objects are treated like any others.
#pragma once

#include "core/classes/class.h"

struct PrastleFunctions {
    t_method object_method;         // object, selector, eight words
    t_method object_getmethod;      // object, selector; answers a function
    t_method object_findregistered;
    t_method obex_prastleob_get;
    t_method method_is_attr;
    t_method method_is_undocumented;
    t_method method_is_groupreference;
    t_method obex_attrlist_get;
    t_method mop_ioproc_tosym;
    t_method classex_get;
    t_method defer_method;
    t_method usurp_method;
};
extern PrastleFunctions prastle;      // once they are linked

bool prastle_linkfunctions();      // looks for them until all are there

enum : uint32_t { KIND_PRASTLE = 0x50525321 };      // "PRS!"

inline bool is_prastle_object(const t_object* x) { return kind_of(x) == KIND_PRASTLE && prastle_linkfunctions(); }
