// What the system does beneath the other headers' functions, for code that must do it step by step. A plug-in seldom needs any
// of this.
#pragma once

#include <kiv/outlet.h>

// A pool of one's own: blocks are cut at `bump`, and a freed one joins the list of its class, linked through its first word.
typedef struct t_sysmem_pool {
    char* bump;
    void* first_chunk;      // as it was allocated; `bump` began at the next multiple of the granularity
    char* chunk_end;
    char* low_water;      // when `bump` has passed this, a reserve should be there
    void* reserve;
    void** free_lists;
    int32_t chunk_size;
    int32_t granularity;
    int32_t class_count;
    int32_t oversize_mask;      // a size with one of these bits is too large for the pool
    int32_t bytes_got;
    int32_t bytes_freed;
    int32_t shift;      // a rounded size, shifted by it, is the number of its class
} t_sysmem_pool;

typedef struct t_msg_stack t_msg_stack;

KIV_BEGIN

// ---- memory: the system's own pool ----------------------------------------------------------------------------------
// A block has room for `size` bytes. Any function that frees blocks takes it back.
void* sysmem_pool_alloc(int32_t size) noexcept;
void sysmem_pool_free(int32_t size, void* block) noexcept;
void sysmem_pool_idle(void) noexcept;                          // keeps a chunk ready, so that no allocation has to wait for one
void freebytes_sized(void* block, int32_t size) noexcept;      // keeps the block when the size is 0
t_sysmem_pool* sysmem_pool_new(int32_t granularity, int32_t chunk_size, int32_t class_count, int32_t shift) noexcept;

// ---- classes and objects --------------------------------------------------------------------------------------------
t_messlist* class_lookupmess(t_class* c, t_symbol* selector) noexcept;      // only what the class was given; else null

// Gives x a table, which is freed with it; null takes the present one away, and it is the caller's. -1 when x can have none, or
// when it has another one and its class doesn't keep it in a field (class_obexoffset_set).
int32_t object_obex_set(void* x, t_hashtab* obex) noexcept;

// What the loader does around a plug-in's main, for a class that is described anywhere else: the functions of classic.h speak of
// it in between. `entry` gets the constructor; all are null for a class without one. The second call registers the class and
// stores what newobject takes. It answers null for a class that was refused.
void classic_class_begin(t_messlist* entry, t_symbol* class_name, int16_t path, t_symbol* file_name) noexcept;
t_class* classic_class_finish(t_messlist** ident) noexcept;
void addmess_sym(t_method function, t_symbol* selector, ...) noexcept;
void class_aliasfromfilename(const char* file_name, const char* class_name) noexcept;      // unless the two are the same

// ---- cords ----------------------------------------------------------------------------------------------------------
// Enters an outlet among those whose cords end at an inlet, or without a connection takes it out. outlet_add does so itself.
void inlet_notify(t_inlet* i, t_outlet* o, const void* connection) noexcept;
void* proxy_alloc(void* owner, int32_t number, int32_t* slot) noexcept;      // a proxy without an inlet

// A send that finds too little stack silences its thread, and then the patcher, until the user has dismissed the message.
void outlet_stackoverflow(void* x) noexcept;      // silences the patcher around x
int32_t object_overflowmarked(void* x) noexcept;
void outlet_guard_free(void) noexcept;      // the thread's next send measures the stack again

// ---- messages on their way, while the message debugger traces them --------------------------------------------------
t_msg_stack* msg_stack_get(void) noexcept;         // this thread's
int32_t msg_stack_isactive(void) noexcept;         // 1 while a traced message is on its way on this thread
int32_t msg_stack_contains(void* x) noexcept;      // 1 when it comes from x or has reached it
void msg_stack_push(const t_atom* argv, int32_t argc, t_msg_stack* stack, t_outlet* o, t_symbol* selector) noexcept;
void msg_stack_deliver(t_msg_stack* stack, const void* connection) noexcept;      // halts where the user wants to look
void msg_stack_pop(t_msg_stack* stack) noexcept;
void msg_stack_popall(t_msg_stack* stack) noexcept;
void msg_stack_break(t_msg_stack* stack) noexcept;      // halts now, until the user goes on
void debugger_resume(void) noexcept;                    // lets the halted message run to its end, after which tracing is off
void debugger_idletimeout(void) noexcept;               // does nothing

// ---- the program's end ----------------------------------------------------------------------------------------------
void quittask_runall(void) noexcept;      // and forgets the tasks, also those that a task installs

KIV_END
