// The MIDI devices of this machine and the ports of other programs, through the sequencer of ALSA. A keyboard that is plugged
// in becomes a port, and ceases to be one when it is unplugged.
#include <kiv/box.h>
#include <kiv/midi.h>
#include <kiv/post.h>
#include <kiv/queue.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <set>
#include <string>
#include <utility>

#include "input.h"
#include "output.h"

namespace {

struct Device {
    snd_seq_addr_t address;
    std::string name;
    bool is_hardware;
};

// "Midi Through", which most machines have: what is sent to it comes back.
bool is_loop(snd_seq_addr_t address)
{
    constexpr int loop_client = 14;
    return address.client == loop_client;
}

bool is_same(snd_seq_addr_t a, snd_seq_addr_t b) { return a.client == b.client && a.port == b.port; }

// Hardware comes first, so that it is what a box without a port means.
std::vector<Device> find_devices(snd_seq_t* sequencer, unsigned capabilities)
{
    std::vector<Device> devices;
    snd_seq_client_info_t* client;
    snd_seq_port_info_t* port;
    snd_seq_client_info_alloca(&client);
    snd_seq_port_info_alloca(&port);
    snd_seq_client_info_set_client(client, -1);
    while (snd_seq_query_next_client(sequencer, client) >= 0) {
        int id = snd_seq_client_info_get_client(client);
        if (id == SND_SEQ_CLIENT_SYSTEM || std::string_view(snd_seq_client_info_get_name(client)) == "KivRT")
            continue;
        snd_seq_port_info_set_client(port, id);
        snd_seq_port_info_set_port(port, -1);
        while (snd_seq_query_next_port(sequencer, port) >= 0) {
            unsigned offered = snd_seq_port_info_get_capability(port);
            if ((offered & capabilities) == capabilities && !(offered & SND_SEQ_PORT_CAP_NO_EXPORT))
                devices.push_back({ *snd_seq_port_info_get_addr(port), snd_seq_port_info_get_name(port),
                    (snd_seq_port_info_get_type(port) & SND_SEQ_PORT_TYPE_HARDWARE) != 0 });
        }
    }
    std::ranges::stable_partition(devices, &Device::is_hardware);
    return devices;
}

class Driver : public t_sysmidi_driver {
public:
    static Driver* create() { return kiv::make<Driver>(); }
    static void set_up()
    {
        kiv::Class<Driver>("midi_mme")
            .raw<&Driver::open_sequencer>("mididriverinfo")
            .raw<&Driver::set_up_ports>("setup")
            .raw<method_false>("openports")      // a port is open from the moment that its device is there
            .raw<&Driver::port_enabled>("portenable")
            .raw<&Driver::show_setup>("setupdialog")
            .raw<&Driver::save_preferences>("saveprefs")
            .raw<&Driver::stop>("stop");
    }
    Driver();
    void closed() { stop(); }

private:
    struct Port {
        t_sysmidi_port* port;
        snd_seq_addr_t address;
    };

    void open_sequencer();
    void set_up_ports(t_object*);
    void port_enabled(t_sysmidi_port*, int32_t) { }      // whoever reads and writes looks at the port itself
    void show_setup() { }
    void save_preferences(t_symbol*, t_object*) { }
    void stop();

    void find_ports();
    void update_ports(bool is_input);
    t_sysmidi_port* unused_loop(bool is_input);
    void add_port(const Device& device, bool is_input);
    void remove_port(t_sysmidi_port* port, bool is_input);
    void send(const t_sysmidi_port* port, std::span<const uint8_t> bytes);

