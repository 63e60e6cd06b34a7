// Preloaded, it keeps the child with which the program's library asks for the desktop's theme from ever becoming "gsettings", as a
// lock may that another thread held when the child was made.
#include <dlfcn.h>
#include <unistd.h>

#include <string_view>

extern "C" __attribute__((visibility("default"))) int execvp(const char* file, char* const words[])
{
    if (std::string_view(file).ends_with("/gsettings")) {
        sleep(30);
        _exit(1);
    }
    return reinterpret_cast<decltype(&execvp)>(dlsym(RTLD_NEXT, "execvp"))(file, words);
}
