// JSON text from anywhere: reading it ends, and what was read is written and read again without a change.
#include <cstdio>
#include <cstdlib>

#include "core/containers/dictionary.h"
#include "files/markup/json.h"
#include "support/support.h"

static std::string again(t_jsonreader* reader, std::string_view text)
{
    t_atom value {};
    if (jsonreader_parse(reader, text.data(), static_cast<int32_t>(text.size()), &value) != 0 || value.type != ATOM_OBJECT)
        return "";
    auto* writer = jsonwriter_new();
    if (atomisdictionary(&value))
        jsonwriter_writedictionary(writer, static_cast<t_dictionary*>(value.o));
    std::string written = writer->text;
    object_free(writer);
    object_free(value.o);
    return written;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    auto* reader = jsonreader_new();
    auto once = again(reader, { reinterpret_cast<const char*>(data), size });
    if (auto twice = again(reader, once); once != twice) {
        std::fprintf(stderr, "%s\nbecame\n%s\n", once.c_str(), twice.c_str());
        std::abort();
    }
    object_free(reader);
    posted();
    return 0;
}
