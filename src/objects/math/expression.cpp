#include "objects/math/expression.h"

#include <kiv/post.h>
#include <kiv/table.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/key_number.h"

using Value = ExpressionValue;

std::optional<std::string> Expression::text_of(std::span<const t_atom> atoms)
{
    std::string text;
    for (auto& a : atoms) {
        char number[64];
        switch (a.type) {
        case ATOM_NONE:
        case ATOM_OPTSYMBOL: continue;
        case ATOM_LONG:
        case ATOM_OPTLONG: text.append(number, std::to_chars(number, std::end(number), a.l).ptr); break;
        case ATOM_FLOAT:
        case ATOM_OPTFLOAT:
            text.append(number, std::to_chars(number, std::end(number), double(a.f), std::chars_format::fixed, 6).ptr);
            break;
        case ATOM_SYMBOL: text += name_of(a.s); break;
        case ATOM_SEMICOLON: text += ';'; break;
        case ATOM_COMMA: text += ','; break;
        case ATOM_DOLLAR: text += '$'; break;
        default: post("argstostr: wrong type %d", a.type); continue;
        }
        text += ' ';
        if (text.size() > longest_expression) {
            error("expr: args truncated");      // the rest would be another formula
            return {};
        }
    }
    return text;
}

void Expression::set_input(int32_t input, int32_t value)
{
    if (m_inputs[input].kind == InputKind::INT)
        m_inputs[input].set(Value::of(value));
    else if (m_inputs[input].kind == InputKind::FLOAT)
        m_inputs[input].set(Value::of(double(value)));
}

void Expression::set_input(int32_t input, double value)
{
    if (m_inputs[input].kind == InputKind::INT)
        m_inputs[input].set(Value::of(to_int(value)));
    else if (m_inputs[input].kind == InputKind::FLOAT)
        m_inputs[input].set(Value::of(double(value)));
}

void Expression::set_input(int32_t input, t_symbol* value)
{
    if (m_inputs[input].kind == InputKind::SYMBOL)
        m_inputs[input].set(Value::of(value));
}

Expression::Values Expression::inputs() const
{
    Values values;
    std::ranges::transform(m_inputs, values.begin(), &Input::get);
    return values;
}

void Expression::set_inputs(const Values& values)
{
    for (size_t i = 0; i < values.size(); ++i)
        if (values[i].kind == m_inputs[i].value.kind)
            m_inputs[i].set(values[i]);
}

int32_t whole_value(const ExpressionValue& v)
{
    switch (v.kind) {
    case ValueKind::FLOAT: return to_int(v.f);
    case ValueKind::SYMBOL: return static_cast<int32_t>(key_number(v.s) + 1);
    default: return v.i;
    }
}

double real_value(const ExpressionValue& v) { return v.is_float() ? v.f : whole_value(v); }

// ---- operators ---------------------------------------------------------------------------------------------------

// Applies an operator to two values. A comparison's result has the type that the values were compared in.
template<class Operation> static Value calculate(const Value& a, const Value& b, Operation operation)
{
    if (a.kind == ValueKind::INT && b.kind == ValueKind::INT) [[likely]]
        return Value::of(static_cast<int32_t>(operation(a.i, b.i)));
    if (a.is_float() || b.is_float())
        return Value::of(static_cast<double>(operation(real_value(a), real_value(b))));
    return Value::of(static_cast<int32_t>(operation(whole_value(a), whole_value(b))));
}

template<class Operation> static Value calculate_whole(const Value& a, const Value& b, Operation operation)
{
    return Value::of(static_cast<int32_t>(operation(whole_value(a), whole_value(b))));
}

static void complain_of_zero(t_object* x) { object_error(x, "divide by zero detected"); }

// Divides two values. A divisor of 0 counts as 1.
static Value divide(const Value& a, const Value& b, t_object* x)
{
    bool is_zero = b.is_float() ? b.f == 0 : whole_value(b) == 0;
    if (is_zero && !a.is_float())
        complain_of_zero(x);
    if (a.is_float() || b.is_float())
        return Value::of(is_zero ? real_value(a) : real_value(a) / real_value(b));
    return Value::of(quotient_of(whole_value(a), whole_value(b)));
}

static Value remainder(const Value& a, const Value& b, t_object* x)
{
    int32_t divisor = whole_value(b);
    if (divisor == 0)
        complain_of_zero(x);
    return Value::of(remainder_of(whole_value(a), divisor));
}

