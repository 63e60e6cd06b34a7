// Reading archives, which come from strangers: every entry is checked before the first is written.
#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <iterator>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "archive.h"

namespace fs = std::filesystem;

namespace {

struct Entry {
    zip_uint64_t index;
    fs::path path;
    bool is_folder;
    zip_uint64_t size;
    time_t time;
};

[[noreturn]] void refuse(const Entry& entry, const std::string& reason)
{
    throw std::runtime_error("the entry \"" + entry.path.string() + "\" " + reason);
}

// Entries keep a file mode in the upper half of their attributes; those without one have 0 there.
bool is_file_or_folder(zip_t* archive, zip_uint64_t index)
{
    zip_uint8_t system = 0;
    zip_uint32_t attributes = 0;
    zip_file_get_external_attributes(archive, index, 0, &system, &attributes);
    auto kind = attributes >> 16 & S_IFMT;
    return kind == 0 || kind == S_IFREG || kind == S_IFDIR;
}

std::vector<Entry> checked_entries(zip_t* archive)
{
    std::vector<Entry> entries;
    for (zip_uint64_t index = 0, count = zip_uint64_t(zip_get_num_entries(archive, 0)); index < count; ++index) {
        zip_stat_t about;
        if (zip_stat_index(archive, index, 0, &about) != 0 || !about.name)
            throw std::runtime_error(zip_strerror(archive));
        std::string_view name = about.name;
        Entry entry { index, inner_path(name), name.ends_with('/') || name.ends_with('\\'), about.size, about.mtime };
        if (!is_file_or_folder(archive, index))
            refuse(entry, "is a link or a special file");
        if (entry.path.empty() && !entry.is_folder)
            throw std::runtime_error("an entry has no name");
        if (!entry.path.empty())
            entries.push_back(std::move(entry));
    }
    return entries;
}

void check_free_space(const std::vector<Entry>& entries, const fs::path& destination)
{
    auto left = fs::space(destination).available;
    for (auto& entry : entries) {
        if (entry.size > left)
            throw std::runtime_error("there is not enough space on the disk");
        left -= entry.size;
    }
}

// The document nearest the top is the project's; of several there, the one that has its folder's name.
auto rank_of(const fs::path& document)
{
    return std::pair(std::distance(document.begin(), document.end()), document.stem() != document.parent_path().filename());
}

// Hidden files that some systems put beside the real ones don't count.
fs::path find_document(const std::vector<Entry>& entries)
{
    fs::path found;
    for (auto& [index, path, is_folder, size, time] : entries) {
        bool is_document =
            !is_folder && strcasecmp(path.extension().c_str(), ".kivproj") == 0 && !path.filename().native().starts_with('.');
        if (is_document && (found.empty() || rank_of(path) < rank_of(found)))
            found = path;
    }
    if (found.empty())
        throw std::runtime_error("it holds no project");
    return found;
}

// The one folder in which all entries lie, or nothing.
fs::path top_folder(const std::vector<Entry>& entries)
{
    auto top = *entries.front().path.begin();
    auto lies_in_top = [&](auto& entry) { return *entry.path.begin() == top && (entry.is_folder || entry.path != top); };
    return std::ranges::all_of(entries, lies_in_top) ? top : fs::path();
}

void write_all(int descriptor, const char* bytes, size_t count)
{
    while (count > 0) {
        auto written = write(descriptor, bytes, count);
        if (written < 0 && errno != EINTR)
            throw_errno();
        bytes += std::max<ssize_t>(written, 0);
        count -= size_t(std::max<ssize_t>(written, 0));
    }
}

// libzip delivers more than an entry declares, and finds a wrong checksum only in the read that meets the end.
void extract(zip_t* archive, const Entry& entry, const fs::path& file)
{
    std::unique_ptr<zip_file_t, decltype(&zip_fclose)> source(zip_fopen_index(archive, entry.index, 0), zip_fclose);
    if (!source)
        refuse(entry, std::string("can't be read: ") + zip_strerror(archive));
    Descriptor target(file, O_WRONLY | O_CREAT | O_EXCL);
    char bytes[1 << 16];
    auto left = entry.size;
    while (auto count = zip_fread(source.get(), bytes, sizeof bytes)) {
        if (count < 0)
            refuse(entry, std::string("can't be read: ") + zip_file_strerror(source.get()));
        if (zip_uint64_t(count) > left)
            refuse(entry, "is larger than it declares");
        left -= zip_uint64_t(count);
        write_all(target.get(), bytes, size_t(count));
    }
    if (left > 0)
        refuse(entry, "is cut off");
    const timespec times[] { { .tv_nsec = UTIME_OMIT }, { .tv_sec = entry.time } };
    futimens(target.get(), times);
}

// Renames the folder to "Song", or to "Song 2" when that is taken, and so on. Making the new folder first claims its name.
fs::path move_to_free_name(const fs::path& folder, const fs::path& wanted)
{
    auto name = wanted;
    for (int number = 2; mkdir(name.c_str(), 0777) != 0; ++number) {
        if (errno != EEXIST)
            throw_errno();
        name = wanted.string() + ' ' + std::to_string(number);
    }
    if (std::rename(folder.c_str(), name.c_str()) != 0) {
        int reason = errno;
        rmdir(name.c_str());
        errno = reason;
        throw_errno();
    }
    return name;
}

}

fs::path unpack_project(const fs::path& file, const fs::path& destination)
{
    constexpr size_t longest_document_name = 2000;      // the program's names end at 2048 bytes, and the folder may get a number
    auto archive = open_archive(file, ZIP_RDONLY | ZIP_CHECKCONS);
    auto entries = checked_entries(archive.get());
    auto document = find_document(entries), top = top_folder(entries);
    auto wanted = destination / (top.empty() ? document.stem() : top);
    if (!top.empty())
        document = document.lexically_relative(top);
    if ((wanted / document).native().size() > longest_document_name)
        throw std::runtime_error("the name of its project is too long");
    check_free_space(entries, destination);

    PartFolder work(destination);
    auto contents = work.path() / "contents";
    for (auto& entry : entries) {
        auto target = contents / entry.path;
        fs::create_directories(entry.is_folder ? target : target.parent_path());
        if (!entry.is_folder)
            extract(archive.get(), entry, target);
    }
    return move_to_free_name(top.empty() ? contents : contents / top, wanted) / document;
}
