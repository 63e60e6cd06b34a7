// Renders the chain into files, one after the other, with the driver "NonRealTime". Main thread only.
#pragma once

#include <kiv/audiodriver.h>
#include <kiv/queue.h>

#include <atomic>
#include <deque>
#include <optional>
#include <string>

#include "wave_file.h"

class Renderer {
public:
    struct Job {
        std::string full_name;
        int32_t frames, rate, vector_size;
        t_symbol* receiver;      // hears 1 or 0 at the end; may be null
    };

    explicit Renderer(t_object* owner);      // who posts the errors

    void add(Job job);      // it begins when what waits for the main thread now has run
    void cancel_all();
    void refuse(t_symbol* receiver, const std::string& reason);

    bool is_busy() const { return !m_jobs.empty(); }
    bool is_running() const { return m_is_running; }      // for any thread

private:
    void advance();
    void begin(const Job& job);
    void end_stream();
    void finish(const char* failure);

    t_object* m_owner;
    t_qelem* m_advance;
    std::deque<Job> m_jobs;      // the first may be running
    std::optional<WaveFile> m_file;
    t_audiodriver* m_driver = nullptr;
    std::atomic<bool> m_is_running = false;
};
