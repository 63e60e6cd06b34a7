// A named dictionary as an object: "dict" in patchers, and "dictwrap" for code that sends messages and wants the answers
// returned. All that have the same name hold the same dictionary, each with a reference of its own, and may use it from
// several threads. So every operation holds the lock of that dictionary, which also guards the dictionaries inside it, and
// sends its output and notifications afterwards.
#pragma once

#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/memory.h>

#include <vector>

class AfterLock;

struct t_dict : kiv::Object {
    // Sets the object up: the name from the leading arguments or a new one, then the attributes, then the contents saved with
    // the box or those of the file that the second argument names.
    void begin(kiv::Atoms arguments);
    void closed();

    void set_name(t_symbol* new_name);      // empty: a name that nobody has
    void notify_modified();

    void clear();
    void clone(t_symbol* other);
    void set(t_symbol* selector, kiv::Atoms atoms);      // "set" or "replace", which makes the dictionaries on the way
    void append(t_symbol* selector, kiv::Atoms atoms);
    void remove(t_symbol* path);
    bool contains(const t_atom& path);
    void pull_from_coll(t_symbol* coll);
    void push_to_coll(t_symbol* coll);

    // Files of JSON, or of YAML when their names say so. An empty name lets the user choose one.
    int32_t read(t_symbol* file);
    int32_t write(t_symbol* file);

    std::vector<t_symbol*> keys(bool is_sorted);

    // Editing the contents as text in a window, and the messages that the window sends.
    void edit();
    void editor_closes(const char* question, int16_t* answer);
    void editor_closed(t_handle text, int32_t length, t_object* closed);
    void editor_syntax(t_symbol** syntax, t_object*);

    t_symbol* name = nullptr;
    t_dictionary* dictionary = nullptr;
    t_object* editor = nullptr;      // while it is open

private:
    t_dictionary* change(bool creates, kiv::Atoms atoms);
    static bool store(AfterLock& after, t_dictionary* d, t_symbol* key, kiv::Atoms values);
    static bool store_member(AfterLock& after, t_dictionary* d, t_symbol* key, int32_t index, kiv::Atoms values);
    bool find_coll(t_symbol* coll, struct t_coll_data*& data);
    bool is_deferred(t_method method, t_symbol* argument);
};

// The names of all dictionaries, without those that nobody chose unless all are wanted.
std::vector<t_symbol*> dictionary_names(bool all);

// Gives a file its type by its name, and its name the suffix of its type. A type of 0 is not settled yet.
void dictfile_fixname(char* name, uint32_t* type);

void dict_initclass();
