// The object system's start-up: containers first, since classes stand in them, then the tables of names, then the classes
// that every room may rely on.
#include "core/object.h"

#include <kiv/post.h>
#include <kiv/util.h>

#include <utility>

#include "core/atomarray.h"
#include "core/attribute.h"
#include "core/binbuf.h"
#include "core/class.h"
#include "core/classic.h"
#include "core/dictionary.h"
#include "core/hashtab.h"
#include "core/hooks.h"
#include "core/linklist.h"
#include "core/messagestack.h"
#include "core/methodobject.h"
#include "core/obextest.h"
#include "core/outlet.h"
#include "core/quickmap.h"
#include "core/registry.h"
#include "core/stackguard.h"
#include "core/string.h"

CoreHooks hooks;

int32_t obex_init(std::span<const ClassSetup> classes)
{
    if (std::exchange(has_object_system, true))
        return 0;
    rerand_reseed();
    linklist_initclass();
    hashtab_initclass();
    if (!make_class_namespaces()) {
        error("couldn't make class namespace");
        return -1;
    }
    register_container_classes();
    if (!make_registry()) {
        error("couldn't make registered object namespace");
        return -1;
    }
    set_up_method_objects();
    atomarray_initclass();
    attribute_initclass();
    make_method_objects();
    set_up_registration();
    set_up_object_references();
    string_initclass();
    dictionary_initclass();
    obex_tester_initclass();
    quickmap_initclass();
    symobject_initclass();
    binbuf_initclass();
    set_up_outlets();
    set_up_inlets();
    set_up_proxies();
    set_up_overflow_listener();
    msg_stack_init();
    for (auto& c : classes)
        c.set_up();
    return 0;
}