inline Value Expression::combine(Step step, const Value& a, const Value& b, t_object* x)
{
    switch (step) {
    case Step::ADD: return calculate(a, b, [](auto l, auto r) { return l + r; });
    case Step::SUBTRACT: return calculate(a, b, [](auto l, auto r) { return l - r; });
    case Step::MULTIPLY: return calculate(a, b, [](auto l, auto r) { return l * r; });
    case Step::DIVIDE: return divide(a, b, x);
    case Step::REMAINDER: return remainder(a, b, x);
    case Step::EQUAL: return calculate(a, b, [](auto l, auto r) { return l == r; });
    case Step::NOT_EQUAL: return calculate(a, b, [](auto l, auto r) { return l != r; });
    case Step::LESS: return calculate(a, b, [](auto l, auto r) { return l < r; });
    case Step::LESS_EQUAL: return calculate(a, b, [](auto l, auto r) { return l <= r; });
    case Step::GREATER: return calculate(a, b, [](auto l, auto r) { return l > r; });
    case Step::GREATER_EQUAL: return calculate(a, b, [](auto l, auto r) { return l >= r; });
    case Step::AND: return calculate_whole(a, b, [](int32_t l, int32_t r) { return l && r; });
    case Step::OR: return calculate_whole(a, b, [](int32_t l, int32_t r) { return l || r; });
    case Step::SHIFT_LEFT: return calculate_whole(a, b, [](int32_t l, int32_t r) { return uint32_t(l) << (r & 31); });
    case Step::SHIFT_RIGHT: return calculate_whole(a, b, [](int32_t l, int32_t r) { return l >> (r & 31); });
    case Step::BITWISE_AND: return calculate_whole(a, b, [](int32_t l, int32_t r) { return l & r; });
    case Step::EXCLUSIVE_OR: return calculate_whole(a, b, [](int32_t l, int32_t r) { return l ^ r; });
    default: return calculate_whole(a, b, [](int32_t l, int32_t r) { return l | r; });
    }
}

// Replaces a table's name by its element. Between two elements a float counts back from the first.
bool Expression::find_element(Value& name, const Value& index, t_object* x)
{
    t_handle integers = nullptr;
    int32_t size = 0;
    if (table_get(name.s, &integers, &size) != 0) {
        object_error(x, "no such table \"%s\"", name.s->name);
        return false;
    }
    if (index.kind == ValueKind::SYMBOL) {
        object_error(x, "bad argument for table \"%s\"", name.s->name);
        return false;
    }
    size = table_size(integers, size);
    if (size == 0) {
        name = Value::of(0);
        return true;
    }
    if (index.kind == ValueKind::INT && index.i == -1)
        return true;

    auto* elements = reinterpret_cast<const int32_t*>(integers->data);
    int32_t i = whole_value(index) % size;
    if (i < 0)
        i += size;
    int32_t element = elements[i];
    if (index.is_float() && i < size - 1) {
        auto step = static_cast<float>(double(element) - elements[i + 1]);
        element += to_int(step * (index.f - std::trunc(index.f)));
    }
    name = Value::of(element);
    return true;
}

std::optional<Value> Expression::evaluate(t_object* x) const
{
    Value stack[longest_expression];      // no text of that length can need more
    Value* top = stack;                   // behind the last value
    for (auto& node : m_nodes) {
        if (node.step <= Step::BITWISE_OR) {
            --top;
            top[-1] = combine(node.step, top[-1], top[0], x);
            continue;
        }
        switch (node.step) {
        case Step::NEGATE: top[-1] = top[-1].is_float() ? Value::of(-top[-1].f) : Value::of(-whole_value(top[-1])); break;
        case Step::COMPLEMENT: top[-1] = Value::of(~whole_value(top[-1])); break;
        case Step::NOT: top[-1] = Value::of(int32_t(real_value(top[-1]) == 0)); break;
        case Step::CONSTANT: *top++ = node.value; break;
        case Step::INPUT: *top++ = m_inputs[node.input].get(); break;
        case Step::SIGNAL_INPUT: object_error(x, "ex_eval: unexpected type %d", 20); return {};
        case Step::TABLE_INPUT:
            if (m_inputs[node.input].get().s == sym::empty) {
                object_error(x, "no string for inlet %d", node.input);
                return std::nullopt;
            }
            *top++ = m_inputs[node.input].get();
            break;
        case Step::ELEMENT:
            --top;
            if (!find_element(top[-1], top[0], x))
                return {};
            break;
        default:      // a call
            top -= node.function->argument_count;
            *top = node.function->call(top, x);
            ++top;
        }
    }
    return stack[0];
}
