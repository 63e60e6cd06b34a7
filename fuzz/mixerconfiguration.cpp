// brellik's configuration file, with any bytes in it.
#include <cstdlib>

#include "brellik/registration.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    auto read = brellik::parse_configuration({ reinterpret_cast<const char*>(data), size }, { "name" });
    if (read.device_name.size() > 255 || read.channels < 1 || read.channels > 256)
        std::abort();
    return 0;
}
