// The box "expr": the left inlet evaluates, the others only keep what comes in. Without a box the same object serves others.
#include <kiv/box.h>
#include <kiv/contents.h>
#include <kiv/expr.h>
#include <kiv/post.h>
#include <kiv/services.h>

#include <bitset>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "objects/common/assistance.h"
#include "objects/math/expression.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"

struct t_expr : kiv::Object {
    static t_expr* create(kiv::Atoms atoms);
    void make_inlets();

    void bang();
    void take_int(int32_t value) { take(value); }
    void take_float(double value) { take(value); }
    void take_symbol(t_symbol*, kiv::Atoms atoms);
    void set(t_symbol*, kiv::Atoms atoms) { store_atoms(0, atoms); }

    template<int32_t Slot> void store_int(int32_t value) { store(Slot, value, "expr_integer"); }
    template<int32_t Slot> void store_float(double value) { store(Slot, value, "expr_flt"); }
    template<int32_t Slot> void store_symbol(t_symbol*, kiv::Atoms atoms);
    void assist(void* box, int32_t kind, int32_t index, char* text);

    Expression::Values inputs() { return expression.inputs(); }
    void set_inputs(const Expression::Values& values) { expression.set_inputs(values); }

    bool evaluate(int32_t argc, const t_atom* argv, t_atom* result);

    Expression expression;
    std::bitset<input_count> takes_only_int;      // was missing once, and has been 0 since

private:
    template<class Number> void take(Number value)
    {
        expression.set_input(0, value);
        bang();
    }
    template<class Number> void store(int32_t slot, Number value, const char* name);
    void store_atoms(int32_t slot, kiv::Atoms atoms);
    void set_input(int32_t input, const t_atom& atom);

    t_outlet* m_out;
};

t_expr* t_expr::create(kiv::Atoms atoms)
{
    if (atoms.empty()) {
        object_error(sym::hash_B->thing, "missing an expression");
        return nullptr;
    }
    auto* x = kiv::make<t_expr>();
    auto text = Expression::text_of(atoms);
    if (!text || !x->expression.compile(*text, x)) {
        object_free(x);
        return nullptr;
    }
    x->make_inlets();
    x->m_out = outlet_new(x, nullptr);
    return x;
}

void t_expr::make_inlets()
{
    bool has_higher = false;
    for (int32_t slot = input_count - 1; slot > 0; --slot) {
        switch (expression.input_kind(slot)) {
        case InputKind::NONE:
            if (has_higher)
                intin(this, slot);      // so that inlets and inputs have the same numbers
            continue;
        case InputKind::INT: intin(this, slot); break;
        case InputKind::FLOAT: floatin(this, slot); break;
        case InputKind::SYMBOL: {
            const char selector[] { 's', 'm', char('0' + slot), 0 };
            inlet_alloc(gensym(selector), this, this, sym::symbol);
            break;
        }
        case InputKind::SIGNAL: object_error(this, "bad type (%x) inlet = %d\n", 20, slot); continue;
        }
        has_higher = true;
    }
}

void t_expr::bang()
{
    auto result = expression.evaluate(this);
    if (!result)
        return;
    switch (result->kind) {
    case ValueKind::INT: outlet_int(m_out, result->i); break;
    case ValueKind::FLOAT: outlet_float(m_out, result->f); break;
    default: object_error(this, "bang: unrecognized result %d", int(result->kind));
    }
}

void t_expr::take_symbol(t_symbol*, kiv::Atoms atoms)
{
    store_atoms(0, atoms);
    bang();
}

void t_expr::store_atoms(int32_t slot, kiv::Atoms atoms)
{
    if (expression.input_kind(slot) != InputKind::SYMBOL)
        return;
    if (atoms.empty() || atoms[0].type != ATOM_SYMBOL)
        object_error(this, "list: inlet %d expects a symbol", slot + 1);
    else
        expression.set_input(slot, atoms[0].s);
}

template<class Number> void t_expr::store(int32_t slot, Number value, const char* name)
{
    if (slot == input_count)
        return object_error(this, "%s: inlet out of range %d", name, slot + 1);
    auto kind = expression.input_kind(slot);
    if (kind == InputKind::SYMBOL || kind == InputKind::SIGNAL)
        return object_error(this, "%s: bad type for inlet %d", name, slot + 1);
    expression.set_input(slot, value);
}

