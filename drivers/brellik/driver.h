// The audio driver "brellik", which plays into a mixer in another process, follows that mixer's transport and exchanges MIDI
// with it. The object that was opened last is the thing of "__hostsync_driver__".
#pragma once

#include <kiv/binbuf.h>
#include <kiv/box.h>

#include <memory>

#include "registration.h"
#include "session.h"

namespace brellik {

class Driver : public kiv::AudioDriver {
public:
    static void set_up();
    static Driver* create(kiv::Atoms arguments);
    Driver();
    void closed();

    static inline PanelInterface panel;

    // What the engine sends (kiv/audiodriver.h).
    int32_t start();
    void stop();
    void reset();
    void get_rate(float* rate) { *rate = float(sr); }
    void get_buffer_size(int32_t* size) { *size = vs; }
    void set_rate(int32_t* rate);
    void set_buffer_size(int32_t* size) { vs = *size = std::clamp(*size, 1, maxvs); }
    void list_rates(int32_t* rates, int32_t* count);
    void list_buffer_sizes(int32_t* sizes, int32_t* count);
    void list_devices(t_symbol** class_name, int32_t* count, t_symbol**);
    void count_options(int32_t* count) { *count = 1; }
    void describe_option(int32_t index, t_audiooption* option);
    void get_option(int32_t index, int32_t* value);
    void describe_channel(int32_t index, int32_t is_input, t_audiochannel* channel);
    void save_preferences(t_binbuf* lines);

private:
    bool open(const Configuration& configuration);
    std::optional<double> mixer_rate() { return m_session ? m_session->channel.mixer_rate() : std::nullopt; }
    void set_version(int32_t version);

    // Requests to the mixer's transport.
    void send(const Event& event);
    void play(int32_t is_on) { send({ is_on ? PLAY : STOP }); }
    void reposition(double quarters) { send({ REPOSITION, truncated(quarters * ticks_per_quarter) }); }
    void set_loop(double start, double end, int32_t is_on);
    void set_tempo(double beats_per_minute);
    void set_samples_per_quarter(double samples);
    void set_signature(int32_t numerator, int32_t denominator)
    {
        send({ SIGNATURE, uint8_t(numerator) | uint8_t(denominator) << 8 });
    }

    int32_t port_count() const { return m_session ? m_session->ports.count() : 0; }
    void request_port_count(int32_t count);
    void set_port_count(t_symbol*, kiv::Atoms count);
    template<auto Change, bool is_input> void change_port(t_sysmidi_port* port);
    void send_midi(t_sysmidi_port* port, int32_t, int32_t status, int32_t data1, int32_t data2);

    int32_t m_version = 0;
    std::unique_ptr<Session> m_session;      // null in a placeholder
};

}
