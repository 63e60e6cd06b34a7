// Opens and closes the sound files that cues play. For the main thread, but where a function says otherwise.
#pragma once

#include <kiv/cue.h>
#include <kiv/soundfile.h>
#include <kiv/thread.h>

#include <atomic>

// Both post why they fail, and answer null then. The new record has one user.
t_cuefile* open_cue_file(t_object* owner, t_symbol* name, t_pathid path, uint32_t type);
t_cuefile* open_raw_cue_file(t_object* owner, t_symbol* name, t_pathid path);

void release_cue_file(t_cuefile* file);

// A raw file counts as 16-bit stereo at 44100 Hz until the user says otherwise.
int32_t read_raw_info(const char* name, t_pathid path, t_sndfile_info& info);

t_sampleformat format_in(const t_sndfile_info& info);
void count_frames(t_cuefile& file);      // after its format has changed

// On any thread.
inline double sample_rate_of(t_cuefile& file) { return std::atomic_ref(file.sample_rate).load(std::memory_order_relaxed); }

// In milliseconds; 0 without a sample rate.
inline double duration_of(t_cuefile& file, const t_sampleformat& format)
{
    double rate = sample_rate_of(file);
    return rate > 0 ? double(format.frames) * 1000 / rate : 0;
}

// A request for frames of the file, and its result: 0, or an error. A file that has become too short is an error, too.
t_asyncfile_params request_for(t_cuefile& file, const t_sampleformat& format, const t_cuepart& part);
int32_t result_of(const t_asyncfile_params& request, int64_t wanted_bytes);

// Waits on any thread until a read of this file is over. Requests run in order, so a question for its size is behind that read.
template<class Condition> void wait_for_reader(t_cuefile& file, Condition is_over)
{
    for (int64_t size; !is_over();)
        if (asyncfile_geteof(file.reader, &size) != 0)      // the queue is full, or the program is quitting
            systhread_sleep(1);
}
