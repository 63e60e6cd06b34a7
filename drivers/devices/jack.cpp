#include "jack.h"

#include <dlfcn.h>
#include <jack/jack.h>
#include <jack/thread.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <optional>
#include <thread>

#include "calls.h"
#include "converters.h"
#include "jack_listeners.h"
#include "library_device.h"
#include "port_links.h"

namespace devices {
namespace {

constexpr const char *client_name = "KivRT", *visitor_name = "KivRT-visitor";      // the second looks around and leaves

// ---- the library -----------------------------------------------------------------------------------------------------------

struct Jack {
    Jack()
    {
        if (library && set_error_function && set_info_function) {      // or each failure would print several lines
            set_error_function([](const char*) {});
            set_info_function([](const char*) {});
        }
        if (set_thread_creator)
            set_thread_creator(create_jack_thread);
    }
    bool is_there() const { return library && client_open; }

    template<class Function> Function find(Function, const char* name)
    {
        return library ? reinterpret_cast<Function>(dlsym(library, name)) : nullptr;
    }

    void* library = dlopen("libjack.so.0", RTLD_LAZY);
#define KIV_JACK(name) decltype(&jack_##name) name = find(decltype (&jack_##name)(), "jack_" #name)
    KIV_JACK(set_error_function);
    KIV_JACK(set_info_function);
    KIV_JACK(set_thread_creator);
    KIV_JACK(client_open);
    KIV_JACK(client_close);
    KIV_JACK(activate);
    KIV_JACK(deactivate);
    KIV_JACK(on_shutdown);
    KIV_JACK(set_process_callback);
    KIV_JACK(set_sample_rate_callback);
    KIV_JACK(set_port_connect_callback);
    KIV_JACK(set_port_registration_callback);
    KIV_JACK(get_buffer_size);
    KIV_JACK(get_sample_rate);
    KIV_JACK(get_ports);
    KIV_JACK(port_register);
    KIV_JACK(port_by_id);
    KIV_JACK(port_flags);
    KIV_JACK(port_name);
    KIV_JACK(port_type);
    KIV_JACK(port_get_buffer);
    KIV_JACK(port_get_latency_range);
    KIV_JACK(connect);
    KIV_JACK(disconnect);
    KIV_JACK(free);
#undef KIV_JACK
};

const Jack& jack()
{
    static const Jack& only = *new Jack;      // a thread that was left behind may still use it at the end of the program
    return only;
}

using Names = std::vector<std::string>;

Names take_names(const char** names)
{
    Names taken;
    for (auto** name = names; name && *name; ++name)
        taken.push_back(*name);
    if (names)
        jack().free(names);
    return taken;
}

std::string owner_of(const std::string& port) { return port.substr(0, port.find(':')); }

struct Client {
    explicit Client(const char* name)
        : handle(jack().is_there() ? jack().client_open(name, JackNoStartServer, nullptr) : nullptr)
    {
    }
    ~Client()
    {
        if (!handle)
            return;
        jack().deactivate(handle);      // it hears less from now on
        wait_for_listener(m_listener);
        jack().client_close(handle);
    }
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;

    // The ports of others into which one can play, or from which one can record.
    Names ports(bool takes_sound) const
    {
        auto direction = takes_sound ? JackPortIsInput : JackPortIsOutput;
        auto names = take_names(jack().get_ports(handle, nullptr, JACK_DEFAULT_AUDIO_TYPE, direction));
        std::erase_if(names, [](auto& port) { return owner_of(port).starts_with(client_name); });
        return names;
    }

