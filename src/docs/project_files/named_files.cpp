#include "docs/project_files/named_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "docs/project_files/safe_files.h"
#include "files/markup/json.h"
#include "files/markup/xml_text.h"
#include "files/paths/names.h"
#include "files/paths/url.h"

static bool has_suffix(const std::string& name, std::initializer_list<std::string_view> suffixes)
{
    auto suffix = name_key(suffix_of(name));
    return std::ranges::count(suffixes, suffix) != 0;
}

bool is_web_page(const std::string& name) { return has_suffix(name, { ".html", ".htm", ".xhtml" }); }

// Empty for what is no ordinary file: reading a pipe would wait.
static std::string text_of(const std::string& full_name, size_t longest)
{
    struct stat status;
    if (stat(full_name.c_str(), &status) != 0 || !S_ISREG(status.st_mode))
        return {};
    std::string text(std::min(longest, size_t(status.st_size)), 0);
    std::ifstream file(full_name, std::ios::binary);
    file.read(text.data(), std::streamsize(text.size()));
    text.resize(size_t(file.gcount()));
    return text;
}

// The addresses in a page, as in src="my sound.wav", url(my\ cover.png) and src=cover.png. Much else is among them, which names no file.
static std::unordered_set<std::string> addresses_in(std::string_view text)
{
    constexpr size_t longest_name = 3 * 255;      // of percent codes only
    std::unordered_set<std::string> addresses;
    for (std::string_view ends : { "\"'", "\"'()", "\"'()=,<> \t\r\n" })
        for (size_t begin = 0; begin < text.size();) {
            auto address = text.substr(begin, text.find_first_of(ends, begin) - begin);
            begin += address.size() + 1;
            address = address.substr(0, address.find_first_of("?#"));
            if (address.find('.') == address.npos || address.size() > longest_name || address.starts_with('/'))
                continue;
            auto written = xml_unescaped(address);
            addresses.insert(written);
            addresses.insert(percent_decoded(written));
            std::erase(written, '\\');      // as in url(my\ cover.png)
            addresses.insert(written);
        }
    return addresses;
}

static bool is_file_or_link(const std::string& name)
{
    std::error_code failure;
    return is_plain_file(name) || (is_link(name) && std::filesystem::is_regular_file(name, failure));
}

static constexpr size_t longest_text = 4 << 20;
static std::string folder_of(const std::string& file) { return file.substr(0, file.rfind('/') + 1); }

// Only the page itself is read: what it leads to outside the project may be without end.
bool names_any_file(const std::string& page)
{
    return std::ranges::any_of(addresses_in(text_of(page, longest_text)), [&](auto& address) {
        auto named = std::filesystem::path(folder_of(page) + address).lexically_normal().string();
        return named != page && is_file_or_link(named);
    });
}

std::vector<std::string> files_of_page(const std::string& page, const std::string& root)
{
    auto limits = root.empty() ? folder_of(page) : root + '/';
    std::vector<std::string> files { page };
    std::unordered_set<std::string> seen { page };
    for (size_t next = 0; next < files.size(); ++next) {
        auto file = files[next];
        if (!is_web_page(file) && !has_suffix(file, { ".css", ".js", ".svg" }))
            continue;
        for (auto& address : addresses_in(text_of(file, longest_text)))
            for (auto& folder : { folder_of(file), folder_of(page) })      // a script's addresses begin in the page's folder
                if (auto named = std::filesystem::path(folder + address).lexically_normal().string();
                    named.starts_with(limits) && !seen.contains(named) && is_file_or_link(named)) {
                    seen.insert(named);
                    files.push_back(named);
                }
    }
    files.erase(files.begin());
    return files;
}

bool show_the_same(const std::string& file, const std::string& other)
{
    if (file == other)
        return true;
    if (!have_same_bytes(file, other))
        return false;
    size_t folder = file.rfind('/');
    auto is_there_too = [&](const std::string& named) {
        return have_same_bytes(named, other.substr(0, other.rfind('/')) + named.substr(folder));
    };
    return !is_web_page(file) || std::ranges::all_of(files_of_page(file), is_there_too);
}

std::unordered_set<std::string> words_in_patcher(const std::string& full_name)
{
    std::unordered_set<std::string> words;
    auto add = [&](std::string_view word) {
        for (auto name : { word, word.substr(0, word.find_first_of("?#")) })      // "page.html#top"
            if (!name.empty() && last_component(name).size() <= longest_own_name && name.size() < name_size)
                words.emplace(name);
    };
    auto add_all = [&](std::string_view text) {
        add(text);
        for (auto& atom : atoms_parsetext(text))
            add(plain_text(atom));
    };
    auto text = text_of(full_name, INT32_MAX);
    if (text.empty())
        return words;
    auto* reader = jsonreader_new();
    t_atom value {};
    bool is_json = jsonreader_parse(reader, text.data(), int32_t(text.size()), &value) == 0 && value.type == ATOM_OBJECT;
    object_free(reader);
    if (!is_json) {      // a document in the old text form
        add_all(text);
        return words;
    }
    std::vector<t_dictionary*> left;
    if (atomisdictionary(&value))
        left.push_back(reinterpret_cast<t_dictionary*>(value.o));
    while (!left.empty()) {
        auto* d = left.back();
        left.pop_back();
        for (auto* entry = d->first(); entry; entry = entry->next)
            for (auto& atom : entry->atoms())
                if (atomisdictionary(&atom))
                    left.push_back(reinterpret_cast<t_dictionary*>(atom.o));
                else
                    add_all(plain_text(atom));
    }
    object_free(value.o);
    return words;
}
