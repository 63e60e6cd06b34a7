// How an expression's text becomes steps. The text is cut into tokens; then brackets find their ends, names their meaning and
// each "-" its kind; then every range of tokens is split at its weakest operator. The last of equals splits, so that
// a - b - c is (a - b) - c, and both halves' steps come before the operator's.
#include <kiv/post.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/atoms/symbol.h"
#include "core/base/number.h"
#include "objects/math/expression.h"

namespace {

enum Operator : uint8_t {
    COMMA,
    OR,
    AND,
    BITWISE_OR,
    EXCLUSIVE_OR,
    BITWISE_AND,
    NOT_EQUAL,
    EQUAL,
    GREATER_EQUAL,
    GREATER,
    LESS_EQUAL,
    LESS,
    SHIFT_RIGHT,
    SHIFT_LEFT,
    MINUS,
    PLUS,
    REMAINDER,
    DIVIDE,
    MULTIPLY,
    NEGATE,
    COMPLEMENT,
    NOT,
    CLOSE_BRACKET,
    OPEN_BRACKET,
    CLOSE_PARENTHESIS,
    OPEN_PARENTHESIS
};

// The higher the precedence, the tighter an operator binds. Brackets never split.
constexpr struct {
    const char* text;
    int precedence;
} operators[] = { { ",", 2 }, { "||", 3 }, { "&&", 4 }, { "|", 5 }, { "^", 6 }, { "&", 7 }, { "!=", 8 }, { "==", 8 }, { ">=", 9 },
    { ">", 9 }, { "<=", 9 }, { "<", 9 }, { ">>", 10 }, { "<<", 10 }, { "-", 11 }, { "+", 11 }, { "%", 12 }, { "/", 12 },
    { "*", 12 }, { "-", 13 }, { "~", 13 }, { "!", 13 }, { "] ", 14 }, { "[", 14 }, { ") ", 14 }, { "(", 14 } };

struct Token {
    enum Kind : uint8_t { END, INT, FLOAT, OPERATOR, NAME, TABLE, FUNCTION, SYMBOL, SYMBOL_INPUT, GROUP, INPUT } kind;
    Operator op;
    int32_t input;      // 0 to 8
    size_t close;       // where a group ends
    ExpressionValue value;
    std::string_view name;
    const ExpressionFunction* function;
};

bool is_name_character(char c) { return c == '#' || c == '_' || is_digit(c) || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }

}

class ExpressionCompiler {
public:
    ExpressionCompiler(Expression& expression, std::string_view text, t_object* x)
        : m_expression(expression)
        , m_text(text)
        , m_object(x)
    {
    }

    bool compile()
    {
        do {
            m_tokens.emplace_back();
            if (!read_token(m_tokens.back()))
                return false;
        } while (m_tokens.back().kind != Token::END);
        size_t end = m_tokens.size() - 1;
        return match(0, nullptr) != nowhere && parse(0, end, nullptr);
    }

private:
    using Step = Expression::Step;
    static constexpr size_t nowhere = size_t(-1);

    char next() const { return m_place < m_text.size() ? m_text[m_place] : '\0'; }
    bool take(char c)
    {
        if (next() != c)
            return false;
        ++m_place;
        return true;
    }

    template<class... Values> bool fail(const char* format, Values... values)
    {
        if constexpr (sizeof...(values) == 0)
            object_error(m_object, "%s", format);
        else
            object_error(m_object, format, values...);
        return false;
    }
    bool fail_at(size_t place, const char* format) { return fail(format, std::string(m_text.substr(place)).c_str()); }

    bool read_token(Token& token);
    bool read_operator(Token& token);
    bool read_number(Token& token);
    bool read_input(Token& token);
    bool read_quoted(Token& token);

    size_t match(size_t first, const Operator* expected);
    bool resolve_name(Token& token, const Token& next);

    bool parse(size_t first, size_t end, int32_t* commas);
    bool check_operator(size_t first, size_t i, size_t end, const int32_t* commas);
    bool parse_call(size_t i);
    bool parse_table(size_t i);
    bool split(size_t first, size_t at, size_t end, int32_t* commas);

    void add(Step step) { m_expression.m_nodes.push_back({ step, 0, {} }); }
    void add_value(const Token& token);
    void print(size_t first, size_t end) const;

    Expression& m_expression;
    std::string_view m_text;
    size_t m_place = 0;
    t_object* m_object;
    std::vector<Token> m_tokens;
};

