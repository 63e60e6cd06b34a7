// setclock: a time with a name, which other boxes' clocks can wait for.
#include "system/scheduler/setclock.h"

#include <kiv/post.h>

#include <vector>

#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"

namespace {

void bang(t_setclock* x)
{
    if (auto* speaker = x->speaker(); speaker->mode != t_setclock::NONE)
        outlet_float(x->out, speaker->time);
}
void take_int(t_setclock* x, int32_t value) { x->speaker()->take(value); }
void take_float(t_setclock* x, double value) { x->speaker()->take(value); }
void set_interval(t_setclock* x, double milliseconds) { x->speaker()->set_interval(milliseconds); }
void set(t_setclock* x, double time) { x->speaker()->set(time); }
void reset(t_setclock* x, double time) { x->speaker()->reset(time); }

void list_clients(t_setclock* x)
{
    struct Line {
        double due;
        void (*function)(void*);
        t_symbol* owner;
    };
    std::vector<Line> lines;
    {
        Locked lock(x->clients.region);
        for (auto& time : x->clients.times())
            lines.push_back({ time.due, time.clock->function, object_classname(time.clock->owner) });
    }
    post("setclock %s at %.4f:", x->name->name, x->time.load());
    for (size_t i = 0; auto& line : lines)
        post(" %d time %.4f fun %lx owner %s", int(i++), line.due, reinterpret_cast<unsigned long>(line.function),
            line.owner->name);
}

constexpr Assistance texts {
    .inlets = { " Time Values or Adjustments", " Time Update Interval" },
    .outlets = { " Current Time of Clock (bang Message)" },
};

}

void setclock_initclass()
{
    kiv::Class<t_setclock> c("setclock");
    c.on<take_float>("float")
        .on<take_int>("int")
        .on<set_interval>("ft1")
        .on<set>("set")
        .on<bang>("bang")
        .on<reset, kiv::Optional<double>>("reset")
        .on<&t_setclock::follow, kiv::Optional<t_symbol*>>("clock")
        .raw<setclock_delay>("delay")
        .raw<setclock_fdelay>("fdelay")
        .raw<setclock_unset>("unset")
        .raw<list_clients>("dblclick")
        .raw<assist<texts>>("assist");
    kiv::keep_shared_contents<t_setclock::namesakes, &t_setclock::state, &t_setclock::set_state>(c);
}
