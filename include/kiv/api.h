// The base of every header of the plug-in interface: how functions are declared, the word that any argument travels in, and
// the records that all headers share. The interface is plain C; what C++ adds to it stands behind __cplusplus.
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
#define KIV_BEGIN                                                                                                                \
    _Pragma("GCC visibility push(default)") extern "C"                                                                           \
    {
#define KIV_END                                                                                                                  \
    }                                                                                                                            \
    _Pragma("GCC visibility pop")
#else
#define KIV_BEGIN
#define KIV_END
#define noexcept
#endif

// Marks a function that formats like printf: the compiler checks the arguments behind `text` against the format.
#define KIV_FORMAT(text, first) __attribute__((format(printf, text, first)))

// An argument of a message that goes by its bare value: an integer, an address, a symbol. In C each one is cast to it.
typedef intptr_t t_word;

// Any function; its real type is known to the message entry that names it.
typedef void (*t_method)(void);

typedef struct t_symbol t_symbol;
typedef struct t_atom t_atom;
typedef struct t_object t_object;
typedef struct t_class t_class;
typedef struct t_messlist t_messlist;
typedef struct t_outlet t_outlet;
typedef struct t_inlet t_inlet;
typedef struct t_attribute t_attribute;
typedef struct t_linklist t_linklist;
typedef struct t_hashtab t_hashtab;
typedef struct t_dictionary t_dictionary;
typedef struct t_atomarray t_atomarray;
typedef struct t_string t_string;
typedef struct t_scheduler t_scheduler;
typedef struct t_critical_region* t_critical;

// Where a plug-in begins: it defines this function, which is called once, when its file was loaded, and makes its classes.
#ifdef __cplusplus
extern "C"
#endif
    __attribute__((visibility("default"))) int
    kiv_main(void* module) __asm__("main");
