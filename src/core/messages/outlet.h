// Outlets, inlets and the connections between them. Sends take no lock: an outlet's connections stand in a block that is
// never changed where a send may be reading. A new connection is written behind the last one, any other change makes a new
// block, and the old one is given back by the collector. Where hundreds of cords leave an outlet one by one, a new block for
// each would cost too much: they are marked as removed, and every send looks at the marks until the next rest.
//
// Changes hold the run lock of the sender's scheduler, and a lock of their own, since a receiver may end on any thread. An
// outlet or inlet that was freed has no connections and stays readable until every thread has been at rest, so a send
// through it does nothing.
#pragma once

#include <kiv/outlet.h>

#include <atomic>
#include <vector>

struct Monitor {
    t_symbol* key;
    t_object* object;
};

struct Connection {
    t_object* receiver;      // an object, for its leftmost inlet, or one of its inlets
    t_method method;         // what an outlet with a type calls; else null
    uint32_t flags;          // 1: monitored, 2: the message debugger stops here
    char is_removed;         // for the next two
    const std::vector<Monitor>* monitors;

    bool is_there() const { return !__atomic_load_n(&is_removed, __ATOMIC_RELAXED); }
    void remove() { __atomic_store_n(&is_removed, 1, __ATOMIC_RELAXED); }
};

struct Connections {
    std::atomic<int32_t> count;
    int32_t capacity;
    t_symbol* type;       // the outlet's
    Connection at[];      // the last is served first
};

struct t_outlet : t_object {
    void closed();

    std::atomic<Connections*> connections;      // what sends read
    Connections* own;                           // the outlet's own block; differs from `connections` while it borrows another's
    t_object* owner;
    t_symbol* type;
    t_outlet* next;
    std::vector<t_outlet*> incoming;      // one entry for each cord that ends here
    t_inlet* relay;                       // whose messages it passes on; null for most
    bool is_thinning;                     // its connections may be marked as removed
    int32_t removed;                      // how many are marked
    int32_t x;                            // the outlet's position on its box
};

struct t_inlet : t_object {
    void closed();

    std::atomic<t_object*> receiver;      // may be changed while another thread sends: whoever delivers reads it once
    t_object* owner;
    t_symbol* type;
    t_messlist* entry;      // the receiver's method for a typed inlet, or null
    t_inlet* next;
    std::vector<t_outlet*> incoming;      // one entry for each cord
    int32_t x;
};

bool is_outlet(const void* x);
bool is_inlet(const void* x);
t_object* owner_of_receiver(t_object* receiver);      // the object itself, or whose inlet or outlet it is

int32_t outlet_index(const t_outlet* o);      // in its owner's list
t_object* outlet_first_receiver(const t_outlet* o);

// Makes `o` send to the receivers of `from`. Returns its former connections, which the caller restores later.
Connections* lend_connections(t_outlet* o, const t_outlet* from);
void take_back_connections(t_outlet* o, Connections* before);

// Sends x a message, during which its outlets send to the receivers of the outlets from `lent` up to `end`.
void object_mess_withoutlets(t_object* x, t_outlet* lent, const t_outlet* end, t_symbol* selector, int32_t argc, t_atom* argv);

// Puts an outlet's connections in another order: the first is served first. Comparing must connect nothing.
void outlet_sort(t_outlet* o, bool (*comes_before)(t_object* a, t_object* b));

// Tells the patcher to take the cords of an outlet or inlet that its owner deletes.
void free_cords(t_object* owner, t_object* end);

// Ends all cords that leave or enter an object, and its inlets and outlets.
void end_connections(t_object* x);

void set_up_outlets();
void set_up_inlets();
void set_up_proxies();

// Not 0 while a send must look around before it delivers: a thread is unwinding from an overflow or a patcher is silenced,
// a cord is monitored, connections are marked as removed, a box's messages are held, or messages are traced.
extern std::atomic<uint32_t> attention;
