// A VST file that holds two tiny effects, "First" and "Second", with two inputs and three outputs. They scale their input, echo
// MIDI, take controller 7 as the gain, and show in parameters what the host told them.
#include <pluginterfaces/fst/aeffectx.h>

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

enum { GAIN, TEMPO, POSITION, BAR, PLAYING, LONGEST_BLOCK, PARAMETERS };
constexpr const char* parameter_names[] = { "gain", "tempo", "position", "bar", "playing", "longest" };
constexpr const char* effect_names[] = { "Shell", "First", "Second" };      // by identifier

struct Effect : AEffect {
    audioMasterCallback host;
    float values[PARAMETERS] { 1 };
    char programs[2][32] = { "Plain", "Other" };
    int program = 0;
    int listed = 0;
};

Effect& self(AEffect* effect) { return *static_cast<Effect*>(effect); }

void send(Effect& x, void* event)
{
    struct {
        int count = 1;
        t_fstPtrInt reserved = 0;
        void* event;
    } list { .event = event };
    x.host(&x, audioMasterProcessEvents, 0, 0, &list, 0);
}

// A program change is answered with a system-exclusive message and a clock byte as well.
void echo(Effect& x, VstMidiEvent& event)
{
    if (event.midiData[0] == 0xb0 && event.midiData[1] == 7) {
        x.values[GAIN] = event.midiData[2] / 128.0f;
        x.host(&x, audioMasterAutomate, GAIN, 0, nullptr, x.values[GAIN]);
    }
    send(x, &event);
    if ((event.midiData[0] & 0xf0) != 0xc0)
        return;
    char bytes[] = "\xf0\x01\x02\x03\xf7";
    VstMidiSysexEvent sysex { .type = kVstSysExType, .byteSize = sizeof sysex, .dumpBytes = 5, .sysexDump = bytes };
    send(x, &sysex);
    VstMidiEvent clock { .type = kVstMidiType, .byteSize = sizeof clock, .midiData = { 0xf8 } };
    send(x, &clock);
}

t_fstPtrInt dispatch(AEffect* effect, int opcode, int index, t_fstPtrInt value, void* data, float)
{
    auto& x = self(effect);
    auto* text = static_cast<char*>(data);
    switch (opcode) {
    case effClose: delete &x; return 0;
    case effGetPlugCategory: return x.uniqueID == 0 ? kPlugCategShell : kPlugCategEffect;
    case effShellGetNextPlugin:
        if (++x.listed >= std::ssize(effect_names))
            return 0;
        std::strcpy(text, effect_names[x.listed]);
        return x.listed;
    case effGetEffectName: std::strcpy(text, effect_names[x.uniqueID]); return 1;
    case effGetParamName: std::strcpy(text, parameter_names[index]); return 0;
    case effSetProgram: x.program = int(value); return 0;
    case effGetProgram: return x.program;
    case effGetProgramName: std::strcpy(text, x.programs[x.program]); return 0;
    case effSetProgramName: std::strncpy(x.programs[x.program], text, sizeof x.programs[0] - 1); return 0;
    case effCanDo: return std::strstr(text, "VstMidiEvent") != nullptr;
    case effProcessEvents:
        for (int i = 0; i < static_cast<VstEvents*>(data)->numEvents; ++i)
            echo(x, *reinterpret_cast<VstMidiEvent*>(static_cast<VstEvents*>(data)->events[i]));
        return 1;
    }
    return 0;
}

void process(AEffect* effect, float** in, float** out, int frames)
{
    auto& x = self(effect);
    if (auto* time = reinterpret_cast<VstTimeInfo*>(x.host(&x, audioMasterGetTime, 0, 0, nullptr, 0))) {
        x.values[TEMPO] = time->flags & kVstTempoValid ? float(time->tempo) : -1;
        x.values[POSITION] = time->flags & kVstPpqPosValid ? float(time->ppqPos) : -1;
        x.values[BAR] = time->flags & kVstBarsValid ? float(time->barStartPos) : -1;
        x.values[PLAYING] = (time->flags & kVstTransportPlaying) != 0;
    }
    x.values[LONGEST_BLOCK] = std::max(x.values[LONGEST_BLOCK], float(frames));
    for (int i = 0; i < frames; ++i) {
        out[0][i] = (in[0][i] + in[1][i]) * x.values[GAIN];
        out[1][i] = out[2][i] = 9;
    }
}

}

extern "C" __attribute__((visibility("default"))) AEffect* VSTPluginMain(audioMasterCallback host)
{
    auto* x = new Effect {};
    x->host = host;
    x->magic = kEffectMagic;
    x->uniqueID = std::clamp<int>(int(host(nullptr, audioMasterCurrentId, 0, 0, nullptr, 0)), 0, 2);
    x->dispatcher = dispatch;
    x->processReplacing = process;
    x->flags = effFlagsCanReplacing;
    x->setParameter = [](AEffect* effect, int index, float value) { self(effect).values[index] = value; };
    x->getParameter = [](AEffect* effect, int index) { return self(effect).values[index]; };
    x->numPrograms = 2;
    x->numParams = PARAMETERS;
    x->numInputs = 2;
    x->numOutputs = 3;
    return x;
}
