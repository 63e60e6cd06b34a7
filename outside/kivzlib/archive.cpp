#include "archive.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <system_error>
#include <vector>

namespace fs = std::filesystem;

Archive open_archive(const fs::path& file, int flags)
{
    int code = 0;
    Archive archive(zip_open(file.c_str(), flags, &code), zip_discard);
    if (archive)
        return archive;
    if (code == ZIP_ER_EXISTS)
        throw std::runtime_error("two entries have the same name");
    zip_error_t error;
    zip_error_init_with_code(&error, code);
    std::string reason = zip_error_strerror(&error);
    zip_error_fini(&error);
    throw std::runtime_error(reason);
}

static bool begins_with_drive(std::string_view name)
{
    return name.size() > 1 && name[1] == ':' && (name[0] | 32) >= 'a' && (name[0] | 32) <= 'z';
}

// Archives from other systems may have backslashes between their folders.
fs::path inner_path(std::string_view entry_name)
{
    constexpr size_t deepest = 512;
    auto refuse = [=](const char* reason) {
        throw std::runtime_error("the entry \"" + std::string(entry_name) + "\" " + reason);
    };
    if (entry_name.starts_with('/') || entry_name.starts_with('\\') || begins_with_drive(entry_name))
        refuse("has an absolute name");
    fs::path path;
    for (size_t begin = 0, depth = 0; begin < entry_name.size();) {
        size_t end = std::min(entry_name.find_first_of("/\\", begin), entry_name.size());
        auto part = entry_name.substr(begin, end - begin);
        begin = end + 1;
        if (part.empty() || part == ".")
            continue;
        if (part == "..")
            refuse("leads out of its folder");
        if (++depth > deepest)
            throw std::runtime_error("its folders are nested too deeply");
        path /= part;
    }
    return path;
}

void throw_errno() { throw std::system_error(errno, std::generic_category()); }

constexpr const char* work_prefix = ".kivzlib-";

static void remove_abandoned(const fs::path& parent)
{
    std::error_code ignored;
    std::vector<fs::path> folders;
    for (fs::directory_iterator entry(parent, ignored), end; entry != end; entry.increment(ignored))
        if (entry->path().filename().native().starts_with(work_prefix))
            folders.push_back(entry->path());
    for (auto& folder : folders) {
        int lock = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (lock >= 0 && flock(lock, LOCK_EX | LOCK_NB) == 0)
            fs::remove_all(folder, ignored);
        if (lock >= 0)
            close(lock);
    }
}

// Whoever cleans up here at this moment may take the new folder for an abandoned one, until it is locked. Then another is made.
PartFolder::PartFolder(const fs::path& parent)
{
    constexpr int most_tries = 100;
    remove_abandoned(parent);
    for (int i = 0; i < most_tries; ++i) {
        std::string name = parent / (std::string(work_prefix) + "XXXXXX");
        if (!mkdtemp(name.data()))
            throw_errno();
        m_lock = open(name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
        if (m_lock >= 0)
            flock(m_lock, LOCK_SH);
        if (fs::exists(name)) {
            m_path = name;
            return;
        }
        if (m_lock >= 0)
            close(m_lock);
    }
    throw std::runtime_error("its folder is removed again and again");
}

PartFolder::~PartFolder()
{
    std::error_code ignored;
    fs::remove_all(m_path, ignored);
    if (m_lock >= 0)
        close(m_lock);
}

Descriptor::Descriptor(const fs::path& file, int flags)
    : m_descriptor(open(file.c_str(), flags | O_CLOEXEC, 0666))
{
    if (m_descriptor < 0)
        throw_errno();
}

Descriptor::~Descriptor() { close(m_descriptor); }
