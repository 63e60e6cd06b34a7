// Under which name a class is documented, and which of an object's messages belong in a menu or on a reference page.
#pragma once

#include <kiv/class.h>
#include <kiv/linklist.h>
#include <kiv/refpage.h>

#include <vector>

t_symbol* object_refpage_getdocname(t_symbol* class_name);      // its help name if it has one: "plus" for "+"
t_symbol* object_refpage_getspecialname(t_object* x);           // the page of a group that the object belongs to, or null

// Whether a message is the system's business and not the user's. The strict test also hides those that every box answers.
bool object_refpage_message_ishidden(const t_messlist* entry, t_object* x, bool is_strict);

enum : int32_t {
    REFPAGE_STRICT = 0x1,
    REFPAGE_VIDEO_RULES = 0x2,      // the flags from REFPAGE_KEEP_STATE on count only with this one
    REFPAGE_EVENTS = 0x4,           // also the mouse, drops, and what only code sends but is marked "documentable"
    REFPAGE_KEEP_STATE = 0x8,       // "getstate" and its kin, which are special
    REFPAGE_SPECIAL_GRAPHICS = 0x10,
    REFPAGE_SPECIAL_CLEAR_AND_BANG = 0x20,
    REFPAGE_KEEP_GRAPHICS = 0x40,
    REFPAGE_KEEP_CLEAR_AND_BANG = 0x80,
    REFPAGE_ONLY_SPECIAL = 0x100
};

// Appends the entries that the flags select to the list, which is made when the first one is, and owns none of them. The walk
// ends at an entry without a selector, and leaves out the last of the `count` entries. Answers -1 when an argument is missing.
int32_t object_refpage_collectmethods(
    t_class* c, t_object* x, t_messlist* const* entries, int32_t count, int32_t flags, t_linklist** list);

// 1 when a goes before b: "bang", "int", "float", "list" and "anything", then the others by their names.
t_word object_refpage_compareselectors(void* entry_a, void* entry_b);

// What the flags select among all messages of the object's class, in the order of object_refpage_compareselectors.
std::vector<t_messlist*> documented_messages(t_object* x, int32_t flags);

void object_refpage_init();
void object_refpage_shutdown();      // also has the kiv object forget its jargon
