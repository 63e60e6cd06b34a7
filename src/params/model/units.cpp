// A parameter's value as text in its unit style, and text read back as a value. Neither direction asks the locale.
#include <kiv/post.h>
#include <kiv/typednumber.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "core/atoms/atomarray.h"
#include "core/base/number.h"
#include "core/text/formatted_text.h"
#include "objects/data/regex.h"
#include "params/model/parameter.h"

namespace {

constexpr std::array<std::string_view, 12> note_names { "C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B" };
constexpr int32_t lowest_octave = -2;

// UNIT_NATIVE remains for an Enum, and for the types that have no text.
int32_t effective_style(const t_param_object* p)
{
    int32_t style = p->unitstyle;
    if (p->type == PARAMETER_ENUM)
        return UNIT_NATIVE;
    if (style < UNIT_CUSTOM)
        return style;
    return p->type == PARAMETER_FLOAT ? UNIT_FLOAT : p->type == PARAMETER_INT ? UNIT_INTEGER : UNIT_NATIVE;
}

void complain_of_style(const t_param_object* p) { object_error(p->owner, "error in native unit style resolution"); }

// ---- writing --------------------------------------------------------------------------------------------------------

std::string fixed(double value, int decimals)
{
    char text[400];
    return { text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, decimals).ptr };
}

int32_t rounded(double value) { return to_int(std::round(value)); }
std::string whole(double value) { return std::to_string(rounded(value)); }
int decimals_for(double value) { return value < 10 ? 2 : value < 100 ? 1 : 0; }

std::string with_prefix(double value, const char* unit, const char* unit_of_thousand)
{
    return value < 1000 ? fixed(value, decimals_for(value)) + unit
                        : fixed(value * 0.001, value < 10000 ? 2 : 1) + unit_of_thousand;
}

std::string note_name(int32_t note)
{
    if (note < 0 || note > 127)
        return note < 0 ? "-" : "+";
    return std::string(note_names[size_t(note % 12)]) + std::to_string(note / 12 + lowest_octave);
}

std::string item_name(const t_param_object* p, int32_t index)
{
    std::lock_guard hold(p->lock);
    return size_t(index) < p->enum_values.size() ? p->enum_values[size_t(index)]->name : "";
}

std::string styled_text(const t_param_object* p, double value)
{
    double size = std::abs(value);
    switch (effective_style(p)) {
    case UNIT_INTEGER: return whole(value);
    case UNIT_FLOAT: return fixed(value, 2);
    case UNIT_TIME: return with_prefix(value, " ms", " s");
    case UNIT_HERTZ: return with_prefix(value, " Hz", " kHz");
    case UNIT_DECIBEL: return (value <= -70 ? "-inf" : fixed(value, size < 10 ? 1 : 0)) + " dB";
    case UNIT_PERCENT: return (p->type == PARAMETER_INT ? whole(std::trunc(value)) : fixed(value, decimals_for(size))) + " %";
    case UNIT_PAN: return rounded(size) == 0 ? "C" : whole(size) + (value < 0 ? "L" : "R");
    case UNIT_SEMITONES: return (value > 0 ? "+" : "") + whole(value) + " st";
    case UNIT_NOTE: return note_name(rounded(value));
    default: return item_name(p, rounded(value));
    }
}

// The units are a format for the box class "sprintf". Units without a placeholder follow the text.
std::string with_custom_units(const std::string& text, t_symbol* units, double value)
{
    t_atom format = as_atom(units);
    void* formatter = object_new_typed(sym::box, sym::sprintf, 1, &format);
    if (!formatter)
        return text + ' ' + units->name;
    ReceivedAtoms wanted([&](int32_t* argc, t_atom** argv) { object_method(formatter, sym::getargs, argc, argv); });
    for (auto& atom : std::span(wanted.argv, size_t(wanted.argc)))
        atom = atom.type == ATOM_LONG ? as_atom(rounded(value))
            : atom.type == ATOM_FLOAT ? as_atom(value)
                                      : as_atom(gensym(text.c_str()));
    char filled[4096] = "";
    if (wanted.argc > 0)
        object_method(formatter, sym::eval, filled, wanted.argc, wanted.argv);
    object_free(formatter);
    return wanted.argc > 0 ? filled : text + ' ' + units->name;
}

std::string text_with_units(const t_param_object* p, double value)
{
    auto text = styled_text(p, value);
    auto* units = p->units.load();
    return p->unitstyle == UNIT_CUSTOM && units != sym::empty ? with_custom_units(text, units, value) : text;
}

// ---- reading --------------------------------------------------------------------------------------------------------

std::string upper_case(std::string text)
{
    for (char& c : text)
        if (c >= 'a' && c <= 'z')
            c = char(c - 'a' + 'A');
    return text;
}

// A text that is no value, or more than one, is read all the same.
struct Reading {
    double value;
    bool is_value;
};

// The two groups of the pattern's first match, and what follows it. Each is a number, or else a symbol, which may be empty.
std::array<t_atom, 3> match(const std::string& pattern, const std::string& text)
{
    auto groups = atoms_of(sym::empty, sym::empty, sym::empty);
    auto* expression = static_cast<t_object*>(object_new(sym::nobox, sym::kivpcre, (pattern + "(.*)").c_str(), nullptr));
    t_atomarray* found = nullptr;
    kivpcre_execute(expression, text.c_str(), &found, nullptr);
    if (found && found->atoms.size() > 1 && atomisatomarray(&found->atoms[1]))
        std::copy_n(static_cast<t_atomarray*>(found->atoms[1].o)->atoms.begin(), groups.size(), groups.begin());
    object_free(found);
    object_free(expression);
    return groups;
}

