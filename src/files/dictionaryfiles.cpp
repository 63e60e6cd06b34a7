#include <kiv/dictionary.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include "files/json.h"

int32_t dictionary_read(const char* name, int16_t path, t_dictionary** d) noexcept
{
    *d = nullptr;
    t_sysfile* f;
    t_handle text = nullptr;
    int32_t result = path_opensysfile(name, path, &f, 1);
    if (result != 0)
        return result;
    result = sysfile_readtohandle(f, &text);
    sysfile_close(f);
    if (result != 0)
        return result;

    auto* reader = jsonreader_new();
    t_atom value { };
    result = jsonreader_parse(reader, text->data, int32_t(sysmem_handlesize(text)), &value);
    if (result != 0) {
        cpost("dictionary_read error in %s:", name);
        cpost("%s", reader->error.c_str());
    } else if (atomisdictionary(&value)) {
        *d = reinterpret_cast<t_dictionary*>(value.o);
    } else {
        result = -1;
        if (value.type == ATOM_OBJECT)
            object_free(value.o);
    }
    object_free(reader);
    sysmem_freehandle(text);
    return result;
}

int32_t dictionary_write(t_dictionary* d, const char* name, int16_t path) noexcept
{
    auto* writer = jsonwriter_new();
    t_sysfile* f = nullptr;
    int32_t result = jsonwriter_writedictionary(writer, d);
    if (result == 0)
        result = path_createsysfile(name, path, kiv::file_type("JSON"), &f);
    if (result == 0) {
        auto count = uint32_t(writer->text.size());
        result = sysfile_write(f, &count, writer->text.data());
        int32_t closed = sysfile_close(f);
        result = result != 0 ? result : closed;
    }
    object_free(writer);
    if (result != 0)
        object_error(d, "error %d writing %s", result, name);
    return result;
}