    snd_seq_t* m_sequencer = nullptr;      // for listing devices
    std::vector<Port> m_ports[2];          // outputs, inputs
    std::mutex m_lock;                     // for the list of outputs
    std::vector<std::shared_ptr<Output>> m_outputs;
    kiv::QueueElement m_devices_changed { this, kiv::method<&Driver::find_ports> };
    Input m_input { [this] { m_devices_changed.set(); } };
};

Driver::Driver()
{
    name = gensym("midi_mme");
    write = [](t_sysmidi_driver* x, t_sysmidi_port* port, int32_t count, int32_t byte1, int32_t byte2, int32_t byte3) {
        const uint8_t bytes[] { uint8_t(byte1), uint8_t(byte2), uint8_t(byte3) };
        static_cast<Driver*>(x)->send(port, std::span(bytes).first(size_t(std::clamp(count, 0, 3))));
    };
}

void Driver::open_sequencer()
{
    if (access("/dev/snd/seq", R_OK | W_OK) != 0)      // ALSA would complain on the terminal
        return;
    available = snd_seq_open(&m_sequencer, "default", SND_SEQ_OPEN_DUPLEX, 0) >= 0;
    if (available)
        snd_seq_set_client_name(m_sequencer, "KivRT");
}

// It hears of devices from now on, so it looks for those that are there afterwards.
void Driver::set_up_ports(t_object*)
{
    if (!m_input.start())
        error("midi_mme: can't read MIDI");
    find_ports();
}

void Driver::stop()
{
    m_input.stop();
    if (m_sequencer)
        snd_seq_close(std::exchange(m_sequencer, nullptr));
}

void Driver::find_ports()
{
    if (!m_sequencer)
        return;
    update_ports(true);
    update_ports(false);
}

// A device that was only replugged has kept its address, but lost its connections.
void Driver::update_ports(bool is_input)
{
    auto devices = find_devices(m_sequencer,
        is_input ? SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_SUBS_READ : SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE);
    auto& ports = m_ports[is_input];
    std::erase_if(ports, [&](const Port& port) {
        bool is_there = std::ranges::any_of(devices, [&](const Device& device) { return is_same(device.address, port.address); });
        if (!is_there)
            remove_port(port.port, is_input);
        return !is_there;
    });
    sysmidi_deletemarked(is_input);
    if (is_input)
        m_input.reconnect();
    else
        for (std::lock_guard lock(m_lock); auto& output : m_outputs)
            output->reconnect();
    for (auto& device : devices)
        if (std::ranges::none_of(ports, [&](const Port& port) { return is_same(device.address, port.address); }))
            add_port(device, is_input);
}

void Driver::remove_port(t_sysmidi_port* port, bool is_input)
{
    port->deleted = 1;
    if (is_input)
        return m_input.remove(port);
    std::lock_guard lock(m_lock);
    std::erase_if(m_outputs, [=](auto& output) { return output->port == port; });
}

// The first 16 channels that no other port has.
int16_t free_offset(bool is_input, const t_sysmidi_port* own)
{
    struct {
        const t_sysmidi_port* own;
        std::set<int32_t> offsets;
    } taken { own, {} };
    auto note = [](void* port, void* data) -> t_word {
        if (auto* others = static_cast<decltype(taken)*>(data); port != others->own)
            others->offsets.insert(static_cast<t_sysmidi_port*>(port)->offset);
        return 0;
    };
    sysmidi_iterate(note, &taken, is_input);
    int16_t offset = 0;
    while (taken.offsets.contains(offset))
        offset += 16;
    return offset;
}

void set_up_by_default(t_sysmidi_port* port, int16_t offset)
{
    port->offset = offset;
    port->abbreviation = int16_t(offset / 16 + 1);
}

// The kernel's loop, unless the user has set it up.
t_sysmidi_port* Driver::unused_loop(bool is_input)
{
    auto& ports = m_ports[is_input];
    auto loop = std::ranges::find_if(ports, [](const Port& port) { return is_loop(port.address) && !port.port->chosen; });
    return loop == ports.end() ? nullptr : loop->port;
}

// The loop is what a box without a port means only as long as no device is there.
void Driver::add_port(const Device& device, bool is_input)
{
    auto port_name = device.name;      // two devices of one kind have the same name
    for (int number = 2; sysmidi_nametoport(gensym(port_name.c_str()), is_input); ++number)
        port_name = device.name + ' ' + std::to_string(number);
    auto* loop = unused_loop(is_input);
    int16_t offset = free_offset(is_input, loop);
    auto* port = sysmidi_createport(sysmidi_uniqueid(), device.address.client, gensym(port_name.c_str()), this, is_input,
        is_loop(device.address) ? MIDI_PORT_ENABLED : MIDI_PORT_ENABLED | MIDI_PORT_SAVED);
    if (!port)
        return;
    if (!port->chosen)
        set_up_by_default(port, offset);
    if (loop)
        set_up_by_default(loop, free_offset(is_input, loop));
    m_ports[is_input].push_back({ port, device.address });
    if (is_input)
        return m_input.add(port, device.address);
    std::lock_guard lock(m_lock);
    m_outputs.push_back(std::make_shared<Output>(port, device.address));
}

void Driver::send(const t_sysmidi_port* port, std::span<const uint8_t> bytes)
{
    std::shared_ptr<Output> output;
    {
        std::lock_guard lock(m_lock);
        auto found = std::ranges::find_if(m_outputs, [=](auto& output) { return output->port == port; });
        if (found != m_outputs.end() && port->enabled)
            output = *found;
    }
    if (output)
        output->write(bytes);
}

}

int kiv_main(void*)
{
    Driver::set_up();
    return 0;
}
