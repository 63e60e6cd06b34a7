#include "patcherview/editing/undo.h"

#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "patcherview/editing/to_undo_element.h"
#include "patcherview/patcherview.h"

// ---- commands -------------------------------------------------------------------------------------------------------

t_jundo_command::t_jundo_command(EditMessage edit, const char* name)
    : message(edit.name)
    , atoms(std::move(edit.atoms))
    , name(name)
{
}

void t_jundo_command::closed()
{
    for (auto& atom : atoms)
        if (atom.type == ATOM_OBJECT && is_object(atom.o))
            object_free(atom.o);
}

void t_jundo_command::execute(t_object* target)
{
    object_method_typed(target, message, static_cast<int32_t>(atoms.size()), atoms.data(), nullptr);
}

void t_jundo_command::write(t_dictionary* d)
{
    auto copy = atoms;
    for (auto& atom : copy)
        clone_object_in(atom, message, "undo");
    auto* command = dictionary_new();
    dictionary_appendstring(command, sym::name, name.c_str());
    dictionary_appendsym(command, sym::message, message);
    dictionary_appendatoms(command, sym::argv, static_cast<int32_t>(copy.size()), copy.data());
    dictionary_appenddictionary(d, sym::command, command);
}

// ---- groups ---------------------------------------------------------------------------------------------------------

t_jundo_commandgroup::t_jundo_commandgroup(const char* name)
    : name(name ? name : "")
{
}

void t_jundo_commandgroup::closed()
{
    for (auto* element : elements)
        object_free(element);
}

void t_jundo_commandgroup::execute(t_object* target)
{
    for (auto element = elements.rbegin(); element != elements.rend(); ++element)
        to_undo_element::execute(*element, target);
}

void t_jundo_commandgroup::write(t_dictionary* d)
{
    auto* group = dictionary_new();
    dictionary_appendstring(group, sym::name, name.c_str());
    dictionary_appenddictionary(d, sym::commandgroup, group);
    AtomList commands;
    for (auto element = elements.rbegin(); element != elements.rend(); ++element) {
        auto* command = dictionary_new();
        to_undo_element::appendtodictionary(*element, command);
        commands.append(as_atom(static_cast<t_object*>(command)));
    }
    dictionary_appendatoms(d, sym::commands, commands.size(), commands.data());
}

void t_jundo_commandgroup::add(EditMessage message, const char* name)
{
    elements.push_back(kiv::make<t_jundo_command>(std::move(message), name));
}

void t_jundo_commandgroup::add_first(EditMessage message)
{
    elements.insert(elements.begin(), kiv::make<t_jundo_command>(std::move(message), ""));
}

// ---- the history ----------------------------------------------------------------------------------------------------

t_jundo::t_jundo(t_object* target)
    : m_target(target)
    , m_undo_stack(kiv::make<t_jundo_commandgroup>("undostack"))
    , m_redo_stack(kiv::make<t_jundo_commandgroup>("redostack"))
{
}

void t_jundo::closed()
{
    object_free(m_undo_stack);
    object_free(m_redo_stack);
}

t_jundo_commandgroup* t_jundo::top(t_jundo_commandgroup* stack)
{
    return stack->elements.empty() ? nullptr : static_cast<t_jundo_commandgroup*>(stack->elements.back());
}

// While an edit is undone or redone, the stack that it goes to is a group of its own: see replay.
void t_jundo::push(t_jundo_commandgroup* group)
{
    if (m_is_undoing) {
        m_redo_stack->elements.push_back(group);
        return;
    }
    if (!m_is_redoing) {
        for (auto* element : std::exchange(m_redo_stack->elements, {}))
            object_free(element);
        group->serialnumber = m_next_serial++;
    }
    m_undo_stack->elements.push_back(group);
}

int32_t t_jundo::replay(t_jundo_commandgroup*& from, t_jundo_commandgroup*& onto, bool& flag)
{
    auto* group = top(from);
    if (!group || is_replaying())
        return -1;
    from->elements.pop_back();
    auto* inverse = kiv::make<t_jundo_commandgroup>(group->name.c_str());
    inverse->serialnumber = group->serialnumber;
    auto* stack = std::exchange(onto, inverse);
    flag = true;
    group->execute(m_target);
    flag = false;
    onto = stack;
    onto->elements.push_back(inverse);
    object_free(group);
    return 0;
}

int32_t t_jundo::undo() { return replay(m_undo_stack, m_redo_stack, m_is_undoing); }
int32_t t_jundo::redo() { return replay(m_redo_stack, m_undo_stack, m_is_redoing); }

void t_jundo::write(t_dictionary* d)
{
    auto* history = dictionary_new();
    for (auto [key, stack] : { std::pair(sym::undostack, m_undo_stack), { sym::redostack, m_redo_stack } }) {
        auto* form = dictionary_new();
        stack->write(form);
        dictionary_appenddictionary(history, key, form);
    }
    dictionary_appenddictionary(d, sym::undo, history);
}

void jundo_initclass()
{
    kiv::Class<t_jundo>("jundo", sym::nobox);
    kiv::Class<t_jundo_command>("jundo_command", sym::nobox)
        .on<&t_jundo_command::execute>(to_undo_element::execute)
        .raw<&t_jundo_command::get_name>("getname")
        .on<&t_jundo_command::write>(to_undo_element::appendtodictionary)
        .attribute<&t_jundo_command::serialnumber>("serialnumber");
    kiv::Class<t_jundo_commandgroup>("jundo_commandgroup", sym::nobox)
        .on<&t_jundo_commandgroup::execute>(to_undo_element::execute)
        .raw<&t_jundo_commandgroup::get_name>("getname")
        .on<&t_jundo_commandgroup::write>(to_undo_element::appendtodictionary)
        .attribute<&t_jundo_commandgroup::serialnumber>("serialnumber");
}