// ---- tokens ------------------------------------------------------------------------------------------------------
bool ExpressionCompiler::read_token(Token& token)
{
    while (next() == ' ' || next() == '\t')
        ++m_place;
    token.kind = Token::END;
    if (m_place == m_text.size())
        return true;
    char c = next();
    if (is_digit(c) || c == '.')
        return read_number(token);
    if (c == '$')
        return read_input(token);
    if (c == '"')
        return read_quoted(token);
    if (read_operator(token))
        return true;
    if (c == '=')
        return fail("%s", " =");
    if (c == ';')
        return fail("expr: ';' not implemented\n");

    size_t start = m_place;
    while (is_name_character(next()))
        ++m_place;
    if (m_place == start)
        return fail_at(start, "syntax error %s");
    token.kind = Token::NAME;
    token.name = m_text.substr(start, m_place - start);
    return true;
}

// Reads the longest operator that fits. Whether a "-" has a left side is decided later.
bool ExpressionCompiler::read_operator(Token& token)
{
    size_t longest = 0;
    for (uint8_t i = COMMA; i <= OPEN_PARENTHESIS; ++i) {
        std::string_view text = operators[i].text;
        if (text.back() == ' ')
            text.remove_suffix(1);
        if (i == NEGATE || text.size() <= longest || !m_text.substr(m_place).starts_with(text))
            continue;
        longest = text.size();
        token.op = Operator(i);
    }
    if (longest == 0)
        return false;
    token.kind = Token::OPERATOR;
    m_place += longest;
    return true;
}

bool ExpressionCompiler::read_number(Token& token)
{
    size_t start = m_place;
    auto refuse = [&] {
        error("expr: syntax error %s", std::string(m_text.substr(start)).c_str());
        return false;
    };
    uint32_t base = 10;
    if (next() == '0' && m_place + 1 < m_text.size() && (m_text[m_place + 1] | 0x20) == 'x') {
        base = 16;
        m_place += 2;
    }
    uint32_t whole = 0;
    double fraction = 0;
    float place = 10;
    bool has_point = false;
    for (;; ++m_place) {
        char c = next();
        char letter = c | 0x20;
        if (c == '.') {
            if (has_point || base == 16)
                return refuse();
            has_point = true;
        } else if (is_digit(c) && has_point) {
            fraction += (c - '0') / double(place);
            place *= 10;
        } else if (is_digit(c)) {
            whole = whole * base + uint32_t(c - '0');
        } else if (letter >= 'a' && letter <= 'f') {
            if (base == 10)
                return refuse();
            whole = whole * base + uint32_t(letter - 'a' + 10);
        } else {
            break;
        }
    }
    token.kind = has_point ? Token::FLOAT : Token::INT;
    token.value = has_point ? ExpressionValue::of(int32_t(whole) + fraction) : ExpressionValue::of(int32_t(whole));
    return true;
}

bool ExpressionCompiler::read_input(Token& token)
{
    size_t start = m_place++;
    InputKind kind;
    switch (next()) {
    case 'i':
    case 'I': kind = InputKind::INT; break;
    case 'f':
    case 'F': kind = InputKind::FLOAT; break;
    case 's':
    case 'S': kind = InputKind::SYMBOL; break;
    case '~': kind = InputKind::SIGNAL; break;
    default: return fail_at(start, "syntax error %s");
    }
    size_t digits = ++m_place;
    if (!read_number(token))
        return fail_at(start, "syntax error %s");
    if (token.kind != Token::INT)
        return fail_at(digits, "syntax error %s");
    if (token.value.i < 1 || token.value.i > input_count)
        return fail_at(digits, "inlet out of range: %s");

    token.kind = Token::INPUT;
    token.input = token.value.i - 1;
    auto& input = m_expression.m_inputs[token.input];
    if (input.kind != InputKind::NONE && input.kind != kind)
        return fail_at(digits, "inlets can only have one type: %s");
    input.kind = kind;
    input.value = kind == InputKind::FLOAT ? ExpressionValue::of(0.0)
        : kind == InputKind::SYMBOL        ? ExpressionValue::of(sym::empty)
                                           : ExpressionValue::of(0);
    return true;
}

bool ExpressionCompiler::read_quoted(Token& token)
{
    size_t start = m_place++;
    if (next() == '\0' || next() == '"')
        return fail_at(start, "empty symbol: %s");
    if (!read_token(token))
        return false;
    if (token.kind == Token::NAME) {
        token.kind = Token::SYMBOL;
        token.value = ExpressionValue::of(gensym(token.name));
    } else if (token.kind == Token::INPUT && m_expression.m_inputs[token.input].kind == InputKind::SYMBOL) {
        token.kind = Token::SYMBOL_INPUT;
    } else {
        return fail_at(start, "bad symbol name: %s");
    }
    return take('"') || fail("%s", "missing '\"'");
}

