// Message text from anywhere: reading it ends, and what was read is written and read again without a change.
#include <cstdio>
#include <cstdlib>

#include "core/atoms/symbol.h"
#include "core/text/atom_text.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    mess_init();
    std::string_view input(reinterpret_cast<const char*>(data), size);

    readatom_selectcompat(true);
    atoms_parsetext(input);
    readatom_selectcompat(false);

    for (int flags = 0; flags <= (KEEP_COMMAS | KEEP_SEMICOLONS); ++flags) {
        auto text = message_text(atoms_parsetext(input, flags), flags);
        auto again = message_text(atoms_parsetext(text, flags), flags);
        if (text != again) {
            std::fprintf(stderr, "%s\nbecame\n%s\n", text.c_str(), again.c_str());
            std::abort();
        }
    }
    return 0;
}
