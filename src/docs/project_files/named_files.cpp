#include "docs/project_files/named_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string_view>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "docs/project_files/page_text.h"
#include "docs/project_files/safe_files.h"
#include "docs/project_items/category.h"
#include "docs/web/links.h"
#include "docs/web/protocol.h"
#include "files/markup/json.h"
#include "files/paths/names.h"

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

static bool is_file_or_link(const std::string& name)
{
    std::error_code failure;      // most names are none's
    return std::filesystem::is_regular_file(name, failure) && (is_plain_file(name) || is_link(name));
}

static std::string folder_with_slash(const std::string& file) { return file.substr(0, file.rfind('/') + 1); }

constexpr size_t longest_text = 4 << 20;      // but for patchers

static std::string text_of_page(const std::string& full_name) { return page_text(text_of(full_name, longest_text)); }

static int steps_up(std::string_view address)
{
    int steps = 0;
    for (; address.starts_with("../") || address.starts_with("..\\"); address.remove_prefix(3))
        ++steps;
    return steps;
}

using Folders = std::set<std::string>;

static std::vector<std::string> full_names(const std::string& address, const Folders& folders)
{
    std::vector<std::string> names;
    for (auto& name : names_in(address))
        for (auto& folder : folders) {
            auto full_name = is_full_name(name) ? name : folder + name;
            bool is_plain = full_name.find("/.") == full_name.npos && full_name.find("//") == full_name.npos;
            names.push_back(is_plain ? full_name : std::filesystem::path(full_name).lexically_normal().string());
        }
    return names;
}

// Those in which the addresses of a page begin.
static Folders folders_of_page(const std::string& page, std::string_view text)
{
    Folders folders { folder_with_slash(page) };
    if (auto base = base_address_in(text); !base.empty())
        for (auto& name : full_names(base, { folder_with_slash(page) }))
            folders.insert(folder_with_slash(name));
    return folders;
}

// Only the page itself is read: what it leads to outside the project may be without end.
bool names_any_file(const std::string& page)
{
    auto text = text_of_page(page);
    return std::ranges::any_of(addresses_in(text), [&, folders = folders_of_page(page, text)](auto& address) {
        return std::ranges::any_of(
            full_names(address, folders), [&](auto& name) { return name != page && is_file_or_link(name); });
    });
}

// What a page shows of folders around its own. Other files there may be private, and copies of the project go anywhere.
static bool is_shown(const std::string& name)
{
    auto* category = project_categoryforname(name);
    return (category && category == project_categorynamed("media"))
        || has_suffix(name, { ".css", ".js", ".mjs", ".ttf", ".woff", ".woff2" });
}

namespace {

class PageSearch {
public:
    PageSearch(const std::string& page, const std::string& root)
        : m_is_elsewhere(root.empty())
        , m_limits(m_is_elsewhere ? folder_with_slash(page) : root + '/')
        , m_files { page }
        , m_seen { page }
    {
        for (size_t next = 0; next < m_files.size(); ++next)
            if (auto file = m_files[next];
                is_web_page(file) || has_suffix(file, { ".css", ".js", ".mjs", ".json", ".svg", ".xml" }))
                read(file);
        m_files.erase(m_files.begin());
        result.named = std::move(m_files);
    }

    PageFiles result;

private:
    void read(const std::string& file)
    {
        auto text = text_of_page(file);
        auto addresses = addresses_in(text);
        auto folders = is_web_page(file) ? folders_of_page(file, text) : m_page_folders;
        if (is_web_page(file)) {
            Folders others;
            std::ranges::set_difference(folders, m_page_folders, std::inserter(others, others.end()));
            for (auto& address : m_script_addresses)
                find(full_names(address, others));
            m_page_folders.insert(folders.begin(), folders.end());
        } else {
            folders.insert(folder_with_slash(file));
        }
        int base_steps = steps_up(base_address_in(text));
        std::vector<std::string> found, open;
        for (auto& address : addresses) {
            if (m_is_elsewhere && is_full_name(names_in(address).front()))
                continue;      // which leads there from a copy, too
            if (!is_web_page(file))
                m_script_addresses.insert(address);
            result.steps_up = std::max(result.steps_up, base_steps + steps_up(address));
            (find(full_names(address, folders)) ? found : open).push_back(address);
        }
        for (auto& address : open)      // "cover.png" is none where "my cover.png" was found
            if (auto suffix = suffix_of(address); suffix.size() > 1 && suffix.size() <= longest_suffix
                && !result.open_suffixes.contains(name_key(suffix))
                && std::ranges::none_of(found, [&](auto& whole) { return whole.ends_with(address); }))
                result.open_suffixes.insert(name_key(suffix));
    }

    bool find(const std::vector<std::string>& names)
    {
        bool is_any = false;
        for (auto& name : names)
            if (m_seen.contains(name) || is_file_or_link(name)) {
                is_any = true;
                if (may_come(name) && m_seen.insert(name).second)
                    m_files.push_back(name);
            }
        return is_any;
    }

