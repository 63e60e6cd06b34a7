#include "core/containers/yaml_bridge.h"

#include "core/atoms/known_symbols.h"

namespace {

struct Bridge {
    t_object* yaml;
    t_method read;
    t_method write;
};

// Looks for the YAML class on every call until it is found: the plug-in may come later.
const Bridge& yaml_bridge_init()
{
    static Bridge bridge;
    if (!bridge.yaml)
        bridge.yaml = static_cast<t_object*>(object_new_typed(sym::nobox, sym::yaml, 0, nullptr));
    if (bridge.yaml && !bridge.read) {
        bridge.read = zgetfn(bridge.yaml, sym::dictionary_yamlread);
        bridge.write = zgetfn(bridge.yaml, sym::dictionary_yamlwrite);
    }
    return bridge;
}

}

int32_t yaml_bridge_read(const char* name, int16_t path, t_dictionary** d)
{
    auto& bridge = yaml_bridge_init();
    return bridge.read ? static_cast<int32_t>(kiv::call(bridge.read, bridge.yaml, name, t_word(path), d)) : -1;
}

int32_t yaml_bridge_write(t_dictionary* d, const char* name, int16_t path)
{
    auto& bridge = yaml_bridge_init();
    return bridge.write ? static_cast<int32_t>(kiv::call(bridge.write, bridge.yaml, d, name, t_word(path))) : -1;
}
