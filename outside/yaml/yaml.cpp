// The class "yaml", which reads and writes dictionaries as YAML files.
#include <kiv/box.h>
#include <kiv/path.h>

#include "yamltext.h"

class Yaml : public kiv::Object {
public:
    static Yaml* create() { return kiv::make<Yaml>(); }
    static void set_up()
    {
        kiv::Class<Yaml>("yaml", sym::nobox).raw<&Yaml::read>("dictionary_yamlread").raw<&Yaml::write>("dictionary_yamlwrite");
    }

private:
    int32_t read(const char* name, int16_t path, t_dictionary** d);
    int32_t write(t_dictionary* d, const char* name, int16_t path);
};

int32_t Yaml::read(const char* name, int16_t path, t_dictionary** d)
{
    t_sysfile* file;
    t_handle text = nullptr;
    *d = nullptr;
    if (path_opensysfile(name, path, &file, 1) != 0)
        return -1;
    if (sysfile_readtohandle(file, &text) == 0)
        *d = read_yaml({ text->data, sysmem_handlesize(text) });
    sysmem_freehandle(text);
    sysfile_close(file);
    return *d ? 0 : -1;
}

int32_t Yaml::write(t_dictionary* d, const char* name, int16_t path)
{
    t_sysfile* file;
    auto text = d ? write_yaml(d) : std::nullopt;
    if (!text || path_createsysfile(name, path, kiv::file_type("YAML"), &file) != 0)
        return -1;
    auto count = uint32_t(text->size());
    int32_t result = sysfile_write(file, &count, text->data()), closed = sysfile_close(file);
    return result == 0 && closed == 0 ? 0 : -1;
}

int kiv_main(void*)
{
    Yaml::set_up();
    return 0;
}
