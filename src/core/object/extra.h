// What an object carries besides its own fields, made when it is first needed: its references, its patcher, box and
// scheduler, the name it is registered under, who is attached to it, and whatever else stands with it under a name.
#pragma once

#include <kiv/hashtab.h>

#include <atomic>
#include <vector>

struct Registration;
struct t_qelem;
struct t_clock;
struct t_itmclock;

struct Extra {
    enum Flag : uint32_t {
        ATTACHED_TO_ITSELF = 0x1,
        REGISTERED = 0x2,
        HAS_CLIENTS = 0x4,
        OWNS_CLOCKS = 0x10,
        OWNS_QUEUE_ELEMENTS = 0x20,
        SUBSCRIBES = 0x40,
        DYING = 0x80
    };

    std::atomic<int32_t> references = 1;
    std::atomic<uint32_t> flags = 0;
    std::atomic<int32_t> keepers = 0;            // works that go on with the object, whoever frees it (KeptObject in object.h)
    std::atomic<int32_t> held_messages = 0;      // how many calls other threads' messages wait for (held_messages.h)
    std::atomic<t_method> notify = nullptr;      // null: not looked up; method_false: there is none
    std::atomic<t_hashtab*> attributes = nullptr;
    std::atomic<t_object*> patcher = nullptr;
    std::atomic<t_object*> box = nullptr;
    std::atomic<t_object*> time = nullptr;
    std::atomic<t_object*> scheduler = nullptr;
    std::atomic<t_hashtab*> table = nullptr;      // everything under other names

    Registration* registration = nullptr;      // this and the next belong to the registry and its lock
    std::vector<t_object*> attached_to;
    std::vector<t_outlet*> incoming;      // whose cords enter the leftmost inlet; one entry for each cord

    t_clock* clocks = nullptr;                   // the first that the object owns, its first transport event and its first
    t_itmclock* transport_events = nullptr;      // queue element: src/system looks after them
    t_qelem* queue_elements = nullptr;

    // The slot of a key that is asked for all the time, or null.
    std::atomic<t_object*>* quick_slot(t_symbol* key);
};

Extra* extra_of(const void* x);               // null when the object has none, also for a word that is no object
Extra* make_extra(void* x);                   // null only when the object can have none
t_object* patcher_around(const void* x);      // or the one that a view shows; null when there is none
uint32_t extra_flags(const void* x);
void set_extra_flags(void* x, uint32_t flags);
void clear_extra_flags(void* x, uint32_t flags);

// The table that an object has under this name, made when it is missing; null only when there can be none. The flags are those of its
// values.
t_hashtab* table_in_extra(void* x, t_symbol* key, int32_t flags = 0);

// Frees the extra data's contents and detaches the object from everything. The caller frees the record itself.
void release_extra(t_object* x, Extra* extra);

// Marks an object whose last reference went; false when it was dying already.
bool begin_dying(t_object* x);
bool is_dying(const t_object* x);
