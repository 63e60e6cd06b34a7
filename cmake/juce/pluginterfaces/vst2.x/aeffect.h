// JUCE takes a speaker arrangement for a record that holds eight speakers; the packaged header declares it with
// none, and loading a plug-in with audio channels would write past its end.
#pragma once
#include <pluginterfaces/fst/aeffectx.h>
struct ArrangementOfEightSpeakers {
    int type, numChannels;
    t_fstSpeakerProperties speakers[8];
};
#define VstSpeakerArrangement ArrangementOfEightSpeakers
