// Stands in for the kernel's MIDI sequencer: a library that is preloaded into the program under test. Keyboards (harness/keyboards.h)
// writes what it does to the folder $SEQUENCER. The file "devices" holds a line "client name" for each device that is plugged in, and
// each line "client key velocity" that is added to "played" is a note from there. What a device receives is printed, such as
// "Piano is sent 144 60 100".
#include <alsa/asoundlib.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <fstream>
#include <map>
#include <mutex>
#include <set>
#include <sstream>
#include <string>
#include <thread>

using Devices = std::map<int, std::string>;

struct _snd_seq {
    int ends[2];                // a pipe of events
    std::set<int> sources;      // the clients that it listens to
    int destination;
    snd_seq_event_t event;      // the one that was read last
};
struct _snd_seq_client_info {
    int client;
};
struct _snd_seq_port_info {
    snd_seq_addr_t address;
    int port;
    char name[100];
};

namespace {

std::mutex lock;      // for the connections
std::set<snd_seq_t*> connections;

std::ifstream open_for_reading(const char* name) { return std::ifstream(std::string(getenv("SEQUENCER")) + "/" + name); }

Devices find_devices()
{
    Devices devices;
    auto file = open_for_reading("devices");
    int client;
    for (std::string name; file >> client && std::getline(file >> std::ws, name);)
        devices[client] = name;
    return devices;
}

void send(int client, snd_seq_event_type type, snd_seq_ev_note_t note = {})
{
    snd_seq_event_t event {};
    event.type = type;
    event.source.client = uint8_t(client);
    event.data.note = note;
    for (auto* each : connections)
        if (each->sources.contains(client) && write(each->ends[1], &event, sizeof event) < 0)
            abort();
}

// A device that goes takes its connections with it.
void announce_changes(const Devices& before, const Devices& now)
{
    for (auto& [client, name] : before)
        if (!now.contains(client)) {
            for (auto* each : connections)
                each->sources.erase(client);
            send(SND_SEQ_CLIENT_SYSTEM, SND_SEQ_EVENT_PORT_EXIT);
        }
    for (auto& [client, name] : now)
        if (!before.contains(client))
            send(SND_SEQ_CLIENT_SYSTEM, SND_SEQ_EVENT_PORT_START);
}

void play_new_notes(std::streamoff& read)
{
    auto file = open_for_reading("played");
    file.seekg(read);
    for (std::string line; std::getline(file, line) && !file.eof(); read += std::streamoff(line.size()) + 1) {
        int client = 0, key = 0, velocity = 0;
        std::istringstream(line) >> client >> key >> velocity;
        send(client, SND_SEQ_EVENT_NOTEON, { .note = uint8_t(key), .velocity = uint8_t(velocity) });
    }
}

void watch()
{
    std::streamoff read = 0;
    for (auto devices = find_devices();; usleep(5000)) {
        auto now = find_devices();
        std::lock_guard guard(lock);
        announce_changes(devices, now);
        devices = now;
        play_new_notes(read);
    }
}

}

