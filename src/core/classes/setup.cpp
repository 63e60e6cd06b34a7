// The object system's start-up: containers first, since classes stand in them, then the tables of names, then the classes
// that every layer may rely on.
#include "core/object/object.h"

#include <kiv/post.h>
#include <kiv/util.h>

#include <utility>

#include "core/atoms/atomarray.h"
#include "core/atoms/string.h"
#include "core/attributes/attribute.h"
#include "core/classes/class.h"
#include "core/classes/method_object.h"
#include "core/classes/tester.h"
#include "core/containers/dictionary.h"
#include "core/containers/hashtab.h"
#include "core/containers/linklist.h"
#include "core/containers/quickmap.h"
#include "core/hooks.h"
#include "core/messages/message_stack.h"
#include "core/messages/outlet.h"
#include "core/messages/stack_guard.h"
#include "core/object/registry.h"
#include "core/plugins/classic.h"
#include "core/text/binbuf.h"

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
