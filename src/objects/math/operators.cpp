// The operators: a number on the left is joined with the one held on the right, and the result sent. The box's argument
// decides whether they are whole numbers or floats.
#include <kiv/contents.h>
#include <kiv/post.h>
#include <kiv/services.h>

#include <cmath>
#include <cstdio>
#include <string>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "files/search/object_names.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

namespace {

struct Divide {
    int32_t operator()(int32_t left, int32_t right) const { return quotient_of(left, right); }
    double operator()(double left, double reciprocal) const { return left * reciprocal; }
    static int32_t held(int32_t right) { return right == 0 ? 1 : right; }
    static double held(double right) { return 1 / right; }      // so that no message has to divide
};

struct Modulo {
    int32_t operator()(int32_t left, int32_t right) const { return remainder_of(left, right); }
    double operator()(double left, double right) const { return std::fmod(left, right); }
    static int32_t held(int32_t right) { return right == 0 ? 1 : right; }
    static double held(double right) { return right; }
};

// What an operator does with a float argument: nothing, or make a box whose outlet has this type.
enum Floats { NO_FLOATS, INT_OUTLET, FLOAT_OUTLET };

template<auto operation, Floats floats, class Number> class Operator : public kiv::Object {
    static constexpr bool is_for_floats = std::is_same_v<Number, double>;

public:
    // The int and the float box go by one name, so the argument chooses between them.
    static t_object* create(kiv::Atoms arguments)
    {
        t_atom right = arguments.empty() ? as_atom(0) : arguments[0];
        if (right.type != ATOM_FLOAT)
            return kiv::make<Operator<operation, floats, int32_t>>(int_from(right));
        if constexpr (floats == NO_FLOATS) {
            object_error(sym::hash_B->thing, "int only");
            return nullptr;
        } else {
            return kiv::make<Operator<operation, floats, double>>(double(right.f));
        }
    }

    explicit Operator(Number right)
        : m_right(held(right))
        , m_out(outlet_new(this, is_for_floats && floats == FLOAT_OUTLET ? "float" : "int"))
    {
        if (is_for_floats)
            floatin(this, 1);
        else
            intin(this, 1);
    }

    void take_int(int32_t left) { take(Number(left)); }
    void take_float(double left)
    {
        if constexpr (is_for_floats)
            take(left);
        else
            take(to_int(left));
    }
    void set(Number left) { m_left = left; }
    void set_right(Number right) { m_right = held(right); }
    struct Operands {
        Number left, held_right;
    };
    Operands operands() { return { m_left, m_right }; }
    void set_operands(const Operands& kept)
    {
        m_left = kept.left;
        m_right = kept.held_right;
    }
    void bang()
    {
        auto result = operation(Number(m_left), Number(m_right));
        if constexpr (std::is_same_v<decltype(result), double>)
            outlet_float(m_out, result);
        else
            outlet_int(m_out, result);
    }

    // The word in its box, which is the class's name.
    int32_t get_name(char* text)
    {
        t_object* box = nullptr;
        if (object_obex_lookup(this, sym::hash_B, &box) != 0 || !box)
            return -1;
        std::snprintf(text, 256, "%s", object_classname(this)->name);
        return 0;
    }
    void assist(void*, int32_t kind, int32_t index, char* text)
    {
        constexpr Assistance texts { .inlets = { "Set Left Operand, Trigger the Calculation", "Set Right Operand" } };
        char name[256];
        if (kind == ASSIST_INLET)
            write_assistance(text, texts, kind, index);
        else if (get_name(name) == 0)
            write_assistance(text, "Result = Left %s Right", name);
        else
            write_assistance(text, "Result");
    }

private:
    static Number held(Number right)
    {
        if constexpr (requires { operation.held(right); })
            return operation.held(right);
        else
            return right;
    }
    void take(Number left)
    {
        m_left = left;
        bang();
    }

    kiv::Whole<Number> m_left;
    kiv::Whole<Number> m_right;
    t_outlet* m_out;
};

template<auto operation, Floats floats, class Number> void add_class(const char* name, const char* file_name)
{
    using T = Operator<operation, floats, Number>;
    kiv::Class<T> c(name);
    c.template on<&T::take_int>("int")
        .template on<&T::take_float>("float")
        .template on<&T::bang>("bang")
        .template on<&T::set>("set")
        .template on<&T::set_right>(std::is_same_v<Number, double> ? "ft1" : "in1")
        .template raw<&T::assist>("assist")
        .template raw<&T::get_name>("opname")
        .template on<stdinletinfo>(to_box::inletinfo);
    kiv::keep_contents<&T::operands, &T::set_operands>(c);
    real(c.get())->file_name = gensym(file_name);
}

template<auto operation, Floats floats = NO_FLOATS> void add(const char* name, const char* file_name)
{
    add_class<operation, floats, int32_t>(name, file_name);
    if constexpr (floats != NO_FLOATS)
        add_class<operation, floats, double>(name, file_name);      // has no name of its own, since the first has it
    nametab_add(sym::empty, gensym(name), gensym(file_name));
}

}

void operators_initclass()
{
    add<[](auto left, auto right) { return left + right; }, FLOAT_OUTLET>("+", "plus");
    add<[](auto left, auto right) { return left - right; }, FLOAT_OUTLET>("-", "minus");
    add<[](auto left, auto right) { return left * right; }, FLOAT_OUTLET>("*", "times");
    add<Divide {}, FLOAT_OUTLET>("/", "div");
    add<[](auto left, auto right) { return (left > right); }, INT_OUTLET>(">", "greaterthan");
    add<[](auto left, auto right) { return (left >= right); }, INT_OUTLET>(">=", "greaterthaneq");
    add<[](auto left, auto right) { return left < right; }, INT_OUTLET>("<", "lessthan");
    add<[](auto left, auto right) { return left <= right; }, INT_OUTLET>("<=", "lessthaneq");
    add<[](auto left, auto right) { return left == right; }, INT_OUTLET>("==", "equals");
    add<[](auto left, auto right) { return left != right; }, INT_OUTLET>("!=", "notequals");
    add<[](int32_t left, int32_t right) { return left && right; }>("&&", "logand");
    add<[](int32_t left, int32_t right) { return left & right; }>("&", "bitand");
    add<[](int32_t left, int32_t right) { return left || right; }>("||", "logor");
    add<[](int32_t left, int32_t right) { return left | right; }>("|", "bitor");
    add<Modulo {}, INT_OUTLET>("%", "modulo");
    add<[](int32_t left, int32_t right) { return (left >> (right & 31)); }>(">>", "shiftright");
    add<[](int32_t left, int32_t right) { return left << (right & 31); }>("<<", "shiftleft");
}
