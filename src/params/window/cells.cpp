// The texts, values, menus and rules of the cells in the parameters window.
#include "params/window/cells.h"

#include <kiv/atomtext.h>
#include <kiv/translation.h>

#include <algorithm>
#include <cstring>

#include "core/text/atom_text.h"
#include "params/hub/hub.h"
#include "params/model/box_attributes.h"

using P = t_param_object;

// ---- columns --------------------------------------------------------------------------------------------------------

std::span<const ParameterColumn> parameter_columns()
{
    using enum CellValue;
    using C = ParameterColumn;
    static constexpr C columns[] = {
        { "tool", "", 21, NONE, C::ALWAYS_SHOWN | C::FIXED_WIDTH },
        { "order", "#", 30, LONG, C::NUMERIC },
        { "mapping_index", "Map#", 40, LONG, C::NUMERIC | C::ONLY_IN_OSTRIN },
        { "linknames", "L", 20, SWITCH, C::NUMERIC | C::FIXED_WIDTH },
        { "longname", "Name", 100, ATOMS, C::ALWAYS_SHOWN },
        { "scriptname", "Scripting Name", 100, ATOMS, C::HIDDEN },
        { "shortname", "Short Name", 80, ATOMS },
        { "type", "Type", 50, CHOICE },
        { "range", "Range", 60, ATOMS },
        { "modmode", "Mod Mode", 80, CHOICE },
        { "modrange", "Mod Range", 80, ATOMS },
        { "invisible", "Visibility", 70, CHOICE },
        { "unitstyle", "Unit Style", 70, CHOICE },
        { "units", "Custom Units", 70, SYMBOL, C::HIDDEN },
        { "exponent", "Exponent", 60, FLOAT },
        { "steps", "Steps", 50, LONG, C::NUMERIC },
        { "speedlim", "Speedlim", 50, FLOAT, C::NUMERIC },
        { "defer", "D", 20, SWITCH, C::NUMERIC | C::FIXED_WIDTH },
        { "initial_enable", "I", 20, SWITCH, C::NUMERIC | C::FIXED_WIDTH },
        { "initial", "Initial Value", 80, ATOMS, C::NUMERIC },
        { "lval", "Lin Value", 70, FLOAT, C::NUMERIC | C::HIDDEN },
        { "mval", "Value", 100, ATOMS, C::NUMERIC },
        { "info", "", 0, SYMBOL, C::NEVER_MADE },
    };
    return columns;
}

t_symbol* ParameterColumn::name() const
{
    return gensym(value == CellValue::NONE ? setting : (std::string("parameter_") + setting).c_str());
}

static std::string_view setting_of(t_symbol* column)
{
    std::string_view name = column->name, prefix = "parameter_";
    return name.starts_with(prefix) ? name.substr(prefix.size()) : name;
}

const ParameterColumn* find_parameter_column(t_symbol* name)
{
    auto found = std::ranges::find_if(parameter_columns(), [&](auto& column) { return setting_of(name) == column.setting; });
    return found == parameter_columns().end() ? nullptr : &*found;
}

static bool is_among(t_symbol* column, std::initializer_list<std::string_view> settings)
{
    return std::ranges::count(settings, setting_of(column));
}

// ---- rules ----------------------------------------------------------------------------------------------------------

bool is_cell_enabled(const P* p, t_symbol* column)
{
    auto is = [&](auto... settings) { return is_among(column, { settings... }); };
    bool is_open = !p->in_abstraction && p->is_numeric(), is_quantity = is_open && p->type != PARAMETER_ENUM;
    bool can_have_initial = !p->in_abstraction && p->type != PARAMETER_FILE;
    if (p->bogus != BOGUS_LIVE)
        return false;
    if (p->in_abstraction)      // its file has the rest
        return is("tool", "longname", "shortname", "order");
    if (is("type"))
        return p->type_enable;
    if (is("initial_enable"))
        return can_have_initial;
    if (is("initial"))
        return can_have_initial && p->initial_enable && p->initial_editable;
    if (is("range", "speedlim", "defer", "mval", "lval"))
        return is_open;
    if (is("unitstyle", "exponent", "steps", "modmode"))
        return is_quantity;
    if (is("units"))
        return is_open && p->unitstyle == UNIT_CUSTOM;
    if (is("modrange"))
        return is_quantity && p->modmode == MODULATION_ABSOLUTE;
    return !is("mapping_index") || p->invisible == VISIBILITY_AUTOMATED;
}

static bool holds_dictionary(const P* p)
{
    auto value = p->read(&P::initial);
    return value && object_dictionaryarg(int32_t(value->atoms().size()), value->atoms().data());
}

bool is_cell_editable(const P* p, t_symbol* column)
{
    if (is_among(column, { "longname", "shortname", "order" }))
        return true;
    if (p->in_abstraction
        || (is_among(column, { "initial" }) && holds_dictionary(p)))      // "2 entries" is no value to type over
        return false;
    if (is_among(column, { "type" }))
        return p->type_enable;
    return p->is_numeric() || is_among(column, { "linknames", "mval", "initial_enable", "initial" })
        || (p->type == PARAMETER_BLOB && is_among(column, { "invisible", "path" }));
}

// ---- menus ----------------------------------------------------------------------------------------------------------