// ---- what belongs together ---------------------------------------------------------------------------------------
// Pairs brackets. Returns where the expected closing bracket stands, or the end when none is expected.
size_t ExpressionCompiler::match(size_t first, const Operator* expected)
{
    for (size_t i = first;; ++i) {
        auto& token = m_tokens[i];
        if (token.kind == Token::END) {
            if (!expected)
                return i;
            fail("open %s not matched", *expected == CLOSE_PARENTHESIS ? "parenthesis" : "bracket");
            return nowhere;
        }
        if (token.kind == Token::NAME && !resolve_name(token, m_tokens[i + 1]))
            return nowhere;
        if (token.kind != Token::OPERATOR)
            continue;

        if (token.op == CLOSE_PARENTHESIS || token.op == CLOSE_BRACKET) {
            if (!expected)
                continue;      // stands where a value is missing, as will be seen
            if (token.op == *expected)
                return i;
            fail("parenthesis or brackets not matched");
            return nowhere;
        }
        if (token.op == MINUS) {
            auto* before = i == first ? nullptr : &m_tokens[i - 1];
            if (!before || (before->kind == Token::OPERATOR && before->op != CLOSE_PARENTHESIS && before->op != CLOSE_BRACKET))
                token.op = NEGATE;
        } else if (token.op == OPEN_PARENTHESIS || token.op == OPEN_BRACKET) {
            auto close = token.op == OPEN_PARENTHESIS ? CLOSE_PARENTHESIS : CLOSE_BRACKET;
            size_t end = match(i + 1, &close);
            if (end == nowhere)
                return nowhere;
            token.kind = Token::GROUP;
            token.close = i = end;
        }
    }
}

bool ExpressionCompiler::resolve_name(Token& token, const Token& next)
{
    std::string name(token.name);
    if (next.kind == Token::OPERATOR && next.op == OPEN_BRACKET) {
        token.kind = Token::TABLE;
        token.value = ExpressionValue::of(gensym(token.name));
        return true;
    }
    if (next.kind != Token::OPERATOR || next.op != OPEN_PARENTHESIS)
        return fail("bad string \"%s\"", name.c_str());
    token.kind = Token::FUNCTION;
    token.function = find_expression_function(token.name);
    return token.function || fail("function %s not found", name.c_str());
}

// ---- steps -------------------------------------------------------------------------------------------------------
// Compiles a range of tokens. `commas` counts those of a function's arguments; it is null anywhere else.
bool ExpressionCompiler::parse(size_t first, size_t end, int32_t* commas)
{
    size_t items = 0, weakest = nowhere;
    for (size_t i = first; i < end; ++i, ++items) {
        auto& token = m_tokens[i];
        switch (token.kind) {
        case Token::OPERATOR:
            if (!check_operator(first, i, end, commas))
                return false;
            if (weakest == nowhere || operators[token.op].precedence <= operators[m_tokens[weakest].op].precedence)
                weakest = i;
            break;
        case Token::GROUP:
            if (i == first && token.close + 1 == end) {
                if (token.close > i + 1)
                    return parse(i + 1, token.close, nullptr);
                fail("empty \"%s\"", token.op == OPEN_PARENTHESIS ? "()" : "[]");
                print(first, end);
                return false;
            }
            i = token.close;
            break;
        case Token::FUNCTION:
            if (i == first && m_tokens[i + 1].close + 1 == end)
                return parse_call(i);
            i = m_tokens[i + 1].close;
            break;
        case Token::SYMBOL:
        case Token::SYMBOL_INPUT:
            if (!commas) {
                fail("symbols allowed for functions only");
                print(i, end);
                return false;
            }
            break;
        default: break;
        }
        bool is_table = token.kind == Token::TABLE
            || (token.kind == Token::INPUT && m_expression.m_inputs[token.input].kind == InputKind::SYMBOL);
        if (is_table) {
            if (i + 1 >= end || m_tokens[i + 1].kind != Token::GROUP || m_tokens[i + 1].op != OPEN_BRACKET) {
                fail("tables need left bracket");
                print(i, end);
                return false;
            }
            if (i == first && m_tokens[i + 1].close + 1 == end)
                return parse_table(i);
            i = m_tokens[i + 1].close;
        } else if (i == first && i + 1 == end && token.kind != Token::OPERATOR) {
            add_value(token);
            return true;
        }
    }

    if (weakest == nowhere) {
        fail("missing operation");
        print(first, end);
        return false;
    }
    if (items < 2) {
        fail("missing operand");
        print(first, end);
        return false;
    }
    if (items > 2 && weakest == first) {
        fail("missing operand");
        print(first, end);
        return false;
    }
    return split(first, weakest, end, commas);
}

