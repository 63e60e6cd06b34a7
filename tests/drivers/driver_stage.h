// What the tests of audio drivers share: a driver's answers as values, and a count of its requests to the engine.
#pragma once

#include <kiv/audiodriver.h>
#include <kiv/binbuf.h>
#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/scheduler.h>

#include <string>
#include <utility>
#include <vector>

using Lines = std::vector<std::string>;
using Numbers = std::vector<int32_t>;

inline void send(void* x, const std::string& messages)
{
    auto* text = binbuf_new();
    binbuf_parsetext(text, messages.c_str(), int32_t(messages.size()), 1);
    binbuf_eval(text, 0, nullptr, x);
    object_free(text);
}

inline t_audiodriver* new_driver(const char* name, const char* device)      // without a device a placeholder
{
    t_atom argument;
    atom_setsym(&argument, gensym(device ? device : ""));
    return static_cast<t_audiodriver*>(object_new_typed(sym::box, gensym(name), device ? 1 : 0, &argument));
}

inline int32_t call(void* x, const char* selector) { return int32_t(object_method(x, gensym(selector))); }

inline int32_t negotiate(void* x, const char* selector, int32_t value)
{
    object_method(x, gensym(selector), &value);
    return value;
}

inline Numbers choices(void* x, const char* selector)
{
    Numbers values(AUDIODRIVER_MAX_CHOICES);
    int32_t count = 0;
    object_method(x, gensym(selector), values.data(), &count);
    values.resize(size_t(count));
    return values;
}

inline int32_t option(void* x, int32_t index)      // -1 when nothing is written
{
    int32_t value = -1;
    object_method(x, gensym("getoption"), index, &value);
    return value;
}

// "label, selector: choice choice"
inline std::string option_text(void* x, int32_t index)
{
    t_symbol* names[AUDIODRIVER_MAX_NAMES];
    t_audiooption record { .choices = names };
    object_method(x, gensym("defoption"), index, &record);
    if (!record.label)
        return "";
    auto text = std::string(record.label->name) + ", " + record.selector->name + ':';
    for (auto* name : std::span(names, size_t(record.choice_count)))
        text += std::string(" ") + name->name;
    return text;
}

inline std::string preference_lines(void* x)
{
    auto* lines = binbuf_new();
    object_method(x, gensym("saveprefs"), lines);
    std::string text;
    t_atom atom;
    for (int32_t type = 0, offset = 0; binbuf_getatom(lines, &type, &offset, &atom) == 0;)
        text += atom.type == ATOM_SYMBOL ? std::string(atom.s->name) + ' '
            : atom.type == ATOM_LONG     ? std::to_string(atom.l)
                                         : ";";
    object_free(lines);
    return text;
}

// While one of these lives, what is sent to "dsp" is noted and not done.
class EngineRequests {
public:
    EngineRequests()
    {
        if (!kiv::class_of<Listener>)
            kiv::Class<Listener>("enginelistener", sym::nobox)
                .raw<&Listener::reset>("reset")
                .raw<&Listener::stop>("stop")
                .raw<&Listener::prefer_rate>("prefsr");
        m_engine = std::exchange(gensym("dsp")->thing, m_listener = kiv::make<Listener>());
    }
    ~EngineRequests() { object_free(std::exchange(gensym("dsp")->thing, m_engine)); }

    std::string take_at_once() { return std::exchange(m_listener->log, {}); }
    std::string take()      // with those that were deferred
    {
        for (int pass = 0; pass < 4; ++pass)
            milf_idle();
        return take_at_once();
    }

private:
    struct Listener : kiv::Object {
        void reset() { log += "reset;"; }
        void stop() { log += "stop;"; }
        void prefer_rate(int32_t rate) { log += "prefsr " + std::to_string(rate) + ';'; }
        std::string log;
    };

    t_object* m_engine;
    Listener* m_listener;
};
