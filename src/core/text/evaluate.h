// Message text put to use: run as messages to the objects that it names, or with its "#1" and "$1" replaced. In a span of
// arguments "$1" is the second atom; the first is what "$0" becomes at the beginning of a longer name.
#pragma once

#include <kiv/atom.h>

#include <array>
#include <span>

// What a patcher or a message gets for arguments: a number that nobody else has, nine atoms, and 0 for what is missing.
std::array<t_atom, 10> argpad(std::span<const t_atom> arguments);

// Send the messages and answer what the last one did. They work on a copy, since a message may change or free the text that
// it stands in. Without a receiver the first atom names it. The second is for binbufs, which complain in other words, take
// at most 4096 atoms a message and do not know "#f1".
//
// On another thread than the main one they send the messages up to the first that only that one can answer, such as one to a
// patcher. The main thread then goes on with the text from there, so the messages keep their order, and names in it may be new.
t_word atoms_eval(std::span<const t_atom> text, std::span<const t_atom> arguments, void* receiver);
t_word binbuf_eval_atoms(std::span<const t_atom> text, std::span<const t_atom> arguments, void* receiver);

// Replaces "#1" or what begins with it (the marker may also be "$") by an argument; here "#0" is the first. Without such an
// argument it becomes 0, or "#1" again when that is to be kept. A string that was replaced is freed unless it is kept.
// Answers whether the atom has changed.
bool atom_substpoundarg(t_atom& atom, std::span<const t_atom> arguments, char marker, bool keep_unmatched, bool keep_object);
