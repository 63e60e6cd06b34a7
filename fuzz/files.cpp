// Files from strangers: whatever their bytes, each reader ends, stays within them, and what it accepts holds together.
#include <kiv/soundfile.h>

#include <cstdio>
#include <cstdlib>

#include "files/formats/binary_atoms.h"
#include "files/formats/collective.h"
#include "files/formats/compressed_text.h"
#include "files/markup/xml_tree.h"
#include "files/preferences/translations.h"
#include "support/support.h"

static void expect(bool is_true, const char* what)
{
    if (is_true)
        return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

static void read_tree(std::string_view text)
{
    auto* x = xmltree_document_new();
    if (read_xml(x, text)) {
        auto written = xml_text(x);
        expect(read_xml(x, written) && xml_text(x) == written, "a written tree reads as another");
    }
    object_free(x);
}

static void read_chunks(std::string_view bytes)
{
    t_sysfile* f;
    sysfile_openptrsize(const_cast<char*>(bytes.data()), uint32_t(bytes.size()), 0, &f);
    for (auto& file : read_collective(f))
        expect(size_t(file.offset) + file.size <= bytes.size(), "a collective's file goes beyond its end");
    t_sndfile_info info;
    if (sndfile_read(f, 0, &info) == 0) {
        expect(info.data_offset + info.frames * info.frame_size <= int64_t(bytes.size()), "sound goes beyond the end");
        sysmem_freehandle(info.instrument);
        sysmem_freehandle(info.markers);
    }
    sysfile_close(f);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    std::string_view bytes(reinterpret_cast<const char*>(data), size);
    read_tree(bytes);
    read_chunks(bytes);

    std::vector<t_atom> atoms;
    read_binary_atoms(bytes, atoms);
    decompressed(bytes);
    expect(decompressed(compressed_text(bytes)) == bytes, "packed text reads as another");

    Translation translation;
    translation_parsecsv(bytes, translation);
    translation_parsestrings(bytes, translation);
    return 0;
}