    jack_client_t* const handle;

private:
    const pid_t m_listener = newest_jack_thread();
};

// The ports of one client, or for an empty name those of the first.
Names ports_of(const Client& client, const std::string& device, bool takes_sound)
{
    auto ports = client.ports(takes_sound);
    auto owner = device.empty() && !ports.empty() ? owner_of(ports[0]) : device;
    std::erase_if(ports, [&](auto& port) { return owner_of(port) != owner; });
    return ports;
}

// ---- an open device --------------------------------------------------------------------------------------------------------

using Clock = std::chrono::steady_clock;

PortLinks& links = *new PortLinks;

// How many frames a buffer last had: some servers tell that only to those who play. 0 before the first that was unexpected.
std::atomic<jack_nframes_t> last_frames = 0;

class JackLine : public Line, public std::enable_shared_from_this<JackLine> {
public:
    JackLine(std::string device, std::shared_ptr<Session> session)
        : m_device(std::move(device))
        , m_session(std::move(session))
    {
    }
    ~JackLine() override { m_is_closing = true; }
    void close_lost() override      // the library can reach no new server while it has clients of an old one
    {
        m_is_closing = true;
        std::lock_guard lock(m_client_lock);
        m_client.reset();
    }

    int32_t open(ChannelCounts counts);

private:
    struct Port {
        jack_port_t* handle;
        bool is_input;
        std::string name, usual_link;
    };

    void register_ports(int32_t count, bool is_input);
    void set_callbacks();
    void link_ports();
    bool link(const Port& port, const std::string& other, bool is_stand_in = false) const;
    template<class Call> int call_with_ends(Call call, const Port& port, const std::string& other) const;
    int32_t latency(bool is_input) const;
    void process(jack_nframes_t frames);

    // What the server tells, on a thread of the library's own that may make no calls to the server.
    void link_changed(jack_port_id_t from, jack_port_id_t to, bool is_linked) const;
    void port_came(const std::string& name, bool takes_sound);
    void port_went(const std::string& name) const;

    void link_again();

