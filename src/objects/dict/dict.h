// A named dictionary as an object: "dict" in patchers, and "dictwrap" for code that sends messages and wants the answers
// returned. All that have the same name share a dictionary, each with a reference of its own, and may use it from several
// threads, or get another name meanwhile. So an operation gets the dictionary from hold(), and sends its output and
// notifications when it has let go of it.
#pragma once

#include <kiv/box.h>
#include <kiv/dictionary.h>
#include <kiv/held_writes.h>
#include <kiv/jpatcher.h>
#include <kiv/memory.h>
#include <kiv/namesakes.h>
#include <kiv/path.h>

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/containers/held_dictionary.h"

struct t_dict : kiv::Object {
    // Sets the object up: the name from the leading arguments or a new one, then the attributes, then the contents saved with the box,
    // or else those of the file that the second argument names. What the name was given before is left as it is stored now, and so is all
    // that a copy of a box finds.
    void begin(kiv::Atoms arguments);
    void closed();

    t_symbol* name() const;
    void set_name(t_symbol* new_name);      // empty: a name that nobody has
    void notify_modified();

    // What the history of Undo keeps.
    struct Entries {
        size_t bytes() const;      // about
        bool empty() const { return dictionary_getentrycount(copy.get()) == 0; }
        std::shared_ptr<t_dictionary> copy;
    };
    Entries entries();
    void set_entries(const Entries& former);
    bool holds(const Entries& former) { return say_the_same(reference().get(), former.copy.get()); }
    Entries taken_back(const Entries& brought, const Entries& former);      // each entry that is still as it was brought
    static inline kiv::Namesakes<t_dict> namesakes;

    // The dictionary, to read or change its entries. What goes into it is copied before: it may come from another dictionary,
    // and nobody holds two that have nothing to do with each other.
    HeldDictionary hold() { return { this, reference() }; }

    // The dictionary without its lock, for notifications and for functions that take the lock themselves. An object that was
    // freed meanwhile has a new, empty one.
    OwnedDictionary reference() const;

    void clear();
    void clone(t_symbol* other);
    void set(t_symbol* selector, kiv::Atoms atoms);      // "set" or "replace", which makes the dictionaries on the way
    void append(t_symbol* selector, kiv::Atoms atoms);
    void remove(t_symbol* selector, kiv::Atoms atoms);
    bool contains(const t_atom& path);
    void pull_from_coll(t_symbol* coll);
    void push_to_coll(t_symbol* coll);

    // Files of JSON, or of YAML when their names say so. An empty name lets the user choose one.
    int32_t read(t_symbol* file);
    int32_t write(t_symbol* file);
    void read_by_message(kiv::Optional<t_symbol*> file)
    {
        if (read(file) == 0)
            stored();
    }
    void write_by_message(kiv::Optional<t_symbol*> file);

    std::vector<t_symbol*> keys(bool is_sorted);

    // Editing the contents as text in a window, and the messages that the window sends.
    void edit();
    void editor_closes(const char* question, int16_t* answer);
    int32_t editor_saves(t_handle text, int32_t length, const char* name, t_pathid path);
    void editor_closed(t_handle text, int32_t length, t_object* closed);
    void editor_syntax(t_symbol** syntax, t_object*);
    // Tells the patchers that have the contents embedded, and so in their documents.
    void tell_documents(void (*function)(t_jpatcher*) = jpatcher_dirty_propagate);
    void stored();      // by a message, which may be a change of these documents

    t_object* editor = nullptr;                    // while it is open
    std::atomic<bool> has_given_name = false;      // by its attribute, not by the text that made it

protected:
    // The key with which a message begins: a word, or a whole number. Nothing, with an error, when it has none.
    std::optional<t_atom> take_key(t_symbol* message, kiv::Atoms atoms);
    void take_typed_text();

private:
    void take(OwnedDictionary d, t_symbol* new_name);
    bool brings_entries();
    bool is_embedded_elsewhere();
    void replace_entries(t_dictionary* d);
    std::string place_of_file();
    bool take_text(const std::string& text, char* reason);
    bool take_text_or_tell(const std::string& text);
    void mark_editor();
    void end_editing();
    OwnedDictionary change(bool creates, kiv::Atoms atoms);
    bool find_coll(t_symbol* coll, struct t_coll_data*& data);
    void ask_and_write() { write_chosen(); }
    int32_t write_chosen();      // by the user
    int32_t write_named(t_symbol* file, const OwnedDictionary& contents);
    int32_t write_to(char* name, t_pathid path, uint32_t type, const OwnedDictionary& contents);

    mutable CriticalRegion m_lock;      // for the two that change together
    t_symbol* m_name = nullptr;
    OwnedDictionary m_dictionary;
    t_symbol* m_file = sym::empty;      // that the box's text names
    size_t m_saved_entries = 0;         // a hash of those that came with the box; 0 for none
    std::string m_settled_text;         // of the editor, as the dictionary has it or had it
    kiv::HeldWrites<t_dict, OwnedDictionary> m_writes { this, &t_dict::write_named };
};

std::string json_of(t_dictionary* d);

bool is_chosen(const t_symbol* name);      // not drawn for an object that got none

// The names of all dictionaries, without those that nobody chose unless all are wanted.
std::vector<t_symbol*> dictionary_names(bool all);

// Gives a file its type by its name, and its name the suffix of its type. A type of 0 is not settled yet.
void dictfile_fixname(char* name, uint32_t* type);

void dict_initclass();
