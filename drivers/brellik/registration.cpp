#include "registration.h"

#include <kiv/dictionary.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/util.h>

#include <algorithm>

#include "wire.h"

namespace brellik {
namespace {

constexpr const char* configuration_file = "yrmrewire.config";
constexpr const char* library_file = "YrmReWireDevice.dll";        // is only registered
constexpr const char* registry_file = "mixerdevices.kivpref";      // { device name: { "Device Path": path } }

std::optional<std::string_view> take_token(std::string_view& text)
{
    constexpr size_t longest = 255;
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
    if (text.empty())
        return std::nullopt;
    bool is_quoted = text.starts_with('"');
    text.remove_prefix(is_quoted);
    bool is_sign = text.starts_with('=');
    auto token = text.substr(0, is_sign ? 1 : std::min(text.find_first_of(is_quoted ? "\"" : " \t\r\n="), longest));
    text.remove_prefix(token.size());
    text.remove_prefix(is_quoted && !is_sign && text.starts_with('"'));
    return token;
}

int32_t channel_count(std::string_view digits)
{
    int32_t count = 0;
    for (size_t i = 0; i < digits.size() && digits[i] >= '0' && digits[i] <= '9' && count < most_channels; ++i)
        count = 10 * count + (digits[i] - '0');
    return count;
}

std::string application_name()
{
    auto* name = reinterpret_cast<const char*>(gensym("__#appname#__")->thing);
    return name && name != std::string_view("Kiv") ? name : "Kiv 6";
}

void write_configuration(t_pathid folder, const Configuration& configuration)
{
    auto text = "name=\"" + configuration.device_name + "\"\r\nchannels=" + std::to_string(configuration.channels) + "\r\n";
    auto size = uint32_t(text.size());
    t_sysfile* file = nullptr;
    if (path_createsysfile(configuration_file, folder, kiv::file_type("TEXT"), &file) != 0)
        return;
    sysfile_write(file, &size, text.data());
    sysfile_close(file);
}

Configuration read_configuration(t_pathid folder)
{
    Configuration defaults { application_name() };
    if (!path_fileexists(configuration_file, folder))
        write_configuration(folder, defaults);
    char text[2048] {};
    uint32_t size = sizeof text - 1;
    t_sysfile* file = nullptr;
    if (path_opensysfile(configuration_file, folder, &file, 1) == 0) {
        sysfile_read(file, &size, text);
        sysfile_close(file);
    }
    return parse_configuration(text, defaults);
}

enum class Entry { FOUND, ADDED, REFUSED };

Entry enter_device(t_symbol* name, const char* library_path)
{
    t_pathid folder;
    if (preferences_getfolder(nullptr, 1, &folder) != 0)
        return Entry::REFUSED;
    t_dictionary *registry = nullptr, *device = nullptr;
    if (!path_fileexists(registry_file, folder) || dictionary_read(registry_file, folder, &registry) != 0)
        registry = dictionary_new();
    auto* key = gensym("Device Path");
    t_symbol* known = nullptr;
    auto entry = Entry::FOUND;
    if (dictionary_getdictionary(registry, name, &device) != 0 || dictionary_getsym(device, key, &known) != 0 || !known
        || strcmp_nocase(known->name, library_path) != 0) {
        device = dictionary_new();
        dictionary_appendsym(device, key, gensym(library_path));
        dictionary_appenddictionary(registry, name, device);
        entry = dictionary_write(registry, registry_file, folder) == 0 ? Entry::ADDED : Entry::REFUSED;
    }
    object_free(registry);
    return entry;
}

bool open_panel(const PanelInterface& panel)
{
    int32_t result = panel.open();
    if (result == PanelInterface::NOT_INSTALLED)
        object_post(nullptr, "ReWire system not installed.");
    else if (result == PanelInterface::TOO_OLD)
        object_post(nullptr, "ReWire system version too old.");
    else if (result == PanelInterface::NOT_LOADED)
        object_post(nullptr, "Unable to load ReWire DLL.");
    return result == PanelInterface::OPEN;
}

}

Configuration parse_configuration(std::string_view text, Configuration configuration)
{
    while (auto keyword = take_token(text)) {
        if ((keyword != "name" && keyword != "channels") || take_token(text) != "=")
            continue;
        auto value = take_token(text);
        if (value && keyword == "name")
            configuration.device_name = *value;
        else if (int32_t count = channel_count(value.value_or("")); count >= 1 && count <= most_channels)
            configuration.channels = count;
    }
    return configuration;
}

std::optional<Configuration> register_device(const PanelInterface& panel, t_pathid plug_in_folder)
{
    if (!open_panel(panel))
        return std::nullopt;
    auto configuration = read_configuration(plug_in_folder);
    char library_path[2048] {};
    path_topotentialname(plug_in_folder, library_file, library_path, 0);
    auto entry = enter_device(gensym(configuration.device_name.c_str()), library_path);
    if (entry == Entry::REFUSED) {
        object_error(
            nullptr, "brellik: unable to register rewire device -- quit kiv, right click on kiv and \"Run as Administrator\"");
        panel.close();
        return std::nullopt;
    }
    if (entry == Entry::ADDED) {
        object_post(nullptr, "Registered %s ReWire Device", configuration.device_name.c_str());
        object_post(nullptr, "Please restart your ReWire mixer application.");
    }
    return configuration;
}

}
