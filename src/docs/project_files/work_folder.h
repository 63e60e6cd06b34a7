// Folders for what is unfinished. Each is locked as long as a program works in it, and any number of programs may. What one has left that
// was ended by force is removed by the next that looks.
#pragma once

#include <string>

class WorkFolder {
public:
    explicit WorkFolder(const std::string& name);      // makes the folder when it is missing
    ~WorkFolder();                                     // it goes when it is empty
    WorkFolder(const WorkFolder&) = delete;
    WorkFolder& operator=(const WorkFolder&) = delete;

    const std::string& name() const { return m_name; }      // empty when it can't be made

    // Removes what the folder holds under names that begin so, and the folder itself when that was all, unless a program works there.
    static void clean(const std::string& name, const char* prefix);

private:
    std::string m_name;
    int m_lock = -1;
};
