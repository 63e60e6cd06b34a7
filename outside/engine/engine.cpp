// The audio engine's object "dsp", which chooses the driver and switches audio on and off:
//
//     ; dsp drivername JACK; dsp start;
//
// Its messages come from any thread and take effect on the main one, since clocks run on the audio thread, which can't wait for
// its own end.
#include "engine.h"

#include <kiv/box.h>
#include <kiv/cords.h>
#include <kiv/deferred.h>
#include <kiv/missingfile.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/queue.h>
#include <kiv/util.h>

#include <algorithm>
#include <atomic>
#include <string>

#include "boxes.h"
#include "builtin_driver.h"
#include "driver_choice.h"
#include "renderer.h"
#include "stream.h"

namespace {

class Engine : public kiv::Object {
public:
    static void set_up();

    // ---- on the main thread -----------------------------------------------------------------------------------------------

    void start(t_symbol* = nullptr, kiv::Atoms = {})
    {
        if (stream().is_open() || m_renderer.is_busy() || open_stream())
            return;
        m_needs_reset = true;
        report_missing_device();
    }

    void stop(t_symbol*, kiv::Atoms)
    {
        if (m_renderer.is_busy())
            m_renderer.cancel_all();
        else
            stream().close();
    }

    void choose_driver(t_symbol*, kiv::Atoms arguments)
    {
        auto* name = arguments.empty() ? sym::empty : atom_getsym(&arguments[0]);
        if (is_driver_name(name))
            choose(name, m_choice.device());
        else
            object_error(this, "there is no driver \"%s\"", name->name);
    }

    void choose_device(t_symbol*, kiv::Atoms arguments)
    {
        choose(m_choice.name(), arguments.empty() ? sym::empty : atom_getsym(&arguments[0]));
    }

    void choose_buffer_size(t_symbol*, kiv::Atoms arguments)
    {
        int32_t size = arguments.empty() ? 0 : std::max(atom_getlong(&arguments[0]), 0);
        if (size == m_choice.buffer_size())
            return;
        m_choice.set_buffer_size(size);
        reset();
    }

    void send_to_driver(t_symbol*, kiv::Atoms arguments)
    {
        if (arguments.empty() || arguments[0].type != ATOM_SYMBOL)
            object_error(this, "driver: needs a message for the driver");
        else if (!m_choice.send(arguments[0].s, arguments.subspan(1)))
            report_missing_device();
    }

    void post_devices(t_symbol*, kiv::Atoms) { m_choice.post_devices(); }

    void render(t_symbol*, kiv::Atoms arguments)
    {
        auto* receiver = arguments.size() > 2 && arguments[2].type == ATOM_SYMBOL ? arguments[2].s : nullptr;
        if (arguments.size() < 2 || arguments[0].type != ATOM_SYMBOL || arguments[1].type == ATOM_SYMBOL
            || atom_getlong(&arguments[1]) < 0)
            return m_renderer.refuse(receiver, "needs a file name and a number of frames");
        const char* name = arguments[0].s->name;
        char full_name[2048];
        if (path_topotentialname(0, name, full_name, 0) != 0 && path_topotentialname(path_getdefault(), name, full_name, 0) != 0)
            return m_renderer.refuse(receiver, std::string(name) + ": no such place");
        if (is_playing())
            stream().close();
        m_renderer.add({ full_name, atom_getlong(&arguments[1]), m_preferred_rate, vector_size(), receiver });
    }

    void quit()
    {
        if (!stream().is_open())
            m_choice.release_driver();
    }

    // ---- on any thread ----------------------------------------------------------------------------------------------------

    void reset()
    {
        m_needs_reset = true;
        m_restart.set();
    }

    void request_new_chain()
    {
        if (stream().is_running())
            m_rebuild.set();
    }

    // While audio runs, a new rate holds from the next reset.
    void set_preferred_rate(int32_t rate)
    {
        if (rate > 0)
            m_preferred_rate = rate;
    }
    double rate() const { return stream().is_running() || m_is_opening ? stream().rate() : m_preferred_rate.load(); }
    void get_rate(double* value) { *value = rate(); }
    void get_load(double* load) { *load = stream().load(); }
    t_symbol* driver_name() const { return m_renderer.is_running() ? gensym("NonRealTime") : m_choice.name(); }

    void post_status()
    {
        object_post(this, "audio %s, driver %s, %d Hz, vectors of %d samples", stream().is_running() ? "on" : "off",
            driver_name()->name, int32_t(rate()), vector_size());
    }

private:
    int32_t vector_size() const { return std::clamp(m_vector_size, 1, 65536); }
    bool is_playing() const { return stream().is_open() && !m_renderer.is_busy(); }

