// The functions that the classes of signal boxes call, and the messages that the engine answers for them.
#include "signal_box.h"

#include <kiv/box.h>

#include <atomic>
#include <cstdlib>
#include <cstring>

#include "engine.h"
#include "stream.h"

namespace {

enum { RECORD, IS_IN_CHAIN };      // the words of t_dspobject::engine

SignalBoxes& boxes = *new SignalBoxes;

SignalBox* record_of(void* x) { return reinterpret_cast<SignalBox*>(static_cast<t_dspobject*>(x)->engine[RECORD]); }

t_word count_signal_inlets(void* x) { return record_of(x) ? t_word(record_of(x)->inlets.size()) : 0; }

void start_probe(t_dspobject* x, int32_t outlet, int32_t* index)
{
    stream().probe(x, outlet);
    *index = 0;
}

// Answers the latest sample and the peak since the last question, in the caller's atoms if it brought some.
void read_probe(t_dspobject* x, int32_t, int32_t* count, t_atom** atoms)
{
    *count = 0;
    if (!stream().is_probing(x) || (!*atoms && atom_alloc_array(2, count, atoms, nullptr) != 0))
        return;
    auto reading = stream().read_probe();
    atom_setfloat(*atoms, reading.value);
    atom_setfloat(*atoms + 1, reading.peak);
    *count = 2;
}

void end_probe(t_dspobject* x, int32_t)
{
    if (stream().is_probing(x))
        stream().probe(nullptr, 0);
}

}

const SignalBoxes& signal_boxes() { return boxes; }

void SignalBox::mark_in_chain(bool is_in_chain) { std::atomic_ref(object->engine[IS_IN_CHAIN]) = is_in_chain; }

void make_source_class(t_class* c)
{
    kiv::Members<t_dspobject>(c)
        .raw<count_signal_inlets>("nsiginlets")
        .raw<start_probe>("signal_startprobe")
        .raw<read_probe>("signal_probevalue")
        .raw<end_probe>("signal_endprobe");
}

void class_dspinit(t_class* c) noexcept
{
    make_source_class(c);
    // Never sent: an outlet is only joined to an object that knows its type.
    kiv::Members<t_dspobject>(c).raw<method_false>("signal");
}

void z_dsp_setup(void* x, int32_t signal_inlets) noexcept
{
    auto box = std::make_shared<SignalBox>();
    box->object = static_cast<t_dspobject*>(x);
    if (signal_inlets > 0)
        box->inlets.push_back(x);
    for (int32_t number = 1; number < signal_inlets; ++number)
        if (auto* proxy = proxy_append(x, number, nullptr)) {
            box->proxies.push_back(proxy);
            box->inlets.push_back(proxy_getinletptr(proxy));
        }
    box->place = boxes.insert(boxes.end(), box);
    box->object->engine[RECORD] = reinterpret_cast<t_word>(box.get());
    box->mark_in_chain(false);
    request_new_chain();
}

void z_dsp_free(void* x) noexcept
{
    auto* box = record_of(x);
    if (!box)
        return;
    end_probe(box->object, 0);
    stream().silence(box->object);
    box->mark_in_chain(false);
    box->object->engine[RECORD] = 0;
    box->object = nullptr;
    for (auto* proxy : box->proxies)
        object_free(proxy);
    boxes.erase(box->place);
    request_new_chain();
}

int32_t sys_getdspobjdspstate(void* x) noexcept
{
    return x && stream().is_running() && std::atomic_ref(static_cast<t_dspobject*>(x)->engine[IS_IN_CHAIN]) != 0;
}

void set_zero(float* vector, int32_t n) noexcept { std::fill_n(vector, n, 0.0f); }

void* t_getbytes(size_t size) noexcept
{
    void* block = nullptr;
    return posix_memalign(&block, 32, std::max<size_t>(size, 1)) == 0 ? std::memset(block, 0, size) : nullptr;
}

void t_freebytes(void* block, size_t) noexcept { std::free(block); }
