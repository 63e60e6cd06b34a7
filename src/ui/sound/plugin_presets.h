// The preset files of hosted plug-ins: their types for each format, and a check of their bytes.
#pragma once

#include <cstdint>
#include <string_view>

struct PresetTypes {
    std::string_view format;
    const char* program_extension;
    uint32_t program_type;
    const char* bank_extension;      // null: the format has no banks
    uint32_t bank_type;
};

const PresetTypes* find_preset_types(std::string_view format);      // null for a format without preset files

// Whether all that the counts in a VST preset announce is there. JUCE reads as far as they say.
bool is_whole_vst_preset(std::string_view bytes);
