// Boxes that choose a way: gate one of its outlets, switch one of its inlets. What comes through never reaches the box itself,
// since the inlet passes it on to the outlet. With them bangbang, which takes all ways in turn, and active.
#include <kiv/contents.h>
#include <kiv/services.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

// Two threads may choose at once: held while what was open is closed and another way opens.
std::mutex& opening = *new std::mutex;

std::vector<t_outlet*> make_outlets(t_object* x, int32_t count, const char* type)      // from left to right
{
    std::vector<t_outlet*> outlets(count);
    for (int32_t i = count; i-- > 0;)
        outlets[i] = outlet_new(x, type);
    return outlets;
}

class Gate : public kiv::Object {
public:
    static Gate* create(kiv::Optional<int32_t> count, kiv::Optional<int32_t> open)
    {
        return kiv::make<Gate>(std::clamp(count.value, 1, 100), std::max(open.value, 0));
    }
    Gate(int32_t count, int32_t open)
        : m_outlets(make_outlets(this, count, nullptr))
        , m_inlet(inlet4(this, nullptr, nullptr, nullptr))
    {
        choose(open);
    }

    void bang() { outlet_int(m_outlets[0], m_open); }
    void choose(int32_t number)
    {
        std::lock_guard lock(opening);
        m_open = number == 0 ? 0 : std::clamp(number, 1, int32_t(m_outlets.size()));
        inlet_to(m_inlet, m_open == 0 ? nullptr : m_outlets[m_open - 1]);
    }
    void choose_float(double number) { choose(to_int(number)); }
    int32_t open() { return m_open; }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        constexpr Assistance texts { .inlets = { " 0 Closes gate, Non-zero Opens Gate Outlet", " Incoming Gated Messages" } };
        if (kind == ASSIST_INLET)
            write_assistance(text, texts, kind, index);
        else
            write_assistance(text, "Gate Output %d (Currently %s)", index + 1, index + 1 == m_open ? "Open" : "Closed");
    }

private:
    std::vector<t_outlet*> m_outlets;
    t_inlet* m_inlet;
    std::atomic<int32_t> m_open;
};

class Switch : public kiv::Object {
public:
    static Switch* create(kiv::Optional<int32_t> count, kiv::Optional<int32_t> open)
    {
        return kiv::make<Switch>(std::clamp(count.value, 2, 100), std::max(open.value, 0));
    }
    Switch(int32_t count, int32_t open)
        : m_inlets(count)
        , m_out(outlet_new(this, nullptr))
    {
        for (auto& inlet : m_inlets)
            inlet = inlet_append(this, nullptr, nullptr, nullptr);
        choose(open);
    }

    void bang() { outlet_int(m_out, m_open); }
    void choose(int32_t number)
    {
        std::lock_guard lock(opening);
        if (m_open > 0)
            inlet_to(m_inlets[m_open - 1], nullptr);
        uint32_t magnitude = number < 0 ? 0u - uint32_t(number) : uint32_t(number);
        m_open = int32_t(std::min<size_t>(magnitude, m_inlets.size()));
        if (m_open > 0)
            inlet_to(m_inlets[m_open - 1], m_out);
    }
    void choose_float(double number) { choose(to_int(number)); }
    int32_t open() { return m_open; }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        constexpr Assistance texts {
            .inlets = { "0 Turns switch Off, Non-zero Selects Input" },
            .outlets = { "Output if Open Input Receives Anything" },
        };
        if (kind == ASSIST_INLET && index > 0)
            write_assistance(text, "Switch Input %d (Currently %s)", index, index == m_open ? "Open" : "Closed");
        else
            write_assistance(text, texts, kind, index);
    }

private:
    std::vector<t_inlet*> m_inlets;
    t_outlet* m_out;
    std::atomic<int32_t> m_open;
};

// The left inlet of a gate is cold: it only chooses the outlet.
void gate_inletinfo(t_object*, void*, int32_t index, char* is_cold) { *is_cold = index == 0; }

class Bangbang : public kiv::Object {
public:
    static Bangbang* create(kiv::Optional<int32_t> count)
    {
        return kiv::make<Bangbang>(count < 1 ? 2 : std::min(count.value, 40));
    }
    explicit Bangbang(int32_t count)
        : m_outlets(make_outlets(this, count, "bang"))
    {
    }

    void bang()
    {
        for (size_t i = m_outlets.size(); i-- > 0;)
            outlet_bang(m_outlets[i]);
    }
    void take_int(int32_t) { bang(); }
    void take_float(double) { bang(); }
    void anything(t_symbol*, kiv::Atoms) { bang(); }

    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        bool is_last = index + 1 == int32_t(m_outlets.size());      // at the right, and so the first to send
        write_assistance(text,
            kind == ASSIST_INLET ? "Any Message, Repeated as One or More bangs"
                : is_last        ? "First bang Output"
                : index == 0     ? "Last bang Output"
                                 : "bang Output After Right Outlet");
    }

private:
    std::vector<t_outlet*> m_outlets;
};

class Active : public kiv::Object {
public:
    static Active* create() { return kiv::make<Active>(); }
    void take_int(int32_t value) { outlet_int(m_out, value != 0); }

    static constexpr Assistance texts {
        .inlets = { " 1 When Window Active, O When Window Inactive" },
        .outlets = { " 1 When Window Active, O When Window Inactive" },
    };

private:
    t_outlet* m_out = outlet_new(this, "int");
};

}

void gates_initclass()
{
    kiv::Class<Gate> gate("gate");
    gate.on<&Gate::bang>("bang")
        .on<&Gate::choose>("int")
        .on<&Gate::choose_float>("float")
        .raw<&Gate::assist>("assist")
        .on<gate_inletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Gate::open, &Gate::choose>(gate);
    kiv::Class<Switch> switch_("switch");
    switch_.on<&Switch::bang>("bang")
        .on<&Switch::choose>("int")
        .on<&Switch::choose_float>("float")
        .raw<&Switch::assist>("assist")
        .on<gate_inletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Switch::open, &Switch::choose>(switch_);
    kiv::Class<Bangbang>("bangbang")
        .on<&Bangbang::bang>("bang")
        .on<&Bangbang::take_int>("int")
        .on<&Bangbang::take_float>("float")
        .on<&Bangbang::anything>("list")
        .on<&Bangbang::anything>("anything")
        .raw<&Bangbang::assist>("assist");
    kiv::Class<Active>("active").on<&Active::take_int>("int").on<intmethod_fromfloat>("float").raw<assist<Active::texts>>(
        "assist");
}
