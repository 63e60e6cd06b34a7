// Hosting audio plug-ins of other formats. A "jpluginwrapper" (in "nobox") is made with object_new from: the format's name
// (the symbol "VST"), a file name (a C string) and its path id, the client, a title (a C string, may be empty) and the
// identifier of one of the file's plug-ins (from "getidtab"; 0 for the first). Its messages take bare words and belong to the
// main thread, except for
//
//     "perform" (float** channels, int32_t count, int32_t frames, const t_midievents* in, t_midievents* out)
//
// which works in place, on the audio thread; either list may be null. The client answers "timeupdate" (const t_plugintime**)
// there, and "parameterchanged" (int32_t index, double value) on whichever thread the plug-in reports it.
#pragma once

#include <kiv/api.h>

typedef struct t_midievents {
    int32_t count;
    int32_t capacity;
    uint8_t events[][4];      // the status, two data bytes and a 0
} t_midievents;

enum { PLUGINTIME_POSITION = 2, PLUGINTIME_SIGNATURE = 4, PLUGINTIME_TEMPO = 8, PLUGINTIME_PLAYING = 16 };

typedef struct t_plugintime {
    double position;      // in quarter notes
    int32_t numerator;
    int32_t denominator;
    double position_in_bar;
    int32_t flags;      // which fields are valid, and whether the transport runs
    double tempo;
} t_plugintime;
