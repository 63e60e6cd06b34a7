// Three boxes that turn the life of their patcher into bangs: it was loaded, its window was closed, it is being freed.
#include "objects/control/loadbang.h"

#include <kiv/box.h>
#include <kiv/contents.h>
#include <kiv/convenience.h>
#include <kiv/inputstate.h>

#include <cstdio>

#include "patcher/model/loadbang_queue.h"

namespace {

enum class Moment { LOADED, CLOSED, FREED };

template<Moment moment> struct Banger : kiv::Object {
    static Banger* create() { return kiv::make<Banger>(); }
    void bang() { outlet_bang(m_out); }

    // Ctrl and Shift together keep a program from starting, so that it can be mended. They are also held for Redo.
    void loadbang()
    {
        if (is_loadbang_always_sent || box_starts_again(this) || !(CmdKeyDown() && ShiftKeyDown()))
            bang();
    }
    void assist(t_object*, int32_t, int32_t, char* text)
    {
        constexpr const char* texts[] {
            " Outputs bang When Patcher Window is Loaded",
            " Sends bang When Patcher Window Is Closed",
            " Sends bang When Patcher Is Freed",
        };
        std::snprintf(text, 512, "%s", texts[int(moment)]);
    }

    t_outlet* m_out = outlet_new(this, "bang");
};

}

void loadbang_initclass()
{
    using Loaded = Banger<Moment::LOADED>;
    using Closed = Banger<Moment::CLOSED>;
    using Freed = Banger<Moment::FREED>;
    auto* c = kiv::Class<Loaded>("loadbang")
                  .on<&Loaded::loadbang>("loadbang")
                  .on<&Loaded::bang>("bang")
                  .raw<&Loaded::bang>("dblclick")
                  .raw<&Loaded::assist>("assist")
                  .get();
    object_addattr_parse(class_getmethod_object(c, sym::dblclick), "label", sym::symbol, 0, "Retrigger");
    kiv::Class<Closed>("closebang").on<&Closed::bang>("closebang").on<&Closed::bang>("bang").raw<&Closed::assist>("assist");
    kiv::Class<Freed>("freebang").raw<&Freed::bang>("freebang").raw<&Freed::assist>("assist");
}
