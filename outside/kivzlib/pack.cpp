// Writing archives.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

#include "archive.h"

namespace fs = std::filesystem;

namespace {

constexpr zip_uint32_t compression_level = 4;      // the higher ones take long over sound files, and gain little

struct Entry {
    std::string name;      // in the archive
    fs::path file;         // empty for a folder
};

bool add_entry(zip_t* archive, const Entry& entry)
{
    inner_path(entry.name);      // an archive that can't be unpacked is not written
    if (entry.file.empty())
        return zip_dir_add(archive, entry.name.c_str(), ZIP_FL_ENC_GUESS) >= 0;
    auto* source = zip_source_file(archive, entry.file.c_str(), 0, -1);
    auto index = source ? zip_file_add(archive, entry.name.c_str(), source, ZIP_FL_ENC_GUESS) : -1;
    if (index < 0)
        zip_source_free(source);
    return index >= 0 && zip_set_file_compression(archive, zip_uint64_t(index), ZIP_CM_DEFLATE, compression_level) == 0;
}

void write_archive(const std::vector<Entry>& entries, const fs::path& target)
{
    PartFolder work(fs::absolute(target).parent_path());
    auto file = work.path() / "archive";
    auto archive = open_archive(file, ZIP_CREATE | ZIP_EXCL);
    for (auto& entry : entries)
        if (!add_entry(archive.get(), entry))
            throw std::runtime_error(entry.name + ": " + zip_strerror(archive.get()));
    if (zip_close(archive.get()) != 0)      // the files are read only now
        throw std::runtime_error(zip_strerror(archive.get()));
    archive.release();
    if (fsync(Descriptor(file, O_RDONLY).get()) != 0)
        throw_errno();
    fs::rename(file, target);
}

}

void pack_folder(const fs::path& folder, const fs::path& archive)
{
    auto top = folder.has_filename() ? folder : folder.parent_path();
    std::vector<Entry> entries { { top.filename() } };
    for (auto& found : fs::recursive_directory_iterator(top)) {
        auto name = top.filename() / found.path().lexically_relative(top);
        std::error_code leads_nowhere;
        if (found.is_regular_file(leads_nowhere) && found.path() != archive)
            entries.push_back({ name, found.path() });
        else if (!found.is_symlink() && found.is_directory())
            entries.push_back({ name });
    }
    std::ranges::sort(entries, {}, &Entry::name);
    write_archive(entries, archive);
}

void pack_file(const fs::path& file, const fs::path& archive)
{
    if (!fs::is_regular_file(file))
        throw std::runtime_error(file.string() + " is no file");
    write_archive({ { file.filename(), file } }, archive);
}
