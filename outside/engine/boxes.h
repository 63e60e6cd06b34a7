// The signal boxes that come with the engine: `output~`, `input~` and `cycle~`.
#pragma once

#include <cstdint>

constexpr int32_t most_channels = 256;

void set_up_boxes();

// The highest channel that any box names, or 0.
int32_t highest_input_channel();
int32_t highest_output_channel();
