// The functions that expressions call. None of them stops an evaluation: what can't be done gives 0.
#include <kiv/object.h>
#include <kiv/post.h>
#include <kiv/table.h>
#include <kiv/util.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/atoms/known_symbols.h"
#include "core/base/number.h"
#include "objects/math/expression.h"

using Value = ExpressionValue;

int32_t table_size(t_handle integers, int32_t claimed)
{
    auto readable = integers ? sysmem_handlesize(integers) / sizeof(int32_t) : 0;
    return static_cast<int32_t>(std::clamp<int64_t>(claimed, 0, int64_t(readable)));
}

namespace {

constexpr auto nothing = [](const char* complaint, t_object* x) {
    object_error(x, "%s", complaint);
    return Value::of(0);
};

template<auto Function> Value real_function(const Value* a, t_object*) { return Value::of(Function(real_value(a[0]))); }

// The first argument as it is when it comes before the second in this order, else the second.
template<class Order> Value choose(const Value* a, t_object*)
{
    bool is_first = a[0].is_float() || a[1].is_float() ? Order()(real_value(a[0]), real_value(a[1]))
                                                       : Order()(whole_value(a[0]), whole_value(a[1]));
    return a[is_first ? 0 : 1];
}

Value power(const Value* a, t_object*)
{
    double result = std::pow(real_value(a[0]), real_value(a[1]));
    return a[0].is_float() || a[1].is_float() ? Value::of(result) : Value::of(to_int(result));
}

Value factorial(const Value* a, t_object*)
{
    int32_t n = whole_value(a[0]);
    if (n <= 0 || n >= 34)      // from 34 on the product is a multiple of 2^32
        return Value::of(0);
    uint32_t product = 1;
    for (; n > 1; --n)
        product *= uint32_t(n);
    return Value::of(int32_t(product));
}

Value random_between(const Value* a, t_object*)
{
    int32_t low = int16_t(whole_value(a[0])), high = int16_t(whole_value(a[1]));
    return Value::of(low + (((high - low) * (rerand() & 0x7fff)) >> 15));
}

Value absolute(const Value* a, t_object*)
{
    if (a[0].is_float())
        return Value::of(std::fabs(a[0].f));
    int32_t value = whole_value(a[0]);
    return Value::of(value < 0 ? -value : value);
}

// ---- tables ------------------------------------------------------------------------------------------------------
struct Table {
    explicit Table(t_symbol* name)
    {
        t_handle integers = nullptr;
        if (table_get(name, &integers, &size) == 0 && (size = table_size(integers, size)) > 0)
            elements = reinterpret_cast<int32_t*>(integers->data);
        else
            size = 0;
    }

    int64_t sum(int32_t first, int32_t end) const
    {
        int64_t total = 0;
        for (int32_t i = std::max(first, 0); i < (end == -1 ? size : std::min(end, size)); ++i)
            total += elements[i];
        return total;
    }

    int32_t* elements = nullptr;
    int32_t size = 0;
};

bool is_symbol(const Value& v) { return v.kind == ValueKind::SYMBOL; }
bool are_integers(const Value& a, const Value& b) { return a.kind == ValueKind::INT && b.kind == ValueKind::INT; }

Value size_of(const Value* a, t_object* x)
{
    return is_symbol(a[0]) ? Value::of(Table(a[0].s).size) : nothing("size: need a table name", x);
}

Value sum_of(const Value* a, t_object* x)
{
    return is_symbol(a[0]) ? Value::of(int32_t(Table(a[0].s).sum(0, -1))) : nothing("sum: need a table name", x);
}

Value sum_between(const Value* a, t_object* x)
{
    if (!is_symbol(a[0]))
        return nothing("Sum: need a table name", x);
    if (!are_integers(a[1], a[2]))
        return nothing("Sum: boundries have to be int values", x);
    return Value::of(int32_t(Table(a[0].s).sum(a[1].i, a[2].i)));
}

Value average_of(const Value* a, t_object* x)
{
    if (!is_symbol(a[0]))
        return nothing("avg: need a table name", x);
    Table table(a[0].s);
    return Value::of(table.size == 0 ? 0 : int32_t(table.sum(0, -1) / table.size));
}

// Averages a range of a table over the width that was asked for, even where the table ends earlier.
Value average_between(const Value* a, t_object* x)
{
    if (!is_symbol(a[0]))
        return nothing("Avg: need a table name", x);
    if (!are_integers(a[1], a[2]))
        return nothing("Avg: boundries have to be int values", x);
    int64_t width = int64_t(a[2].i) - a[1].i;
    return Value::of(width <= 0 ? 0 : int32_t(Table(a[0].s).sum(a[1].i, a[2].i) / width));
}

Value store(const Value* a, t_object* x)
{
    if (!is_symbol(a[0]))
        return nothing("store: need a table name", x);
    if (!are_integers(a[1], a[2]))
        return nothing("store: arguments have to be integer", x);
    Table table(a[0].s);
    if (table.size > 0) {
        table.elements[std::max(a[1].i, 0) % table.size] = a[2].i;
        table_dirty(a[0].s);
    }
    return a[2];
}

// A table's checksum, which an object from a plug-in computes.
Value checksum(const Value* a, t_object* x)
{
    auto* format = sym::current_sxformat->thing;
    if (!format)
        return nothing("checksum: no current object", x);
    uint8_t result = 0;
    kiv::call(getfn(format, sym::checksum), format, t_word(whole_value(a[0])), t_word(whole_value(a[1])),
        t_word(whole_value(a[2])), &result);
    return Value::of(int32_t(result));
}

constexpr ExpressionFunction functions[] = {
    { "min", 2, choose<std::less<>> },
    { "max", 2, choose<std::greater<>> },
    { "int", 1, [](const Value* a, t_object*) { return Value::of(whole_value(a[0])); } },
    { "float", 1, [](const Value* a, t_object*) { return Value::of(real_value(a[0])); } },
    { "pow", 2, power },
    { "sqrt", 1, real_function<::sqrt> },
    { "exp", 1, real_function<::exp> },
    { "log10", 1, real_function<::log10> },
    { "ln", 1, real_function<::log> },
    { "log", 1, real_function<::log> },
    { "sin", 1, real_function<::sin> },
    { "cos", 1, real_function<::cos> },
    { "tan", 1, real_function<::tan> },
    { "asin", 1, real_function<::asin> },
    { "acos", 1, real_function<::acos> },
    { "atan", 1, real_function<::atan> },
    { "atan2", 2, [](const Value* a, t_object*) { return Value::of(std::atan2(real_value(a[0]), real_value(a[1]))); } },
    { "sinh", 1, real_function<::sinh> },
    { "cosh", 1, real_function<::cosh> },
    { "tanh", 1, real_function<::tanh> },
    { "fact", 1, factorial },
    { "random", 2, random_between },
    { "abs", 1, absolute },
    { "size", 1, size_of },
    { "sum", 1, sum_of },
    { "Sum", 3, sum_between },
    { "avg", 1, average_of },
    { "Avg", 3, average_between },
    { "store", 3, store },
    { "checksum", 3, checksum },
    { "bitfill", 1, [](const Value* a, t_object*) { return Value::of(whole_value(a[0]) & 1 ? 127 : 0); } },
};

}

const ExpressionFunction* find_expression_function(std::string_view name)
{
    auto* found = std::find_if(std::begin(functions), std::end(functions), [&](auto& f) { return f.name == name; });
    return found == std::end(functions) ? nullptr : found;
}
