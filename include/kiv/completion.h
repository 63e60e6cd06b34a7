// Completion while the text of a box is typed. A box that wants it answers "autocompletion" with a source: an object of its own
// that is sent the messages below with bare words (ATOM_CANT), on the main thread. A source may leave any of them out.
//
//     "tokenmode"             (const char* text, char** token) answers a COMPLETE_… mode; the token is what is being typed
//     "autocompletion_query"  (const char* word, int32_t section, int32_t* count, const char*** names, int32_t** extras)
//     "getnametextandicon"    (const char* name, int32_t extra, char** text, t_jsurface** icon)
//     "getdescription"        (t_symbol* name, int32_t extra, char** markup)
//     "replacenametext"       (const char* name, const char* text, int32_t caret, char** new_text, int32_t* start, int32_t* end)
//     "getargumentinfo"       (t_symbol* class_name, int32_t* count, t_completion_argument** arguments)
//     "getattributeinfo"      (t_symbol* class_name, int32_t* count, t_completion_attribute** attributes)
//
// Texts and arrays that are handed out are blocks of sysmem_newptr, which the caller frees. The texts inside the arrays and the
// icon stay the source's. Positions count characters, and an extra is whatever the source wants to get back with a name.
#pragma once

#include <kiv/object.h>

enum { COMPLETE_NAME, COMPLETE_ARGUMENTS, COMPLETE_ATTRIBUTES };
enum { COMPLETION_BEGINNINGS, COMPLETION_NAMES, COMPLETION_DESCRIPTIONS };      // the sections: where the word was found

typedef struct t_completion_argument {
    const char* name;
    const char* type;             // may be null
    const char* description;      // markup; may be null
    int32_t optional;
} t_completion_argument;

typedef struct t_completion_attribute {
    const char* name;
    const char* type;      // may be null, as may the next two
    const char* label;
    const char* description;
    int32_t count;      // of its values
} t_completion_attribute;