    const std::string m_device;
    const std::shared_ptr<Session> m_session;
    std::vector<Port> m_ports;
    bool m_had_sources = true, m_had_destinations = true;      // the device, when it was opened
    std::atomic<bool> m_is_closing = false;                    // links that go from now on tell nothing about the user
    std::mutex m_client_lock;
    std::optional<Client> m_client { client_name };      // closed first: then nobody calls
};

int32_t JackLine::open(ChannelCounts counts)
{
    if (!m_client->handle)
        return -ENODEV;
    register_ports(counts.inputs, true);
    register_ports(counts.outputs, false);
    links.begin(m_device);
    set_callbacks();
    if (jack().activate(m_client->handle) != 0)
        return -EIO;
    link_ports();
    m_session->input_latency = latency(true);
    m_session->output_latency = latency(false);
    return DEVICE_OK;
}

void JackLine::register_ports(int32_t count, bool is_input)
{
    auto others = ports_of(*m_client, m_device, !is_input);
    (is_input ? m_had_sources : m_had_destinations) = !others.empty();
    for (int32_t i = 0; i < count; ++i) {
        auto name = (is_input ? "in_" : "out_") + std::to_string(i + 1);
        auto* handle = jack().port_register(
            m_client->handle, name.c_str(), JACK_DEFAULT_AUDIO_TYPE, is_input ? JackPortIsInput : JackPortIsOutput, 0);
        if (handle)
            m_ports.push_back({ handle, is_input, name, i < std::ssize(others) ? others[size_t(i)] : "" });
    }
}

void JackLine::set_callbacks()
{
    auto* client = m_client->handle;
    auto process = [](jack_nframes_t frames, void* x) {
        static_cast<JackLine*>(x)->process(frames);
        return 0;
    };
    auto take_rate = [](jack_nframes_t rate, void* x) {
        auto& session = *static_cast<JackLine*>(x)->m_session;
        if (rate != session.format.rate)
            session.request_reset();
        return 0;
    };
    auto shut_down = [](void* x) {
        auto& self = *static_cast<JackLine*>(x);
        if (!self.m_is_closing.exchange(true))
            links.server_gone();
        self.m_session->report_loss();
    };
    auto follow_link = [](jack_port_id_t from, jack_port_id_t to, int is_linked, void* x) {
        static_cast<JackLine*>(x)->link_changed(from, to, is_linked != 0);
    };
    auto follow_port = [](jack_port_id_t id, int is_there, void* x) {
        auto& self = *static_cast<JackLine*>(x);
        auto* port = jack().port_by_id(self.m_client->handle, id);
        auto* name = port && !self.m_is_closing ? jack().port_name(port) : nullptr;
        if (name && is_there && std::strcmp(jack().port_type(port), JACK_DEFAULT_AUDIO_TYPE) == 0)
            self.port_came(name, jack().port_flags(port) & JackPortIsInput);
        else if (name && !is_there)
            self.port_went(name);
    };
    jack().set_process_callback(client, process, this);
    jack().set_sample_rate_callback(client, take_rate, this);
    jack().on_shutdown(client, shut_down, this);
    jack().set_port_connect_callback(client, follow_link, this);
    jack().set_port_registration_callback(client, follow_port, this);
}

// ---- links -----------------------------------------------------------------------------------------------------------------

void JackLine::link_ports()
{
    for (auto& port : m_ports) {
        auto wanted = links.wanted(port.name);
        bool is_linked = false;
        for (auto& other : wanted)
            is_linked |= link(port, other);
        if (!is_linked && !port.usual_link.empty() && !links.wants_none(port.name))
            link(port, port.usual_link, !wanted.empty());
    }
}

// The port that sound comes from is given first.
template<class Call> int JackLine::call_with_ends(Call call, const Port& port, const std::string& other) const
{
    const char* own = jack().port_name(port.handle);
    return call(m_client->handle, port.is_input ? other.c_str() : own, port.is_input ? own : other.c_str());
}

bool JackLine::link(const Port& port, const std::string& other, bool is_stand_in) const
{
    if (call_with_ends(jack().connect, port, other) != 0)
        return false;
    links.made(port.name, other, is_stand_in);
    return true;
}

void JackLine::link_changed(jack_port_id_t from, jack_port_id_t to, bool is_linked) const
{
    auto* source = jack().port_by_id(m_client->handle, from);
    auto* destination = jack().port_by_id(m_client->handle, to);
    for (auto& port : m_ports) {
        auto* other = port.handle == source ? destination : port.handle == destination ? source : nullptr;
        auto* name = other && !m_is_closing ? jack().port_name(other) : nullptr;
        if (name && is_linked)
            links.made(port.name, name);
        else if (name)
            links.gone(port.name, name, Clock::now());
    }
}

// A device whose last link has gone with its ports is lost. So is a port for which another has stood in before, and may again.
void JackLine::port_went(const std::string& name) const
{
    if (!links.port_gone(name, Clock::now()))
        return;
    bool has_outputs = std::ranges::count(m_ports, false, &Port::is_input) > 0;
    bool is_of_device = std::ranges::any_of(
        m_ports, [&](auto& port) { return owner_of(port.usual_link) == owner_of(name) || links.had_stand_in(port.name); });
    bool is_linked =
        std::ranges::any_of(m_ports, [&](auto& port) { return port.is_input != has_outputs && links.has_any(port.name); });
    if (is_of_device && !is_linked)
        m_session->report_loss();
}

// Whoever owns the port may link it by himself, and has a moment for that. Where the device had no port at all the program has none
// either, so it must be opened anew.
void JackLine::port_came(const std::string& name, bool takes_sound)
{
    bool is_missing = !links.ports_that_miss(name).empty();
    bool is_of_device = !owner_of(name).starts_with(client_name) && (m_device.empty() || owner_of(name) == m_device);
    if (takes_sound ? !m_had_destinations && is_of_device : !m_had_sources && is_missing)
        m_session->request_reset();
    else if (is_missing)
        begin_call("JACK links", [weak = weak_from_this()] {
            std::this_thread::sleep_for(std::chrono::seconds(1));
            if (auto line = weak.lock())
                line->link_again();
        });
}

void JackLine::link_again()
{
    std::lock_guard lock(m_client_lock);
    for (auto& [name, other] : links.missing()) {
        auto port = std::ranges::find(m_ports, name, &Port::name);
        if (m_is_closing || port == m_ports.end() || !link(*port, other))
            continue;
        for (auto& stand_in : links.stand_ins(name))
            call_with_ends(jack().disconnect, *port, stand_in);
    }
}

int32_t JackLine::latency(bool is_input) const
{
    jack_nframes_t longest = 0;
    for (auto& port : m_ports)
        if (port.is_input == is_input) {
            jack_latency_range_t range {};
            jack().port_get_latency_range(port.handle, is_input ? JackCaptureLatency : JackPlaybackLatency, &range);
            longest = std::max(longest, range.max);
        }
    return int32_t(longest);
}

void JackLine::process(jack_nframes_t frames)
{
    bool is_as_expected = frames == jack_nframes_t(m_session->format.frames);
    if (!is_as_expected) {
        last_frames = frames;
        m_session->request_reset();
    }
    auto copy = [&](Halves& halves, int32_t half, bool is_input) {
        int32_t channel = 0;
        for (auto& port : m_ports)
            if (port.is_input == is_input) {
                void *own = halves.channel(channel++, half), *theirs = jack().port_get_buffer(port.handle, frames);
                std::memcpy(is_input ? own : theirs, is_input ? theirs : own, frames * sizeof(float));
            }
    };
    bool has_host = is_as_expected
        && m_session->exchange([&](Halves& inputs, int32_t half) { copy(inputs, half, true); },
            [&](Halves& outputs, int32_t half) { copy(outputs, half, false); });
    for (auto& port : m_ports)
        if (!has_host && !port.is_input)
            std::memset(jack().port_get_buffer(port.handle, frames), 0, frames * sizeof(float));
}

// ---- the devices -----------------------------------------------------------------------------------------------------------

int32_t open_line(const std::string& device, ChannelCounts counts, std::shared_ptr<Session> session, std::shared_ptr<Line>& line)
{
    auto opened = std::make_shared<JackLine>(device, std::move(session));
    int32_t result = opened->open(counts);
    if (result == DEVICE_OK)
        line = std::move(opened);
    return result;
}

int32_t examine(const std::string& device, Offer& offer)
{
    Client client(visitor_name);
    if (!client.handle)
        return -ENODEV;
    for (bool is_input : { true, false }) {
        auto& [sample_type, channels] = is_input ? offer.inputs : offer.outputs;
        sample_type = little_endian(FLOAT32);
        for (auto& port : ports_of(client, device, !is_input))
            channels.push_back(port.substr(port.find(':') + 1));
    }
    auto size = int32_t(last_frames ? last_frames.load() : jack().get_buffer_size(client.handle));
    offer.sizes = { size, size, size, 0 };
    offer.rates = { double(jack().get_sample_rate(client.handle)) };
    return offer.inputs.channels.empty() && offer.outputs.channels.empty() ? -ENODEV : DEVICE_OK;
}

const Library library { "JACK", true, examine, open_line, [](int32_t result) -> const char* { return std::strerror(-result); } };

// Those that play first.
Names list_clients()
{
    Client client(visitor_name);
    Names names;
    for (bool takes_sound : { true, false })
        for (auto& port : client.handle ? client.ports(takes_sound) : Names())
            if (auto owner = owner_of(port); std::ranges::find(names, owner) == names.end())
                names.push_back(owner);
    return names;
}

Names names()
{
    auto answer = std::make_shared<Names>();
    return call(library.name, [answer] { *answer = list_clients(); }) ? *answer : Names();
}

std::unique_ptr<Device> load(const std::string& name) { return std::make_unique<LibraryDevice>(library, name); }

}

const DeviceList jack_devices { names, load };

}
