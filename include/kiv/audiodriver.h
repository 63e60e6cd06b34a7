// Audio drivers: classes that move samples between a device and vectors of doubles, and call the engine in between. A plug-in
// (kiv_signal_plugin) registers one in "box" with a constructor for ATOM_GIMME. Without arguments that makes a placeholder,
// which opens nothing; else the first is the device's name, empty for the default one, and null answers a device that can't be
// opened. The engine sends these on the main thread, with bare words:
//
//     "driverinfo"   t_symbol** class, int32_t* count, t_symbol** names     at most AUDIODRIVER_MAX_NAMES devices
//     "setsr", "setvs"   int32_t* value                                     writes back the value that the driver chose
//     "getsr"  float*        "getvs"  int32_t*
//     "srchoices", "vschoices"   int32_t* values, int32_t* count            at most AUDIODRIVER_MAX_CHOICES
//     "numoptions"  int32_t*        "getoption"  index, int32_t*        "defoption"  index, t_audiooption*
//     "defchan"   index, is_input, t_audiochannel*
//     "saveprefs"   t_binbuf*       appends lines "#AD" selector number, which a later driver object gets as typed messages
//     "start"       answers 0 when it runs
//     "stop"        no callback follows it
//     "reset"       while stopped: takes fresh settings from the device
//
// Before each "start" come "reset" when one was asked for or the last start failed, "setsr", "setvs" when the user chose a
// size, and then the flags of the channels in use and the callback. For each buffer the driver's thread does this:
//
//     if (sys_getdspstate()) {      // else the outputs are silent
//         sys_setprocessflag(1);
//         ... fill invecs ...   x->callback(x, x->vs);   ... take outvecs ...
//         sys_setprocessflag(0);
//     }
//
// A driver that needs audio restarted calls "reset" of the object "dsp", at any time. That is queued, keeps the driver object
// and starts nothing that was off.
#pragma once

#include <kiv/box.h>
#include <kiv/dsp.h>

enum { AUDIODRIVER_MAX_NAMES = 64, AUDIODRIVER_MAX_CHOICES = 32 };

typedef struct t_audiodriver t_audiodriver;

// Every driver object begins with this. The engine writes `callback` and the flags, the driver all else.
#ifdef __cplusplus
struct t_audiodriver : t_object {
#else
struct t_audiodriver {
    t_object ob;
#endif
    int32_t inputs;
    int32_t outputs;
    double** invecs;      // the engine touches only the vectors of channels in use, and only within the callback
    double** outvecs;
    int32_t* inuse_in;      // a flag for each channel
    int32_t* inuse_out;
    int32_t maxvs;      // the most frames that a vector holds
    int32_t vs;         // frames in a buffer; need not be a multiple of the engine's vector
    double sr;
    void (*callback)(t_audiodriver* x, int32_t frames);
    int32_t placeholder;
};

typedef struct t_audiooption {
    t_symbol* label;
    t_symbol* selector;      // the message that sets the option, with the index of a choice
    t_symbol* unused;        // the empty symbol
    int32_t reserved;
    int32_t is_clock_source;
    t_symbol** choices;      // the caller's array of AUDIODRIVER_MAX_NAMES
    int32_t choice_count;
} t_audiooption;

typedef struct t_audiochannel {
    t_symbol* name;
    int32_t is_input;
    int32_t number;      // from 1
    int32_t width;       // bytes in a sample of the device
    int32_t reserved;
} t_audiochannel;

KIV_BEGIN

void sys_setprocessflag(int32_t flag) noexcept;      // the time from 1 to 0 counts as the processor load

KIV_END

#ifdef __cplusplus
namespace kiv {

// What kiv::Object (box.h) is for boxes.
struct AudioDriver : t_audiodriver {
    AudioDriver() { }
    AudioDriver(const AudioDriver&) = delete;
    static void* operator new(size_t) = delete;
};

// Names the messages of the engine, for a class that has a method for each.
template<class Self> Members<Self> answer_engine(Class<Self>& c)
{
    return c.template raw<&Self::start>("start")
        .template raw<&Self::stop>("stop")
        .template raw<&Self::reset>("reset")
        .template raw<&Self::get_rate>("getsr")
        .template raw<&Self::get_buffer_size>("getvs")
        .template raw<&Self::set_rate>("setsr")
        .template raw<&Self::set_buffer_size>("setvs")
        .template raw<&Self::list_rates>("srchoices")
        .template raw<&Self::list_buffer_sizes>("vschoices")
        .template raw<&Self::count_options>("numoptions")
        .template raw<&Self::describe_option>("defoption")
        .template raw<&Self::get_option>("getoption")
        .template raw<&Self::describe_channel>("defchan")
        .template raw<&Self::save_preferences>("saveprefs")
        .template raw<&Self::list_devices>("driverinfo");
}

}
#endif
