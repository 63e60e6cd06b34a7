// The text of a string object lies in a block of the interface's memory, since such blocks are handed in and out.
// Either there is no block, and the size is 0, or the text ends within the block's size.
#pragma once

#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/string.h>

struct t_string : kiv::Object {
    static t_string* create(const char* text) { return string_new(text); }
    void closed() { take(nullptr, 0); }

    const char* c_str() const { return text ? text : ""; }
    void take(char* block, int32_t block_size);      // the block becomes the string's text
    bool copy(const char* from, size_t length);      // false, and no text any more, when memory is out

    int32_t getvalueof(int32_t* argc, t_atom** argv);
    int32_t setvalueof(int32_t argc, t_atom* argv);
    int32_t getvaluetext(int32_t* capacity, char** buffer);
    void setvaluetext(const char* from);
    t_string* clone() { return string_new(text); }
    void setptr(char* block);
    int32_t serialize(t_handle* handle);
    int32_t deserialize(int32_t length, const char* data);

    char* text = nullptr;
    int32_t size = 0;
};

// Turns an atom that holds a string into the symbol of its text, and frees the string unless it is another's. False for any
// other atom.
bool atom_stringtosym(t_atom& atom, bool is_owned = true);

void string_initclass();
