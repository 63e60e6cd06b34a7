// A library that is open is a part of its file, so whoever copies a new version over that file would change the code while it runs.
#pragma once

#include <set>
#include <string>

// To be made before the library is opened.
class OwnMemory {
public:
    // Gives the open library memory of its own in the place of the file's. Compilers and installers put a new file there anyway; cp
    // doesn't. Where a thread has begun meanwhile it may be the library's, which writes there all the time: then the file's memory stays.
    void give_to(void* module) const;

private:
    static std::set<std::string> running_threads();

    std::set<std::string> m_threads = running_threads();
};
