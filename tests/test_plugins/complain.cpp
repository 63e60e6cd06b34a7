// A box that reports an error to its patcher's window: "report TEXT LINK". It says when the user has dismissed one.
#include <kiv/box.h>
#include <kiv/jpatcher.h>
#include <kiv/plugin.h>
#include <kiv/post.h>

namespace {

struct Complain : kiv::Object {
    static Complain* create() { return kiv::make<Complain>(); }
    void report(t_symbol* text, t_symbol* link) { jpatcher_adderror(patcher, this, text->name, this, ++count, link->name); }
    void dismissed(int32_t number) { post("dismissed %d", number); }

    t_jpatcher* patcher = reinterpret_cast<t_jpatcher*>(gensym("#P")->thing);
    int32_t count = 0;
};

}

int kiv_main(void*)
{
    kiv::Class<Complain>("complain").on<&Complain::report>("report").raw<&Complain::dismissed>("errordismissed");
    return 0;
}
