#include "app/lifecycle/program_info.h"

#include <dlfcn.h>
#include <kiv/application.h>
#include <kiv/object.h>
#include <kiv/window.h>

#include <fstream>
#include <string>

#include "app/services/to_window.h"
#include "core/atoms/known_symbols.h"
#include "files/paths/places.h"

const char* main_get_appname() noexcept { return "Kiv"; }

const char* main_get_appfilename() noexcept
{
    static const std::string name = program_file();
    return name.c_str();
}

const std::vector<std::string>& command_line_words()
{
    static const auto words = [] {
        std::ifstream file("/proc/self/cmdline", std::ios::binary);
        std::vector<std::string> read;
        for (std::string word; std::getline(file, word, '\0');)
            read.push_back(word);
        return read;
    }();
    return words;
}

const char* main_get_commandline() noexcept
{
    static const std::string text = [] {
        std::string joined;
        for (auto& word : command_line_words())
            joined += word + ' ';
        if (!joined.empty())
            joined.pop_back();
        return joined;
    }();
    return text.c_str();
}

void* main_get_instance() noexcept { return dlopen(nullptr, RTLD_NOW); }

void* main_get_frame() noexcept
{
    auto* window = jwind_getactive();
    return to_window::getsyswind(window);
}

void* main_get_client() noexcept { return main_get_frame(); }

void milf_init() noexcept { }
void plug_init() noexcept { }
void plug_free() noexcept { }