template<int32_t Slot> void t_expr::store_symbol(t_symbol*, kiv::Atoms atoms)
{
    if constexpr (Slot == input_count)
        return object_error(this, "list: inlet out of range %d", Slot + 1);
    else if (auto kind = expression.input_kind(Slot); kind != InputKind::SYMBOL && kind != InputKind::NONE)
        return object_error(this, "expr: list: bad type for inlet %d", Slot + 1);
    else
        store_atoms(Slot, atoms);
}

void t_expr::assist(void*, int32_t kind, int32_t index, char* text)
{
    if (kind == ASSIST_OUTLET)
        write_assistance(text, " Expression Result");
    else if (index == 0)
        write_assistance(text, " Evaluate Expression, int $i1, float $f1, table $s1");
    else
        write_assistance(text, "int $i%d, float $f%d, table $s%d", index + 1, index + 1, index + 1);
}

// ---- for others --------------------------------------------------------------------------------------------------
void t_expr::set_input(int32_t input, const t_atom& atom)
{
    auto kind = takes_only_int[input] ? InputKind::INT : expression.input_kind(input);
    if (atom.type == ATOM_LONG && kind == InputKind::INT)
        expression.set_input(input, atom.l);
    else if (atom.type == ATOM_FLOAT && kind == InputKind::FLOAT)
        expression.set_input(input, double(atom.f));
    else if (atom.type == ATOM_SYMBOL && kind == InputKind::SYMBOL)
        expression.set_input(input, atom.s ? atom.s : sym::empty);
}

bool t_expr::evaluate(int32_t argc, const t_atom* argv, t_atom* result)
{
    for (int32_t input = 0; input < input_count; ++input) {
        if (input < argc) {
            set_input(input, argv[input]);
        } else {
            takes_only_int.set(input);
            expression.set_input(input, 0);
            expression.set_input(input, sym::empty);
        }
    }
    auto value = expression.evaluate(this);
    if (!value)
        return false;
    *result = value->kind == ValueKind::INT ? as_atom(value->i)
        : value->kind == ValueKind::FLOAT   ? as_atom(value->f)
                                            : as_atom(value->s);
    return true;
}

t_expr* expr_new(int32_t argc, const t_atom* argv, t_atom* types) noexcept
{
    auto* x = kiv::make<t_expr>();
    auto text = Expression::text_of({ argv, size_t(std::max(argc, 0)) });
    if (!text || !x->expression.compile(*text, x)) {
        post("bad expression %s", text.value_or("").c_str());
        object_free(x);
        return nullptr;
    }
    for (int32_t input = 0; input < input_count; ++input)
        types[input].type = int16_t(x->expression.input_kind(input));      // both count in the same order
    return x;
}

int32_t expr_eval(void* x, int32_t argc, const t_atom* argv, t_atom* result) noexcept
{
    if (object_class(x) != kiv::class_of<t_expr>) {
        post("invalid object for expr_eval");
        return 0;
    }
    return static_cast<t_expr*>(x)->evaluate(argc, argv, result);
}

void expr_initclass()
{
    kiv::Class<t_expr> c("expr");
    c.on<&t_expr::bang>("bang")
        .on<&t_expr::take_int>("int")
        .on<&t_expr::take_float>("float")
        .on<&t_expr::take_symbol>("symbol")
        .on<&t_expr::set>("set")
        .raw<&t_expr::assist>("assist")
        .on<stdinletinfo>(to_box::inletinfo);
    [&]<int32_t... Slot>(std::integer_sequence<int32_t, Slot...>) {
        auto numbered = [](const char* prefix, int32_t slot) { return prefix + std::to_string(slot); };
        (..., c.on<&t_expr::store_int<Slot + 1>>(numbered("in", Slot + 1).c_str()));
        (..., c.on<&t_expr::store_float<Slot + 1>>(numbered("ft", Slot + 1).c_str()));
        (..., c.on<&t_expr::store_symbol<Slot + 1>>(numbered("sm", Slot + 1).c_str()));
    }(std::make_integer_sequence<int32_t, 9>());
    kiv::keep_contents<&t_expr::inputs, &t_expr::set_inputs>(c);
}
