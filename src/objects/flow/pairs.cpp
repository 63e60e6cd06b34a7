// Boxes for two numbers that go together: swap sends them on crosswise, stripnote a pitch and its velocity, unless that is 0.
#include <kiv/contents.h>
#include <kiv/services.h>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

// The argument decides whether the right value is a float, and the name, swap or fswap, whether the left one is.
class Swap : public kiv::Object {
public:
    static Swap* create(t_symbol* name, kiv::Atoms arguments)
    {
        if (arguments.size() > 1)
            post_warn("swap: too many arguments");
        return kiv::make<Swap>(name == sym::fswap, arguments.empty() ? as_atom(0) : arguments[0]);
    }
    Swap(bool is_left_float, t_atom right)
        : m_right(right.type == ATOM_FLOAT ? right.f : int_from(right))
        , m_is_left_float(is_left_float)
        , m_is_right_float(right.type == ATOM_FLOAT)
    {
        m_right_out = outlet_new(this, m_is_right_float ? "float" : "int");
        m_left_out = outlet_new(this, m_is_right_float ? "float" : "int");
        if (m_is_right_float)
            floatin(this, 1);
        else
            intin(this, 1);
    }

    void bang()
    {
        send(m_right_out, m_left, m_is_left_float);
        send(m_left_out, m_right, m_is_right_float);
    }
    void take_int(int32_t value)
    {
        m_left = m_is_left_float ? double(float(value)) : value;
        bang();
    }
    void take_float(double value)
    {
        m_left = m_is_left_float ? value : to_int(value);
        bang();
    }
    void set_right(double value) { m_right = value; }
    struct Kept {
        double left, right;
    };
    Kept state() { return { m_left, m_right }; }
    void set_state(const Kept& kept)
    {
        m_left = kept.left;
        m_right = kept.right;
    }

    static constexpr Assistance texts {
        .inlets = { " Sets Value for Right Outlet, Causes Output", " Sets Value for Left Outlet" },
        .outlets = { " Value From Right Inlet", " Value From Left Inlet" },
    };

private:
    static void send(t_outlet* o, double value, bool is_float)
    {
        if (is_float)
            outlet_float(o, value);
        else
            outlet_int(o, to_int(value));
    }

    kiv::Whole<double> m_left;
    kiv::Whole<double> m_right;
    bool m_is_left_float;
    bool m_is_right_float;
    t_outlet* m_right_out;
    t_outlet* m_left_out;
};

class Stripnote : public kiv::Object {
public:
    static Stripnote* create() { return kiv::make<Stripnote>(); }
    Stripnote()
        : m_velocity_out(outlet_new(this, "int"))
        , m_pitch_out(outlet_new(this, "int"))
    {
        intin(this, 1);
    }

    void take_int(int32_t pitch)
    {
        if (m_velocity == 0)
            return;
        outlet_int(m_velocity_out, m_velocity);
        outlet_int(m_pitch_out, pitch);
    }
    void take_float(double pitch) { take_int(to_int(pitch)); }
    void set_velocity(int32_t velocity) { m_velocity = velocity; }
    int32_t velocity() { return m_velocity; }
    void set_float_velocity(double velocity) { m_velocity = to_int(velocity); }

    static constexpr Assistance texts {
        .inlets = { " Pitch (from notein Left Outlet)", " Velocity (from notein Velocity Outlet)" },
        .outlets = { " Pitch", " Velocity if Note-on Message" },
    };

private:
    kiv::Whole<int32_t> m_velocity;
    t_outlet* m_velocity_out;
    t_outlet* m_pitch_out;
};

}

void pairs_initclass()
{
    kiv::Class<Swap> swap("swap");
    swap.on<&Swap::bang>("bang")
        .on<&Swap::take_int>("int")
        .on<&Swap::take_float>("float")
        .on<&Swap::set_right, int32_t>("in1")
        .on<&Swap::set_right>("ft1")
        .raw<assist<Swap::texts>>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Swap::state, &Swap::set_state>(swap);
    kiv::Class<Stripnote> stripnote("stripnote");
    stripnote.on<&Stripnote::take_int>("int")
        .on<&Stripnote::take_float>("float")
        .on<&Stripnote::set_velocity>("in1")
        .on<&Stripnote::set_float_velocity>("ft1")
        .raw<assist<Stripnote::texts>>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Stripnote::velocity, &Stripnote::set_velocity>(stripnote);
}
