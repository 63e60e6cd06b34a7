#include <kiv/dictionary.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include "files/markup/json.h"
#include "files/paths/path_table.h"

int32_t dictionary_read(const char* name, int16_t path, t_dictionary** d) noexcept
{
    *d = nullptr;
    std::string text;
    int32_t result = read_file(name, path, text, INT32_MAX);
    if (result != 0)
        return result;

    auto* reader = jsonreader_new();
    t_atom value {};
    result = jsonreader_parse(reader, text.data(), int32_t(text.size()), &value);
    if (result != 0) {
        cpost("dictionary_read error in %s:\n", name);
        cpost("%s\n", reader->error.c_str());
    } else if (atomisdictionary(&value)) {
        *d = reinterpret_cast<t_dictionary*>(value.o);
    } else {
        result = -1;
        if (value.type == ATOM_OBJECT)
            object_free(value.o);
    }
    object_free(reader);
    return result;
}

int32_t dictionary_write(t_dictionary* d, const char* name, int16_t path) noexcept
{
    auto* writer = jsonwriter_new();
    int32_t result = jsonwriter_writedictionary(writer, d);
    if (result == 0)
        result = write_file(name, path, writer->text);
    object_free(writer);
    if (result != 0)
        object_error(d, "error %d writing %s", result, name);
    return result;
}
