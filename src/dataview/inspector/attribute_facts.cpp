#include "dataview/inspector/attribute_facts.h"

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/attributes/to_attribute.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "patcher/settings/to_inspected.h"

std::vector<t_symbol*> attribute_names(t_object* x)
{
    int32_t count = 0;
    t_symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    std::vector<t_symbol*> all(names, names + count);
    sysmem_freeptr(names);
    return all;
}

static std::vector<t_atom> copy_of(const ReceivedAtoms& value)
{
    return value.argv ? std::vector(value.argv, value.argv + std::max(value.argc, 0)) : std::vector<t_atom>();
}

std::vector<t_atom> attribute_value(void* x, t_symbol* name)
{
    ReceivedAtoms value;
    object_attr_getvalueof(x, name, &value.argc, &value.argv);
    return copy_of(value);
}

std::vector<t_atom> frozen_value(t_object* x, t_symbol* name)
{
    ReceivedAtoms value;
    object_attr_getvalueof_frozen(name, x, 1, &value.argc, &value.argv);
    return copy_of(value);
}

bool has_mark(t_attribute* a, t_symbol* mark) { return a && object_attr_getlong(a, mark) != 0; }

t_symbol* symbol_mark(t_attribute* a, t_symbol* mark)
{
    auto* value = a ? object_attr_getsym(a, mark) : nullptr;
    return value ? value : sym::empty;
}

// An instance attribute that was read from a document, as after an undo, is hidden from messages but not from the inspector.
bool is_listable(t_attribute* a)
{
    return a && (a->user_can_get() || has_mark(a, sym::instanceattr)) && symbol_mark(a, sym::alias) == sym::empty
        && !has_mark(a, sym::invisible) && !has_mark(a, sym::dynamicattr);
}

static t_symbol* mark_or(t_attribute* a, t_symbol* mark, t_symbol* fallback)
{
    auto* value = symbol_mark(a, mark);
    return value == sym::empty ? fallback : value;
}

t_symbol* attribute_label(t_attribute* a, t_symbol* name) { return mark_or(a, sym::label, name); }
t_symbol* attribute_message(t_attribute* a, t_symbol* name) { return mark_or(a, sym::msgattrname, name); }

NumericKind numeric_kind(t_attribute* a)
{
    if (!a || a->kind->size(a) > 1)
        return NumericKind::NONE;
    if (a->type == sym::float32 || a->type == sym::float64)
        return NumericKind::FLOAT;
    return a->type == sym::char_ || a->type == sym::long_ ? NumericKind::WHOLE : NumericKind::NONE;
}

bool holds_one_symbol(t_attribute* a) { return a && a->type == sym::symbol && a->kind->size(a) <= 1; }

t_symbol* jinspector_getattrstyle(t_attribute* a)
{
    auto* style = symbol_mark(a, sym::style);
    if (style == sym::enum_ && (a->name == sym::fontsize || a->name == sym::default_fontsize))
        return sym::fontsize;
    if (style != sym::empty)
        return style;
    if (auto kind = numeric_kind(a); kind != NumericKind::NONE)
        return kind == NumericKind::FLOAT ? sym::flonum : sym::number;
    return a && a->type == sym::text_onesymbol ? sym::text_onesymbol : sym::text;
}

static std::string take_text(char* text)
{
    std::string taken = text ? text : "";
    sysmem_freeptr(text);
    return taken;
}

// An object that describes its own value keeps the text.
static std::string text_of_object(t_symbol* name, t_object* x, std::vector<t_atom>& value)
{
    if (!to_inspected::getattrtext.is_answered_by(x))
        return atoms_text({ value.data(), 1 });
    int32_t length = 0;
    const char* text = nullptr;
    to_inspected::getattrtext(x, name, value.data(), &length, &text);
    return text ? std::string(text, size_t(std::max(length, 0))) : std::string();
}

std::string jinspector_getattrtext(t_symbol* name, t_object* x, int32_t flags)
{
    flags |= ATOM_TEXT_AS_TYPED;
    auto value = attribute_value(x, name);
    if (value.empty() || value[0].type == ATOM_NONE)      // as in an instance attribute that was never set
        return {};
    if (value[0].type == ATOM_OBJECT)
        return text_of_object(name, x, value);
    auto found = find_attribute(x, name);
    int32_t length = 0;
    char* text = nullptr;
    to_attribute::gettext(found.attribute, found.target, &length, &text, 0, 0, flags);
    return text ? take_text(text) : atoms_text(value, flags);
}

std::string frozen_text(t_symbol* name, t_object* x) { return atoms_text(frozen_value(x, name), ATOM_TEXT_TWO_DECIMALS); }

bool are_of_one_class(Inspectees objects)
{
    return std::ranges::all_of(objects, [&](auto* x) { return object_classname(x) == object_classname(objects[0]); });
}
