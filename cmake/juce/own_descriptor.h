#pragma once

#include <cstdio>

#include <fcntl.h>

// JUCE closes the pipe to a child process twice: with the stream that it opens for it, and by its number. In between,
// another thread may have opened a file under that number. So the stream gets a descriptor of its own. JUCE finds this
// function before the system's, as it calls it within its own namespace.
namespace juce {

inline FILE* fdopen(int descriptor, const char* mode)
{
    int own = fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
    return own < 0 ? nullptr : ::fdopen(own, mode);
}

}
