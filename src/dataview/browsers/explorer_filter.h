// Which objects the explorer shows: those of the kinds that are turned on, whose name or digest matches the typed text.
#pragma once

#include <kiv/symbol.h>

#include <bitset>
#include <string>

struct ExplorerFilter {
    enum Kind { ALL, FACES, MESSAGES, AUDIO, VIDEO, PATCHERS, kind_count };
    static constexpr const char* labels[kind_count] { "All", "UI Objects", "Kiv", "Yrm", "Prastle", "Patchers" };

    // An objdata_filterproc, whose data is the filter.
    static t_word accepts(void* filter, t_symbol* name, t_symbol* digest, t_word flags, t_symbol* kind);

    void choose(Kind kind, bool keeps_others);      // "All" never keeps others

    std::bitset<kind_count> kinds = 1 << ALL;
    std::string text;
};
