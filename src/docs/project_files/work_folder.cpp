#include "docs/project_files/work_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <string_view>
#include <system_error>
#include <vector>

#include "files/paths/directory.h"

// A link is none.
static int open_folder(const std::string& name) { return open(name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC); }

static bool is_still_there(const std::string& name, int folder)
{
    struct stat present, own;
    return lstat(name.c_str(), &present) == 0 && fstat(folder, &own) == 0 && present.st_ino == own.st_ino
        && present.st_dev == own.st_dev;
}

// Whoever cleans the folder up at this moment removes it, and it is made again.
WorkFolder::WorkFolder(const std::string& name)
{
    constexpr int most_tries = 100;
    for (int i = 0; i < most_tries && m_name.empty(); ++i) {
        if (mkdir(name.c_str(), 0777) != 0 && errno != EEXIST)
            return;
        m_lock = open_folder(name);
        if (m_lock < 0 && errno != ENOENT)
            return;
        bool is_cleaned = m_lock >= 0 && flock(m_lock, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
        if (m_lock >= 0 && !is_cleaned && is_still_there(name, m_lock)) {
            m_name = name;
        } else {
            close(m_lock);
            m_lock = -1;
            usleep(10'000);
        }
    }
}

WorkFolder::~WorkFolder()
{
    if (!m_name.empty())
        rmdir(m_name.c_str());
    if (m_lock >= 0)
        close(m_lock);
}

void WorkFolder::clean(const std::string& name, const char* prefix)
{
    int lock = open_folder(name);
    if (lock >= 0 && flock(lock, LOCK_EX | LOCK_NB) == 0) {
        std::vector<std::string> left;
        for (Directory directory(name); auto* entry = directory.next();)
            if (std::string_view own = entry->d_name; own.starts_with(prefix) && own != "." && own != "..")
                left.push_back(name + '/' + std::string(own));
        std::error_code ignored;
        for (auto& file : left)
            std::filesystem::remove_all(file, ignored);
        rmdir(name.c_str());
    }
    if (lock >= 0)
        close(lock);
}
