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

// A setting of the box's value, such as the name of a parameter: what the box's own document says of it, also with "#1".
std::vector<t_atom> setting_in_file(t_jbox* b, t_symbol* setting);

// The document around an abstraction has given the setting another value, which the abstraction's file doesn't take over.
void set_from_outside(t_jbox* b, t_symbol* setting, const t_atom& in_file, const t_atom& present);

// Gives the object in a box the saved settings of its attributes, such as the range of a parameter.
void take_saved_settings(t_jbox* b, t_dictionary* d);
