// Reads what is in a folder, in the system's order:
//     for (Directory directory(name); auto* entry = directory.next();)
#pragma once

#include <dirent.h>

#include <string>

class Directory {
public:
    explicit Directory(const std::string& name)
        : m_directory(opendir(name.c_str()))
    {
    }
    ~Directory()
    {
        if (m_directory)
            closedir(m_directory);
    }
    Directory(const Directory&) = delete;
    Directory& operator=(const Directory&) = delete;

    bool is_open() const { return m_directory; }
    int descriptor() const { return dirfd(m_directory); }
    dirent* next() { return m_directory ? readdir(m_directory) : nullptr; }

private:
    DIR* m_directory;
};
