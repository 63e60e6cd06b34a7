// Outlets and inlets, the two ends of a patch cord. A send calls every receiver at once, on the calling thread, the one
// connected last first. It takes no lock and allocates nothing, so real-time threads send too. During a send anything may
// be freed, also the sender: it may go on reading its own fields until its method returns.
#pragma once

#include <kiv/object.h>

KIV_BEGIN

// The outlet made last is the leftmost; an appended one is the rightmost. The type names the only message it sends, or is null.
t_outlet* outlet_new(void* owner, const char* type) noexcept;
t_outlet* outlet_alloc(void* owner, t_symbol* type) noexcept;
t_outlet* outlet_append(void* owner, t_symbol* unused, t_symbol* type) noexcept;
t_outlet* outlet_nth(void* x, int32_t index) noexcept;
int32_t outlet_count(void* x) noexcept;
void outlet_delete(t_outlet* o) noexcept;

// The sending functions answer 0 when the outlet is silenced.
t_word outlet_bang(t_outlet* o) noexcept;
t_word outlet_int(t_outlet* o, int32_t value) noexcept;
t_word outlet_float(t_outlet* o, double value) noexcept;
t_word outlet_list(t_outlet* o, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
t_word outlet_anything(t_outlet* o, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
t_word outlet_atoms(t_outlet* o, int32_t argc, t_atom* argv) noexcept;      // as the message that the atoms form
t_word outlet_sendselector(t_outlet* o, t_symbol* selector) noexcept;

// Sends a message; while a receiver handles it, the receiver's output goes to the outlet `lent` and those after it.
t_word outlet_grabsend(t_outlet* o, t_outlet* lent, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
t_word outlet_grabchain(t_outlet* o, t_outlet* lent, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;

// A receiver is an object, for its leftmost inlet, or one of its inlets.
int32_t outlet_add(t_outlet* o, void* receiver) noexcept;      // 0 when connected
void outlet_rm(t_outlet* o, void* receiver) noexcept;
int32_t outlet_canadd(t_outlet* o, void* receiver) noexcept;
int32_t outlet_isconnectedto(void* x, t_outlet* o) noexcept;
void outlet_notify(t_outlet* o) noexcept;
void outlet_msg(t_outlet* o, t_symbol* class_name, t_symbol* selector, t_word a, t_word b) noexcept;
int32_t chainapply(t_outlet* o, void* receiver, int16_t (*function)(t_outlet* o, void* receiver)) noexcept;
void outlet_addmonitor(t_outlet* o, void* monitor, void* receiver, t_symbol* key, int32_t flags) noexcept;
void outlet_removemonitor(t_outlet* o, void* receiver, t_symbol* key, int32_t flags) noexcept;

// What an object without a method for lists does with one: the first atom is its own, the others go to its inlets.
void stdlist(void* x, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
// A "float" method for classes that only know "int".
t_word intmethod_fromfloat(void* x, double value) noexcept;

// Inlet 0 is the object itself. The inlet made last is inlet 1; an appended one is the rightmost.
t_inlet* inlet_new(void* owner, const char* message) noexcept;
t_inlet* inlet_alloc(t_symbol* selector, void* owner, void* receiver, t_symbol* type) noexcept;
t_inlet* inlet_append(void* owner, void* receiver, t_symbol* type, t_symbol* selector) noexcept;
t_inlet* inlet4(void* owner, void* receiver, const char* accepted, const char* selector) noexcept;
t_inlet* intin(void* owner, int32_t index) noexcept;        // calls "in1" to "in9"
t_inlet* floatin(void* owner, int32_t index) noexcept;      // calls "ft1" to "ft9"
void* inlet_to(t_inlet* i, void* receiver) noexcept;
void* inlet_nth(void* x, int32_t index) noexcept;
int32_t inlet_count(void* x) noexcept;
void inlet_delete(t_inlet* i) noexcept;

// A proxy passes what enters an inlet on to the object's own methods, which ask proxy_getinlet where it came in.
void* proxy_new(void* owner, int32_t number, int32_t* slot) noexcept;
void* proxy_append(void* owner, int32_t number, int32_t* slot) noexcept;
void* proxy_new_forinlet(void* owner, int32_t number, int32_t* slot, t_inlet* i) noexcept;
int32_t proxy_getinlet(void* x) noexcept;
t_inlet* proxy_getinletptr(void* proxy) noexcept;
void proxy_setinletptr(void* proxy, t_inlet* i) noexcept;
void proxy_delete(void* proxy) noexcept;

KIV_END
