#include "objects/objects.h"

#include <kiv/class.h>

namespace {

constexpr void (*set_ups[])() {
    numbers_initclass,
    gates_initclass,
    bag_initclass,
    trigger_initclass,
    pack_initclass,
    route_initclass,
    expr_initclass,
    follow_initclass,
    if_initclass,
    seq_initclass,
    midiin_initclass,
    midiout_initclass,
    midibytes_initclass,
};

constexpr struct { const char *name, *alias; } aliases[] {
    { "bangbang", "b" },
    { "float", "f" },
    { "int", "i" },
    { "pack", "list" },
    { "route", "routepass" },
    { "select", "sel" },
    { "trigger", "t" },
};

}

void internals_initclass()
{
    for (auto* set_up : set_ups)
        set_up();
    for (auto [name, alias] : aliases)
        class_alias(class_findbyname(sym::box, gensym(name)), gensym(alias));
}
