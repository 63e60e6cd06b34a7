// One output port: a connection to the sequencer of its own, so that a slow device holds up nobody else. Any thread may
// write.
#pragma once

#include <alsa/asoundlib.h>
#include <kiv/midi.h>

#include <atomic>
#include <mutex>
#include <span>

class Output {
public:
    Output(t_sysmidi_port* port, snd_seq_addr_t address)
        : port(port)
        , m_address(address)
    {
    }
    ~Output();
    Output(const Output&) = delete;
    Output& operator=(const Output&) = delete;

    // Bytes may come one at a time; a message goes out once it is whole.
    void write(std::span<const uint8_t> bytes);
    void reconnect() { m_is_connected = false; }      // connects again with the next message

    t_sysmidi_port* const port;

private:
    bool open();
    bool send(snd_seq_event_t& event);

    const snd_seq_addr_t m_address;
    std::mutex m_lock;
    snd_seq_t* m_sequencer = nullptr;      // opened for the first byte
    snd_midi_event_t* m_coder = nullptr;
    int m_source = -1;
    std::atomic<bool> m_is_connected = false;
    bool m_has_failed = false;      // a lasting failure is reported only once
};
