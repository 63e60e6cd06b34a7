#include "files/paths/names.h"

#include <kiv/memory.h>

#include <utf8proc.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "files/paths/places.h"

namespace {

constexpr std::string_view separators = "/\\:";

struct Split {
    std::string_view folder, file;
};

Split split(std::string_view name)
{
    if (name.size() > 1 && separators.find(name.back()) != separators.npos)
        name.remove_suffix(1);
    size_t at = name.find_last_of(separators);
    if (at == name.npos)
        return { name, {} };
    return { name.substr(0, at), name.substr(at + 1) };
}

}

std::string name_key(std::string_view name)
{
    std::string key(name);
    char bits = 0;
    for (char& c : key) {      // without a branch, as each look-up comes here
        bits |= c;
        c = char(c + (c >= 'A' && c <= 'Z') * ('a' - 'A'));
    }
    if (!(bits & 0x80))
        return key;
    utf8proc_uint8_t* folded = nullptr;
    auto* bytes = reinterpret_cast<const utf8proc_uint8_t*>(name.data());
    auto length = utf8proc_map(
        bytes, utf8proc_ssize_t(name.size()), &folded, utf8proc_option_t(UTF8PROC_STABLE | UTF8PROC_COMPOSE | UTF8PROC_CASEFOLD));
    if (length >= 0)      // else it is no UTF-8, and stays as it is
        key.assign(reinterpret_cast<char*>(folded), size_t(length));
    free(folded);
    return key;
}

std::string_view last_component(std::string_view name)
{
    auto parts = split(name);
    return parts.folder.data() && parts.file.data() ? parts.file : parts.folder;
}

std::string folder_of(std::string_view full_name) { return std::string(full_name.substr(0, full_name.rfind('/'))); }
std::string openable_folder_of(std::string_view full_name)
{
    return std::string(full_name.substr(0, std::max<size_t>(full_name.rfind('/'), 1)));
}

std::string_view suffix_of(std::string_view name)
{
    size_t dot = name.rfind('.');
    bool has_suffix = dot != name.npos && name.find('/', dot) == name.npos;
    return has_suffix ? name.substr(dot) : std::string_view();
}

std::string with_slashes(std::string_view name)
{
    std::string result(name);
    if (name == "~" || name.starts_with("~/"))
        result.replace(0, 1, home_folder());
    char separator = char(path_getseparator(result.c_str()));
    if (separator == '\\' || separator == ':')
        std::replace(result.begin(), result.end(), separator, '/');
    return result;
}

bool is_own_name(std::string_view name)
{
    return !name.empty() && name.size() <= longest_own_name && name != "." && name != ".."
        && name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

bool put_name(char* buffer, std::string_view name, size_t capacity)
{
    if (name.size() >= capacity) {
        *buffer = 0;
        return false;
    }
    if (!name.empty())
        std::memmove(buffer, name.data(), name.size());      // the name may lie in the buffer
    buffer[name.size()] = 0;
    return true;
}

// ---- the interface -----------------------------------------------------------------------------------------------
int32_t path_nameconform(const char* name, char* result, int32_t, int32_t) noexcept
{
    return put_name(result, with_slashes(name)) ? 0 : -1;
}

int32_t path_splitnames(const char* name, char* folder, char* file) noexcept
{
    auto parts = split(name);
    std::string own(parts.folder);      // the name may lie in one of the buffers
    put_name(file, parts.file);
    put_name(folder, own);
    return int32_t(parts.file.data() ? parts.file.size() : own.size());
}

int32_t path_lastcomponent(const char* name, char* last) noexcept
{
    auto component = last_component(name);
    put_name(last, component);
    return int32_t(component.size());
}

int32_t path_getseparator(const char* name) noexcept
{
    const char* first = std::strpbrk(name, "/\\:");
    if (!first)
        return 0;
    if (*first != ':')
        return *first;
    const char* after = std::strpbrk(first, "/\\");
    return after ? *after : ':';
}

int32_t path_namehasfolder(const char* name) noexcept { return path_getseparator(name) != 0; }
