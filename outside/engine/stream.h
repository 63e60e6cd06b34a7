// The stream of samples between a driver and the chain. It cuts the driver's buffers into vectors and ticks the scheduler before
// each. The main thread opens and closes it and swaps its chain; the driver's thread runs it and takes no lock.
#pragma once

#include <kiv/audiodriver.h>
#include <kiv/scheduler.h>

#include <atomic>
#include <chrono>
#include <functional>

#include "chain.h"
#include "gate.h"
#include "stand_in_clock.h"
#include "vectors.h"

class Stream {
public:
    struct Format {
        double rate;
        int32_t vector_size;
        int32_t inputs, outputs;
    };
    using Recorder = std::function<bool(Vectors& outputs)>;      // takes each vector, and answers false when it wants no more

    // Builds the chain, takes over the scheduler and starts the driver. False when that failed, and all is as before.
    bool open(t_audiodriver* driver, const Format& format, Recorder recorder = nullptr);
    void close();

    bool is_open() const { return m_driver != nullptr; }
    bool is_running() const { return m_is_running; }      // for any thread, as are the next two
    double rate() const { return m_rate; }
    double load() const { return m_is_running ? m_load.load() : 0; }      // in percent

    // What `input~` reads and `output~` adds to.
    Vectors& inputs() { return m_inputs; }
    Vectors& outputs() { return m_outputs; }

    void rebuild_chain();
    void silence(t_dspobject* x);      // returns when no routine of the box is running or will run

    // One outlet at a time can be watched; a null box ends that.
    struct Reading {
        float value, peak;
    };
    void probe(t_dspobject* x, int32_t outlet);
    bool is_probing(t_dspobject* x) const { return m_probed_box == x; }
    Reading read_probe();

    // The driver's thread calls these around each buffer.
    void begin_buffer();
    void end_buffer();

private:
    void attach(t_audiodriver* driver);
    void replace_chain(std::unique_ptr<Chain> chain);
    void process(t_audiodriver* driver, int32_t frames);
    void run_vector();
    void measure(const float* vector);
    void take_inputs(t_audiodriver* driver, int32_t offset, int32_t count);
    void give_outputs(t_audiodriver* driver, int32_t offset, int32_t count);

    t_audiodriver* m_driver = nullptr;
    t_takeover* m_scheduler = nullptr;
    StandInClock m_stand_in;
    std::atomic<bool> m_is_running = false;
    std::atomic<double> m_rate = 44100;
    int32_t m_vector_size = 0;
    Vectors m_inputs, m_outputs;
    Recorder m_recorder;
    std::atomic<Chain*> m_chain = nullptr;
    Gate m_buffer_gate, m_chain_gate;

    int32_t m_position = 0;            // how many frames of the last vector the driver has had
    bool m_is_input_late = false;      // by one vector, since buffers end within vectors

    std::chrono::steady_clock::time_point m_buffer_begin;
    int64_t m_buffer_frames = 0;
    std::atomic<double> m_load = 0;

    t_dspobject* m_probed_box = nullptr;
    int32_t m_probed_outlet = 0;
    std::atomic<float> m_probed_value = 0, m_probed_peak = 0;
};

Stream& stream();
