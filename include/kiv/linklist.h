// Linked lists of objects, blocks or plain data, each with a lock of its own. While a walk calls your function the list is
// unlocked and may change; searching, sorting and sorted inserting call you with the lock held.
#pragma once

#include <kiv/object.h>

// Who owns an element. Without a flag it is an object that the container frees. Hash tables use the same flags.
enum {
    OBJPTR_KEEP = 1,           // never freed
    OBJPTR_DATA = 2,           // plain data: never freed, gets no messages
    OBJPTR_MEMORY = 4,         // a memory block
    OBJPTR_SILENT = 0x100      // hash tables only: nobody is notified
};

typedef struct t_linklist_node t_linklist_node;
typedef t_word (*t_linklist_function)(void* element, void* argument);
typedef t_word (*t_linklist_compare)(void* a, void* b);      // nonzero when a may stand before b

KIV_BEGIN

t_linklist* linklist_new(void) noexcept;
int32_t linklist_chuck(t_linklist* x) noexcept;      // frees the list, no element
void linklist_clear(t_linklist* x) noexcept;

int32_t linklist_append(t_linklist* x, void* element) noexcept;      // the new count
int32_t linklist_insertindex(t_linklist* x, void* element, int32_t index) noexcept;
t_linklist_node* linklist_insertbeforeobjptr(t_linklist* x, void* element, void* reference) noexcept;
t_linklist_node* linklist_insertafterobjptr(t_linklist* x, void* element, void* reference) noexcept;
int32_t linklist_insert_sorted(t_linklist* x, void* element, t_linklist_compare compare) noexcept;

int32_t linklist_getsize(t_linklist* x) noexcept;
void* linklist_getindex(t_linklist* x, int32_t index) noexcept;
int32_t linklist_objptr2index(t_linklist* x, void* element) noexcept;
int32_t linklist_makearray(t_linklist* x, void** array, int32_t most) noexcept;
int32_t linklist_last(t_linklist* x, void* element) noexcept;      // last, next and prev write a whole word
int32_t linklist_next(t_linklist* x, void* element, void* next) noexcept;
int32_t linklist_prev(t_linklist* x, void* element, void* previous) noexcept;

t_word linklist_match(void* a, void* b) noexcept;
int32_t linklist_findfirst(t_linklist* x, void* element, t_linklist_function test, void* argument) noexcept;
void linklist_findall(t_linklist* x, t_linklist** found, t_linklist_function test, void* argument) noexcept;

t_word linklist_funall(t_linklist* x, t_linklist_function function, void* argument) noexcept;
t_word linklist_funall_break(t_linklist* x, t_linklist_function function, void* argument) noexcept;
t_word linklist_funindex(t_linklist* x, int32_t index, t_linklist_function function, void* argument) noexcept;
t_word linklist_methodall_imp(
    t_linklist* x, t_symbol* selector, t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word) noexcept;
t_word linklist_methodindex_imp(
    t_linklist* x, int32_t index, t_symbol* selector, t_word, t_word, t_word, t_word, t_word, t_word, t_word) noexcept;
#ifndef __cplusplus
t_word linklist_methodall(t_linklist* x, t_symbol* selector, ...);
t_word linklist_methodindex(t_linklist* x, int32_t index, t_symbol* selector, ...);
#endif
void linklist_prune(t_linklist* x, t_linklist_function test, void* argument, int32_t keep_elements) noexcept;

int32_t linklist_deleteindex(t_linklist* x, int32_t index) noexcept;
int32_t linklist_chuckindex(t_linklist* x, int32_t index) noexcept;
int32_t linklist_deleteobject(t_linklist* x, void* element) noexcept;
int32_t linklist_chuckobject(t_linklist* x, void* element) noexcept;
int32_t linklist_chuckptr(t_linklist* x, t_linklist_node* node) noexcept;
int32_t linklist_substitute(t_linklist* x, void* old_element, void* new_element) noexcept;

void linklist_sort(t_linklist* x, t_linklist_compare compare) noexcept;
void linklist_swap(t_linklist* x, int32_t i, int32_t j) noexcept;
void linklist_shuffle(t_linklist* x) noexcept;
void linklist_rotate(t_linklist* x, int32_t steps) noexcept;
void linklist_reverse(t_linklist* x) noexcept;
t_linklist_node* linklist_movebeforeobjptr(t_linklist* x, void* element, void* reference) noexcept;
t_linklist_node* linklist_moveafterobjptr(t_linklist* x, void* element, void* reference) noexcept;

void linklist_readonly(t_linklist* x, int32_t flag) noexcept;      // no locking any more: one thread only, or no changes
void linklist_flags(t_linklist* x, int32_t flags) noexcept;
int32_t linklist_getflags(t_linklist* x) noexcept;

KIV_END

#ifdef __cplusplus
template<class... Args> t_word linklist_methodall(t_linklist* x, t_symbol* selector, Args... args)
{
    return kiv::call_with_words<linklist_methodall_imp>(x, selector, args...);
}

template<class... Args> t_word linklist_methodindex(t_linklist* x, int32_t index, t_symbol* selector, Args... args)
{
    static_assert(sizeof...(Args) <= 7);
    t_word w[7] = { kiv::to_word(args)... };
    return linklist_methodindex_imp(x, index, selector, w[0], w[1], w[2], w[3], w[4], w[5], w[6]);
}
#endif
