// Archives from strangers: unpacking one makes a single new folder of plain files in the destination, or nothing at all, and writes
// nowhere else. Each input is tried as an archive, and as the names of entries, one a line, in an archive that is well-formed.
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <sstream>
#include <string>

#include "../outside/kivzlib/archive.h"
#include "support/file_tree.h"
#include "support/zip_bytes.h"

namespace fs = std::filesystem;

static void expect(bool is_true, const char* what)
{
    if (is_true)
        return;
    std::fprintf(stderr, "%s\n", what);
    std::abort();
}

static ptrdiff_t count_entries(const fs::path& folder) { return std::distance(fs::directory_iterator(folder), {}); }

// The function behind "unkivzip" is called directly: the path ids of its answers would run out.
static void unpack(const std::string& bytes)
{
    FileTree files;
    fs::path top = files.name, destination = top / "a/b/c";
    files.write("archive", bytes);
    fs::create_directories(destination);
    fs::path document;
    try {
        document = unpack_project(top / "archive", destination);
    } catch (const std::exception&) {
    }
    expect(count_entries(top) == 2 && count_entries(top / "a") == 1 && count_entries(top / "a/b") == 1, "a file lies outside");
    expect(count_entries(destination) == !document.empty(), "something was left behind");
    if (document.empty())
        return;
    expect(fs::is_regular_file(document) && fs::canonical(document).native().starts_with(destination.native() + '/'),
        "the document is not in the destination");
    for (auto& entry : fs::recursive_directory_iterator(destination))
        expect(!entry.is_symlink() && (entry.is_regular_file() || entry.is_directory()), "a special file was made");
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    std::string input(reinterpret_cast<const char*>(data), size);
    unpack(input);
    std::vector<ZipEntry> entries { { "Song/Song.kivproj", "{}" } };
    std::istringstream lines(input);
    for (std::string name; entries.size() < 8 && std::getline(lines, name);)
        entries.push_back({ name.substr(0, 2000), "x" });
    unpack(zip_bytes(entries));
    return 0;
}
