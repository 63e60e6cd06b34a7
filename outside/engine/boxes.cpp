// The boxes `output~`, `input~` and `cycle~`.
#include "boxes.h"

#include <kiv/box.h>
#include <kiv/contents.h>
#include <kiv/dsp.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <set>
#include <vector>

#include "engine.h"
#include "signal_box.h"
#include "stream.h"

namespace {

constexpr int32_t assist_inlet = 1;
constexpr size_t assistance_capacity = 256;

// What `output~` and `input~` share: a list of the device's channels, and the switch for audio.
template<class Self> class ChannelBox : public kiv::SignalObject {
public:
    static Self* create(t_symbol* name, kiv::Atoms arguments)
    {
        std::vector<int32_t> channels;
        for (auto& argument : arguments)
            channels.push_back(atom_getlong(&argument));
        if (channels.empty())
            channels = { 1, 2 };
        if (channels.size() > most_channels || std::ranges::min(channels) < 1 || std::ranges::max(channels) > most_channels) {
            error("%s: channels are numbered from 1 to %d", name->name, most_channels);
            return nullptr;
        }
        return kiv::make<Self>(channels);
    }

    static int32_t highest_channel() { return highest_channels().empty() ? 0 : *highest_channels().rbegin(); }

    void closed()
    {
        z_dsp_free(this);
        highest_channels().erase(highest_channels().find(std::ranges::max(m_channels)));
    }

    void switch_audio(int32_t is_on)
    {
        if (!box_starts_again(this))      // audio is everybody's
            request_audio(is_on != 0);
    }

protected:
    explicit ChannelBox(const std::vector<int32_t>& channels)
        : m_channels(channels)
    {
        highest_channels().insert(std::ranges::max(m_channels));
    }

    int32_t channel_count() const { return int32_t(m_channels.size()); }

    void describe_channel(const char* direction, int32_t index, char* text) const
    {
        if (index >= 0 && index < channel_count())
            std::snprintf(text, assistance_capacity, "%s %d", str_tr(direction), m_channels[index]);
    }

    std::vector<int32_t> m_channels;

private:
    static std::multiset<int32_t>& highest_channels()      // one for each box
    {
        static auto& all = *new std::multiset<int32_t>;
        return all;
    }
};

class Output : public ChannelBox<Output> {
public:
    static void set_up()
    {
        kiv::Class<Output> c("output~");
        c.on<&Output::switch_audio>("int").raw<&Output::dsp>("dsp").raw<&Output::assist>("assist");
        class_dspinit(c.get());
    }

    explicit Output(const std::vector<int32_t>& channels)
        : ChannelBox(channels)
    {
        z_dsp_setup(this, channel_count());
    }

private:
    void dsp(t_signal** signals, int16_t* cords)
    {
        auto& outputs = stream().outputs();
        for (int32_t i = 0; i < channel_count(); ++i)
            if (cords[i] > 0 && m_channels[i] <= outputs.count())
                dsp_add(perform, signals[i]->vector, outputs[m_channels[i] - 1], signals[i]->n);
    }

    static t_word* perform(t_word* w)
    {
        auto* in = reinterpret_cast<const float*>(w[1]);
        auto* sum = reinterpret_cast<float*>(w[2]);
        std::transform(in, in + w[3], sum, sum, std::plus());
        return w + 4;
    }

    void assist(void*, int32_t, int32_t index, char* text)
    {
        describe_channel(
            index == 0 ? "1 Starts Audio, 0 Stops It; (signal) Output Channel" : "(signal) Output Channel", index, text);
    }
};

class Input : public ChannelBox<Input> {
public:
    static void set_up()
    {
        kiv::Class<Input> c("input~");
        c.on<&Input::switch_audio>("int").raw<&Input::dsp>("dsp").raw<&Input::assist>("assist");
        make_source_class(c.get());
    }

    explicit Input(const std::vector<int32_t>& channels)
        : ChannelBox(channels)
    {
        z_dsp_setup(this, 0);
        for (int32_t i = 0; i < channel_count(); ++i)
            outlet_new(this, "signal");
    }

private:
    void dsp(t_signal** signals, int16_t*)
    {
        auto& inputs = stream().inputs();
        for (int32_t i = 0; i < channel_count(); ++i)
            dsp_add(perform, m_channels[i] <= inputs.count() ? inputs[m_channels[i] - 1] : nullptr, signals[i]->vector,
                signals[i]->n);
    }

    static t_word* perform(t_word* w)
    {
        auto* out = reinterpret_cast<float*>(w[2]);
        if (auto* in = reinterpret_cast<const float*>(w[1]))
            std::copy_n(in, w[3], out);
        else
            set_zero(out, int32_t(w[3]));
        return w + 4;
    }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        if (kind == assist_inlet)
            std::snprintf(text, assistance_capacity, "%s", str_tr("1 Starts Audio, 0 Stops It"));
        else
            describe_channel("(signal) Input Channel", index, text);
    }
};

class Cycle : public kiv::SignalObject {
public:
    static Cycle* create(kiv::Optional<double> frequency) { return kiv::make<Cycle>(frequency); }
    static void set_up()
    {
        kiv::Class<Cycle> c("cycle~");
        c.on<&Cycle::set_frequency>("float")
            .on<&Cycle::set_frequency, int32_t>("int")
            .raw<&Cycle::dsp>("dsp")
            .raw<&Cycle::assist>("assist");
        kiv::keep_contents<&Cycle::frequency, &Cycle::set_frequency>(c);
        make_source_class(c.get());
    }

    explicit Cycle(double frequency)
    {
        z_dsp_setup(this, 0);
        outlet_new(this, "signal");
        set_frequency(frequency);
    }
    void closed() { z_dsp_free(this); }

private:
    double frequency() { return m_frequency; }
    void set_frequency(double frequency) { m_frequency = std::isfinite(frequency) ? frequency : 0; }

    void dsp(t_signal** signals, int16_t*) { dsp_add(perform, this, signals[0]->vector, signals[0]->n); }

    static t_word* perform(t_word* w)
    {
        auto* x = reinterpret_cast<Cycle*>(w[1]);
        auto* out = reinterpret_cast<float*>(w[2]);
        double increment = std::fmod(x->m_frequency / stream().rate(), 1);
        for (t_word i = 0; i < w[3]; ++i) {
            out[i] = float(std::cos(2 * std::numbers::pi * x->m_phase));
            x->m_phase += increment;
            x->m_phase -= std::trunc(x->m_phase);
        }
        return w + 4;
    }

    void assist(void*, int32_t kind, int32_t, char* text)
    {
        std::snprintf(text, assistance_capacity, "%s", str_tr(kind == assist_inlet ? "Frequency (Hz)" : "(signal) Cosine Wave"));
    }

    std::atomic<double> m_frequency;
    double m_phase = 0;      // in cycles
};

}

void set_up_boxes()
{
    Output::set_up();
    Input::set_up();
    Cycle::set_up();
}

int32_t highest_input_channel() { return Input::highest_channel(); }
int32_t highest_output_channel() { return Output::highest_channel(); }
