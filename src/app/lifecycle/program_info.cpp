#include <kiv/application.h>

#include <dlfcn.h>
#include <kiv/object.h>
#include <kiv/window.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string>

#include "core/atoms/known_symbols.h"
#include "files/paths/places.h"

const char* main_get_appname() noexcept { return "Kiv"; }

const char* main_get_appfilename() noexcept
{
    static const std::string name = program_file();
    return name.c_str();
}

const char* main_get_commandline() noexcept
{
    static const std::string text = [] {
        std::ifstream arguments("/proc/self/cmdline", std::ios::binary);
        std::string text(std::istreambuf_iterator<char>(arguments), {});
        if (!text.empty())
            text.pop_back();
        std::replace(text.begin(), text.end(), '\0', ' ');
        return text;
    }();
    return text.c_str();
}

void* main_get_instance() noexcept { return dlopen(nullptr, RTLD_NOW); }

void* main_get_frame() noexcept
{
    auto* window = jwind_getactive();
    return window ? reinterpret_cast<void*>(object_method(window, gensym("getsyswind"))) : nullptr;
}

void* main_get_client() noexcept { return main_get_frame(); }

void milf_init() noexcept { }
void plug_init() noexcept { }
void plug_free() noexcept { }
