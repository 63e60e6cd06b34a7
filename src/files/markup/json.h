// JSON text into dictionaries and back. An object is a dictionary, an array an atom array, a string a string object; a
// number is an integer when it is written as one that fits, else a float; true is 1, false and null are 0. Whoever may
// not include this layer makes an object of the class "jsonreader" or "jsonwriter" and sends it messages.
#pragma once

#include <kiv/atomarray.h>
#include <kiv/box.h>
#include <kiv/dictionary.h>

#include <string>

struct t_jsonreader : kiv::Object {
    static t_jsonreader* create() { return kiv::make<t_jsonreader>(); }

    std::string error;      // of the last text that was no JSON
};

struct t_jsonwriter : kiv::Object {
    static t_jsonwriter* create() { return kiv::make<t_jsonwriter>(); }
    ~t_jsonwriter();
    void detach(int32_t flag) { is_detached = flag; }

    std::string text;
    t_handle output = nullptr;      // made when it is asked for
    bool is_detached = false;       // the output is the caller's
};

t_jsonreader* jsonreader_new();

// Parses a text, all of which must be one value. The caller owns the object in the result.
int32_t jsonreader_parse(t_jsonreader* reader, const char* text, int32_t length, t_atom* result);
int32_t jsonreader_parsestring(t_jsonreader* reader, const char* text, t_atom* result);

// Describes the last error and its place. The buffer holds 2048 bytes.
void jsonreader_errorstring(t_jsonreader* reader, const char* text, char* buffer);

t_jsonwriter* jsonwriter_new();
int32_t jsonwriter_writedictionary(t_jsonwriter* writer, t_dictionary* d);
int32_t jsonwriter_writeatomarray(t_jsonwriter* writer, t_atomarray* array);
int32_t jsonwriter_getoutput(t_jsonwriter* writer, t_handle* text);

// The position past the brace that closes the one at the text's beginning, or null.
const char* json_matchbrace(const char* text);

void jsonreader_initclass();
void jsonwriter_initclass();
