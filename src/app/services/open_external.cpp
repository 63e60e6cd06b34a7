#include "app/services/open_external.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <fstream>
#include <string>

#include "core/text/lower_case.h"
#include "files/paths/names.h"
#include "files/paths/url.h"
#include "system/os/process.h"

static bool is_remote(std::string_view address)
{
    auto beginning = in_lower_case(address.substr(0, 8));
    constexpr std::string_view schemes[] = { "http://", "https://", "ftp://", "mailto:" };
    return std::any_of(std::begin(schemes), std::end(schemes), [&](auto scheme) { return beginning.starts_with(scheme); });
}

static std::string file_name(std::string_view address)
{
    constexpr std::string_view scheme = "file://";
    if (!in_lower_case(address.substr(0, scheme.size())).starts_with(scheme))
        return with_slashes(address);
    address.remove_prefix(scheme.size());
    return percent_decoded(address.substr(std::min(address.find('/'), address.size())));      // the host is this one
}

// Desktops run such a file whatever its name is. Only blank lines and comments may come before its heading.
static bool is_launcher(const std::string& name)
{
    constexpr std::streamsize longest_line = 1 << 20;
    std::ifstream file(name);
    while (file >> std::ws && file.peek() == '#')
        file.ignore(longest_line, '\n');
    std::string heading(sizeof "[KDE Desktop Entry", 0);
    file.get(heading.data(), std::streamsize(heading.size()), ']');
    heading.resize(size_t(file.gcount()));
    return heading == "[Desktop Entry" || heading == "[KDE Desktop Entry";
}

static int refusal_of_file(const std::string& name)
{
    struct stat file;
    if (stat(name.c_str(), &file) != 0)
        return errno;
    if (S_ISDIR(file.st_mode))
        return 0;
    bool can_run = file.st_mode & 0111 || in_lower_case(suffix_of(name)) == ".desktop";
    return S_ISREG(file.st_mode) && !can_run && !is_launcher(name) ? 0 : EACCES;
}

int open_external(std::string_view address)
{
    std::string opened(address);
    if (!is_remote(address)) {
        opened = file_name(address);
        if (!is_full_name(opened)
            || opened.find('\0') != opened.npos)      // an option of the program that opens it, or a name that means nothing here
            return EINVAL;
        if (int refusal = refusal_of_file(opened))
            return refusal;
    }
    int failure = start_process({ "xdg-open", opened });
    return failure == ENOENT ? ENOPKG : failure;      // or it would read as if the file were missing
}
