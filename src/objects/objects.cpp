#include "objects/objects.h"

#include <kiv/object.h>

#include <utility>

#include "core/classes/class.h"
#include "core/messages/dispatch.h"
#include "files/io/toolfile.h"

namespace {

constexpr void (*set_ups[])() {
    numbers_initclass,
    gates_initclass,
    bag_initclass,
    trigger_initclass,
    pack_initclass,
    route_initclass,
    sendreceive_initclass,
    grab_initclass,
    pairs_initclass,
    random_initclass,
    print_initclass,
    error_initclass,
    setclock_initclass,
    toolfile_initclass,
    opened_initclass,
    patchercontrol_initclass,
    expr_initclass,
    follow_initclass,
    if_initclass,
    seq_initclass,
    picture_initclass,
    midiin_initclass,
    midiout_initclass,
    midibytes_initclass,
};

constexpr struct {
    const char *name, *alias;
} aliases[] {
    { "bangbang", "b" },
    { "float", "f" },
    { "int", "i" },
    { "pack", "list" },
    { "receive", "r" },
    { "route", "routepass" },
    { "select", "sel" },
    { "send", "s" },
    { "swap", "fswap" },
    { "trigger", "t" },
    { "value", "v" },
};

// The classes that older plug-ins ask the object maker for by message.
constexpr const char* made_by_message[] { "f", "float", "unpack", "swap", "fswap", "select", "sel", "seq", "stripnote",
    "setclock", "opened" };

}

void internals_initclass()
{
    static bool is_done = false;
    if (std::exchange(is_done, true))
        return;
    for (auto* set_up : set_ups)
        set_up();
    for (auto [name, alias] : aliases)
        class_alias(class_findbyname(sym::box, gensym(name)), gensym(alias));
    for (auto* name : made_by_message) {
        auto create = real(class_findbyname(sym::box, gensym(name)))->create;
        create.selector = gensym(name);
        class_of(sym::hash_N->thing)->messages->add(create);
    }
}
