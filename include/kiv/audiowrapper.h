// Audio devices, for those who write drivers. "jaw_typelist" (in "nobox") answers "gettypes" (t_symbol*** names, int32_t* count)
// with its own array. A "jaudiowrapper" is made with object_new from a client and one of those names, and holds that type's
// default device, closed. Its messages take bare words:
//
//     "getdevicenames" (is_output, t_symbol***, int32_t*)      "getdefaultdeviceindex" (is_output, int32_t*)
//     "createdevice" (t_symbol* input, t_symbol* output)       "getcurrentinputdeviceindex", "getcurrentoutputdeviceindex"
//     "getinputchannelnames", "getoutputchannelnames"          "getnuminputchannels", "getnumoutputchannels"
//     "getsamplerates" (double**, int32_t*)                    "getdefaultsamplerate" (double*)       "setsamplerate" (int32_t)
//     "getvectorsizes" (int32_t**, int32_t*)                   "getdefaultvectorsize" (int32_t*)      "setvectorsize" (int32_t)
//     "setchannels" (inputs, outputs): how many are opened; all unless it was sent
//     "setiocallback", "sethardwarecallback"                   "start": -1 when the device did not open      "stop"
//
// The caller frees lists with sysmem_freeptr. Without a device, questions about it leave their answers untouched.
#pragma once

#include <kiv/api.h>

// Called on the device's thread for each buffer; fills the outputs.
typedef void (*t_audio_iocallback)(
    void* client, const float* const* inputs, int32_t input_count, float* const* outputs, int32_t output_count, int32_t frames);

// Called when the type's list of devices has changed.
typedef void (*t_audio_hardwarecallback)(void* client);
