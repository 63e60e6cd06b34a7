// A plug-in with a clock and an attribute: the box "pulse" sends a bang again and again. 1 starts it, 0 stops it. The time
// between two bangs can be typed into the box, as in "pulse @interval 200", set by the message "interval 200", and edited in
// the inspector. When it is deleted while it runs, Undo lets it go on. It is built like counter.cpp.
#include <kiv/attrargs.h>
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/contents.h>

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
        kiv::Class<Pulse> c("pulse");
        c.on<&Pulse::run>("int")
            .attribute<&Pulse::m_interval>("interval")
            .about({ .label = "Interval in Milliseconds", .marks = "save" });
        kiv::keep_contents<&Pulse::runs, &Pulse::go_on>(c);
    }

private:
    void run(int32_t on)
    {
        m_runs = on != 0;
        on ? tick() : m_clock.unset();
    }
    void tick()
    {
        wait();      // set before the bang, which may stop it again
        outlet_bang(m_out);
    }
    void wait() { m_clock.delay(std::max(1., m_interval)); }

    bool runs() { return m_runs; }
    void go_on(bool runs)      // without a bang now: the box has no cords yet
    {
        if (runs == m_runs)
            return;
        m_runs = runs;
        runs ? wait() : m_clock.unset();
    }

    double m_interval = 500;
    kiv::Whole<bool> m_runs = false;      // any thread may start it
    t_outlet* m_out = outlet_new(this, "bang");
    kiv::Clock m_clock { this, kiv::method<&Pulse::tick> };
};

int kiv_main(void*)
{
    Pulse::set_up();
    return 0;
}
