// The class "sprintf": a format with placeholders, which parameters use for their custom units. The format comes from a document,
// so it is read here and never handed to the C library. Whatever follows a percent sign without being a placeholder is plain text.
#include <kiv/box.h>
#include <kiv/memory.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr int capacity = 4096;      // of the caller's text

struct Placeholder {
    std::string text_before;
    std::string flags;
    int width = 0;
    int precision = -1;
    char letter = 0;

    bool has(char flag) const { return flags.find(flag) != flags.npos; }
    bool is_one_of(const char* letters) const { return letter && std::strchr(letters, letter); }
};

// ---- reading the format ---------------------------------------------------------------------------------------------

int read_count(const char*& text)
{
    int count = 0;
    while (*text >= '0' && *text <= '9')
        count = std::min(count * 10 + (*text++ - '0'), capacity);
    return count;
}

// Reads what follows a percent sign, and moves past it when that is a placeholder.
std::optional<Placeholder> read_placeholder(const char*& position)
{
    Placeholder p;
    const char* text = position;
    while (*text && std::strchr("-+ #0", *text))
        p.flags += *text++;
    p.width = read_count(text);
    if (*text == '.')
        p.precision = read_count(++text);
    bool is_long = *text == 'l';
    p.letter = text[is_long];
    if (!p.is_one_of("diuxXoc") && (is_long || !p.is_one_of("fegEGs")))
        return std::nullopt;
    position = text + is_long + 1;
    return p;
}

// ---- filling it in --------------------------------------------------------------------------------------------------

template<class... Args> std::string digits_of(Args... args)
{
    char text[2 * capacity];
    return { text, std::to_chars(text, std::end(text), args...).ptr };
}

std::string sign_of(const Placeholder& p, bool is_negative)
{
    return is_negative ? "-" : p.has('+') ? "+" : p.has(' ') ? " " : "";
}

std::string padded(const Placeholder& p, std::string prefix, std::string body, bool may_have_zeros)
{
    size_t missing = std::max(size_t(p.width), prefix.size() + body.size()) - prefix.size() - body.size();
    if (p.has('-'))
        body.append(missing, ' ');
    else if (p.has('0') && may_have_zeros)
        body.insert(0, missing, '0');
    else
        prefix.insert(0, missing, ' ');
    auto text = prefix + body;
    if (p.is_one_of("XEG"))
        std::ranges::transform(text, text.begin(), [](char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; });
    return text;
}

std::string integer_text(const Placeholder& p, int32_t value)
{
    bool is_signed = p.is_one_of("di"), is_hexadecimal = p.is_one_of("xX");
    auto size = is_signed ? std::abs(int64_t(value)) : int64_t(uint32_t(value));
    auto digits = value == 0 && p.precision == 0 ? "" : digits_of(size, is_hexadecimal ? 16 : p.letter == 'o' ? 8 : 10);
    digits.insert(0, size_t(std::max(p.precision - int(digits.size()), 0)), '0');
    if (p.letter == 'o' && p.has('#') && !digits.starts_with('0'))
        digits.insert(0, 1, '0');
    auto prefix = is_signed ? sign_of(p, value < 0) : is_hexadecimal && p.has('#') && value != 0 ? "0x" : "";
    return padded(p, prefix, digits, p.precision < 0);
}

std::string float_text(const Placeholder& p, double value)
{
    using enum std::chars_format;
    auto style = p.letter == 'f' ? fixed : p.is_one_of("eE") ? scientific : general;
    auto digits = digits_of(std::abs(value), style, p.precision < 0 ? 6 : p.precision);
    if (p.has('#') && std::isfinite(value) && digits.find('.') == digits.npos)
        digits.insert(std::min(digits.find('e'), digits.size()), 1, '.');
    return padded(p, sign_of(p, std::signbit(value)), digits, std::isfinite(value));
}

// Cuts a text after a whole character.
std::string cut(std::string text, size_t size)
{
    while (size > 0 && size < text.size() && (text[size] & 0xc0) == 0x80)
        --size;
    return text.substr(0, size);
}

std::string text_of(const Placeholder& p, const t_atom* atom)
{
    if (p.letter == 's')
        return padded(p, "", cut(atom_getsym(atom)->name, p.precision < 0 ? capacity : size_t(p.precision)), false);
    if (int32_t code = p.letter == 'c' ? atom_getlong(atom) : 0; p.letter == 'c')      // a single byte above 127 is no character
        return padded(p, "", code > 0 && code < 128 ? std::string(1, char(code)) : "", false);
    return p.is_one_of("fegEG") ? float_text(p, atom_getfloat(atom)) : integer_text(p, atom_getlong(atom));
}

class Sprintf : public kiv::Object {
public:
    static Sprintf* create(kiv::Optional<t_symbol*> format) { return kiv::make<Sprintf>(format.value->name); }
    static void set_up()
    {
        kiv::Class<Sprintf>("sprintf").raw<&Sprintf::get_arguments>("getargs").raw<&Sprintf::evaluate>("eval");
    }

    explicit Sprintf(const char* format)
    {
        while (char c = *format++) {
            if (c == '%' && *format == '%') {
                m_ending += *format++;
            } else if (auto placeholder = c == '%' ? read_placeholder(format) : std::nullopt) {
                placeholder->text_before.swap(m_ending);
                m_placeholders.push_back(*placeholder);
            } else {
                m_ending += c;
            }
        }
    }

private:
    void get_arguments(int32_t* argc, t_atom** argv)
    {
        *argv = m_placeholders.empty() ? nullptr : static_cast<t_atom*>(sysmem_newptr(m_placeholders.size() * sizeof(t_atom)));
        *argc = *argv ? int32_t(m_placeholders.size()) : 0;
        for (size_t i = 0; i < size_t(*argc); ++i) {
            if (m_placeholders[i].letter == 's')
                atom_setsym(*argv + i, sym::empty);
            else if (m_placeholders[i].is_one_of("fegEG"))
                atom_setfloat(*argv + i, 0);
            else
                atom_setlong(*argv + i, 0);
        }
    }

    void evaluate(char* result, int32_t argc, t_atom* argv)
    {
        std::string text;
        for (int32_t i = 0; auto& placeholder : m_placeholders)
            if (text.size() < capacity)
                text += placeholder.text_before + text_of(placeholder, i < argc ? &argv[i++] : nullptr);
        std::strcpy(result, cut(text + m_ending, capacity - 1).c_str());
    }

    std::vector<Placeholder> m_placeholders;
    std::string m_ending;      // the text after the last placeholder
};

}

int kiv_main(void*)
{
    Sprintf::set_up();
    return 0;
}
