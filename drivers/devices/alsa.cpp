#include "alsa.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <map>
#include <thread>

#include "calls.h"
#include "library_device.h"
#include "pcm.h"

namespace devices {
namespace {

using Clock = std::chrono::steady_clock;

constexpr unsigned rates[] = { 8000, 11025, 16000, 22050, 32000, 44100, 48000, 64000, 88200, 96000, 128000, 176400, 192000 };

// ---- an open device --------------------------------------------------------------------------------------------------------

class AlsaLine : public Line {
public:
    explicit AlsaLine(std::shared_ptr<Session> session)
        : m_session(std::move(session))
    {
    }
    ~AlsaLine() override
    {
        m_is_wanted = false;
        if (m_thread)
            systhread_join(m_thread, nullptr);
    }

    int open(const std::string& name, ChannelCounts counts);

private:
    // Calls the function with each open direction, the output first, until it answers an error.
    template<class Function> int for_both(Function function)
    {
        for (auto* pcm : { &m_output, &m_input })
            if (int result = pcm->is_open() ? function(*pcm) : 0; result < 0)
                return result;
        return 0;
    }

    static constexpr int never_plays = -EAGAIN;
    static constexpr int32_t usual_room = 3 * 512;
    static constexpr auto short_run = std::chrono::seconds(1);

    int set_up(int32_t least_room);
    void run();
    int run_until_error();
    void exchange();

