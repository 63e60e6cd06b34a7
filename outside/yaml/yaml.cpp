// Reads and writes dictionaries as YAML files, for whoever asks the class "yaml".
#include <kiv/box.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "yamltext.h"

class Yaml : public kiv::Object {
public:
    static Yaml* create() { return kiv::make<Yaml>(); }
    static void set_up()
    {
        kiv::Class<Yaml>("yaml", sym::nobox)
            .raw<&Yaml::read>("dictionary_yamlread")
            .raw<&Yaml::write>("dictionary_yamlwrite");
    }

private:
    int32_t read(const char* name, int16_t path, t_dictionary** d);
    int32_t write(t_dictionary* d, const char* name, int16_t path);
};

// Only full names so far: folders by their numbers come with the path table.
constexpr int16_t full_name = 0;

int32_t Yaml::read(const char* name, int16_t path, t_dictionary** d)
{
    std::ifstream file(name, std::ios::binary);
    if (path != full_name || !file)
        return -1;
    *d = read_yaml({ std::istreambuf_iterator<char>(file), { } });
    return *d ? 0 : -1;
}

// Beside the old file and then over it, so that a failure loses nothing.
int32_t Yaml::write(t_dictionary* d, const char* name, int16_t path)
{
    auto text = path == full_name && d ? write_yaml(d) : std::nullopt;
    if (!text)
        return -1;
    std::string beside = std::string(name) + ".new";
    std::ofstream file(beside, std::ios::binary);
    file << *text;
    file.close();
    std::error_code error;
    if (file)
        std::filesystem::rename(beside, name, error);
    if (file && !error)
        return 0;
    std::filesystem::remove(beside, error);
    return -1;
}

int kiv_main(void*)
{
    Yaml::set_up();
    return 0;
}
