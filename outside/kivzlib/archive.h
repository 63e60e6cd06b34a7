// Packing and unpacking zip files with libzip. Both work in a folder of their own beside the result and rename it at the end, so a
// failure leaves nothing behind. They throw a std::exception whose text is the reason.
#pragma once

#include <zip.h>

#include <filesystem>
#include <memory>
#include <string_view>

// Stores a folder with all in it, under its own name. A link to a file is stored as that file; other links and special files are
// left out.
void pack_folder(const std::filesystem::path& folder, const std::filesystem::path& archive);
void pack_file(const std::filesystem::path& file, const std::filesystem::path& archive);

// Unpacks a project into a new folder inside `destination`, and answers the full name of its document.
std::filesystem::path unpack_project(const std::filesystem::path& archive, const std::filesystem::path& destination);

// ---- what both directions need ---------------------------------------------------------------------------------------------

using Archive = std::unique_ptr<zip_t, decltype(&zip_discard)>;
Archive open_archive(const std::filesystem::path& file, int flags);

// An entry's name as a path that leads downwards only. Throws for any other name.
std::filesystem::path inner_path(std::string_view entry_name);

[[noreturn]] void throw_errno();

// A new hidden folder, which is removed with all that is still in it. It is locked meanwhile: one that isn't belonged to a program that
// was ended by force, and goes when the next is made beside it, or when the program starts.
class PartFolder {
public:
    explicit PartFolder(const std::filesystem::path& parent);
    ~PartFolder();
    PartFolder(const PartFolder&) = delete;

    const std::filesystem::path& path() const { return m_path; }

private:
    std::filesystem::path m_path;
    int m_lock = -1;
};

class Descriptor {
public:
    Descriptor(const std::filesystem::path& file, int flags);
    ~Descriptor();
    Descriptor(const Descriptor&) = delete;

    int get() const { return m_descriptor; }

private:
    int m_descriptor;
};
