// Boxes that hold one number: int and float keep it, accum adds and multiplies, change passes on what is new; abs keeps none.
#include <kiv/contents.h>
#include <kiv/post.h>
#include <kiv/services.h>

#include <bit>
#include <cmath>
#include <string_view>

#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

class Int : public kiv::Object {
public:
    static Int* create(kiv::Optional<int32_t> value) { return kiv::make<Int>(value.value); }
    explicit Int(int32_t value)
        : m_value(value)
        , m_out(outlet_new(this, "int"))
    {
        intin(this, 1);
    }

    void bang() { outlet_int(m_out, m_value); }
    void take_int(int32_t value)
    {
        m_value = value;
        bang();
    }
    void take_float(double value) { take_int(to_int(float(value))); }
    void set(int32_t value) { m_value = value; }
    int32_t value() { return m_value; }
    void send(t_symbol*, kiv::Atoms arguments)
    {
        auto* receiver = receiver_named(this, arguments);
        if (arguments.size() > 1 && arguments[0].type == ATOM_SYMBOL && arguments[1].type == ATOM_LONG)
            m_value = arguments[1].l;
        if (receiver)
            send_number_to(receiver, as_atom(value()));
    }

    static constexpr Assistance texts {
        .inlets = { " bang Outputs Value, int Sets and Outputs Value", " Set Value Without Output" },
        .outlets = { " Value" },
    };

private:
    kiv::Whole<int32_t> m_value;
    t_outlet* m_out;
};

class Float : public kiv::Object {
public:
    static Float* create(kiv::Optional<double> value) { return kiv::make<Float>(value.value); }
    explicit Float(double value)
        : m_value(value)
        , m_out(outlet_new(this, "float"))
    {
        inlet4(this, this, "float", "in1");
    }

    void bang() { outlet_float(m_out, m_value); }
    void take(double value)
    {
        m_value = value;
        bang();
    }
    void set(double value) { m_value = value; }
    double value() { return m_value; }
    void send(t_symbol*, kiv::Atoms arguments)
    {
        auto* receiver = receiver_named(this, arguments);
        if (!receiver)
            return;
        if (arguments.size() > 1 && is_number(arguments[1]))
            m_value = float_from(arguments[1]);
        send_number_to(receiver, as_atom(value()));
    }

private:
    kiv::Whole<double> m_value;
    t_outlet* m_out;
};

class Accum : public kiv::Object {
public:
    static Accum* create(kiv::Atoms arguments)
    {
        t_atom start = arguments.empty() ? as_atom(0) : arguments[0];
        if (is_number(start))
            return kiv::make<Accum>(start);
        object_error(nullptr, "accum: bad input arg");
        return nullptr;
    }
    explicit Accum(t_atom start)
        : m_is_float(start.type == ATOM_FLOAT)
        , m_out(outlet_new(this, m_is_float ? "float" : "int"))
    {
        set(nullptr, { &start, 1 });
        inlet4(this, this, "float", "in2");
        if (m_is_float)
            floatin(this, 1);
        else
            intin(this, 1);
    }

    void bang()
    {
        if (m_is_float)
            outlet_float(m_out, m_total);
        else
            outlet_int(m_out, to_int(m_total + (m_total < 0 ? -0.5 : 0.5)));
    }
    void take(double total)
    {
        m_total = total;
        bang();
    }
    void add(double value) { m_total = m_total + value; }
    void multiply(double value) { m_total = m_total * value; }
    double total() { return m_total; }
    void set_total(double total) { m_total = total; }
    void set(t_symbol*, kiv::Atoms atoms)
    {
        if (!atoms.empty())
            m_total = m_is_float ? double(float_from(atoms[0])) : int_from(atoms[0]);
    }

    static constexpr Assistance texts {
        .inlets = { " int Sets and Outputs Value, bang Outputs Value", " Add Input to Current Value",
            " Multiplies Current Value by Input" },
        .outlets = { " Accumulator Output" },
    };

private:
    kiv::Whole<double> m_total;
    bool m_is_float;
    t_outlet* m_out;
};

class Abs : public kiv::Object {
public:
    static Abs* create(kiv::Atoms arguments) { return kiv::make<Abs>(!arguments.empty() && arguments[0].type == ATOM_FLOAT); }
    explicit Abs(bool is_float)
        : m_is_float(is_float)
        , m_out(outlet_new(this, is_float ? "float" : "int"))
    {
    }

    void take_int(int32_t value)
    {
        if (m_is_float)
            outlet_float(m_out, std::fabs(float(value)));
        else
            outlet_int(m_out, value < 0 ? -value : value);
    }
    void take_float(double value)
    {
        if (m_is_float)
            outlet_float(m_out, std::fabs(value));
        else
            take_int(to_int(value));
    }

    static constexpr Assistance texts {
        .inlets = { " Input for Absolute Value" },
        .outlets = { " Absolute Value of Input" },
    };

private:
    bool m_is_float;
    t_outlet* m_out;
};

