// The order in which boxes run, and which of them lie in loops.
#pragma once

#include <cstdint>
#include <vector>

struct Order {
    std::vector<int32_t> sequence;                // each box behind those that feed it; without the boxes in loops
    std::vector<std::vector<int32_t>> loops;      // sets of boxes that all feed each other
};

// `feeders` lists, for each box, the boxes whose signals it reads.
Order find_order(const std::vector<std::vector<int32_t>>& feeders);
