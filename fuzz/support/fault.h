// Ends a target's run with a report when something has gone wrong.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

inline void stop_at(const std::string& fault)
{
    if (fault.empty())
        return;
    std::fprintf(stderr, "%s\n", fault.c_str());
    std::abort();
}
