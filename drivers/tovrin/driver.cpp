// tovrin's class, and its answers to the engine and to the user.
#include "driver.h"

#include <kiv/deferred.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>
#include <string>

namespace tovrin {
namespace {

constexpr int32_t preference_version = 2;
enum { CLOCK_SOURCE_OPTION, OUTPUT_LIMIT_OPTION };

template<size_t size> t_symbol* symbol_of(const char (&text)[size])
{
    return gensym(std::string(text, strnlen(text, size)).c_str());
}

void restart_engine()
{
    if (auto* engine = sym::dsp->thing)
        object_method(engine, sym::reset);
}

std::vector<int32_t> sizes_in_steps(const BufferSizes& range)
{
    int64_t step = range.granularity;
    while ((int64_t(range.most) - range.least) / step + 1 > AUDIODRIVER_MAX_CHOICES)
        step += range.granularity;
    std::vector<int32_t> sizes;
    for (int64_t size = range.least + (range.preferred - range.least) % step; size <= range.most; size += step)
        if (size > 0 && sizes.size() < AUDIODRIVER_MAX_CHOICES)
            sizes.push_back(int32_t(size));
    return sizes;
}

// In ascending order.
std::vector<int32_t> offered_sizes(const BufferSizes& range, bool is_limited)
{
    if (is_limited || range.granularity == 0)
        return { range.preferred };
    if (range.granularity > 0)
        return sizes_in_steps(range);
    std::vector<int32_t> sizes;
    if (range.granularity == -1)
        for (int64_t size = range.least; size > 0 && size <= range.most; size *= 2)
            sizes.push_back(int32_t(size));
    return sizes;
}

void hand_over(const std::vector<int32_t>& choices, int32_t* values, int32_t* count)
{
    std::ranges::copy(choices, values);
    *count = int32_t(choices.size());
}

int32_t integer_argument(kiv::Atoms arguments, size_t index, int32_t otherwise)
{
    return index < arguments.size() && arguments[index].type == ATOM_LONG ? arguments[index].l : otherwise;
}

double number_argument(kiv::Atoms arguments, size_t index, int32_t otherwise)
{
    bool is_float = index < arguments.size() && arguments[index].type == ATOM_FLOAT && arguments[index].f == arguments[index].f;
    return is_float ? double(arguments[index].f) : integer_argument(arguments, index, otherwise);
}

}

void Driver::set_up(const DeviceList& devices)
{
    installed = devices;
    kiv::Class<Driver> c("tovrin");
    kiv::answer_engine(c)
        .on<&Driver::accept_version>("version")
        .on<&Driver::set_clock_source>("clocksource")
        .on<&Driver::set_output_limit>("outputlimit")
        .on<&Driver::limit_buffer_sizes>("limitvschoices")
        .on<&Driver::monitor>("monitor")
        .on<&Driver::request_control_panel>("setup")
        .on<&Driver::print>("print");
}

Driver::Driver(t_symbol* device_name)
    : m_device_name(device_name ? device_name : sym::empty)
{
    placeholder = !device_name;
}

Driver* Driver::create(kiv::Atoms arguments)
{
    auto* x = kiv::make<Driver>(arguments.empty() ? nullptr : atom_getsym(&arguments[0]));
    if (!x || x->placeholder)
        return x;
    if (x->initialise() != 0) {
        object_free(x);
        return nullptr;
    }
    gensym("__adtimeinfo__")->thing = reinterpret_cast<t_object*>(&times);
    return active = x;
}

void Driver::closed()
{
    close();
    if (active != this)
        return;
    active = nullptr;
    gensym("__adtimeinfo__")->thing = nullptr;
}

void Driver::request_restart()
{
    defer_low(
        this, [](void*, t_symbol*, int32_t, t_atom*) { restart_engine(); }, nullptr, 0, nullptr);
}

// ---- rates and sizes -------------------------------------------------------------------------------------------------------

void Driver::list_rates(int32_t* rates, int32_t* count) { hand_over(m_rates, rates, count); }
void Driver::list_buffer_sizes(int32_t* sizes, int32_t* count)
{
    hand_over(offered_sizes(m_sizes, are_sizes_limited), sizes, count);
}

void Driver::set_rate(int32_t* rate)
{
    if (m_rates.empty())
        return object_error(this, "tovrin: tovrin_setsr() no rates available.");
    auto found = std::ranges::lower_bound(m_rates, *rate);
    if (found == m_rates.end())
        object_error(this, "tovrin: tovrin_setsr() %d samplerate not available.  Trying %d.", *rate, *--found);
    sr = *rate = *found;
    int32_t result = device().check_rate(sr);
    if (result == DEVICE_OK)
        result = device().set_rate(sr);
    if (result == DEVICE_OK)
        return;
    object_error(this, "tovrin: ASIOSetSampleRate() error %d setting rate to %d.", result, *rate);
    double actual = 0;
    if (device().get_rate(actual) != DEVICE_OK || !(actual >= 0 && actual < INT32_MAX))
        return;
    sr = actual;
    *rate = int32_t(actual);
    object_error(this, "tovrin: ASIOGetSampleRate() reports %d", *rate);
}

void Driver::set_buffer_size(int32_t* size)
{
    auto sizes = offered_sizes(m_sizes, are_sizes_limited);
    auto above = std::ranges::upper_bound(sizes, *size);
    int32_t chosen = sizes.empty() ? vs : *(above == sizes.begin() ? above : above - 1);
    if (chosen != vs) {
        bool had_buffers = m_has_buffers;
        stop();
        dispose_buffers();
        fit_vectors_to(chosen);
        if (had_buffers)
            build_buffers();
    }
    *size = vs;
}

void Driver::limit_buffer_sizes(int32_t is_on)
{
    are_sizes_limited = is_on != 0;
    restart_engine();
}

// ---- options and descriptions ----------------------------------------------------------------------------------------------

void Driver::describe_option(int32_t index, t_audiooption* option)
{
    auto** choices = option->choices;
    if (index == CLOCK_SOURCE_OPTION) {
        *option = { gensym("Clock Source"), gensym("clocksource"), sym::empty, 0, 1, choices, 0 };
        for (auto& source : m_clock_sources)
            choices[option->choice_count++] = symbol_of(source.name);
    } else if (index == OUTPUT_LIMIT_OPTION) {
        *option = { gensym("Output Limiting"), gensym("outputlimit"), sym::empty, 0, 0, choices, 2 };
        choices[0] = gensym("Off");
        choices[1] = gensym("On");
    }
}

int32_t Driver::current_clock_source() const
{
    auto found = std::ranges::find(m_clock_sources, 1, &ClockSource::is_current);
    return found == m_clock_sources.end() ? 0 : int32_t(found - m_clock_sources.begin());
}

void Driver::get_option(int32_t index, int32_t* value)
{
    if (index == CLOCK_SOURCE_OPTION)
        *value = current_clock_source();
    else if (index == OUTPUT_LIMIT_OPTION)
        *value = m_output_limit;
}

void Driver::set_clock_source(int32_t position)
{
    if (position >= 0 && position < std::ssize(m_clock_sources))
        if (int32_t result = device().set_clock_source(m_clock_sources[position].index))
            object_error(this, "tovrin: ASIOSetClockSource() returned %d.", result);
    read_clock_sources();
}

void Driver::save_preferences(t_binbuf* lines)
{
    auto add = [=](const char* selector, int32_t value) { binbuf_vinsert(lines, "ssl", gensym("#AD"), gensym(selector), value); };
    add("version", preference_version);
    add("clocksource", current_clock_source());
    add("outputlimit", m_output_limit);
}

void Driver::describe_channel(int32_t index, int32_t is_input, t_audiochannel* channel)
{
    auto& all = (is_input ? m_inputs : m_outputs).all;
    if (index >= 0 && index < std::ssize(all) && all[index].format)
        *channel = { symbol_of(all[index].info.name), is_input, index + 1, all[index].format->width, 0 };
}

void Driver::list_devices(t_symbol** class_name, int32_t* count, t_symbol** names)
{
    constexpr size_t too_long = 260, kept = 256;
    auto all = installed.names();
    all.resize(std::min<size_t>(all.size(), AUDIODRIVER_MAX_NAMES));
    for (auto& name : all)
        *names++ = gensym((name.size() < too_long ? name : name.substr(0, kept) + "...").c_str());
    *class_name = gensym("tovrin");
    *count = all.empty() ? -1 : int32_t(all.size());
}

// ---- for the user ----------------------------------------------------------------------------------------------------------

// The arguments are the input, the output (0 for none), the gain and the pan.
void Driver::monitor(t_symbol*, kiv::Atoms arguments)
{
    if (int32_t result = device().use_feature(Feature::CAN_MONITOR); result != FEATURE_SUCCESS)
        object_error(this, "tovrin: error %d -- monitor not supported on your device.", result);
    int32_t output = integer_argument(arguments, 1, 0);
    double gain = std::clamp(number_argument(arguments, 2, 1), 0.0, 4.0);
    double pan = std::clamp(number_argument(arguments, 3, 0), -1.0, 1.0);
    InputMonitor setting {
        .input = integer_argument(arguments, 0, 1) - 1,
        .output = output ? output - 1 : 0,
        .gain = int32_t(gain * 0.25 * INT32_MAX),
        .is_on = output != 0,
        .pan = int32_t((pan + 1) * INT32_MAX * 0.5),
    };
    if (int32_t result = device().use_feature(Feature::SET_MONITOR, &setting); result != FEATURE_SUCCESS)
        object_error(this, "tovrin: error %d setting input monitor.  Check that DSP is on.", result);
}

void Driver::request_control_panel() { kiv::on_main_thread<&Driver::open_control_panel>(this, nullptr, 0, nullptr); }

// A placeholder has no channels to build buffers for.
void Driver::open_control_panel(t_symbol*, kiv::Atoms)
{
    if (!placeholder && !m_has_buffers && build_buffers() != 0)
        return;
    if (int32_t result = device().open_control_panel())
        object_error(this, "tovrin: ASIOControlPanel() returned %d.", result);
}

void Driver::print()
{
    object_post(this, "ASIO Driver Info:");
    object_post(this, "  name: %s", m_device_name->name);
    object_post(this, "  tovrin version: %s %s", __DATE__, __TIME__);
    object_post(this, "  inputs: %d", inputs);
    object_post(this, "  outputs: %d", outputs);
    object_post(this, "  iovs: %d", vs);
    object_post(this, "  input latency %d samples", m_input_latency.samples.load());
    object_post(this, "  output latency %d samples", m_output_latency.samples.load());
    object_post(this, "  asio_bufferswitch() called %d times", m_plain_switches.load());
    object_post(this, "  asio_bufferswitchtimeinfo() called %d times", m_timed_switches.load());
    object_post(this, "  minbs: %d", m_sizes.least);
    object_post(this, "  maxbs: %d", m_sizes.most);
    object_post(this, "  prefbs: %d", m_sizes.preferred);
    object_post(this, "  gran: %d", m_sizes.granularity);
    object_post(this, "  numrates: %d", int32_t(m_rates.size()));
    for (int32_t slot = 0; int32_t rate : m_rates)
        object_post(this, "    rate %d: %d", slot++, rate);
    for (int32_t index = 0; auto& channel : m_inputs.all)
        object_post(this, "  input channel %d format: %d", index++, channel.info.sample_type);
    for (int32_t index = 0; auto& channel : m_outputs.all)
        object_post(this, "  output channel %d format: %d", index++, channel.info.sample_type);
}

}
