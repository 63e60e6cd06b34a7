#include "docs/project_files/named_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <string_view>

#include "docs/project_files/safe_files.h"
#include "files/paths/names.h"
#include "files/paths/url.h"

static bool is_page(const std::string& name)
{
    auto suffix = name_key(suffix_of(name));
    return suffix == ".html" || suffix == ".htm" || suffix == ".xhtml";
}

static std::string text_of(const std::string& full_name, size_t longest)
{
    struct stat status;
    if (stat(full_name.c_str(), &status) != 0 || !S_ISREG(status.st_mode))      // reading a pipe would wait
        return {};
    std::string text(std::min(longest, size_t(status.st_size)), 0);
    std::ifstream file(full_name, std::ios::binary);
    file.read(text.data(), std::streamsize(text.size()));
    text.resize(size_t(file.gcount()));
    return text;
}

// What stands between quotes, and then each word, as in src="my sound.wav" and url(./cover.png).
template<class Take> static void each_word(std::string_view text, Take take)
{
    for (std::string_view ends : { "\"'", "\"'()=,;<> \t\r\n" })
        for (size_t begin = 0; begin < text.size();) {
            auto word = text.substr(begin, text.find_first_of(ends, begin) - begin);
            begin += word.size() + 1;
            take(word);
        }
}

static void find_files(PageFiles& page, const std::string& folder, const std::unordered_set<std::string>& others)
{
    constexpr size_t longest_text = 4 << 20, longest_name = 3 * 255;      // of percent codes only
    std::unordered_set<std::string> seen;
    each_word(text_of(folder + '/' + page.page, longest_text), [&](std::string_view word) {
        auto address = word.substr(0, word.find_first_of("?#"));
        if (address.starts_with("./"))
            address.remove_prefix(2);
        if (address.empty() || address.size() > longest_name)
            return;
        for (auto& name : { std::string(address), percent_decoded(address) })
            if (!seen.insert(name).second)
                continue;
            else if (others.contains(name))
                page.beside.push_back(name);
            else if (name.find('/', 1) != name.npos && !name.starts_with("../") && is_plain_file(folder + '/' + name))
                page.below.push_back(name);
    });
}

std::vector<PageFiles> pages_among(const std::string& folder, const std::vector<std::string>& files)
{
    std::vector<PageFiles> pages;
    std::unordered_set<std::string> others;
    for (auto& name : files)
        if (is_page(name))
            pages.push_back({ name, {}, {} });
        else
            others.insert(name);
    for (auto& page : pages)
        find_files(page, folder, others);
    return pages;
}

std::unordered_set<std::string> unlisted_needs(const std::string& patcher)
{
    constexpr size_t longest_text = 64 << 20;
    std::unordered_set<std::string> needs;
    auto text = text_of(patcher, longest_text);
    if (text.find("\"dependency_cache\"") == text.npos)
        each_word(text, [&](std::string_view word) {
            while (word.ends_with('\\'))      // before a quote within a text
                word.remove_suffix(1);
            word.remove_prefix(word.rfind('/') + 1);
            if (!word.empty() && word.size() <= longest_own_name)
                needs.insert(name_key(word));
        });
    return needs;
}
