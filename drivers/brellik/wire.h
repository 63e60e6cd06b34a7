// What brellik (the client) and a mixer (the server) share. The two are built apart, so every offset here is binding. Either
// may write anything at any time: a word is read once, and bounded before it is used.
//
// The server writes commands into c5 and posts c2. The client obeys, writes its answers into c6 and posts c3.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace brellik {

constexpr int32_t most_channels = 256, most_ports = 256, most_frames = 8192;
constexpr int32_t ticks_per_quarter = 15360;      // of the positions in events

using Word = std::atomic<int32_t>;

inline int32_t truncated(double value) { return value == value ? int32_t(std::clamp<double>(value, INT32_MIN, INT32_MAX)) : 0; }

// c4. The link is up while the two are equal and not 0.
struct LinkWords {
    Word server, client;
};

enum Command : int32_t { GREETING = 0, PROCESS_BUFFER = 3, DELIVER_EVENTS = 6, COPY_TRANSPORT = 7, RESTART = 9 };
enum Answer : int32_t { CONNECTED = 1, AUDIO_SET_UP = 2, BUFFER_PROCESSED = 4, AUDIO_RELEASED = 8 };

// c5 and c6.
struct CommandQueue {
    static constexpr int32_t capacity = 255;

    void append(int32_t code)      // a full queue drops it
    {
        if (int32_t index = count; index >= 0 && index < capacity) {
            codes[index].store(code, std::memory_order_relaxed);
            count.store(index + 1, std::memory_order_release);
        }
    }
    template<class Obey> void drain(Obey obey)
    {
        for (int32_t i = 0, waiting = std::clamp(count.load(), 0, capacity); i < waiting; ++i)
            obey(codes[i].load());
        count.store(0, std::memory_order_release);
    }

    Word codes[capacity];
    Word count;
};

struct PortRecord {
    int32_t is_present;
    char name[32];
};

// mc1. The audio blocks mc3 (inputs) and mc4 (outputs) hold channel_length doubles for each channel in use, in their order.
struct AudioLayout {
    Word frames, inputs, outputs;
    Word inputs_in_use[most_channels], outputs_in_use[most_channels];
    PortRecord ports[most_ports];
};

constexpr size_t channel_length(int32_t frames) { return size_t(std::max(frames, 16)); }

enum SyncFlags : int32_t { HAS_SIGNATURE = 4, HAS_TEMPO = 8, HAS_POSITION = 16 };

// The mixer's transport.
struct HostSync {
    double sample_position = 0;
    double unused1[2] {};
    double quarters = 0;
    int32_t numerator = 4, denominator = 4;
    int32_t beat = 0, bar = 0;      // from 1
    double fraction = 0;            // of `quarters`
    double samples_per_quarter = 120;
    int32_t is_playing = 0;
    int32_t unused2[5] {};
    int32_t flags = 1;
    int32_t unused3 = 0;
};

// mc2.
struct TransportBlock {
    std::atomic<double> rate;
    double unused;
    HostSync sync;
};

enum EventType : int32_t { MIDI, REPOSITION, SIGNATURE, TEMPO, LOOP, PLAY, STOP, PORTS_CHANGED = 8 };

struct Event {
    int32_t type;
    int32_t a, b;
    int16_t bus, channel;      // a port's slot is 16 times the bus plus the channel; LOOP has its flag in `bus`
    int16_t status, data1, data2;
    int16_t zero;
};

// mc5 holds the server's events from entry 0 on. mc6 holds the client's from `start` on, and wraps.
struct EventRing {
    static constexpr int32_t size = 2048;

    Word start, published, pending, capacity;
    Event events[size];
};

static_assert(std::endian::native == std::endian::little && Word::is_always_lock_free);
static_assert(sizeof(LinkWords) == 8 && sizeof(CommandQueue) == 1024 && offsetof(CommandQueue, count) == 1020);
static_assert(sizeof(AudioLayout) == 11276 && offsetof(AudioLayout, inputs_in_use) == 12);
static_assert(offsetof(AudioLayout, outputs_in_use) == 1036 && offsetof(AudioLayout, ports) == 2060 && sizeof(PortRecord) == 36);
static_assert(sizeof(HostSync) == 96 && offsetof(HostSync, quarters) == 24 && offsetof(HostSync, numerator) == 32);
static_assert(
    offsetof(HostSync, beat) == 40 && offsetof(HostSync, fraction) == 48 && offsetof(HostSync, samples_per_quarter) == 56);
static_assert(offsetof(HostSync, is_playing) == 64 && offsetof(HostSync, flags) == 88);
static_assert(sizeof(TransportBlock) == 112 && offsetof(TransportBlock, sync) == 16);
static_assert(sizeof(Event) == 24 && offsetof(Event, bus) == 12 && offsetof(Event, status) == 16);
static_assert(sizeof(EventRing) == 49168 && offsetof(EventRing, events) == 16);

}
