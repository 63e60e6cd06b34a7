#include "app/keys/key_commands.h"

#include <kiv/string.h>

#include <unordered_map>

#include "core/atoms/atom.h"
#include "core/atoms/atomarray.h"
#include "core/atoms/known_symbols.h"

namespace {

struct KeyCommand {
    t_atomarray* record = nullptr;
    t_symbol* instructions = sym::empty;
};
std::unordered_map<t_symbol*, std::unordered_map<t_symbol*, KeyCommand>> contexts;

t_symbol* word(const t_atom& a)
{
    if (atomisstring(&a))
        return gensym(string_getptr(reinterpret_cast<t_string*>(a.o)));
    return a.type == ATOM_SYMBOL ? a.s : sym::empty;
}

KeyCommand* find(t_symbol* context, t_symbol* key)
{
    auto commands = contexts.find(context);
    if (commands == contexts.end())
        return nullptr;
    auto command = commands->second.find(key);
    return command == commands->second.end() ? nullptr : &command->second;
}

}

void define_keycommand(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() < 3)
        return;
    AtomList record;
    record.append(as_atom(int32_t(atoms.size()) - 3));
    record.append(as_atom(0));
    record.append(int32_t(atoms.size()) - 2, atoms.data() + 2);
    auto& command = contexts[word(atoms[1])][word(atoms[0])];
    if (command.record)
        object_release(command.record);
    command = { atomarray_new(record.size(), record.data()) };
}

t_object* keycommand(t_symbol* context, t_symbol* key)
{
    auto* command = find(context, key);
    return command ? reinterpret_cast<t_object*>(command->record) : nullptr;
}

void define_keycommand_instructions(t_symbol*, kiv::Atoms atoms)
{
    if (auto* command = atoms.size() >= 3 ? find(word(atoms[1]), word(atoms[0])) : nullptr)
        command->instructions = word(atoms[2]);
}

t_symbol* keycommand_instructions(t_symbol* context, t_symbol* key)
{
    auto* command = find(context, key);
    return command ? command->instructions : sym::empty;
}

bool keycommand_isinsertion(t_object* command, t_symbol* name_space)
{
    if (!command)
        return false;
    auto& atoms = reinterpret_cast<t_atomarray*>(command)->atoms;
    auto* selector = atoms.size() > 2 ? word(atoms[2]) : sym::empty;
    return selector == sym::keycommandmenu || name_space == sym::box
        || (selector == sym::insertobj && atoms.size() > 3 && class_findbyname(name_space, word(atoms[3])));
}
