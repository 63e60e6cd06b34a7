// The record behind t_atomarray, whose atoms the program reads directly. Whoever changes them calls changed().
#pragma once

#include <kiv/atomarray.h>
#include <kiv/box.h>

#include <vector>

struct t_atomarray : kiv::Object {
    static t_atomarray* create(int32_t argc, const t_atom* argv) { return atomarray_new(argc, argv); }
    void closed();

    void changed() { wide_atoms.clear(); }

    std::vector<t_atom> atoms;
    std::vector<t_atom64> wide_atoms;      // the atoms in 64-bit form, made on first request
    int32_t flags = 0;
};

void atomarray_initclass();
