// Preloaded, it has JACK's library take its time when it looks for ports, and whenever it hears that another program has come, for which
// it holds a lock.
#include <dlfcn.h>
#include <regex.h>
#include <sys/mman.h>

#include <chrono>
#include <string_view>
#include <thread>

#define SLOW extern "C" __attribute__((visibility("default")))

namespace {

void take_time() { std::this_thread::sleep_for(std::chrono::milliseconds(20)); }

template<class Function> Function* next(Function*, const char* name)
{
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}

SLOW int shm_open(const char* name, int flags, mode_t mode)
{
    if (std::string_view(name).find("jack_sem") != std::string_view::npos)
        take_time();
    return next(&shm_open, "shm_open")(name, flags, mode);
}

SLOW int regcomp(regex_t* compiled, const char* pattern, int flags)
{
    if (std::string_view(pattern).find("audio") != std::string_view::npos)
        take_time();
    return next(&regcomp, "regcomp")(compiled, pattern, flags);
}