    // Nothing hidden leaves its place, as a key would.
    bool may_come(const std::string& name) const
    {
        if (!m_is_elsewhere)
            return name.starts_with(m_limits);
        auto is_hidden = [](const std::filesystem::path& part) { return part.native().starts_with('.') && part != ".."; };
        return (name.starts_with(m_limits) || is_shown(name))
            && std::ranges::none_of(std::filesystem::path(name).lexically_relative(m_limits), is_hidden);
    }

    static constexpr size_t longest_suffix = 8;
    const bool m_is_elsewhere;
    const std::string m_limits;
    std::vector<std::string> m_files;
    std::unordered_set<std::string> m_seen;
    Folders m_page_folders;      // a script's addresses begin there as well
    std::unordered_set<std::string> m_script_addresses;
};

}

PageFiles files_of_page(const std::string& page, const std::string& root) { return PageSearch(page, root).result; }

bool show_the_same(const std::string& file, const std::string& other)
{
    if (file == other)
        return true;
    if (!have_same_bytes(file, other))
        return false;
    auto is_there_too = [&](const std::string& named) {
        auto way = std::filesystem::path(named).lexically_relative(folder_with_slash(file));
        return have_same_bytes(named, (std::filesystem::path(folder_with_slash(other)) / way).lexically_normal().string());
    };
    return !is_web_page(file) || std::ranges::all_of(files_of_page(file).named, is_there_too);
}

// ---- words -----------------------------------------------------------------------------------------------------------------

namespace {

class WordReader {
public:
    TextWords result;

    void add(std::string_view word)
    {
        for (auto name : { word, word.substr(0, word.find_first_of("?#")) })      // "page.html#top"
            if (!name.empty() && last_component(name).size() <= longest_own_name && name.size() < name_size)
                m_words->emplace(name);
    }

    void add_all(std::string_view text)
    {
        add(text);
        for (auto& atom : atoms_parsetext(text)) {
            std::string_view word = plain_text(atom);
            add(word);
            if (atom.type == ATOM_SYMBOL && word.size() < text.size() && word.find(' ') != word.npos)      // a message in quotes
                add_all(word);
        }
    }

    // Of a patcher it is the values; the keys name nothing. False when the text is no JSON.
    bool read_json(const std::string& text, bool with_keys)
    {
        auto* reader = jsonreader_new();
        t_atom value {};
        bool is_json = jsonreader_parse(reader, text.data(), int32_t(text.size()), &value) == 0 && value.type == ATOM_OBJECT;
        object_free(reader);
        if (!is_json)
            return false;
        std::vector<std::pair<t_dictionary*, bool>> left;
        if (atomisdictionary(&value))
            left.emplace_back(reinterpret_cast<t_dictionary*>(value.o), false);
        while (!left.empty()) {
            auto [d, is_listed] = left.back();
            left.pop_back();
            for (auto* entry = d->first(); entry; entry = entry->next) {
                bool lists = is_listed || entry->key == sym::dependency_cache;
                m_words = lists ? &result.of_files : &result.words;
                if (with_keys)
                    result.of_files.emplace(entry->key->name);
                for (auto& atom : entry->atoms())
                    if (atomisdictionary(&atom))
                        left.emplace_back(reinterpret_cast<t_dictionary*>(atom.o), lists);
                    else
                        add_all(plain_text(atom));
            }
        }
        object_free(value.o);
        return true;
    }

private:
    std::unordered_set<std::string>* m_words = &result.words;
};

}

TextWords words_in_patcher(const std::string& full_name)
{
    WordReader reader;
    if (auto text = text_of(full_name, INT32_MAX); !text.empty() && !reader.read_json(text, false))
        reader.add_all(text);      // a document in the old text form
    return std::move(reader.result);
}

TextWords words_in_text(const std::string& full_name)
{
    auto bytes = text_of(full_name, longest_text), text = page_text(bytes);
    WordReader reader;
    if (text.empty() || text.find('\0') != text.npos)
        return {};
    if (reader.read_json(bytes, true))
        return std::move(reader.result);
    if (!is_web_page(full_name))
        reader.add_all(text);
    for (auto& address : addresses_in(text)) {
        if (auto link = web::is_message_link(address) ? read_link(address) : std::nullopt)
            for (auto& atom : link->atoms)
                reader.add(plain_text(atom));
        else
            std::ranges::for_each(names_in(address), [&](auto& name) { reader.add(name); });
    }
    if (is_web_page(full_name))
        for (auto& address : addresses_in(text))
            for (auto& name : full_names(address, folders_of_page(full_name, text)))
                if (name != full_name && is_file_or_link(name))
                    reader.result.files_of_page.insert(name);
    return std::move(reader.result);
}
