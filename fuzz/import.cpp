// Picture files from anywhere: the import answers, and makes an offscreen exactly when it succeeds.
#include <kiv/imageimport.h>

#include <cstdlib>
#include <string>

#include "files/paths/path_table.h"
#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    static char folder[] = "/tmp/kiv-fuzz-XXXXXX";
    static const std::string file = std::string(mkdtemp(folder)) + "/picture";
    write_file(file.c_str(), 0, { reinterpret_cast<const char*>(data), size });

    Rect rect = { 0, 0, 16, 16 };
    t_qti_extra extra = { .scalemode = QTI_SCALE_RECT, .rect = &rect, .time = double(size % 500), .pixelformat = QTI_ARGB };
    t_qti_offscreen* offscreen = nullptr;
    if ((qtimage_open(file.c_str(), 0, &offscreen, &extra) == 0) != (offscreen != nullptr))
        std::abort();
    qti_offscreen_free(offscreen);
    return 0;
}