bool ExpressionCompiler::check_operator(size_t first, size_t i, size_t end, const int32_t* commas)
{
    bool is_last = i + 1 == end;
    if (m_tokens[i].op == COMMA) {
        if (commas && i != first && !is_last)
            return true;
        fail("illegal comma");
        print(is_last ? first : i, end);
        return false;
    }
    if (!is_last)
        return true;
    fail("missing operand");
    print(i, end);
    return false;
}

bool ExpressionCompiler::split(size_t first, size_t at, size_t end, int32_t* commas)
{
    static constexpr Step steps[] = { Step::CALL, Step::OR, Step::AND, Step::BITWISE_OR, Step::EXCLUSIVE_OR, Step::BITWISE_AND,
        Step::NOT_EQUAL, Step::EQUAL, Step::GREATER_EQUAL, Step::GREATER, Step::LESS_EQUAL, Step::LESS, Step::SHIFT_RIGHT,
        Step::SHIFT_LEFT, Step::SUBTRACT, Step::ADD, Step::REMAINDER, Step::DIVIDE, Step::MULTIPLY, Step::NEGATE,
        Step::COMPLEMENT, Step::NOT };
    auto op = m_tokens[at].op;
    bool is_unary = op == NEGATE || op == COMPLEMENT || op == NOT;
    if (at == first && !is_unary) {
        fail("not a uniary operator");
        print(first, end);
        return false;
    }
    if (at != first && !parse(first, at, commas))
        return false;
    if (at != first && (is_unary || op > NOT)) {      // two values side by side
        fail("missing operation");
        print(first, end);
        return false;
    }
    if (!parse(at + 1, end, commas))
        return false;
    if (op == COMMA)
        ++*commas;
    else
        add(steps[op]);
    return true;
}

bool ExpressionCompiler::parse_call(size_t i)
{
    auto* function = m_tokens[i].function;
    size_t first = i + 2, end = m_tokens[i + 1].close;
    if (first == end) {
        fail("missing argument");
        print(i, end + 1);
        return false;
    }
    int32_t commas = 0;
    if (!parse(first, end, &commas))
        return false;
    if (commas + 1 != function->argument_count)
        return fail("function \"%s\" needs %d arguments", function->name, function->argument_count);
    add(Step::CALL);
    m_expression.m_nodes.back().function = function;
    return true;
}

bool ExpressionCompiler::parse_table(size_t i)
{
    add_value(m_tokens[i]);
    if (m_tokens[i].kind == Token::INPUT)
        m_expression.m_nodes.back().step = Step::TABLE_INPUT;
    size_t first = i + 2, end = m_tokens[i + 1].close;
    if (first == end) {
        fail("empty \"%s\"", "[]");
        print(i, end + 1);
        return false;
    }
    if (!parse(first, end, nullptr))
        return false;
    add(Step::ELEMENT);
    return true;
}

void ExpressionCompiler::add_value(const Token& token)
{
    bool is_input = token.kind == Token::INPUT || token.kind == Token::SYMBOL_INPUT;
    bool is_signal = is_input && m_expression.m_inputs[token.input].kind == InputKind::SIGNAL;
    add(is_signal ? Step::SIGNAL_INPUT : is_input ? Step::INPUT : Step::CONSTANT);
    auto& node = m_expression.m_nodes.back();
    if (is_input)
        node.input = token.input;
    else
        node.value = token.value;
}

// Shows where the text went wrong, a token a line. Inputs count from 0 here.
void ExpressionCompiler::print(size_t first, size_t end) const
{
    for (size_t i = first; i < end; ++i) {
        auto& token = m_tokens[i];
        constexpr char letters[] = { 0, 'i', 'f', 's', '~' };
        switch (token.kind) {
        case Token::INT: post("%d ", token.value.i); break;
        case Token::FLOAT: post("%f ", token.value.f); break;
        case Token::OPERATOR:
        case Token::GROUP: post("%s", operators[token.op].text); break;
        case Token::FUNCTION: post("%s ", token.function->name); break;
        case Token::TABLE: post("%s \"%s\" ", token.value.s->name, token.value.s->name); break;
        case Token::SYMBOL: post("\"%s\" ", token.value.s->name); break;
        case Token::SYMBOL_INPUT: post("\"$s%d\" ", token.input); break;
        case Token::INPUT: post("$%c%d ", letters[int(m_expression.m_inputs[token.input].kind)], token.input); break;
        default: break;
        }
    }
    post("%s", "");
}

bool Expression::compile(std::string_view text, t_object* x)
{
    m_nodes.clear();
    m_inputs = {};
    if (text.size() <= longest_expression && ExpressionCompiler(*this, text, x).compile())
        return true;
    m_nodes.clear();
    return false;
}