#pragma GCC visibility push(default)
extern "C" {

int access(const char* name, int mode) noexcept
{
    static auto real = reinterpret_cast<int (*)(const char*, int)>(dlsym(RTLD_NEXT, "access"));
    return strcmp(name, "/dev/snd/seq") == 0 ? 0 : real(name, mode);
}

// ---- connections ---------------------------------------------------------------------------------------------------------

int snd_seq_open(snd_seq_t** made, const char*, int, int)
{
    static std::once_flag is_watching;
    std::call_once(is_watching, [] { std::thread(watch).detach(); });
    std::lock_guard guard(lock);
    connections.insert(*made = new snd_seq_t {});
    return pipe2((*made)->ends, O_NONBLOCK | O_CLOEXEC);
}

int snd_seq_close(snd_seq_t* x)
{
    std::lock_guard guard(lock);
    connections.erase(x);
    close(x->ends[0]);
    close(x->ends[1]);
    delete x;
    return 0;
}

int snd_seq_set_client_name(snd_seq_t*, const char*) { return 0; }
int snd_seq_create_simple_port(snd_seq_t*, const char*, unsigned, unsigned) { return 0; }

int snd_seq_connect_from(snd_seq_t* x, int, int client, int)
{
    std::lock_guard guard(lock);
    return x->sources.insert(client).second ? 0 : -EBUSY;
}

int snd_seq_connect_to(snd_seq_t* x, int, int client, int)
{
    x->destination = client;
    return 0;
}

// ---- events --------------------------------------------------------------------------------------------------------------

int snd_seq_poll_descriptors_count(snd_seq_t*, short) { return 1; }
int snd_seq_poll_descriptors(snd_seq_t* x, pollfd* file, unsigned, short events)
{
    *file = { x->ends[0], events, 0 };
    return 1;
}

int snd_seq_event_input(snd_seq_t* x, snd_seq_event_t** event)
{
    *event = &x->event;
    return read(x->ends[0], &x->event, sizeof x->event) == sizeof x->event ? 1 : -EAGAIN;
}

int snd_seq_event_output_direct(snd_seq_t* x, snd_seq_event_t* event)
{
    auto devices = find_devices();
    auto device = devices.find(x->destination);
    if (device == devices.end())
        return -ENODEV;
    snd_midi_event_t* coder;
    uint8_t bytes[16];
    snd_midi_event_new(sizeof bytes, &coder);
    snd_midi_event_no_status(coder, 1);
    auto line = device->second + " is sent";
    for (long i = 0, size = snd_midi_event_decode(coder, bytes, sizeof bytes, event); i < size; ++i)
        line += ' ' + std::to_string(bytes[i]);
    snd_midi_event_free(coder);
    puts(line.c_str());
    fflush(stdout);
    return 0;
}

// ---- what is there -------------------------------------------------------------------------------------------------------

size_t snd_seq_client_info_sizeof() { return sizeof(snd_seq_client_info_t); }
void snd_seq_client_info_set_client(snd_seq_client_info_t* x, int client) { x->client = client; }
int snd_seq_client_info_get_client(const snd_seq_client_info_t* x) { return x->client; }
const char* snd_seq_client_info_get_name(snd_seq_client_info_t*) { return "device"; }
int snd_seq_query_next_client(snd_seq_t*, snd_seq_client_info_t* x)
{
    auto devices = find_devices();
    auto next = devices.upper_bound(x->client);
    if (next == devices.end())
        return -ENOENT;
    x->client = next->first;
    return 0;
}

size_t snd_seq_port_info_sizeof() { return sizeof(snd_seq_port_info_t); }
void snd_seq_port_info_set_client(snd_seq_port_info_t* x, int client) { x->address.client = uint8_t(client); }
void snd_seq_port_info_set_port(snd_seq_port_info_t* x, int port) { x->port = port; }
int snd_seq_query_next_port(snd_seq_t*, snd_seq_port_info_t* x)
{
    auto devices = find_devices();
    auto device = devices.find(x->address.client);
    if (device == devices.end() || x->port >= 0)
        return -ENOENT;
    x->port = 0;
    x->name[device->second.copy(x->name, sizeof x->name - 1)] = 0;
    return 0;
}
const snd_seq_addr_t* snd_seq_port_info_get_addr(const snd_seq_port_info_t* x) { return &x->address; }
const char* snd_seq_port_info_get_name(const snd_seq_port_info_t* x) { return x->name; }
unsigned snd_seq_port_info_get_type(const snd_seq_port_info_t* x)
{
    constexpr int loop_client = 14;
    return x->address.client == loop_client ? SND_SEQ_PORT_TYPE_SOFTWARE : SND_SEQ_PORT_TYPE_HARDWARE;
}
unsigned snd_seq_port_info_get_capability(const snd_seq_port_info_t*)
{
    return SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_READ | SND_SEQ_PORT_CAP_SUBS_WRITE;
}
}