double number_in(const t_atom& group)
{
    if (group.type != ATOM_SYMBOL)
        return atom_getfloat(&group);
    return group.s == sym::minus_infinity ? -HUGE_VAL : leading_float(group.s->name).value_or(0);
}

bool is_empty(const t_atom& group)
{
    return group.type == ATOM_SYMBOL && std::string_view(group.s->name).find_first_not_of(' ') == std::string_view::npos;
}

Reading read_note(const char* text)
{
    auto [name, octave, rest] = match(R"(([0-9]*[A-G,a-g]?#?) *([\+|-]?\d|))", text);
    double note = name.type == ATOM_SYMBOL ? -1 : std::trunc(number_in(name));
    bool is_note = name.type != ATOM_SYMBOL && kiv::typed_numbers(text).size() == 1;
    if (name.type == ATOM_SYMBOL)
        if (auto found = std::ranges::find(note_names, upper_case(name.s->name).substr(0, 2)); found != note_names.end()) {
            note = double(found - note_names.begin() - 12 * lowest_octave);
            is_note = is_empty(rest);
        }
    return { note + 12 * std::trunc(number_in(octave)), is_note };
}

Reading read_item(const t_param_object* p, const char* text)
{
    auto items = p->read(&t_param_object::enum_values);
    auto found = std::ranges::find_if(items, [&](auto* item) { return std::strcmp(item->name, text) == 0; });
    if (found == items.end())
        found = std::ranges::find_if(items, [&](auto* item) { return upper_case(item->name) == upper_case(text); });
    return found == items.end() ? Reading { -1, false } : Reading { double(found - items.begin()), true };
}

double in_base_unit(int32_t style, double value, std::string_view unit)
{
    if (style == UNIT_INTEGER)
        return std::trunc(value);
    if ((style == UNIT_TIME && unit == "S") || (style == UNIT_HERTZ && unit == "KHZ"))
        return value * 1000;
    if (style == UNIT_PAN && (unit == "L" || unit == "R"))
        return unit == "L" ? -std::round(std::abs(value)) : std::abs(value);
    return value;
}

// A number without a unit fits every style.
bool is_unit_of(int32_t style, std::string_view unit)
{
    constexpr std::pair<int32_t, std::string_view> units[] { { UNIT_TIME, "MS" }, { UNIT_TIME, "S" }, { UNIT_HERTZ, "HZ" },
        { UNIT_HERTZ, "KHZ" }, { UNIT_DECIBEL, "DB" }, { UNIT_PERCENT, "%" }, { UNIT_PAN, "L" }, { UNIT_PAN, "R" },
        { UNIT_SEMITONES, "ST" } };
    return unit.empty() || std::ranges::find(units, std::pair(style, unit)) != std::end(units);
}

Reading read_styled_text(const t_param_object* p, const char* text)
{
    int32_t style = effective_style(p);
    if (style == UNIT_NOTE)
        return read_note(text);
    if (p->type == PARAMETER_ENUM)
        return read_item(p, text);
    auto written = upper_case(text);
    auto [number, unit, rest] = match(R"(([-+]?[0-9]*\.?[0-9]+|-INF|) *(ST|HZ|KHZ|DB|S|MS|%|L|R|))", written);
    if (style == UNIT_NATIVE)
        complain_of_style(p);
    std::string_view unit_name = atom_getsym(&unit)->name;
    bool has_own_units = p->unitstyle == UNIT_CUSTOM && rest.type == ATOM_SYMBOL;
    bool is_value = !is_empty(number) && (has_own_units || (is_empty(rest) && is_unit_of(style, unit_name)));
    return { in_base_unit(style, number_in(number), unit_name), is_value || (style == UNIT_PAN && written == "C") };
}

}

void parameter_value_to_text(t_param_object* p, double linear, char* text)
{
    t_object* x = p->owner;
    if (!x) {
        *text = 0;
    } else if (zgetfn(x, sym::valuetostring)) {
        object_method(x, sym::valuetostring, linear, text, parameter_text_size);
    } else if (effective_style(p) == UNIT_NATIVE && p->type != PARAMETER_ENUM) {
        complain_of_style(p);
    } else {
        auto made = text_with_units(p, p->range().curved(linear));
        if (made.size() >= parameter_text_size)
            made.resize(whole_characters(made.c_str(), parameter_text_size - 1));
        std::strcpy(text, made.c_str());
    }
}

std::string parameter_unit(const t_param_object* p)
{
    auto one = text_with_units(p, 1);
    return one.substr(std::min(one.find_first_not_of(' ', one.find_last_of("0123456789") + 1), one.size()));
}

double parameter_text_to_value(t_param_object* p, const char* text)
{
    t_object* x = p->owner;
    double value = 0;
    if (x && zgetfn(x, sym::stringtovalue))
        object_method(x, sym::stringtovalue, &value, text);
    else if (x)
        value = read_styled_text(p, text).value;
    return value;
}

int32_t object_parameter_string_get(void* x, double value, char** text) noexcept
{
    auto* p = enabled_parameter_of(x);
    if (!p)
        return -1;
    *text = static_cast<char*>(sysmem_newptrclear(parameter_text_size));
    if (*text)
        parameter_value_to_text(p, value, *text);
    return 0;
}

int32_t object_parameter_stringtovalue(void* x, double* value, const char* text) noexcept
{
    if (!x)
        return 0;
    auto* p = enabled_parameter_of(x);
    if (!p)
        return -1;
    auto reading = read_styled_text(p, text ? text : "");
    *value = reading.value;
    return reading.is_value ? 0 : -1;
}
