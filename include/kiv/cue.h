// The records that the player "wendle32~" shares with cue lists ("sflist~"), and hands out through "getcues", "getcurrentfile"
// and "sfilenew". Only the main thread makes and frees them. Other code may read them there, and changes nothing.
#pragma once

#include <kiv/asyncfile.h>
#include <kiv/path.h>

// Where a file's frames lie and how they are coded.
typedef struct t_sampleformat {
    int32_t channels;
    int32_t sample_size;       // in bytes
    uint32_t compression;      // as in t_sndfile_info
    int32_t is_big_endian;
    int64_t data_start;      // in bytes
    int64_t frames;
} t_sampleformat;

// An open sound file, shared by every cue of one owner that plays it.
typedef struct t_cuefile {
    struct t_cuefile* next;
    t_symbol* name;
    t_pathid path;
    t_sampleformat format;
    int64_t data_end;
    double sample_rate;                // may change while a cue plays, so other threads read it atomically
    int64_t loop_start, loop_end;      // in frames, from the markers of an AIFF file; else 0
    t_asyncfile* reader;
    int32_t users;        // the owner's list and each t_cuesound; the last of them closes the file
    char is_raw;          // opened without a look at its header
    t_symbol* asked;      // the name by which it was found; null when the user chose it
} t_cuefile;

// Frames that are kept in memory, as they stand in the file.
typedef struct t_cuepart {
    int64_t first;
    int64_t count;
    uint8_t* bytes;
} t_cuepart;

// A cue keeps the places in memory at which it can begin, so that it never waits for the disk to start.
enum { CUEPART_START, CUEPART_REVERSE, CUEPART_SUSTAIN, CUEPART_SEEK, CUEPART_COUNT };
enum { CUESUSTAIN_NONE, CUESUSTAIN_TIMES, CUESUSTAIN_MARKERS };

// What a cue plays. It never changes once it is loaded, and lives as long as anything plays or reads it.
typedef struct t_cuesound {
    t_cuefile* file;
    t_sampleformat format;           // the file's when the cue was made
    float start_time, end_time;      // in milliseconds, as they were asked for; an end of 0 is the file's
    int64_t first, end;              // in frames; `end` is not played
    int32_t direction_mode;          // not 0: the cue can begin backward
    double speed;
    int32_t sustain_mode;
    int64_t sustain_first, sustain_end;
    t_cuepart parts[CUEPART_COUNT];
} t_cuesound;

typedef struct t_cue {
    struct t_cue* next;
    int32_t number;           // from 2
    t_cuesound* sound;        // null until the first preload has finished
    t_cuesound* loading;      // what will take its place, or null
} t_cue;
