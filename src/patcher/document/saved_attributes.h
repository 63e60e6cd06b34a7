// What documents, the clipboard and the undo history keep of an object is said by marks on its attributes: "save", or one of those
// below. What bears none is lost when the object is made again, unless the object writes it itself ("jsave", "appendtodictionary").
#pragma once

#include <kiv/dictionary.h>
#include <kiv/jbox.h>

#include <span>
#include <vector>

#include "core/containers/dictionary.h"

std::vector<t_attribute*> shared_attributes_of(t_object* x);      // those of its class, or the object's own copies of them
std::vector<t_attribute*> own_attributes_of(t_object* x);         // those that its class doesn't have

bool same_value(const t_atom& a, const t_atom& b);      // an integer and a float may be the same

// Writes those of the attributes that bear the mark, each under its own name: where it differs from its default, or also where it
// doesn't. One that was frozen is written as it was then.
void write_marked(
    t_object* x, const std::vector<t_attribute*>& attributes, t_symbol* mark, t_dictionary* d, bool also_defaults = false);

// Notes what "@name" among the words of an object box gave the new object. Documents have it in the text.
void note_typed_values(t_jbox* b, t_object* x, std::span<const t_atom> words);

// What was kept with the box under this key, which is the caller's now; null when there is nothing.
OwnedDictionary take_from_extra(t_jbox* b, t_symbol* key);

void append_part(
    t_dictionary* d, t_symbol* key, t_dictionary* part);      // takes the part over, which is left out when it is empty
