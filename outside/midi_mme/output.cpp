#include "output.h"

#include <kiv/post.h>

Output::~Output()
{
    if (m_coder)
        snd_midi_event_free(m_coder);
    if (m_sequencer)
        snd_seq_close(m_sequencer);
}

bool Output::open()
{
    constexpr size_t longest_part = 1024;      // of a system-exclusive message
    if (m_is_connected)
        return true;
    if (!m_sequencer) {
        if (snd_seq_open(&m_sequencer, "default", SND_SEQ_OPEN_OUTPUT, SND_SEQ_NONBLOCK) < 0) {
            m_sequencer = nullptr;
            return false;
        }
        snd_seq_set_client_name(m_sequencer, "KivRT");
        m_source = snd_seq_create_simple_port(m_sequencer, port->name->name, SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_NO_EXPORT,
            SND_SEQ_PORT_TYPE_MIDI_GENERIC | SND_SEQ_PORT_TYPE_APPLICATION);
    }
    if (m_source < 0 || (!m_coder && snd_midi_event_new(longest_part, &m_coder) < 0))
        return false;
    int result = snd_seq_connect_to(m_sequencer, m_source, m_address.client, m_address.port);
    return m_is_connected = result >= 0 || result == -EBUSY;      // EBUSY: connected already
}

// Waits for a device that is slower than the program, but not for one that has stopped.
bool Output::send(snd_seq_event_t& event)
{
    constexpr int longest_wait = 100, most_tries = 10;
    snd_seq_ev_set_source(&event, uint8_t(m_source));
    snd_seq_ev_set_subs(&event);
    snd_seq_ev_set_direct(&event);
    for (int i = 0; i < most_tries; ++i) {
        int result = snd_seq_event_output_direct(m_sequencer, &event);
        if (result != -EAGAIN)
            return result >= 0;
        pollfd file;
        if (snd_seq_poll_descriptors(m_sequencer, &file, 1, POLLOUT) != 1 || poll(&file, 1, longest_wait) <= 0)
            return false;
    }
    return false;
}

void Output::write(std::span<const uint8_t> bytes)
{
    std::lock_guard lock(m_lock);
    bool is_sent = open(), is_whole = false;
    for (size_t i = 0; is_sent && i < bytes.size(); ++i) {
        snd_seq_event_t event {};
        if (snd_midi_event_encode_byte(m_coder, bytes[i], &event) != 1)
            continue;
        is_sent = send(event);
        is_whole = true;
    }
    if (!is_sent && !m_has_failed)
        error("midi_mme: %s takes no MIDI", port->name->name);
    if (!is_sent || is_whole)
        m_has_failed = !is_sent;
}
