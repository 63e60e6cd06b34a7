#include "docs/reference/page_address.h"

#include <kiv/attribute.h>
#include <kiv/class.h>
#include <kiv/dictionary.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "docs/reference/page_folders.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/url.h"
#include "files/preferences/languages.h"
#include "files/search/class_reference.h"
#include "files/search/search_path.h"

namespace {

// The table of the pages that stand in the single documentation file, for those who have one.
t_dictionary* quick_lookup()
{
    constexpr const char* file_name = "doc-qlookup.json";
    static t_dictionary* table = nullptr;
    t_pathid folder = 0;
    if (!table && translation_getinterfacepath(file_name, &folder) == 0 && path_fileexists(file_name, folder)
        && dictionary_read(file_name, folder, &table) != 0)
        cpost("no doc-qlookup.json in your interfaces folder\n");
    return table;
}

bool is_listed_under(t_symbol* kind, const std::string& page)
{
    DictionaryWalk walk(dictionary_in(quick_lookup(), kind));
    while (auto* group = walk.next())
        if (atomisdictionary(&group->value)
            && dictionary_entryisdictionary(static_cast<t_dictionary*>(group->value.o), gensym(page.c_str())))
            return true;
    return false;
}

t_symbol* address_in_single_file(const std::string& page)
{
    if (!object_attr_getlong(sym::kiv->thing, sym::usedynamicdocs))
        return nullptr;
    for (auto [suffix, kind] :
        { std::pair(reference_suffix, sym::refpages), { vignette_suffix, sym::vignettes }, { tutorial_suffix, nullptr } }) {
        auto end = page.find(suffix);
        if (end != page.npos && (!kind || is_listed_under(kind, page)))
            return address_of_file("vandrel_docs.html#" + std::string(last_component(page.substr(0, end))));
    }
    return nullptr;
}

t_symbol* address_as_named(const std::string& page)
{
    if (auto* anchor = address_in_single_file(page))
        return anchor;
    return page.find("://") != page.npos ? gensym(page.c_str()) : address_of_file(page);
}

// The name itself, then the others of its class: an alias shares the messages of the class with which it is documented.
std::vector<t_symbol*> names_of_class(t_symbol* name)
{
    std::vector names { name };
    if (auto* own = real(class_findbyname(sym::box, name)))
        for (auto* other : classes_in_namespace(sym::box))
            if (other != own && real(other)->messages == own->messages)
                names.push_back(other->name);
    return names;
}

}

// A page of the documentation is the program's own, also when a file of that name lies beside a document.
t_symbol* address_of_file(const std::string& name)
{
    auto file = name.substr(0, name.find_first_of("#?"));
    if (FoundFile own; locate_own_file(file, {}, own))
        return gensym(("file://" + percent_encoded(full_name_in(own.path, own.name)) + name.substr(file.size())).c_str());
    char url[name_size];
    return !name.empty() && path_tofileurl(name.c_str(), url) == 0 ? gensym(url) : nullptr;
}

t_symbol* address_of_page(const std::string& name)
{
    if (auto* address = address_as_named(name); address || !name.ends_with(reference_suffix))
        return address;
    auto shown = name.substr(0, std::min(name.find(" - "), name.size() - reference_suffix.size()));      // "patcher - NAME"
    for (auto* class_name : names_of_class(gensym(shown.c_str())))
        if (auto* address = address_as_named(object_refpage_getdocname(class_name)->name + std::string(reference_suffix)))
            return address;
    return nullptr;
}
