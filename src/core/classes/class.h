// The class record behind t_class, and how a message finds its method. Classes are written on the main thread; any thread
// may look a selector up meanwhile, without a lock.
#pragma once

#include <kiv/hashtab.h>

#include <atomic>
#include <cstdarg>
#include <memory>
#include <vector>

struct Class;

// What outlets call without looking anything up: for each class the method itself, or a function that converts, spreads a
// list over the inlets, or says that the message is not understood.
struct DirectMethods {
    t_method bang;
    t_method int_;
    t_method float_;
    t_method list;
};

enum : uint32_t { KIND_OBEX = 0x6f626578 };      // "obex"; any other kind is the older interface's

// A class's selectors and their entries. Objects point at a fixed address in it, so the list may grow while they live. At
// that address lies the array that plug-ins walk, with the direct methods in front.
class MessageList {
public:
    MessageList(Class* owner, uint32_t kind);
    ~MessageList();

    t_messlist* find(t_symbol* selector) const;
    void add(const t_messlist& entry);                                  // takes the place of an entry with the same selector
    void set_outlet_method(t_symbol* selector, t_method function);      // until the entry is replaced

    t_messlist* place() { return m_place.entries; }
    const std::vector<t_messlist*>& entries() const { return m_entries; }      // "classname" first

private:
    struct Slots;

    static t_method* direct_method(DirectMethods& methods, t_symbol* selector);
    void refresh_direct_methods();
    void enter(t_messlist* entry);

    struct {
        DirectMethods direct;
        t_messlist header;
        t_messlist entries[2];
    } m_place;
    DirectMethods m_outlet_methods {};
    std::atomic<Slots*> m_slots = nullptr;
    std::vector<t_messlist*> m_entries;
    std::vector<std::unique_ptr<t_messlist>> m_storage;      // also entries replaced, which somebody may be calling
    std::vector<std::unique_ptr<Slots>> m_all_slots;
};

struct Class : t_class {
    t_symbol* file_name;
    t_messlist create;            // selector: the class's name
    void (*free)(void* x);        // a plain C class's; null when it has none of its own
    void (*closed)(void* x);      // a C++ class's (kiv/box.h)
    void (*destroy)(void* x);
    t_method menu;
    size_t size;
    int32_t obex_offset;      // above 0: the extra data's address is also written there; below: it has none
    bool is_old_style;        // the system's own small objects, which carry nothing extra
    bool has_no_first_inlet;
    bool is_kept_for_senders;      // freed ones stay readable until no send can hold them; boxes always do
    MessageList* messages;         // the list and the tables below are shared with copies of the class
    t_hashtab* attributes;
    t_hashtab* extras;
    Class* superclass;
    t_method attribute_target;      // its "attr_gettarget", once it was asked for; method_false: it has none
    bool is_registered;
};

inline Class* class_of(const t_object* x) { return reinterpret_cast<Class*>(x->messages[-1].selector); }
inline uint32_t kind_of(const t_object* x) { return *reinterpret_cast<const uint32_t*>(x->messages[-1].types); }
inline const DirectMethods& direct_methods(const t_object* x)
{
    return reinterpret_cast<const DirectMethods*>(x->messages - 1)[-1];
}

inline Class* real(t_class* c) { return static_cast<Class*>(c); }
inline const Class* real(const t_class* c) { return static_cast<const Class*>(c); }

// Builds an entry from the argument types that a caller listed, up to their 0. Types beyond the limit are ignored, with an
// error message when the caller is named.
t_messlist read_entry(t_symbol* selector, t_method function, va_list types, int most, const char* who = nullptr);

// Names of classes; a null namespace is "nobox". A name is also found with the suffix of plug-in files behind it.
t_class* class_namespace_lookup(t_symbol* name, t_symbol* name_space);
t_class* class_namespace_lookup_nocase(t_symbol* name, t_symbol* name_space);
int32_t class_namespace_register(t_symbol* name_space, t_class* c);
void class_namespace_remove(t_class* c);
std::vector<t_class*> classes_in_namespace(t_symbol* name_space);      // each once, under the name that it has itself
bool class_isexternal(t_symbol* name);
void make_box_class(t_class* c);      // what registering in "box" adds to a class

// The class tables come first, then the method objects; until these exist, methods are only entries.
bool make_class_namespaces();
void make_method_objects();
