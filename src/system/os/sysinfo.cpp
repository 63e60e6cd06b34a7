#include <kiv/sysinfo.h>

#include <sys/utsname.h>

#include <cstring>
#include <fstream>
#include <string>

#include "core/base/post.h"
#include "system/system.h"

static char application_name[256];
static char description[256];

void sysinfo_acquire() noexcept { std::strcpy(application_name, "Kiv"); }

// The symbol's thing is a text, not an object.
void sysinfo_getappname() { gensym("__#appname#__")->thing = reinterpret_cast<t_object*>(application_name); }

// The name that the distribution gives itself, as `PRETTY_NAME="Some Linux 12"`.
static std::string system_name()
{
    std::ifstream file("/etc/os-release");
    for (std::string line; std::getline(file, line);) {
        constexpr std::string_view key = "PRETTY_NAME=";
        if (!line.starts_with(key))
            continue;
        auto name = line.substr(key.size());
        std::erase(name, '"');
        return name;
    }
    return "Linux";
}

const char* sysinfo_osversionstring() noexcept
{
    utsname kernel = {};
    uname(&kernel);
    auto text = system_name() + ' ' + kernel.release + ", 64-bit";
    description[text.copy(description, sizeof description - 1)] = 0;
    return description;
}

int32_t sysinfo_query() noexcept
{
    post_bug("sysinfo_query: no longer supported");
    return -1;
}
