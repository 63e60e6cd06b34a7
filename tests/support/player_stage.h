// A "wendle32~" whose signal outlets lead to the engine's outputs, spoken to in text and heard through "dsp render".
#pragma once

#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/path.h>
#include <kiv/scheduler.h>

#include <chrono>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "support/file_tree.h"
#include "support/support.h"

class PlayerStage {
public:
    using Channels = std::vector<std::vector<float>>;

    explicit PlayerStage(const std::string& arguments)
    {
        start_core();
        if (!kiv::class_of<Ear>)
            kiv::Class<Ear>("stage.ear").on<&Ear::take_bang>("bang").on<&Ear::take_result>("int");
        gensym("stage.ear")->thing = ear = kiv::make<Ear>();
        path_setdefault(files.path(""));
        player = make("wendle32~", arguments);
        std::string channels;
        for (m_channels = 0; m_channels < outlet_count(player) - 1;)
            channels += std::to_string(++m_channels) + ' ';
        m_output = make("output~", channels);
        for (int32_t i = 0; i < m_channels; ++i)
            outlet_add(outlet_nth(player, i), inlet_nth(m_output, i));
        outlet_add(outlet_nth(player, m_channels), ear);
    }

    ~PlayerStage()
    {
        gensym("stage.ear")->thing = nullptr;
        for (t_object* x : std::initializer_list<t_object*> { player, m_output, ear })
            object_free(x);
    }

    static t_object* make(const char* name, const std::string& arguments)
    {
        return static_cast<t_object*>(object_new_parse(sym::box, gensym(name), arguments.c_str()));
    }

    // Messages are parted by commas.
    static void send_to(t_object* x, const std::string& messages)
    {
        auto* text = binbuf_new();
        binbuf_parsetext(text, messages.c_str(), int32_t(messages.size()), 1);
        binbuf_eval(text, 0, nullptr, x);
        object_free(text);
    }
    void send(const std::string& messages) { send_to(player, messages); }

    // False when the render has failed.
    bool render_to(const std::string& full_name, int64_t frames)
    {
        ear->result = -1;
        send_to(gensym("dsp")->thing, "render " + full_name + ' ' + std::to_string(frames) + " stage.ear");
        for (int i = 0; i < 1200000 && ear->result < 0; ++i) {
            milf_idle();
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
        milf_idle();      // the clocks that the last vector has set
        return ear->result == 1;
    }

    Channels render(size_t frames)
    {
        constexpr size_t header_size = 44;
        Channels channels { size_t(m_channels) };
        auto bytes = render_to(files.name + "/rendered.wav", int64_t(frames)) ? files.read("rendered.wav") : "";
        for (size_t place = header_size, i = 0; place + sizeof(float) <= bytes.size(); place += sizeof(float), ++i)
            std::memcpy(&channels[i % channels.size()].emplace_back(), &bytes[place], sizeof(float));
        return channels;
    }

    struct Ear : kiv::Object {
        void take_bang() { ++bangs; }
        void take_result(int32_t value) { result = value; }
        int32_t bangs, result;
    };

    FileTree files;
    t_object* player;
    Ear* ear;

private:
    t_object* m_output;
    int32_t m_channels;
};