// The box "change". It also reports when the number becomes 0 and when it no longer is.
class Change : public kiv::Object {
public:
    static Change* create(kiv::Atoms arguments) { return kiv::make<Change>(arguments); }
    explicit Change(kiv::Atoms arguments)
        : m_became_zero(outlet_new(this, "int"))
        , m_became_other(outlet_new(this, "int"))
        , m_out(outlet_new(this, nullptr))
    {
        if (!arguments.empty() && is_number(arguments[0])) {
            m_value = Number(arguments[0]);
            m_is_float = arguments[0].type == ATOM_FLOAT;
            arguments = arguments.subspan(1);
        }
        if (!arguments.empty())
            set_mode({ symbol_from(arguments[0]) });
    }

    void take_int(int32_t value) { take(as_atom(value)); }
    void take_float(double value) { take(m_is_float ? as_atom(value) : as_atom(to_int(value))); }
    void set(t_symbol*, kiv::Atoms atoms)
    {
        if (!atoms.empty() && is_number(atoms[0]) && compare(atoms[0], Number(m_value)) != 0)
            m_value = Number(atoms[0]);
    }
    void set_mode(kiv::Optional<t_symbol*> mode)
    {
        std::string_view name = mode.value->name;
        m_mode = name == "+" ? INCREASE : name == "-" ? DECREASE : NUMBER;
    }

    static constexpr Assistance texts {
        .inlets = { " Repeated to Output if Number Changes" },
        .outlets = { " Number if it Changes", " 1 for Logical Transition from 0 to Non-Zero",
            " 1 for Logical Transition from Non-Zero to 0" },
    };

private:
    enum Mode { NUMBER, DECREASE, INCREASE };
    struct Number {      // as an atom, but small enough to be set as a whole
        Number(const t_atom& a = as_atom(0))
            : is_float(a.type == ATOM_FLOAT)
            , bits(is_float ? std::bit_cast<int32_t>(float(a.f)) : a.l)
        {
        }
        operator t_atom() const { return is_float ? as_atom(std::bit_cast<float>(bits)) : as_atom(bits); }
        int32_t is_float;
        int32_t bits;
    };
    struct Kept {
        Number value;
        Mode mode;
    };

public:
    Kept state() { return { m_value, m_mode }; }
    void set_state(const Kept& kept)
    {
        m_value = kept.value;
        m_mode = kept.mode;
    }

private:
    // Compares whole numbers as they are, others in single precision; what is no number differs from everything.
    static std::partial_ordering compare(const t_atom& a, const t_atom& b)
    {
        if (a.type == ATOM_LONG && b.type == ATOM_LONG)
            return a.l <=> b.l;
        return float_from(a) <=> float_from(b);
    }
    static bool is_zero(const t_atom& a) { return float_from(a) == 0; }

    void take(t_atom value)
    {
        t_atom former = Number(m_value);
        auto order = compare(value, former);
        if (order == 0)
            return;
        bool was_zero = is_zero(former);
        m_value = Number(value);
        if (is_zero(value) && !was_zero)
            outlet_int(m_became_zero, 1);
        if (!is_zero(value) && was_zero)
            outlet_int(m_became_other, 1);
        if (m_mode == NUMBER)
            outlet_atoms(m_out, 1, &value);
        else if (m_mode == INCREASE && order > 0)
            outlet_int(m_out, 1);
        else if (m_mode == DECREASE && order < 0)
            outlet_int(m_out, -1);
    }

    t_outlet* m_became_zero;
    t_outlet* m_became_other;
    t_outlet* m_out;
    kiv::Whole<Number> m_value;
    bool m_is_float;
    kiv::Whole<Mode> m_mode;
};

}

void numbers_initclass()
{
    kiv::Class<Int> int_("int");
    int_.on<&Int::bang>("bang")
        .on<&Int::take_int>("int")
        .on<&Int::take_float>("float")
        .on<&Int::set>("in1")
        .on<&Int::set>("set")
        .on<&Int::send>("send")
        .raw<assist<Int::texts>>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Int::value, &Int::set>(int_);
    kiv::Class<Float> float_("float");
    float_.on<&Float::bang>("bang")
        .on<&Float::take, int32_t>("int")
        .on<&Float::take>("float")
        .on<&Float::set>("in1")
        .on<&Float::set>("set")
        .on<&Float::send>("send")
        .raw<assist<Int::texts>>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Float::value, &Float::set>(float_);
    kiv::Class<Accum> accum("accum");
    accum.on<&Accum::bang>("bang")
        .on<&Accum::take, int32_t>("int")
        .on<&Accum::take>("float")
        .on<&Accum::add, int32_t>("in1")
        .on<&Accum::add>("ft1")
        .on<&Accum::multiply>("in2")
        .on<&Accum::set>("set")
        .raw<assist<Accum::texts>>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&Accum::total, &Accum::set_total>(accum);
    kiv::Class<Abs>("abs").on<&Abs::take_int>("int").on<&Abs::take_float>("float").raw<assist<Abs::texts>>("assist");
    kiv::Class<Change> change("change");
    change.on<&Change::take_int>("int")
        .on<&Change::take_float>("float")
        .on<&Change::set>("set")
        .on<&Change::set_mode>("mode")
        .raw<assist<Change::texts>>("assist");
    kiv::keep_contents<&Change::state, &Change::set_state>(change);
}
