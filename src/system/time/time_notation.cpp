// How times are written. Texts are note values ("4n"), hours ("1:30:00.0") or bars ("2.1.0"); lists of numbers end with their
// unit or go without; a number alone is in milliseconds, or in ticks for values that are kept so.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/number.h"
#include "system/time/time_value.h"
#include "system/time/transport.h"

namespace {

struct NoteValue {
    const char* name;
    int32_t ticks;      // where a quarter note has 480
};

// clang-format off
constexpr NoteValue note_values[] = {
    { "1nd", 2880 }, { "1n", 1920 }, { "1nt", 1280 }, { "2nd", 1440 }, { "2n", 960 }, { "2nt", 640 }, { "4nd", 720 },
    { "4n", 480 }, { "4nt", 320 }, { "8nd", 360 }, { "8n", 240 }, { "8nt", 160 }, { "16nd", 180 }, { "16n", 120 },
    { "16nt", 80 }, { "32nd", 90 }, { "32n", 60 }, { "32nt", 40 }, { "64nd", 45 }, { "64n", 30 }, { "128nd", 22 },
    { "128n", 15 },
};
// clang-format on

double note_ticks(const char* name)
{
    for (auto& note : note_values)
        if (std::strcmp(note.name, name) == 0)
            return itm_getresolution() / 480 * note.ticks;
    return 0;
}

t_atom note_name(double ticks)
{
    double count = std::round(ticks * 480 / itm_getresolution());
    for (auto& note : note_values)
        if (note.ticks == count)
            return as_atom(gensym(note.name));
    return as_atom(0.0);
}

bool is_relative_unit(const t_symbol* s)
{
    return s == sym::ticks || s == sym::bbu || s == sym::bars_beats_units || s == sym::notevalues;
}

t_symbol* unit_in(const t_atom& a)
{
    auto* s = a.type == ATOM_SYMBOL ? a.s : nullptr;
    return s && (itm_isunitfixed(s) || is_relative_unit(s)) ? s : nullptr;
}

double hours(int32_t h, int32_t m, int32_t s, int32_t ms) { return h * 3600000.0 + m * 60000.0 + s * 1000.0 + ms; }
double one_by(double value, double whole) { return value == 0 ? 0 : whole / value; }

// Reads into one result for one transport. The unit that was written behind the time is null when there was none.
class Parser {
public:
    Parser(t_itm* x, int32_t flags, ParsedTime& result)
        : m_transport(x)
        , m_flags(flags)
        , m_result(result)
    {
    }

    bool text(const char* text, t_symbol* unit);
    void list(int32_t argc, const t_atom* argv, t_symbol* unit);
    void number(double value, t_symbol* unit);

private:
    void set_ticks(double ticks, t_symbol* unit)
    {
        m_result.ticks = ticks;
        m_result.unit = unit;
    }
    void set_ms(double milliseconds, t_symbol* unit)
    {
        m_result.milliseconds = milliseconds;
        m_result.unit = unit;
    }
    double ticks_of_bbu(const BarBeatUnits& bbu);
    void place_hours(double milliseconds, t_symbol* unit);
    void place_ticks(double ticks, t_symbol* own_unit, t_symbol* unit);

