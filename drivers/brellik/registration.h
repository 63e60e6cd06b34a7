// What must be settled before brellik opens: the panel interface, the configuration file in the plug-in's folder, and the entry
// by which a mixer finds the device.
#pragma once

#include <kiv/path.h>

#include <optional>
#include <string>
#include <string_view>

namespace brellik {

struct Configuration {
    std::string device_name;      // only ever a name: a key, and the beginning of the shared blocks' names
    int32_t channels = 16;
};

// Entries are `name = "My Studio"` and `channels = 8`. What the text doesn't set stays as it is given.
Configuration parse_configuration(std::string_view text, Configuration configuration);

// Says whether the system that joins devices to mixers is installed. Shared memory needs none, so it is always open.
struct PanelInterface {
    enum Result : int32_t { OPEN = 1, NOT_LOADED = 9, NOT_INSTALLED = 100, TOO_OLD = 101 };

    int32_t (*open)() = []() -> int32_t { return OPEN; };
    void (*close)() = [] {};
};

// Leaves the panel interface open, or posts why it can't and answers nothing.
std::optional<Configuration> register_device(const PanelInterface& panel, t_pathid plug_in_folder);

}
