// MIDI input: reads from ALSA's sequencer on a thread of its own, and hands the bytes to the ports that they came from.
#pragma once

#include <alsa/asoundlib.h>
#include <kiv/midi.h>
#include <kiv/thread.h>

#include <functional>
#include <mutex>
#include <vector>

class Input {
public:
    explicit Input(std::function<void()> devices_changed)
        : m_devices_changed(std::move(devices_changed))
    {
    }
    ~Input() { stop(); }

    bool start();
    void stop();

    void add(t_sysmidi_port* port, snd_seq_addr_t source);
    void remove(const t_sysmidi_port* port);
    void reconnect();

private:
    struct Source {
        t_sysmidi_port* port;
        snd_seq_addr_t address;
        bool is_in_sysex = false;
    };

    void connect(const Source& source);
    void run();
    void read_events();
    void take(const snd_seq_event_t& event);
    void take_sysex(Source& source, const uint8_t* bytes, uint32_t length);

    std::function<void()> m_devices_changed;
    std::mutex m_lock;      // for the sources
    std::vector<Source> m_sources;
    snd_seq_t* m_sequencer = nullptr;      // null until it is started
    snd_midi_event_t* m_coder = nullptr;
    int m_port = -1;
    int m_stop = -1;      // an eventfd
    t_systhread m_thread = 0;
};
