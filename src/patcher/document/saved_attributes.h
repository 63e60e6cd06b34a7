// What documents, the clipboard and the undo history keep of an object is said by marks on its attributes: "save", or one of those
// below. One that names a file also bears the mark "file". What bears none is lost when the object is made again, unless the object
// writes it itself ("jsave", "appendtodictionary").
#pragma once

#include <kiv/dictionary.h>

#include <vector>

std::vector<t_attribute*> shared_attributes_of(t_object* x);      // those of its class, or the object's own copies of them
std::vector<t_attribute*> own_attributes_of(t_object* x);         // those that its class doesn't have

// A document moves together with the files beside it. So the full name of one is saved from the patcher's folder on, as long as that
// leads to it; any other text stays as it is.
t_symbol* name_to_save(t_object* x, t_symbol* name);

// Writes those of the attributes that bear the mark, each under its own name: where it differs from its default, or also where it
// doesn't. One that was frozen is written as it was then.
void write_marked(
    t_object* x, const std::vector<t_attribute*>& attributes, t_symbol* mark, t_dictionary* d, bool also_defaults = false);
