// A plug-in with a clock and an attribute: the box "pulse" sends a bang again and again. 1 starts it, 0 stops it. The time
// between two bangs can be typed into the box, as in "pulse @interval 200", set by the message "interval 200", and edited in
// the inspector. It is built like counter.cpp.
#include <kiv/attrargs.h>
#include <kiv/box.h>
#include <kiv/clock.h>

#include <algorithm>

class Pulse : public kiv::Object {
public:
    // All that is typed into the box arrives here, so that the attributes among it can be set.
    static Pulse* create(kiv::Atoms typed)
    {
        auto* x = kiv::make<Pulse>();
        if (x)
            attr_args_process(x, static_cast<int32_t>(typed.size()), typed.data());
        return x;
    }
    static void set_up()
    {
        kiv::Class<Pulse>("pulse")
            .on<&Pulse::run>("int")
            .attribute<&Pulse::m_interval>("interval")
            .about({ .label = "Interval in Milliseconds", .marks = "save" });
    }

private:
    void run(int32_t on) { on ? tick() : m_clock.unset(); }
    void tick()
    {
        m_clock.delay(std::max(1., m_interval));      // set before the bang, which may stop it again
        outlet_bang(m_out);
    }

    double m_interval = 500;
    t_outlet* m_out = outlet_new(this, "bang");
    kiv::Clock m_clock { this, kiv::method<&Pulse::tick> };
};

int kiv_main(void*)
{
    Pulse::set_up();
    return 0;
}
