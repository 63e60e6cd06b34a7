// Expressions as they are typed into boxes, such as "$i1 * 2 + sin($f2)". The text is compiled once, into steps that work on
// a small stack; evaluating takes one pass over them and allocates nothing. What goes wrong is posted on the given object.
#pragma once

#include <kiv/atom.h>
#include <kiv/memory.h>

#include <array>
#include <atomic>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum class ValueKind : int32_t { NONE, INT, FLOAT, SYMBOL = 7 };      // as messages number them

struct ExpressionValue {
    static ExpressionValue of(int32_t value) { return { ValueKind::INT, { .i = value } }; }
    static ExpressionValue of(double value) { return { ValueKind::FLOAT, { .f = value } }; }
    static ExpressionValue of(t_symbol* value) { return { ValueKind::SYMBOL, { .s = value } }; }

    bool is_float() const { return kind == ValueKind::FLOAT; }

    ValueKind kind;
    union {
        int32_t i;
        double f;
        t_symbol* s;
        uint64_t bits;
    };
};

struct ExpressionFunction {
    const char* name;
    int32_t argument_count;
    ExpressionValue (*call)(const ExpressionValue* arguments, t_object* x);
};
const ExpressionFunction* find_expression_function(std::string_view name);

// "$i1" to "$s9": what the expression takes from outside.
constexpr int32_t input_count = 9;
enum class InputKind : int8_t { NONE, INT, FLOAT, SYMBOL, SIGNAL };
constexpr size_t longest_expression = 255;      // in bytes

class Expression {
public:
    // The text that boxes' arguments make up; none when it is too long.
    static std::optional<std::string> text_of(std::span<const t_atom> atoms);

    bool compile(std::string_view text, t_object* x);
    std::optional<ExpressionValue> evaluate(t_object* x) const;

    InputKind input_kind(int32_t input) const { return m_inputs[input].kind; }

    // Numbers are converted to what the input takes. Any other input stays as it is.
    void set_input(int32_t input, int32_t value);
    void set_input(int32_t input, double value);
    void set_input(int32_t input, t_symbol* value);

    using Values = std::array<ExpressionValue, input_count>;
    Values inputs() const;
    void set_inputs(const Values& values);

private:
    friend class ExpressionCompiler;

    // Up to BITWISE_OR these take two values off the stack and leave one.
    enum class Step : int32_t {
        ADD,
        SUBTRACT,
        MULTIPLY,
        DIVIDE,
        REMAINDER,
        EQUAL,
        NOT_EQUAL,
        LESS,
        LESS_EQUAL,
        GREATER,
        GREATER_EQUAL,
        AND,
        OR,
        SHIFT_LEFT,
        SHIFT_RIGHT,
        BITWISE_AND,
        EXCLUSIVE_OR,
        BITWISE_OR,
        NEGATE,
        COMPLEMENT,
        NOT,
        CONSTANT,
        INPUT,
        SIGNAL_INPUT,
        TABLE_INPUT,
        ELEMENT,      // an index, and below it the table's name
        CALL
    };
    struct Node {
        Step step;
        int32_t input;
        union {
            ExpressionValue value;
            const ExpressionFunction* function;
        };
    };
    // Its type stays, so one thread can set the value as a whole while another evaluates.
    struct Input {
        ExpressionValue get() const
        {
            return { value.kind, { .bits = std::atomic_ref(const_cast<uint64_t&>(value.bits)).load(std::memory_order_relaxed) } };
        }
        void set(const ExpressionValue& given) { std::atomic_ref(value.bits).store(given.bits, std::memory_order_relaxed); }

        InputKind kind = InputKind::NONE;
        ExpressionValue value {};
    };

    static ExpressionValue combine(Step step, const ExpressionValue& a, const ExpressionValue& b, t_object* x);
    static bool find_element(ExpressionValue& name, const ExpressionValue& index, t_object* x);

    std::vector<Node> m_nodes;
    std::array<Input, input_count> m_inputs;
};

// How many integers can be read, whatever the table claims.
int32_t table_size(t_handle integers, int32_t claimed);

// A value as an integer. A symbol becomes a number that is unique to it, and never 0.
int32_t whole_value(const ExpressionValue& v);
double real_value(const ExpressionValue& v);
