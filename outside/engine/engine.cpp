// The audio engine: it gives the scheduler its time, vector by vector, on a thread of its own. It has no sound yet, only two
// drivers without a device. "Null" keeps real time; "NonRealTime" runs as fast as the machine allows, so that an hour of a
// patcher can be heard in seconds. The object "dsp" is its switch:
//
//     ; dsp drivername NonRealTime; dsp start;
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/post.h>
#include <kiv/queue.h>
#include <kiv/scheduler.h>
#include <kiv/thread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstring>
#include <thread>

namespace {

using Clock = std::chrono::steady_clock;

t_takeover* takeover() { return reinterpret_cast<t_takeover*>(gensym("__takeover")->thing); }

class Engine : public kiv::Object {
public:
    void start()
    {
        if (m_is_on.exchange(true))
            return;
        set_rates();
        takeover()->set_takeover(1);
        m_thread = std::thread([this, is_real_time = !is_non_real_time()] { run(is_real_time); });
    }

    void stop()
    {
        if (!m_is_on.exchange(false))
            return;
        m_thread.join();
        takeover()->set_takeover(0);
    }

    void reset()
    {
        if (!m_is_on)
            return;
        stop();
        start();
    }

    // Told while it runs, it holds from the next reset.
    void set_preferred_rate(int32_t rate)
    {
        if (rate > 0)
            samplerate = rate;
    }
    void get_rate(double* rate) { *rate = samplerate; }
    void get_load(double* load) { *load = m_load; }
    void post_status()
    {
        post("audio %s, driver %s, %d Hz, vectors of %d samples", m_is_on ? "on" : "off", drivername->name, samplerate,
            vectorsize);
    }

    bool is_on() const { return m_is_on; }

    t_symbol* drivername = gensym("Null");
    int32_t samplerate = 44100;
    int32_t vectorsize = 64;

private:
    bool is_non_real_time() const { return std::strcmp(drivername->name, "NonRealTime") == 0; }

    void set_rates()
    {
        double in_millisecond = samplerate / 1000.0;
        for (auto& pair : takeover()->rates) {
            pair[0] = in_millisecond;
            pair[1] = 1 / in_millisecond;
        }
    }

    void run(bool is_real_time)
    {
        auto* scheduler = takeover();
        std::atomic_ref time(scheduler->time);
        double period = 1000.0 * std::clamp(vectorsize, 1, 65536) / samplerate;
        auto due = Clock::now();
        while (m_is_on) {
            auto begin = Clock::now();
            time = time + period;
            scheduler->tick();
            double taken = std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
            m_load = 0.95 * m_load + 5 * taken / period;      // in percent
            if (!is_real_time)
                continue;
            due += std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double, std::milli>(period));
            if (due + std::chrono::seconds(1) < Clock::now())
                due = Clock::now();      // the machine slept; nobody wants that second again
            std::this_thread::sleep_until(due);
        }
    }

    std::atomic<bool> m_is_on;
    std::atomic<double> m_load;
    std::thread m_thread;
};

Engine* engine() { return static_cast<Engine*>(gensym("dsp")->thing); }

// Clocks run on the engine's thread, which can't wait for its own end.
template<void (Engine::*Method)()> void call(Engine* x)
{
    defer(
        x, [](void* x, t_symbol*, int32_t, t_atom*) { (static_cast<Engine*>(static_cast<t_object*>(x))->*Method)(); }, nullptr, 0,
        nullptr);
}

}

KIV_BEGIN

void z_sysinit()
{
    if (gensym("dsp")->thing)
        return;
    kiv::Class<Engine>("dsp", sym::nobox)
        .on<call<&Engine::start>>("start")
        .on<call<&Engine::stop>>("stop")
        .on<call<&Engine::reset>>("reset")
        .on<&Engine::set_preferred_rate>("prefsr")
        .on<&Engine::post_status>("status")
        .raw<&Engine::get_rate>("getsr")
        .raw<&Engine::get_load>("getcpuload")
        .attribute<&Engine::drivername>("drivername")
        .attribute<&Engine::vectorsize>("vectorsize");
    gensym("dsp")->thing = kiv::make<Engine>();
}

double sys_getsr() { return engine()->samplerate; }
int32_t sys_getdspstate() { return engine()->is_on(); }

KIV_END