    t_itm* m_transport;
    int32_t m_flags;
    ParsedTime& m_result;
};

double Parser::ticks_of_bbu(const BarBeatUnits& bbu)
{
    m_result.has_bbu = true;
    m_result.bbu = bbu;
    double ticks;
    itm_barbeatunitstoticks(m_transport, bbu.bars, bbu.beats, bbu.units, &ticks, m_flags & TIMEVALUE_POSITION);
    return ticks;
}

void Parser::place_hours(double milliseconds, t_symbol* unit)
{
    if (m_flags & TIMEVALUE_FIXEDONLY)
        return set_ms(milliseconds, sym::hh_mm_ss);
    double ticks = itm_mstoticks(m_transport, milliseconds);
    if (m_flags & TIMEVALUE_TICKSONLY)
        return set_ticks(ticks, sym::ticks);
    set_ms(milliseconds, unit ? unit : sym::hh_mm_ss);
    if (!itm_isunitfixed(unit))
        m_result.ticks = ticks;
}

void Parser::place_ticks(double ticks, t_symbol* own_unit, t_symbol* unit)
{
    if (m_flags & TIMEVALUE_FIXEDONLY)
        set_ms(itm_tickstoms(m_transport, ticks), sym::ms);
    else if (m_flags & TIMEVALUE_TICKSONLY)
        set_ticks(ticks, own_unit);
    else if (itm_isunitfixed(unit))
        set_ms(itm_tickstoms(m_transport, ticks), unit);
    else
        set_ticks(ticks, unit ? unit : own_unit);
}

bool Parser::text(const char* text, t_symbol* unit)
{
    int32_t a = 0, b = 0, c = 0, d = 0;
    if (std::strchr(text, 'n')) {
        place_ticks(note_ticks(text), sym::notevalues, unit);
    } else if (std::strchr(text, ':')) {
        std::sscanf(text, "%d:%d:%d.%d", &a, &b, &c, &d);
        place_hours(hours(a, b, c, d), unit);
    } else if (std::strchr(text, '.')) {
        std::sscanf(text, "%d.%d.%d", &a, &b, &c);
        place_ticks(ticks_of_bbu({ a, b, double(c) }), sym::bbu, unit);
    } else {
        return false;
    }
    return true;
}

// Whatever is missing is missing in front: 1 30 are a minute and a half, or a beat and 30 units.
void Parser::list(int32_t argc, const t_atom* argv, t_symbol* unit)
{
    bool is_fixed = m_flags & TIMEVALUE_FIXEDONLY || itm_isunitfixed(unit);
    int32_t parts[4] = {};
    int32_t count = std::min(argc, is_fixed ? 4 : 3);
    for (int32_t i = 0, first = std::max(3 - count, 0); i < count; ++i)
        parts[first + i] = atom_getlong(argv + i);
    double milliseconds = hours(parts[0], parts[1], parts[2], parts[3]);
    if (is_fixed && m_flags & TIMEVALUE_TICKSONLY)
        set_ticks(itm_mstoticks(m_transport, milliseconds), sym::ticks);
    else if (is_fixed)
        set_ms(milliseconds, itm_isunitfixed(unit) ? unit : sym::hh_mm_ss);
    else
        set_ticks(ticks_of_bbu({ parts[0], parts[1], double(parts[2]) }), unit ? unit : sym::bars_beats_units);
}

void Parser::number(double value, t_symbol* unit)
{
    double ms = 0;
    if (unit == sym::ms)
        ms = value;
    else if (unit == sym::hz)
        ms = one_by(value, 1000);
    else if (unit == sym::samples)
        ms = itm_sampstoms(m_transport, value);

    bool is_reckoned = unit == sym::ms || unit == sym::hz || unit == sym::samples;
    if (m_flags & TIMEVALUE_TICKSONLY)
        return is_reckoned ? set_ticks(itm_mstoticks(m_transport, ms), sym::ticks)
                           : set_ticks(value, itm_isunitfixed(unit) ? sym::ticks : unit);
    if (is_reckoned)
        return set_ms(ms, unit);
    if (m_flags & TIMEVALUE_FIXEDONLY)
        return set_ms(unit == sym::ticks ? itm_tickstoms(m_transport, value) : 0, sym::ms);
    set_ticks(unit == sym::ticks ? value : 0, unit);
}

double number_in(const t_atom& a) { return a.type == ATOM_LONG ? a.l : atom_getfloat(&a); }
bool is_text(const t_atom& a) { return a.type == ATOM_SYMBOL || atomisstring(&a); }

bool parse(t_itm* x, int32_t argc, const t_atom* argv, int32_t flags, ParsedTime& result)
{
    Parser parser(x, flags, result);
    if (argc < 1)
        return false;
    if (argc == 1 && is_text(argv[0]))
        return parser.text(atom_getsym(argv)->name, nullptr);
    if (argc == 1) {
        parser.number(number_in(argv[0]), flags & TIMEVALUE_TICKSONLY ? sym::ticks : sym::ms);
        return argv[0].type == ATOM_LONG || argv[0].type == ATOM_FLOAT;
    }
    auto* unit = unit_in(argv[argc - 1]);
    if (!unit) {
        parser.list(argc, argv, nullptr);
    } else if (is_text(argv[0])) {
        result.unit = unit;
        parser.text(atom_getsym(argv)->name, unit);
    } else if (argc == 2) {
        parser.number(number_in(argv[0]), unit);
    } else {
        parser.list(argc - 1, argv, unit);
    }
    return true;
}

}

bool parse_time(t_itm* x, int32_t argc, const t_atom* argv, int32_t flags, ParsedTime& result)
{
    if (!parse(x, argc, argv, flags, result))
        return false;
    if (flags & TIMEVALUE_POSITIVE) {
        result.ticks = std::max(result.ticks, 0.0);
        result.milliseconds = std::max(result.milliseconds, 0.0);
    }
    return true;
}

int32_t itm_parse(t_itm* x, int32_t argc, const t_atom* argv, int32_t flags, double* ticks, double* milliseconds, t_symbol** unit,
    int32_t bbu[3], char* bbu_given) noexcept
{
    ParsedTime result;
    bool is_time = parse_time(x, argc, argv, flags, result);
    *ticks = is_time ? result.ticks : 0;
    *milliseconds = is_time ? result.milliseconds : 0;
    *bbu_given = is_time && result.has_bbu;
    if (!is_time)
        return -1;
    *unit = result.unit;
    if (result.has_bbu) {
        bbu[0] = result.bbu.bars;
        bbu[1] = result.bbu.beats;
        bbu[2] = to_int(result.bbu.units);
    }
    return 0;
}

void itm_format(t_itm* x, double milliseconds, double ticks, int32_t flags, t_symbol* unit, int32_t* argc, t_atom** argv) noexcept
{
    if (!unit)
        unit = sym::ms;
    std::vector<t_atom> atoms;
    if (unit == sym::hh_mm_ss) {
        for (double part : { 3600000.0, 60000.0, 1000.0, 1.0 }) {
            atoms.push_back(as_atom(to_int(milliseconds / part)));
            milliseconds = std::fmod(milliseconds, part);
        }
    } else if (unit == sym::bbu || unit == sym::bars_beats_units) {
        int32_t bars, beats;
        double units;
        itm_tickstobarbeatunits(x, ticks, &bars, &beats, &units, flags & TIMEVALUE_POSITION);
        atoms = { as_atom(bars), as_atom(beats), as_atom(to_int(units)) };
    } else if (unit == sym::notevalues) {
        atoms = { note_name(ticks) };
    } else if (unit == sym::ticks) {
        atoms = { as_atom(ticks) };
    } else if (unit == sym::hz) {
        atoms = { as_atom(one_by(milliseconds, 1000)) };
    } else {
        atoms = { as_atom(unit == sym::samples ? itm_mstosamps(x, milliseconds) : milliseconds) };
    }
    if (!(flags & TIMEVALUE_NOUNITS))
        atoms.push_back(as_atom(unit));
    atoms_copyout(argc, argv, int32_t(atoms.size()), atoms.data());
}