    const std::shared_ptr<Session> m_session;
    ChannelCounts m_counts {};
    bool m_has_room = false;      // for more than the few periods that make a short delay
    const Clock::duration m_period = std::chrono::duration_cast<Clock::duration>(
        std::chrono::duration<double>(m_session->format.frames / m_session->format.rate));
    Pcm m_input { true }, m_output { false };
    std::atomic<bool> m_is_wanted = true;
    t_systhread m_thread = 0;
};

int AlsaLine::open(const std::string& name, ChannelCounts counts)
{
    constexpr int32_t real_time = 30;      // where the user may not have it, the thread runs without
    QuietAlsa quiet;
    m_counts = counts;
    for (auto [pcm, channels] : { std::pair(&m_output, counts.outputs), std::pair(&m_input, counts.inputs) })
        if (int result = channels > 0 ? pcm->open(name) : 0)
            return result;
    if (int result = set_up(0))
        return result;
    m_has_room = std::max(m_input.latency(), m_output.latency()) >= usual_room;
    m_thread = start_thread([this] { run(); }, real_time);
    return m_thread ? 0 : -EAGAIN;
}

int AlsaLine::set_up(int32_t least_room)
{
    auto [frames, rate] = m_session->format;
    int result = for_both([&](Pcm& pcm) {
        return pcm.set_up(unsigned(&pcm == &m_input ? m_counts.inputs : m_counts.outputs), unsigned(rate), frames, least_room);
    });
    m_session->input_latency = m_input.latency();
    m_session->output_latency = m_output.latency();
    return result;
}

// After an underrun, or when the machine has slept, both directions begin anew, so that they stay in step. A full buffer lasts for
// a while; where each beginning fails at once, the server has gone. One that takes no buffers as short as the user wants them may not
// say so: when it doesn't come to play, there is room for more of them.
void AlsaLine::run()
{
    constexpr int most_failures = 10, most_short_runs = 3;
    QuietAlsa quiet;
    int result = -EPIPE;
    for (int failures = 0, short_runs = 0; m_is_wanted && failures < most_failures;) {
        if (!m_has_room && (result == never_plays || short_runs == most_short_runs)) {
            m_has_room = true;
            set_up(usual_room);
        } else if (result != -EPIPE && result != -ESTRPIPE)
            break;
        auto begin = Clock::now();
        if (result = for_both([](Pcm& pcm) { return pcm.prepare(); }); result == 0)
            result = for_both([](Pcm& pcm) { return pcm.begin(); });
        if (result == 0)
            result = run_until_error();
        auto duration = Clock::now() - begin;
        failures = duration < 2 * m_period ? failures + 1 : 0;
        short_runs = duration < short_run ? short_runs + 1 : 0;
    }
    if (m_is_wanted)
        m_session->report_loss();
    m_output.close();
    m_input.close();
}

// The device sets the pace, and the clock does when the device is idle.
int AlsaLine::run_until_error()
{
    auto transfer = [this](Pcm& pcm) { return pcm.is_open() ? pcm.transfer(m_is_wanted) : 0; };
    auto& pace_maker = m_output.is_open() ? m_output : m_input;
    constexpr auto most_lateness = std::chrono::milliseconds(50);      // that is made up for
    auto begin = Clock::now();
    for (auto due = begin; m_is_wanted;) {
        if (int result = transfer(m_input); result < 0)
            return result;
        exchange();
        if (int result = transfer(m_output); result < 0)
            return result;
        due += m_period;
        m_session->set_idle(pace_maker.is_idle());
        if (!pace_maker.is_idle())
            due = Clock::now();
        else if (pace_maker.is_on_card())
            return -EIO;      // it has no links that could be taken off
        else if (!m_has_room && due - begin < short_run)
            return never_plays;
        else
            std::this_thread::sleep_until(due = std::max(due, Clock::now() - most_lateness));
    }
    return 0;
}

void AlsaLine::exchange()
{
    bool has_host = m_session->exchange(
        [this](Halves& inputs, int32_t half) {
            if (m_input.is_open())
                m_input.copy_to(inputs, half);
        },
        [this](Halves& outputs, int32_t half) {
            if (m_output.is_open())
                m_output.copy_from(outputs, half);
        });
    if (!has_host)
        m_output.clear();
}

int32_t open_line(const std::string& device, ChannelCounts counts, std::shared_ptr<Session> session, std::shared_ptr<Line>& line)
{
    auto opened = std::make_shared<AlsaLine>(std::move(session));
    int result = opened->open(device, counts);
    if (result == 0)
        line = std::move(opened);
    return result;
}

// ---- what a device offers --------------------------------------------------------------------------------------------------

void examine_side(const Pcm& pcm, bool is_input, unsigned most_channels, Offer& offer)
{
    auto& [sample_type, channels] = is_input ? offer.inputs : offer.outputs;
    sample_type = pcm.sample_type();
    for (unsigned channel = 1; channel <= std::min(pcm.most_channels(), most_channels); ++channel)
        channels.push_back((is_input ? "Input " : "Output ") + std::to_string(channel));
    auto& sizes = offer.sizes;
    sizes.least = std::max(sizes.least, int32_t(std::min<snd_pcm_uframes_t>(pcm.least_period(), sizes.most)));
    sizes.most = std::min(sizes.most, int32_t(std::min<snd_pcm_uframes_t>(pcm.largest_period(), sizes.most)));
    std::erase_if(offer.rates, [&](double rate) { return !pcm.takes_rate(unsigned(rate)); });
}

// Where no power of two is a period of both directions, the next larger one is offered.
void round_sizes(BufferSizes& sizes)
{
    sizes.least = int32_t(std::bit_ceil(unsigned(sizes.least)));
    sizes.most = std::max(int32_t(std::bit_floor(unsigned(sizes.most))), sizes.least);
    sizes.preferred = std::clamp(512, sizes.least, sizes.most);
    sizes.granularity = -1;
}

// Some servers only answer to this.
void wait_for_server(const std::string& device)
{
    snd_ctl_t* controls = nullptr;
    if (snd_ctl_open(&controls, device.c_str(), SND_CTL_NONBLOCK) == 0)
        snd_ctl_close(controls);
}

template<unsigned most_channels_of_others> int32_t examine(const std::string& device, Offer& offer)
{
    constexpr unsigned most_channels = 256;
    QuietAlsa quiet;
    offer.sizes = { .least = 16, .most = 8192 };
    offer.rates.assign(std::begin(rates), std::end(rates));
    int first_result = 0;
    bool is_there = false, is_on_card = false;
    for (bool is_input : { false, true }) {
        Pcm pcm(is_input);
        int result = pcm.open(device);
        if (result == 0)
            examine_side(pcm, is_input, pcm.is_card() ? most_channels : most_channels_of_others, offer);
        else if (!is_input)
            first_result = result;
        is_there |= result == 0;
        is_on_card |= result == 0 && pcm.is_on_card();
    }
    if (is_there && !is_on_card)
        wait_for_server(device);
    round_sizes(offer.sizes);
    return is_there ? 0 : first_result;
}

const Library stereo_alsa { "ALSA", false, examine<2>, open_line, snd_strerror };
const Library full_alsa { "ALSA", false, examine<256>, open_line, snd_strerror };

// ---- the lists -------------------------------------------------------------------------------------------------------------

struct Entry {
    std::string name, description;
    bool is_output;
};

void read_hints(std::vector<Entry>& entries)
{
    QuietAlsa quiet;
    void** hints = nullptr;
    if (snd_device_name_hint(-1, "pcm", &hints) < 0)
        return;
    for (void** hint = hints; *hint; ++hint) {
        auto text = [&](const char* id) {
            std::unique_ptr<char, void (*)(void*)> found(snd_device_name_get_hint(*hint, id), std::free);
            return std::string(found ? found.get() : "");
        };
        if (auto name = text("NAME"); !name.empty())
            entries.push_back({ name, text("DESC"), text("IOID") != "Input" });
    }
    snd_device_name_free_hint(hints);
}

// The configuration may ask a sound server for its part.
std::vector<Entry> ask_for_hints()
{
    auto entries = std::make_shared<std::vector<Entry>>();
    return call("ALSA", [entries] { read_hints(*entries); }) ? *entries : std::vector<Entry>();
}

std::vector<std::string> list_names()
{
    std::vector<std::string> names { "default" };
    for (auto& entry : ask_for_hints())
        if (std::ranges::find(names, entry.name) == names.end())
            names.push_back(entry.name);
    return names;
}

std::unique_ptr<Device> load(const std::string& name) { return std::make_unique<LibraryDevice>(stereo_alsa, name); }

// Several devices may have one description: they are told apart by numbers. What opens another device through a conversion isn't
// listed apart from that.
std::vector<Entry> list_described()
{
    std::vector<Entry> entries;
    std::map<std::string, int> counts;
    for (auto& [name, description, is_output] : ask_for_hints()) {
        if (name == "null"
            || std::ranges::any_of(std::array { "default:", "sysdefault:", "plughw:" },
                [&](const char* beginning) { return name.starts_with(beginning); }))
            continue;
        if (description.empty())
            description = name;
        for (size_t end; (end = description.find('\n')) != std::string::npos;)
            description.replace(end, 1, "; ");
        ++counts[description];
        entries.push_back({ name, description, is_output });
    }
    std::map<std::string, int> numbers;
    for (auto& entry : entries)
        if (counts[entry.description] > 1)
            entry.description += " (" + std::to_string(++numbers[entry.description]) + ')';
    if (std::ranges::find(entries, "default", &Entry::name) == entries.end())
        entries.insert(
            entries.begin(), { { "default", "Default ALSA Output", true }, { "default", "Default ALSA Input", false } });
    std::ranges::stable_partition(entries, [](const Entry& entry) { return entry.name == "default"; });
    std::ranges::stable_partition(entries, &Entry::is_output);
    return entries;
}

std::vector<std::string> list_descriptions()
{
    std::vector<std::string> descriptions;
    for (auto& entry : list_described())
        descriptions.push_back(entry.description);
    return descriptions;
}

std::unique_ptr<Device> load_described(const std::string& description)
{
    auto entries = list_described();
    auto entry = std::ranges::find(entries, description, &Entry::description);
    auto name = entry == entries.end() ? "default" : entry->name;
    return std::make_unique<LibraryDevice>(full_alsa, name);
}

}

const DeviceList alsa_devices { list_names, load };
const DeviceList described_alsa_devices { list_descriptions, load_described };

}
