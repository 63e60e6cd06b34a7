// What an opened brellik has and a placeholder lacks: the channel, and all that its thread does in the program.
#pragma once

#include "channel.h"
#include "midi_ports.h"
#include "transport.h"

namespace brellik {

class Session final : ChannelListener {
public:
    Session(t_audiodriver& driver, const std::string& device_name);

    void request_engine_stop();      // from any thread

    Transport transport;
    MidiPorts ports;
    Channel channel;

private:
    bool process_buffer(int32_t frames) override;
    void deliver_midi(const Event& event) override;
    void take_transport(const HostSync& sync) override { transport.take(sync); }
    bool write_changed_ports(std::span<PortRecord> records, bool is_new_link) override
    {
        return ports.write_records(records, is_new_link);
    }
    void restart_needed() override;
    void link_lost() override { restart_needed(); }      // which fails, and says so

    t_audiodriver& m_driver;
    double m_milliseconds_per_sample = 0, m_buffer_end = 0;
};

}
