// The short form of dictionaries, from anywhere: whatever is typed, the JSON made of it is right, unless there is no key.
#include <kiv/dictobj.h>
#include <kiv/memory.h>
#include <kiv/object.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    std::string text(reinterpret_cast<const char*>(data), size);
    int32_t length;
    char* json;
    dictobj_jsonfromstring(&length, &json, text.c_str());

    t_dictionary* d = nullptr;
    char error[2048] = "";
    dictobj_dictionaryfromstring(&d, text.c_str(), false, error);
    std::string_view made = json;
    bool has_no_key = made.starts_with("\n}\n") || made.find(" : \n}\n") != made.npos;
    if (!d && !has_no_key) {
        std::fprintf(stderr, "%s\nbecame\n%s\n%s\n", text.c_str(), json, error);
        std::abort();
    }
    if (d) {
        int32_t argc = 0;
        t_atom* argv = nullptr;
        if (dictobj_dictionarytoatoms(d, &argc, &argv) == 0) {
            dictobj_dictionaryfromatoms(&d, argc, argv);
            sysmem_freeptr(argv);
        }
    }
    if (d)
        object_free(d);
    sysmem_freeptr(json);
    posted();
    return 0;
}
