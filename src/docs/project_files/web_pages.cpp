#include "docs/project_files/web_pages.h"

#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <string_view>
#include <unordered_set>

#include "files/paths/names.h"
#include "files/paths/url.h"

static bool is_page(const std::string& name)
{
    auto suffix = name_key(suffix_of(name));
    return suffix == ".html" || suffix == ".htm" || suffix == ".xhtml";
}

static std::string text_of_page(const std::string& full_name)
{
    constexpr size_t longest = 4 << 20;
    struct stat status;
    if (stat(full_name.c_str(), &status) != 0 || !S_ISREG(status.st_mode))      // reading a pipe would wait
        return {};
    std::string text(std::min(longest, size_t(status.st_size)), 0);
    std::ifstream file(full_name, std::ios::binary);
    file.read(text.data(), std::streamsize(text.size()));
    text.resize(size_t(file.gcount()));
    return text;
}

// The addresses in a page, as in src="my sound.wav" and url(./cover.png). Much else is among them, which names no file.
template<class Take> static void each_address(std::string_view text, Take take)
{
    for (std::string_view ends : { "\"'", "\"'()=,<> \t\r\n" })
        for (size_t begin = 0; begin < text.size();) {
            auto address = text.substr(begin, text.find_first_of(ends, begin) - begin);
            begin += address.size() + 1;
            address = address.substr(0, address.find_first_of("?#"));
            take(address.starts_with("./") ? address.substr(2) : address);
        }
}

std::unordered_map<std::string, std::string> pages_by_their_files(
    const std::string& folder, const std::vector<std::string>& files)
{
    constexpr size_t longest_name = 3 * 255;      // of percent codes only
    std::unordered_map<std::string, std::string> pages;
    std::unordered_set<std::string> others;
    for (auto& page : files) {
        if (!is_page(page))
            continue;
        if (others.empty())
            std::ranges::copy_if(files, std::inserter(others, others.end()), [](auto& name) { return !is_page(name); });
        each_address(text_of_page(folder + '/' + page), [&](std::string_view address) {
            if (address.empty() || address.size() > longest_name)
                return;
            for (auto& name : { std::string(address), percent_decoded(address) })
                if (others.contains(name))
                    pages.emplace(name, page);
        });
    }
    return pages;
}
