#include "input.h"

#include <kiv/clock.h>
#include <kiv/post.h>
#include <kiv/scheduler.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

bool Input::start()
{
    if (m_sequencer)
        return true;
    m_stop = eventfd(0, EFD_CLOEXEC);
    if (m_stop < 0 || snd_seq_open(&m_sequencer, "default", SND_SEQ_OPEN_DUPLEX, SND_SEQ_NONBLOCK) < 0) {
        m_sequencer = nullptr;
        stop();
        return false;
    }
    snd_seq_set_client_name(m_sequencer, "KivRT");
    m_port = snd_seq_create_simple_port(m_sequencer, "Input", SND_SEQ_PORT_CAP_WRITE | SND_SEQ_PORT_CAP_SUBS_WRITE,
        SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION);
    if (m_port < 0 || snd_midi_event_new(16, &m_coder) < 0) {
        stop();
        return false;
    }
    snd_midi_event_no_status(m_coder, 1);      // each message comes with its own status byte
    snd_seq_connect_from(m_sequencer, m_port, SND_SEQ_CLIENT_SYSTEM, SND_SEQ_PORT_SYSTEM_ANNOUNCE);
    reconnect();
    auto work = [](void* x) -> void* { return static_cast<Input*>(x)->run(), nullptr; };
    if (systhread_create(work, this, 0, 0, 0, &m_thread) == 0)
        return true;
    m_thread = 0;
    stop();
    return false;
}

void Input::stop()
{
    if (m_thread) {
        eventfd_write(m_stop, 1);
        systhread_join(std::exchange(m_thread, 0), nullptr);
    }
    if (m_coder)
        snd_midi_event_free(m_coder);
    if (m_sequencer)
        snd_seq_close(m_sequencer);
    if (m_stop >= 0)
        close(m_stop);
    m_coder = nullptr;
    m_sequencer = nullptr;
    m_stop = -1;
}

void Input::connect(const Source& source)
{
    int error = snd_seq_connect_from(m_sequencer, m_port, source.address.client, source.address.port);
    if (error < 0 && error != -EBUSY)      // EBUSY says that the port is connected already
        ::error("midi_mme: %s: %s", source.port->name->name, snd_strerror(error));
}

void Input::add(t_sysmidi_port* port, snd_seq_addr_t address)
{
    std::lock_guard lock(m_lock);
    m_sources.push_back({ port, address });
    if (m_sequencer)
        connect(m_sources.back());
}

void Input::remove(const t_sysmidi_port* port)
{
    std::lock_guard lock(m_lock);
    std::erase_if(m_sources, [=](const Source& source) { return source.port == port; });
}

void Input::reconnect()
{
    std::lock_guard lock(m_lock);
    if (m_sequencer)
        for (auto& source : m_sources)
            connect(source);
}

void Input::run()
{
    std::vector<pollfd> files(size_t(snd_seq_poll_descriptors_count(m_sequencer, POLLIN)) + 1);
    files[0] = { m_stop, POLLIN, 0 };
    snd_seq_poll_descriptors(m_sequencer, files.data() + 1, unsigned(files.size()) - 1, POLLIN);
    for (;;) {
        if (poll(files.data(), files.size(), -1) < 0 && errno != EINTR)
            return;
        if (files[0].revents)
            return;
        read_events();
    }
}

void Input::read_events()
{
    for (;;) {
        snd_seq_event_t* event = nullptr;
        int result = snd_seq_event_input(m_sequencer, &event);
        if (result == -ENOSPC)
            error("midi_mme: MIDI came in too fast, and some was lost");
        else if (result < 0)
            return;
        else if (event)
            take(*event);
    }
}

// When a key is pressed. Without overdrive the scheduler's own time stands still while the main thread is busy, such as with a window that
// it opens, and what is played meanwhile would be recorded as a chord.
static double time_of_key()
{
    static auto* scheduler = reinterpret_cast<t_takeover*>(gensym("__takeover")->thing);
    return __atomic_load_n(scheduler->overdrive, __ATOMIC_RELAXED) ? clock_gettime() : systimer_gettime();
}

void Input::take(const snd_seq_event_t& event)
{
    if (event.source.client == SND_SEQ_CLIENT_SYSTEM) {
        if (event.type == SND_SEQ_EVENT_PORT_START || event.type == SND_SEQ_EVENT_PORT_EXIT
            || event.type == SND_SEQ_EVENT_CLIENT_EXIT)
            m_devices_changed();
        return;
    }
    std::lock_guard lock(m_lock);
    auto source = std::ranges::find_if(m_sources, [&](const Source& source) {
        return source.address.client == event.source.client && source.address.port == event.source.port;
    });
    if (source == m_sources.end() || !source->port->enabled)
        return;
    if (event.type == SND_SEQ_EVENT_SYSEX)
        return take_sysex(*source, static_cast<const uint8_t*>(event.data.ext.ptr), event.data.ext.len);

    uint8_t bytes[16];
    long length = snd_midi_event_decode(m_coder, bytes, sizeof bytes, &event);
    if (length > 0 && bytes[0] < 0xF8)
        source->is_in_sysex = false;
    for (long start = 0, end; start < length; start = end) {      // fine controllers come as several messages
        for (end = start + 1; end < length && bytes[end] < 0x80; ++end) { }
        sysmidi_enqbigpacket(source->port, bytes + start, time_of_key(), int32_t(end - start), 0);
    }
}

// A long message comes in parts. What is left of one that another message has cut off belongs to nothing.
void Input::take_sysex(Source& source, const uint8_t* bytes, uint32_t length)
{
    if (length == 0 || (bytes[0] != 0xF0 && !source.is_in_sysex))
        return;
    source.is_in_sysex = bytes[length - 1] != 0xF7;
    sysmidi_enqbigpacket(source.port, bytes, time_of_key(), int32_t(length), 0);
}
