// The preset files of hosted plug-ins.
#include "ui/sound/plugin_presets.h"

#include <juce_core/juce_core.h>
#include <kiv/path.h>

static constexpr PresetTypes preset_types[] = {
    { "VST", "fxp", kiv::file_type("AFxP"), "fxb", kiv::file_type("AFxB") },
    { "AudioUnit", "aupreset", kiv::file_type("AUps"), nullptr, 0 },
};

const PresetTypes* find_preset_types(std::string_view format)
{
    for (auto& types : preset_types)
        if (types.format == format)
            return &types;
    return nullptr;
}

// A program or a bank holds either its parameters as floats, or one block of the plug-in's own behind its size.
bool is_whole_vst_preset(std::string_view bytes)
{
    constexpr uint64_t count_place = 24, program_header = 56, bank_header = 156;
    auto number_at = [&](uint64_t place) -> uint64_t {
        return place + 4 <= bytes.size() ? juce::ByteOrder::bigEndianInt(bytes.data() + place) : UINT32_MAX;
    };
    auto program_size = [&](uint64_t place) { return program_header + 4 * number_at(place + count_place); };
    if (bytes.size() < program_header || !bytes.starts_with("CcnK"))
        return false;
    auto kind = bytes.substr(8, 4);
    if (kind == "FxCk")
        return program_size(0) <= bytes.size();
    if (kind == "FPCh" || kind == "FBCh") {
        uint64_t header = kind == "FPCh" ? program_header : bank_header;
        return header + 4 + number_at(header) <= bytes.size();
    }
    uint64_t size = program_size(bank_header), programs = std::max<uint64_t>(number_at(count_place), 1);
    for (uint64_t place = bank_header; programs > 0; --programs, place += size)
        if (place + size > bytes.size() || program_size(place) != size)
            return false;
    return kind == "FxBk";
}
