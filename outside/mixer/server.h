// The mixer's end of the link to brellik (brellik/wire.h). A thread of its own does all the talking, so that the audio thread
// touches no shared memory. No wait is without a bound, and a client that is missing or late is silence.
#pragma once

#include <array>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

#include "brellik/shared_blocks.h"

class Server {
public:
    // Both are called on the server's thread.
    using Describe = std::function<brellik::HostSync(double rate)>;
    using Receive = std::function<void(const brellik::Event&)>;

    Server(const std::string& device_name, Describe describe_transport, Receive receive);
    ~Server() { close(); }

    bool open();      // false when another mixer has the name, or the blocks can't be made
    void close();

    void send(const brellik::Event& event);      // from any thread

    // On the audio thread: the client's first two channels. Waits for a buffer no longer than it is told.
    void read(float* left, float* right, int32_t frames, int32_t patience_milliseconds);

private:
    enum class Buffer { USED, WANTED, READY };      // it belongs to the server's thread while it is wanted

    void run();
    void offer_link();
    void withdraw_link();
    bool has_client() const { return m_link.words->server == m_link_word && m_link.words->client == m_link_word; }
    void serve_client();
    bool exchange(bool is_greeting);
    void write_commands(bool is_greeting, bool wants_buffer);
    bool wait_for_answers();
    void take_answer(int32_t answer, bool wants_buffer);
    void open_audio();
    void close_audio();
    void copy_buffer();
    void read_events();
    void hand_over_buffer();
    bool fetch_buffer(int32_t patience_milliseconds);

    const std::string m_base;
    Describe m_describe_transport;
    Receive m_receive;
    std::thread m_thread;
    std::atomic<bool> m_is_closing = false;
    sem_t m_work_waiting, m_buffer_ready;

    brellik::Block<char> m_claim;      // only a living mixer holds this one
    brellik::LinkObjects m_link;
    brellik::Block<brellik::TransportBlock> m_transport;
    brellik::Block<brellik::EventRing> m_outgoing;
    brellik::Block<const brellik::EventRing> m_incoming;
    brellik::Block<const double> m_audio;
    int32_t m_link_word = 0;
    double m_rate = 0;
    int32_t m_frames = 0;
    std::array<const double*, 2> m_channels {};

    std::mutex m_events_mutex;
    std::vector<brellik::Event> m_events;

    std::atomic<bool> m_has_audio = false;
    std::atomic<Buffer> m_buffer_state = Buffer::USED;
    std::array<std::array<float, brellik::most_frames>, 2> m_samples {};
    int32_t m_filled = 0;
    int32_t m_position = 0, m_end = 0;      // the audio thread's own
};
