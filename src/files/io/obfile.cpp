#include "files/io/obfile.h"

#include <kiv/box.h>

#include <array>

namespace {

struct ObFile : kiv::Object {
    static ObFile* create() { return kiv::make<ObFile>(); }
    static inline std::array<t_symbol*, 256> symbols;
};

}

void obfile_initclass()
{
    kiv::Class<ObFile>("obfile", sym::nobox);
    for (size_t byte = 0; byte < ObFile::symbols.size(); ++byte) {
        const char text[] { char(byte), 0 };
        ObFile::symbols[byte] = gensym(text);
    }
}

t_symbol* obfile_symbol(uint8_t byte) { return ObFile::symbols[byte]; }