static std::vector<MenuItem> choices(const P* p, t_symbol* column)
{
    bool is_float = p->type == PARAMETER_FLOAT;
    if (is_among(column, { "type" }))
        return { { "Float" }, { "Int (0-255)" }, { "Enum" }, { "Blob", p->type_enable > 1 }, { "File", false } };
    if (is_among(column, { "modmode" }))
        return { { "None" }, { "Unipolar", is_float }, { "Bipolar", is_float }, { "Additive", is_float }, { "Absolute" } };
    if (is_among(column, { "invisible" }))
        return { { "Automated and Stored", p->is_numeric() }, { "Stored Only" }, { "Hidden" } };
    if (is_among(column, { "unitstyle" }))
        return { { "Integer" }, { "Floating-point" }, { "Milliseconds" }, { "Frequency (Hertz)" }, { "Loudness (Decibels)" },
            { "Percent" }, { "Stereo Pan" }, { "Semitones" }, { "Midi Note Names" }, { "Custom" }, { "Native (Type-based)" } };
    return {};
}

std::vector<MenuItem> cell_menu(const P* p, t_symbol* column)
{
    if (is_among(column, { "tool" })) {
        bool has_box = p->owner;
        return { { "Reveal in Patcher", has_box }, { "-", false },
            { "Set to Initial Value", has_box && p->initial_enable && p->read(&P::initial) },
            { "Update Initial Value", has_box && !p->in_abstraction } };
    }
    return is_among(column, { "type" }) && !p->type_enable ? std::vector<MenuItem>() : choices(p, column);
}

// ---- values and texts -----------------------------------------------------------------------------------------------

static bool has_value_in(const P* p, t_symbol* column)
{
    return p->is_numeric() || is_among(column, { "longname", "order", "linknames", "mval", "initial_enable", "initial" })
        || (p->type == PARAMETER_BLOB && is_among(column, { "shortname", "path" }));
}

static t_symbol* choice_label(P* p, t_symbol* column)      // null for a column without choices
{
    auto items = choices(p, column);
    auto code = items.empty() ? 0 : size_t(object_attr_getlong(p, column));
    return items.empty() ? nullptr : code < items.size() ? gensym_tr(items[code].label) : sym::empty;
}

static std::vector<t_atom> attribute_value(P* p, t_symbol* column)
{
    ReceivedAtoms value([&](int32_t* argc, t_atom** argv) { object_attr_getvalueof(p, column, argc, argv); });
    return { value.argv, value.argv + value.argc };
}

// A storage object's dictionary is counted by its slots.
static int32_t entry_count(const P* p, t_dictionary* d)
{
    if (object_classname(p->owner) == sym::pattrstorage)
        for (auto* key : { sym::pattrstorage, sym::slots })
            if (dictionary_getdictionary(d, key, &d) != 0)
                return 0;
    return dictionary_getentrycount(d);
}

std::vector<t_atom> cell_value(P* p, t_symbol* column)
{
    if (auto* label = choice_label(p, column))
        return { as_atom(label) };
    if (!has_value_in(p, column)) {
        auto* described = find_parameter_column(column);
        return { described && described->flags & ParameterColumn::NUMERIC ? as_atom(0) : as_atom(sym::empty_) };
    }
    auto atoms = attribute_value(p, column);
    if (auto* d = object_dictionaryarg(int32_t(atoms.size()), atoms.data()))
        return { as_atom(gensym((std::to_string(dictionary_getentrycount(d)) + " entries").c_str())) };
    return atoms;
}

std::string cell_text(P* p, t_symbol* column)
{
    if (auto* label = choice_label(p, column))
        return p->is_numeric() || is_among(column, { "type" }) ? label->name : "";
    if (!has_value_in(p, column))
        return {};
    auto atoms = attribute_value(p, column);
    if (auto* d = object_dictionaryarg(int32_t(atoms.size()), atoms.data()))
        return entry_count(p, d) == 1 ? "1 entry" : std::to_string(entry_count(p, d)) + " entries";
    // A list is read back from the text that is edited, so its words keep their quotes.
    bool is_list = is_among(column, { "range", "modrange", "initial", "mval" });
    return atoms.empty() && !p->is_numeric() ? "empty" : atoms_text(atoms, ATOM_TEXT_AS_TYPED | (is_list ? 0 : ATOM_TEXT_PLAIN));
}

static int32_t chosen_code(const P* p, t_symbol* column, t_symbol* label)
{
    auto items = choices(p, column);
    auto found = std::ranges::find_if(items, [&](auto& item) { return gensym_tr(item.label) == label; });
    return found != items.end() ? int32_t(found - items.begin()) : is_among(column, { "unitstyle" }) ? UNIT_NATIVE : 0;
}

void set_cell(P* p, t_symbol* column, kiv::Atoms atoms)
{
    auto* described = find_parameter_column(column);
    auto* first = atoms.empty() ? nullptr : &atoms[0];
    // A word where a number belongs would count as 0, and a slider would jump to its least value.
    bool is_word = first && first->type == ATOM_SYMBOL && described && described->value != CellValue::CHOICE;
    if (is_word && (is_numeric_setting(p, column) || !read_item_name(p, column, *first)))
        return;
    NamedByDocument naming(p);
    switch (described ? described->value : CellValue::NONE) {
    case CellValue::NONE: break;
    case CellValue::LONG:
    case CellValue::SWITCH: object_attr_setlong(p, column, atom_getlong(first)); break;
    case CellValue::FLOAT: object_attr_setfloat(p, column, atom_getfloat(first)); break;
    case CellValue::SYMBOL: object_attr_setsym(p, column, atom_getsym(first)); break;
    case CellValue::ATOMS: object_attr_setvalueof(p, column, int32_t(atoms.size()), atoms.data()); break;
    case CellValue::CHOICE: object_attr_setlong(p, column, chosen_code(p, column, atom_getsym(first))); break;
    }
}
