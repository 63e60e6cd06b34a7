// brellik's end of the link to a mixer. Its thread connects whenever a mixer is there, and obeys that one's commands. Only this
// thread maps and unmaps blocks, and it does so under the lock wherever another thread may look. A watchdog breaks its wait for a
// mixer that has fallen silent.
#pragma once

#include <kiv/audiodriver.h>
#include <kiv/thread.h>

#include <array>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <span>

#include "shared_blocks.h"

namespace brellik {

// What the channel's thread needs of its owner.
class ChannelListener {
public:
    virtual bool process_buffer(int32_t frames) = 0;      // false when the engine is off
    virtual void deliver_midi(const Event& event) = 0;
    virtual void take_transport(const HostSync& sync) = 0;
    virtual bool write_changed_ports(std::span<PortRecord> records, bool is_new_link) = 0;      // false when none has changed
    virtual void restart_needed() = 0;
    virtual void link_lost() = 0;

protected:
    ~ChannelListener() = default;
};

class Channel {
public:
    enum class Result { DONE, NO_LINK, FAILED, TIMED_OUT };

    // Gives the driver's header its vectors and flags.
    Channel(t_audiodriver& driver, ChannelListener& listener, const std::string& device_name);
    ~Channel() { close(); }

    // On the main thread.
    bool open();      // starts the thread, and waits a moment for its first attempt to connect
    void close();
    Result start_audio();
    void stop_audio();

    // On any thread.
    void send(const Event& event);      // dropped without a link, and when the ring is full
    std::optional<double> mixer_rate();

    // The steps of the thread.
    bool connect();
    void serve();      // one wake-up
    void disconnect();

private:
    enum class Request { NONE, START, STOP };

    void run();
    void watch();
    void serve_while_linked();
    bool is_linked() const;
    void obey(int32_t command);
    void open_mixer_blocks();
    void deliver_events();
    void answer_request();
    bool wait_for_request(std::unique_lock<std::mutex>& lock);
    bool set_up_audio();
    void release_audio();
    void publish_events();

    struct Direction {
        bool set_up(const std::string& name, std::span<Word> shared_flags, size_t length);
        void release();

        std::array<int32_t, most_channels> in_use {};
        std::array<double*, most_channels> vectors {};
        Block<double> block;
    };

    t_audiodriver& m_driver;
    ChannelListener& m_listener;
    const std::string m_base;
    t_systhread m_thread = 0, m_watchdog = 0;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::atomic<Request> m_request = Request::NONE;
    std::atomic<bool> m_is_closing = false;
    std::atomic<bool> m_is_started = false;      // the engine may run for another driver while this one is connected
    bool m_has_tried = false, m_is_connected = false, m_is_new_link = false;
    int32_t m_link_word = 0;
    std::atomic<bool> m_is_alive = false;          // until the watchdog gives the mixer up
    std::atomic<int32_t> m_silent_rounds = 0;      // of the watchdog, since the last wake-up

    LinkObjects m_link;
    Block<AudioLayout> m_layout;
    Block<const TransportBlock> m_transport;
    Block<const EventRing> m_incoming;
    Block<EventRing> m_outgoing;
    int32_t m_start = 0, m_published = 0, m_pending = 0;      // of the outgoing ring, whose own words the mixer could change
    Direction m_inputs, m_outputs;
    int32_t m_frames = 0;      // 0 unless audio is set up
};

}
