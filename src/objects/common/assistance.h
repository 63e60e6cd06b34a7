// The texts that a patcher shows for the inlets and outlets of a box. A class whose texts never change lists them from left
// to right and answers "assist" with them:
//     static constexpr Assistance texts { .inlets = { "Number to Add" }, .outlets = { "Sum" } };
//     kiv::Class<Sum>("sum").raw<assist<texts>>("assist")
// Any other writes its text with write_assistance.
#pragma once

#include <kiv/api.h>
#include <kiv/object.h>

enum { ASSIST_INLET = 1, ASSIST_OUTLET = 2 };

struct Assistance {
    const char* inlets[4] {};
    const char* outlets[4] {};
};

// Writes an assistance text, cut to the size of its buffer.
void write_assistance(char* text, const char* format, ...) KIV_FORMAT(2, 3);
void write_assistance(char* text, const Assistance& texts, int32_t kind, int32_t index);

template<const Assistance& texts> void assist(t_object*, void*, int32_t kind, int32_t index, char* text)
{
    write_assistance(text, texts, kind, index);
}
