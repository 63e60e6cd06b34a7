// Hash tables from words to words: as a rule from symbols to objects, which the table then owns (the flags of linklist.h
// say otherwise). They are walked in the same order in every run. Objects attached to a table hear of its changes.
#pragma once

#include <kiv/linklist.h>

typedef struct t_hashtab_entry {
    t_object ob;
    t_symbol* key;
    t_object* value;
    int32_t flags;
    t_hashtab* table;
} t_hashtab_entry;

typedef t_word (*t_hashtab_function)(t_hashtab_entry* entry, void* argument);
typedef t_word (*t_hashtab_compare)(t_hashtab_entry* a, t_hashtab_entry* b);

KIV_BEGIN

t_hashtab* hashtab_new(int32_t slots) noexcept;      // 0 for the usual number; it grows by itself
int32_t hashtab_chuck(t_hashtab* x) noexcept;        // frees the table, no value
int32_t hashtab_clear(t_hashtab* x) noexcept;

int32_t hashtab_store(t_hashtab* x, void* key, void* value) noexcept;
int32_t hashtab_storeflags(t_hashtab* x, void* key, void* value, int32_t flags) noexcept;
int32_t hashtab_store_safe(t_hashtab* x, void* key, void* value) noexcept;      // leaves an old value alone
int32_t hashtab_storesym(t_hashtab* x, void* key, t_symbol* value) noexcept;
int32_t hashtab_storelong(t_hashtab* x, void* key, int32_t value) noexcept;

int32_t hashtab_lookup(t_hashtab* x, void* key, void* value) noexcept;      // writes a whole word, null when there is none
int32_t hashtab_lookupsym(t_hashtab* x, void* key, t_symbol** value) noexcept;
int32_t hashtab_lookuplong(t_hashtab* x, void* key, int32_t* value) noexcept;
int32_t hashtab_lookupflags(t_hashtab* x, void* key, void* value, int32_t* flags) noexcept;
int32_t hashtab_lookupentry(t_hashtab* x, void* key, t_hashtab_entry** entry) noexcept;
int32_t hashtab_keyflags(t_hashtab* x, void* key, int32_t flags) noexcept;
int32_t hashtab_getkeyflags(t_hashtab* x, void* key) noexcept;

int32_t hashtab_delete(t_hashtab* x, void* key) noexcept;
int32_t hashtab_chuckkey(t_hashtab* x, void* key) noexcept;      // the value stays

int32_t hashtab_getsize(t_hashtab* x) noexcept;
int32_t hashtab_getkeys(t_hashtab* x, int32_t* count, t_symbol*** keys) noexcept;
int32_t hashtab_funall(t_hashtab* x, t_hashtab_function function, void* argument) noexcept;
int32_t hashtab_funall_sorted(t_hashtab* x, t_hashtab_function function, void* argument, t_hashtab_compare compare) noexcept;
int32_t hashtab_objfunall(t_hashtab* x, t_linklist_function function, void* argument) noexcept;
int32_t hashtab_findfirst(t_hashtab* x, void* value, t_linklist_function test, void* argument) noexcept;
int32_t hashtab_methodall_imp(
    t_hashtab* x, t_symbol* selector, t_word, t_word, t_word, t_word, t_word, t_word, t_word, t_word) noexcept;
#ifndef __cplusplus
int32_t hashtab_methodall(t_hashtab* x, t_symbol* selector, ...);
#endif
t_linklist* hashtab_tolinklist(t_hashtab* x, t_linklist* list) noexcept;

void hashtab_readonly(t_hashtab* x, int32_t flag) noexcept;
void hashtab_flags(t_hashtab* x, int32_t flags) noexcept;
int32_t hashtab_getflags(t_hashtab* x) noexcept;
void hashtab_print(t_hashtab* x) noexcept;

KIV_END

#ifdef __cplusplus
template<class... Args> int32_t hashtab_methodall(t_hashtab* x, t_symbol* selector, Args... args)
{
    return kiv::call_with_words<hashtab_methodall_imp>(x, selector, args...);
}
#endif
