// Changes how commands look in all menus that show them.
#include <algorithm>
#include <charconv>
#include <cstring>

#include "app/menus/menu_model.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"

// ---- values --------------------------------------------------------------------------------------------------------------

static bool matches(const t_jmenuitem& item, const CommandValue& value, const t_atom& wanted)
{
    if (value.type == sym::name)
        return wanted.type == ATOM_SYMBOL && wanted.s != sym::empty && item.text == wanted.s;
    if (value.type == sym::number) {
        const char *text = item.text->name, *end = text + std::strlen(text);
        double number;
        return std::from_chars(text, end, number).ec == std::errc() && number == double(atom_getfloat(&wanted));
    }
    return value.type == sym::index && item.position - 1 == atom_getlong(&wanted);
}

static void check_matching(t_jcommand* command, t_symbol* name, int32_t argc, const t_atom* argv, bool checked)
{
    auto value = std::ranges::find(command->values, name, &CommandValue::name);
    if (value != command->values.end() && argc > 0)
        each_entry(command, [&](auto& item) {
            if (matches(item, *value, argv[0]))
                check_entry(item, checked);
        });
}

static int32_t set_command_value(t_jcommand* command, t_attribute* a, int32_t argc, t_atom* argv)
{
    ReceivedAtoms old([&](int32_t* count, t_atom** atoms) { a->get(command, count, atoms); });
    check_matching(command, a->name, old.argc, old.argv, false);
    int32_t result = a->kind->set(command, a, argc, argv);
    check_matching(command, a->name, argc, argv, true);
    return result;
}

void add_command_values(t_jcommand* command)
{
    t_atom zero = as_atom(0);
    for (auto& value : command->values) {
        auto setter = reinterpret_cast<t_method>(set_command_value);
        object_addattr(command, attribute_new(value.name->name, sym::atom, 0, nullptr, setter));
        object_attr_setvalueof(command, value.name, 1, &zero);
    }
}

// ---- the interface -------------------------------------------------------------------------------------------------------

template<class Function> static int32_t change(t_symbol* name, Function function)
{
    auto* command = jcommand_lookup(name);
    if (!command)
        return -1;
    function(command);
    return 0;
}

int32_t jmenu_command_enable(t_symbol* name, int16_t enabled) noexcept
{
    return change(name, [=](auto* command) { each_entry(command, [=](auto& item) { enable_entry(item, enabled); }); });
}

void jmenu_command_enableall_fortarget(t_symbol* target, int32_t enabled) noexcept
{
    for (auto* command : all_commands())
        if (command->target == target)
            each_entry(command, [=](auto& item) { enable_entry(item, enabled); });
}

int32_t jmenu_command_setstate(t_symbol* name, int32_t state) noexcept
{
    return change(name, [=](auto* command) {
        command->state = state;
        each_entry(command, [=](auto& item) { check_entry(item, state); });
    });
}

int32_t jmenu_command_getstate(t_symbol* name, int32_t* state) noexcept
{
    return change(name, [=](auto* command) { *state = command->state; });
}

int32_t jmenu_command_invert(t_symbol* name, int16_t inverted) noexcept
{
    return change(name, [=](auto* command) {
        auto* text = inverted ? command->inverse_label : command->label;
        each_entry(command, [=](auto& item) { set_entry_text(item, text); });
    });
}

int32_t jmenu_command_settext(t_symbol* name, const char* text) noexcept
{
    return change(name, [=](auto* command) {
        auto* shown = gensym(text);
        each_entry(command, [=](auto& item) { set_entry_text(item, shown); });
    });
}
