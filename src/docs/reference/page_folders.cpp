#include "docs/reference/page_folders.h"

#include <kiv/path.h>

#include <algorithm>
#include <fstream>
#include <list>
#include <map>

#include "core/atoms/atom.h"
#include "dataview/browsers/title_order.h"
#include "files/markup/named_tag.h"
#include "files/paths/directory.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

struct FolderKind {
    const char* folder;
    const char* subfolder;
    std::string_view suffix;
    std::string_view title_element;
};

constexpr FolderKind folder_kinds[] = {
    { "vignettes", "intro", vignette_suffix, "vignette" },
    { "vignettes", "core", vignette_suffix, "vignette" },
    { "refpages", "prastle-ref", reference_suffix, "vandrelobject" },
    { "refpages", "kiv-ref", reference_suffix, "vandrelobject" },
    { "refpages", "yrm-ref", reference_suffix, "vandrelobject" },
    { "tutorials", "kiv-tut", tutorial_suffix, "chapter" },
    { "tutorials", "yrm-tut", tutorial_suffix, "chapter" },
    { "tutorials", "prastle-tut", tutorial_suffix, "chapter" },
};

std::string beginning_of(const std::string& file)
{
    constexpr size_t longest = 2047;
    std::string text(longest, 0);
    std::ifstream stream(file, std::ios::binary);
    stream.read(text.data(), longest);
    text.resize(size_t(stream.gcount()));
    return text;
}

PageFolder scan(const FolderKind& kind)
{
    t_pathid path = 0;
    if (path_sysnameinpath("docs", &path) != 0 || path_subfolderid(path, kind.folder, &path) != 0
        || path_subfolderid(path, kind.subfolder, &path) != 0)
        return {};
    std::list<PageEntry> pages;      // the order of titles is no strict one; a list's merge sort bears that
    for (Directory directory(path_indexlookup(path)->name); auto* entry = directory.next();) {
        std::string_view file = entry->d_name;
        if (!file.ends_with(kind.suffix))
            continue;
        auto text = beginning_of(full_name_in(path, file));
        auto title = read_named_tag(text, kind.title_element);
        auto* patcher = kind.suffix == tutorial_suffix ? read_named_tag(text, "openfile").name : nullptr;
        if (!title.is_private)
            pages.push_back({ std::string(file.substr(0, file.size() - kind.suffix.size())), title.name, name_of(patcher) });
    }
    pages.sort([](auto& a, auto& b) { return a.title == b.title ? a.name < b.name : doctitle_compare(a.title, b.title); });
    return { kind.suffix, { pages.begin(), pages.end() } };
}

std::string_view without_query(std::string_view url) { return url.substr(0, url.find_first_of("?#")); }

}

const PageFolder* folder_of_page(std::string_view url)
{
    static auto& scanned = *new std::map<const FolderKind*, PageFolder>;
    url = without_query(url);
    if (url.find(".xml") == url.npos)
        return nullptr;
    url = url.substr(0, url.rfind('/'));
    for (auto& kind : folder_kinds) {
        if (!url.ends_with(std::string("/") + kind.folder + '/' + kind.subfolder))
            continue;
        auto [place, is_new] = scanned.try_emplace(&kind);
        if (is_new)
            place->second = scan(kind);
        return place->second.pages.empty() ? nullptr : &place->second;
    }
    return nullptr;
}

std::string patcher_of_page(std::string_view url)
{
    auto* folder = folder_of_page(url);
    auto name = last_component(without_query(url));
    if (!folder || !name.ends_with(folder->suffix))
        return {};
    name.remove_suffix(folder->suffix.size());
    if (folder->suffix == reference_suffix)
        return std::string(name) + ".kivhelp";
    auto page = std::ranges::find(folder->pages, name, &PageEntry::name);
    return page == folder->pages.end() ? std::string() : page->patcher;
}