    bool open_stream()
    {
        auto* driver = m_choice.driver();
        if (!driver || (m_needs_reset && int32_t(object_method(driver, sym::reset)) != 0))
            return false;
        int32_t rate = m_preferred_rate, size = m_choice.buffer_size();
        object_method(driver, gensym("setsr"), &rate);
        if (size > 0)
            object_method(driver, gensym("setvs"), &size);
        m_needs_reset = false;
        if (!(driver->sr > 0))
            return false;
        m_is_opening = true;
        bool is_open = stream().open(driver, { driver->sr, vector_size(), wanted_inputs(driver), wanted_outputs(driver) });
        m_is_opening = false;
        return is_open;
    }

    static int32_t wanted_inputs(t_audiodriver* driver) { return std::min(highest_input_channel(), driver->inputs); }
    static int32_t wanted_outputs(t_audiodriver* driver)
    {
        return std::min(std::max(highest_output_channel(), 2), driver->outputs);
    }

    void report_missing_device()
    {
        auto* device = m_choice.device();
        if (*device->name)
            object_error(this, "the driver %s can't open the device \"%s\"%s", m_choice.name()->name, device->name,
                kiv::hint_at_quotes(device->name));
        else
            object_error(this, "the driver %s can't open the default device", m_choice.name()->name);
    }

    void choose(t_symbol* name, t_symbol* device)
    {
        bool restarts = is_playing() && (name != m_choice.name() || device != m_choice.device());
        if (restarts)
            stream().close();
        m_choice.choose(name, device);
        if (restarts)
            start();
    }

    void restart()
    {
        stream().close();
        start();
    }

    void restart_when_needed()
    {
        if (is_playing() && m_needs_reset)
            restart();
    }

    // A box that names a channel which isn't open yet makes the device open anew.
    void rebuild()
    {
        auto* driver = is_playing() ? m_choice.driver() : nullptr;
        if (driver && (wanted_inputs(driver) > stream().inputs().count() || wanted_outputs(driver) > stream().outputs().count()))
            restart();
        else if (stream().is_open())
            stream().rebuild_chain();
    }

    DriverChoice m_choice;
    Renderer& m_renderer = *new Renderer(this);      // a queue element would take an address within an object for a freed one
    std::atomic<int32_t> m_preferred_rate = 44100;
    int32_t m_vector_size = 64;
    std::atomic<bool> m_needs_reset = false;      // the driver gets "reset" before it starts again
    std::atomic<bool> m_is_opening = false;
    kiv::QueueElement m_restart { this, kiv::method<&Engine::restart_when_needed> };
    kiv::QueueElement m_rebuild { this, kiv::method<&Engine::rebuild> };
};

Engine* engine;

// For the messages that code sends as bare calls, with nothing behind the object.
template<auto Method> void without_arguments(Engine* x) { kiv::on_main_thread<Method>(x, nullptr, 0, nullptr); }

void set_driver_name(Engine* x, kiv::Atoms atoms)
{
    kiv::on_main_thread<&Engine::choose_driver>(x, nullptr, int32_t(atoms.size()), atoms.data());
}

void Engine::set_up()
{
    kiv::Class<Engine> c("dsp", sym::nobox);
    c.on<without_arguments<&Engine::start>>("start")
        .on<without_arguments<&Engine::stop>>("stop")
        .on<without_arguments<&Engine::post_devices>>("drivers")
        .on<kiv::on_main_thread<&Engine::choose_device>>("device")
        .on<kiv::on_main_thread<&Engine::choose_buffer_size>>("buffersize")
        .on<kiv::on_main_thread<&Engine::send_to_driver>>("driver")
        .on<kiv::on_main_thread<&Engine::render>>("render")
        .on<&Engine::reset>("reset")
        .on<&Engine::set_preferred_rate>("prefsr")
        .on<&Engine::post_status>("status")
        .raw<&Engine::get_rate>("getsr")
        .raw<&Engine::get_load>("getcpuload")
        .attribute<&Engine::m_vector_size>("vectorsize")
        .attribute<&Engine::driver_name, set_driver_name>("drivername");
}

}

void request_audio(bool is_on)
{
    if (is_on)
        without_arguments<&Engine::start>(engine);
    else
        without_arguments<&Engine::stop>(engine);
}

void request_new_chain() { engine->request_new_chain(); }
void request_reset() { engine->reset(); }

double sys_getsr() noexcept { return engine->rate(); }

KIV_BEGIN

// The program calls this once it has loaded the engine.
void z_sysinit()
{
    if (engine)
        return;
    Engine::set_up();
    set_up_boxes();
    set_up_clock_drivers();
    set_up_device_drivers();
    engine = kiv::make<Engine>();
    sym::dsp->thing = engine;
    outlet_watchsignals(request_new_chain);
    quittask_install([](void*) { engine->quit(); }, nullptr);
}

KIV_END
