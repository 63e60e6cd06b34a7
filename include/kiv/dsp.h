// Signal boxes: what a plug-in calls in the audio engine. Such a plug-in is linked to the engine: kiv_signal_plugin does so in
// this tree, and "-L FOLDER/support -lKivAudio" at the end of the compiler command elsewhere, with the program's folder (that of
// a build is build/). A whole example, which needs <kiv/box.h> and <kiv/dsp.h>:
//
//     class Negate : public kiv::SignalObject {
//     public:
//         static Negate* create() { return kiv::make<Negate>(); }
//         static void set_up() { class_dspinit(kiv::Class<Negate>("negate~").raw<&Negate::dsp>("dsp").get()); }
//         Negate() { z_dsp_setup(this, 1); outlet_new(this, "signal"); }
//         void closed() { z_dsp_free(this); }
//
//     private:
//         void dsp(t_signal** signals, int16_t*) { dsp_add(perform, signals[0]->vector, signals[1]->vector, signals[0]->n); }
//         static t_word* perform(t_word* w)
//         {
//             for (t_word i = 0; i < w[3]; ++i)
//                 reinterpret_cast<float*>(w[2])[i] = -reinterpret_cast<const float*>(w[1])[i];
//             return w + 4;
//         }
//     };
//
// Whenever the engine builds its chain, it sends each box "dsp" on the main thread, with a record and a count of cords for each
// signal inlet and then each signal outlet. The records last only for that call. The routine of the previous chain may be
// running meanwhile, so whatever a routine needs from "dsp" travels in its arguments or in atomic fields. While audio runs, an
// outlet keeps its vector from chain to chain.
//
// A routine runs once per vector on the audio thread: it allocates nothing, posts nothing, fills all its outputs and never
// writes to an input. Outputs share no memory with inputs. The object "dsp" (the symbol's thing) has the attribute
// "drivername", which reads "NonRealTime" while a routine may wait for the disk.
#pragma once

#include <kiv/object.h>

// Every signal box begins with this.
#ifdef __cplusplus
struct t_dspobject : t_object {
#else
struct t_dspobject {
    t_object ob;
#endif
    t_word engine[2];      // the engine's own
};
typedef struct t_dspobject t_dspobject;

typedef struct t_signal {
    int32_t n;
    float* vector;
    float rate;
} t_signal;

// Finds its arguments in w[1] to w[count], and answers w + count + 1.
typedef t_word* (*t_perform)(t_word* w);

KIV_BEGIN

void class_dspinit(t_class* c) noexcept;      // after the methods, before the class is registered

// Both on the main thread: in the constructor before any outlet is made, and first of all when the box is freed. The first
// signal inlet is the object itself, the others are proxies. No routine of the box runs once z_dsp_free has returned.
void z_dsp_setup(void* x, int32_t signal_inlets) noexcept;
void z_dsp_free(void* x) noexcept;

// From within "dsp": adds a routine to the chain.
void dsp_addv(t_perform routine, int32_t count, const t_word* arguments) noexcept;
#ifndef __cplusplus
void dsp_add(t_perform routine, int32_t count, ...);      // each cast to t_word
#endif

void set_zero(float* vector, int32_t n) noexcept;

double sys_getsr(void) noexcept;
int32_t sys_getdspstate(void) noexcept;               // not 0 while audio is on
int32_t sys_getdspobjdspstate(void* x) noexcept;      // not 0 while audio runs with this box in the chain

// Memory that the audio thread reads: cleared, aligned to 32 bytes, null when there is none. Not for the audio thread to call.
void* t_getbytes(size_t size) noexcept;
void t_freebytes(void* block, size_t size) noexcept;

KIV_END

#ifdef __cplusplus
template<class... Args> void dsp_add(t_perform routine, Args... args)
{
    const t_word words[] { kiv::to_word(args)..., 0 };
    dsp_addv(routine, sizeof...(Args), words);
}

namespace kiv {

// What kiv::Object (box.h) is for other boxes.
struct SignalObject : t_dspobject {
    SignalObject() { }
    SignalObject(const SignalObject&) = delete;
    static void* operator new(size_t) = delete;
};

}
#endif
