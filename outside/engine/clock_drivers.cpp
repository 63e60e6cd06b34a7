// The drivers without a device or channels. "Null" keeps real time; "NonRealTime" runs as fast as the machine allows, so that an
// hour of a patcher passes in seconds.
#include <kiv/thread.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "builtin_driver.h"

namespace {

using Clock = std::chrono::steady_clock;

template<bool is_real_time> class ClockDriver : public BuiltInDriver<ClockDriver<is_real_time>> {
public:
    static ClockDriver* create(kiv::Atoms arguments) { return kiv::make<ClockDriver>(arguments.empty()); }
    static void set_up(const char* name) { ClockDriver::set_up_driver(name); }

    explicit ClockDriver(bool is_placeholder)
    {
        this->placeholder = is_placeholder;
        this->maxvs = this->largest_buffer;
        this->sr = 44100;
        reset();
    }
    void closed() { stop(); }

    int32_t start()
    {
        if (this->placeholder)
            return -1;
        if (!m_is_on.exchange(true))
            m_thread = std::thread([this] { run(); });
        return 0;
    }

    void stop()
    {
        if (m_is_on.exchange(false))
            m_thread.join();
    }

    void reset() { this->vs = is_real_time ? 64 : 1024; }      // short buffers keep the scheduler close to the wall clock

    void set_rate(int32_t* rate) { this->sr = *rate = std::max(*rate, 1); }
    void list_rates(int32_t* rates, int32_t* count)
    {
        *count = 0;
        for (int32_t rate : { 22050, 32000, 44100, 48000, 88200, 96000, 176400, 192000 })
            rates[(*count)++] = rate;
    }
    void list_devices(t_symbol** name, int32_t* count, t_symbol**)
    {
        *name = object_classname(this);
        *count = 0;
    }
    void describe_channel(int32_t, int32_t, t_audiochannel*) { }

private:
    void run()
    {
        using namespace std::chrono_literals;
        constexpr int32_t real_time = 30;      // where the user may not have it, the thread runs without
        if (is_real_time)
            systhread_setpriority(systhread_self(), real_time);
        auto period = std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(this->vs / this->sr));
        auto due = Clock::now();
        while (m_is_on) {
            if (!sys_getdspstate() || (is_real_time && Clock::now() < due)) {
                std::this_thread::sleep_until(std::clamp(due, Clock::now() + 100us, Clock::now() + 20ms));
                continue;
            }
            sys_setprocessflag(1);
            this->callback(this, this->vs);
            sys_setprocessflag(0);
            if (is_real_time)      // after the machine has slept, nobody wants the lost seconds again
                due = due + 1s < Clock::now() ? Clock::now() : due + period;
        }
    }

    std::atomic<bool> m_is_on = false;
    std::thread m_thread;
};

}

void set_up_clock_drivers()
{
    ClockDriver<true>::set_up("Null");
    ClockDriver<false>::set_up("NonRealTime");
}
