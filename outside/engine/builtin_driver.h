// The drivers that come with the engine, and the part of the protocol (kiv/audiodriver.h) that they answer alike: none of them
// has options. Their classes are registered in "nobox", so that they can't be typed into a box.
#pragma once

#include <kiv/audiodriver.h>
#include <kiv/binbuf.h>
#include <kiv/box.h>

#include <algorithm>

void set_up_clock_drivers();       // "Null" and "NonRealTime"
void set_up_device_drivers();      // "ALSA" and "JACK"

template<class Self> class BuiltInDriver : public kiv::AudioDriver {
protected:
    static constexpr int32_t least_buffer = 16, largest_buffer = 8192;

    // Names the messages of the protocol; the class has the methods that aren't here.
    static void set_up_driver(const char* name)
    {
        kiv::Class<Self> c(name, sym::nobox);
        kiv::answer_engine(c).template on<&Self::accept_version>("version");
    }

public:
    void get_rate(float* rate) { *rate = float(sr); }
    void get_buffer_size(int32_t* size) { *size = vs; }
    void count_options(int32_t* count) { *count = 0; }
    void describe_option(int32_t, t_audiooption*) { }
    void get_option(int32_t, int32_t*) { }
    void save_preferences(t_binbuf*) { }
    void accept_version(int32_t) { }

    void set_buffer_size(int32_t* size) { *size = vs = std::clamp(*size, least_buffer, largest_buffer); }
    void list_buffer_sizes(int32_t* sizes, int32_t* count)
    {
        *count = 0;
        for (int32_t size = least_buffer; size <= largest_buffer; size *= 2)
            sizes[(*count)++] = size;
    }
};
