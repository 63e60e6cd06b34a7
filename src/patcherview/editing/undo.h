// What a user can take back. An edit is recorded as the messages that undo it, in groups; undoing sends them to the editing
// controller, which records in the same way how to redo them. So nothing here knows what an edit is. What was recorded last is
// sent first. A command owns the objects among its atoms, and none of them may be a box or a cord: those may have gone, and
// come back as others.
#pragma once

#include <kiv/box.h>
#include <kiv/dictionary.h>

#include <string>
#include <vector>

#include "patcher/box/edit_message.h"

struct t_jundo_command : kiv::Object {
    t_jundo_command(EditMessage message, const char* name);
    void closed();
    void execute(t_object* target);
    const char* get_name() { return name.c_str(); }
    void write(t_dictionary* d);

    t_symbol* message;
    std::vector<t_atom> atoms;
    std::string name;      // for whoever reads the history; most have none
    int32_t serialnumber = 0;
};

struct t_jundo_commandgroup : kiv::Object {
    explicit t_jundo_commandgroup(const char* name);
    void closed();
    void execute(t_object* target);
    const char* get_name() { return name.c_str(); }
    void write(t_dictionary* d);

    void add(EditMessage message, const char* name = "");      // takes the atoms' objects over
    void add_first(EditMessage message);                       // to be sent after all others

    std::string name;
    std::vector<t_object*> elements;      // commands and groups, as they were recorded
    int32_t serialnumber = 0;
};

struct t_jundo : kiv::Object {
    explicit t_jundo(t_object* target);
    void closed();

    // A finished edit; it is owned from here on. A new one ends what could be redone.
    void push(t_jundo_commandgroup* group);
    int32_t undo();      // -1 when there is nothing
    int32_t redo();
    bool is_replaying() const { return m_is_undoing || m_is_redoing; }

    t_jundo_commandgroup* top_undo() const { return top(m_undo_stack); }      // or null
    t_jundo_commandgroup* top_redo() const { return top(m_redo_stack); }
    void write(t_dictionary* d);

private:
    static t_jundo_commandgroup* top(t_jundo_commandgroup* stack);
    int32_t replay(t_jundo_commandgroup*& from, t_jundo_commandgroup*& onto, bool& flag);

    t_object* m_target;
    t_jundo_commandgroup* m_undo_stack;
    t_jundo_commandgroup* m_redo_stack;
    bool m_is_undoing = false;
    bool m_is_redoing = false;
    int32_t m_next_serial = 1;
};
