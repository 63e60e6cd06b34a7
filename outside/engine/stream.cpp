// Runs the chain for a driver.
#include "stream.h"

#include <kiv/eventcontext.h>
#include <kiv/thread.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "signal_box.h"

Stream& stream()
{
    static Stream& only = *new Stream;      // a driver's thread may outlive static objects
    return only;
}

// ---- on the main thread ---------------------------------------------------------------------------------------------------

// A device may take several buffers at once, and then none for a while.
static std::chrono::steady_clock::duration patience_with(const t_audiodriver& driver)
{
    std::chrono::duration<double> buffer(driver.vs / driver.sr), usual_burst(0.05);
    return std::chrono::duration_cast<std::chrono::steady_clock::duration>(3 * buffer + usual_burst);
}

bool Stream::open(t_audiodriver* driver, const Format& format, Recorder recorder)
{
    m_rate = format.rate;
    m_vector_size = m_position = format.vector_size;
    m_inputs = Vectors(format.inputs, m_vector_size);
    m_outputs = Vectors(format.outputs, m_vector_size);
    m_recorder = std::move(recorder);
    m_is_input_late = driver->vs % m_vector_size != 0;
    m_load = 0;
    attach(driver);
    for (auto& box : signal_boxes())
        box->was_in_loop = false;
    rebuild_chain();

    m_scheduler = reinterpret_cast<t_takeover*>(gensym("__takeover")->thing);
    for (auto& pair : m_scheduler->rates) {
        pair[0] = format.rate / 1000;
        pair[1] = 1000 / format.rate;
    }
    m_scheduler->set_takeover(1);
    m_is_running = true;
    bool has_device = driver->inputs + driver->outputs > 0;      // else the driver is a clock itself
    if (has_device)
        m_stand_in.start(m_scheduler, patience_with(*driver));
    if (int32_t(object_method(driver, sym::start)) == 0)
        return true;
    close();
    return false;
}

void Stream::attach(t_audiodriver* driver)
{
    m_driver = driver;
    for (int32_t channel = 0; channel < driver->inputs; ++channel)
        driver->inuse_in[channel] = channel < m_inputs.count();
    for (int32_t channel = 0; channel < driver->outputs; ++channel)
        driver->inuse_out[channel] = channel < m_outputs.count();
    driver->callback = [](t_audiodriver* x, int32_t frames) { stream().process(x, frames); };
}

void Stream::close()
{
    auto* driver = std::exchange(m_driver, nullptr);
    if (!driver)
        return;
    m_is_running = false;
    m_buffer_gate.wait_for_pass();
    m_stand_in.stop();
    m_scheduler->set_takeover(0);
    object_method(driver, sym::stop);
    replace_chain(nullptr);
    m_recorder = nullptr;
}

void Stream::rebuild_chain()
{
    auto chain = Chain::build(m_vector_size, m_rate);
    chain->probed = chain->vector_of(m_probed_box, m_probed_outlet);
    replace_chain(std::move(chain));
}

void Stream::replace_chain(std::unique_ptr<Chain> chain)
{
    std::unique_ptr<Chain> old(m_chain.exchange(chain.release()));
    m_chain_gate.wait_for_pass();
}

void Stream::silence(t_dspobject* x)
{
    if (Chain* chain = m_chain; chain && chain->silence(x))
        m_chain_gate.wait_for_pass();
}

void Stream::probe(t_dspobject* x, int32_t outlet)
{
    m_probed_box = x;
    m_probed_outlet = outlet;
    if (Chain* chain = m_chain) {
        chain->probed = chain->vector_of(x, outlet);
        m_chain_gate.wait_for_pass();
    }
    m_probed_value = 0;
    m_probed_peak = 0;
}

Stream::Reading Stream::read_probe()
{
    Chain* chain = m_chain;
    return chain && chain->probed ? Reading { m_probed_value, m_probed_peak.exchange(0) } : Reading {};
}

// ---- on the driver's thread -----------------------------------------------------------------------------------------------

// A vector is computed when its first frame is needed, so outputs are never late. Inputs are in time only as long as each
// buffer holds whole vectors; from the first that doesn't, they are collected while the vector before is handed out.
void Stream::process(t_audiodriver* driver, int32_t frames)
{
    Gate::Pass pass(m_buffer_gate);
    if (!m_is_running)
        return;
    m_stand_in.begin_buffer();
    systhread_eliminatedenormals();
    bool has_context = eventcontext_begin(EVENTCONTEXT_AUDIO, 0, 0, nullptr) != nullptr;
    for (int32_t done = 0; done < frames && m_is_running;) {
        if (m_position == m_vector_size) {
            m_position = 0;
            if (frames - done < m_vector_size && !std::exchange(m_is_input_late, true))
                m_inputs.clear();
            if (!m_is_input_late)
                take_inputs(driver, done, m_vector_size);
            run_vector();
        }
        int32_t count = std::min(m_vector_size - m_position, frames - done);
        if (m_is_input_late)
            take_inputs(driver, done, count);
        give_outputs(driver, done, count);
        m_position += count;
        m_buffer_frames += count;
        done += count;
    }
    if (has_context)
        eventcontext_end(0);
    m_stand_in.end_buffer();
}

void Stream::run_vector()
{
    std::atomic_ref(m_scheduler->time) += 1000.0 * m_vector_size / m_rate;
    m_scheduler->tick();
    m_outputs.clear();
    {
        Gate::Pass pass(m_chain_gate);
        Chain* chain = m_chain;
        chain->run();
        if (const float* probed = chain->probed)
            measure(probed);
    }
    if (m_recorder && !m_recorder(m_outputs))
        m_is_running = false;
}

void Stream::measure(const float* vector)
{
    float peak = 0;
    for (int32_t i = 0; i < m_vector_size; ++i)
        peak = std::max(peak, std::abs(vector[i]));
    m_probed_value = vector[m_vector_size - 1];
    if (peak > m_probed_peak)
        m_probed_peak = peak;
}

void Stream::take_inputs(t_audiodriver* driver, int32_t offset, int32_t count)
{
    for (int32_t channel = std::min(m_inputs.count(), driver->inputs); channel-- > 0;)
        if (const double* samples = driver->invecs[channel])
            std::copy_n(samples + offset, count, m_inputs[channel] + m_position);
}

void Stream::give_outputs(t_audiodriver* driver, int32_t offset, int32_t count)
{
    for (int32_t channel = std::min(m_outputs.count(), driver->outputs); channel-- > 0;)
        if (double* samples = driver->outvecs[channel])
            std::copy_n(m_outputs[channel] + m_position, count, samples + offset);
}

void Stream::begin_buffer()
{
    m_buffer_begin = std::chrono::steady_clock::now();
    m_buffer_frames = 0;
}

void Stream::end_buffer()
{
    constexpr double smoothing = 0.25;      // seconds
    if (m_buffer_frames == 0)
        return;
    double period = double(m_buffer_frames) / m_rate;
    double taken = std::chrono::duration<double>(std::chrono::steady_clock::now() - m_buffer_begin).count();
    m_load = m_load + std::min(1.0, period / smoothing) * (100 * taken / period - m_load);
}

int32_t sys_getdspstate() noexcept { return stream().is_running(); }

void sys_setprocessflag(int32_t flag) noexcept
{
    if (flag)
        stream().begin_buffer();
    else
        stream().end_buffer();
}
