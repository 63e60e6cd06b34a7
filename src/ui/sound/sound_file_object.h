// The class "jsoundfile" in "nobox", with which plug-ins read, write and play sound files: WAVE, AIFF, FLAC, Ogg Vorbis and raw
// data. All its messages take bare words. "playsamples" may come on the audio thread, the others on the thread that owns the object.
#pragma once

void jsoundfile_initclass();
