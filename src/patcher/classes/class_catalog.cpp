#include "patcher/classes/class_catalog.h"

#include <kiv/atomtext.h>

#include <algorithm>
#include <sstream>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/classes/class_names.h"
#include "core/containers/dictionary.h"
#include "core/text/lower_case.h"
#include "files/formats/file_types.h"
#include "files/search/object_names.h"
#include "files/search/search_path.h"
#include "patcher/classes/object_data.h"
#include "patcher/settings/interface_file.h"

static std::string_view text_of(t_symbol* name) { return name->name; }

ClassCatalog& ClassCatalog::instance()
{
    static auto& catalog = *new ClassCatalog;
    return catalog;
}

t_symbol* ClassCatalog::digest_of(t_symbol* name)
{
    auto* entry = objdata_entry(name);
    return entry && entry->digest ? entry->digest : sym::empty;
}

// ---- gathering ------------------------------------------------------------------------------------------------------

static ClassCatalog::Names gather_names(t_symbol* name_space)
{
    constexpr uint32_t types[] { plugin_type, kiv::file_type("JSON"), old_patcher_type };
    auto names = class_names_in_namespace(name_space);
    names.insert(names.end(), { sym::p, sym::patcher });
    if (name_space == sym::box) {
        if (auto* maker = sym::hash_N->thing)      // it makes the older classes
            for (auto* entry : class_of(maker)->messages->entries())
                names.push_back(entry->selector);
        std::ranges::copy(nametab_objectnames(), std::back_inserter(names));
    }
    for (auto& base : searchpath_basenames(types))
        names.push_back(gensym(base.c_str()));
    return names;
}

static auto categories_of(t_symbol* name)
{
    auto* entry = objdata_dictionary(name);
    auto* palette = dictionary_in(entry, sym::palette);
    return entry_atoms(palette ? palette : entry, sym::category);
}

// What only the program uses stands in the category "Unlisted" alone. Much of it is no box, such as a plug-in that serves files.
static bool is_internal(t_symbol* name)
{
    auto categories = categories_of(name);
    return !categories.empty() && std::ranges::all_of(categories, [](auto& a) { return atom_getsym(&a) == sym::Unlisted; });
}

static bool is_offered(t_symbol* name)
{
    auto is_one_of = [=](auto*... others) { return ((name == others) || ...); };
    return name && !is_one_of(sym::empty, sym::newobj, sym::jbogus, sym::vpatcher, sym::classname, sym::anything)
        && text_of(name).find(' ') == std::string_view::npos && !is_internal(name);
}

void ClassCatalog::index_description(t_symbol* name)
{
    std::string text = digest_of(name)->name;
    for (auto& category : categories_of(name))
        text += ' ' + std::string(atom_string(&category));
    std::istringstream words(in_lower_case(text));
    for (std::string word; words >> word;)
        m_words.push_back({ word, name });
}

void ClassCatalog::refresh(t_symbol* name_space)
{
    auto gathered = gather_names(name_space);
    if (gathered == m_gathered)
        return;
    m_names = m_gathered = std::move(gathered);
    std::erase_if(m_names, [](auto* name) { return !is_offered(name); });
    std::ranges::sort(m_names, {}, text_of);
    m_names.erase(std::unique(m_names.begin(), m_names.end()), m_names.end());

    m_endings.clear();
    m_words.clear();
    for (auto* name : m_names) {
        auto lower = in_lower_case(name->name);
        for (size_t start = 0; start < lower.size(); ++start)
            m_endings.push_back({ lower.substr(start), name });
        index_description(name);
    }
    for (auto* keys : { &m_endings, &m_words })
        std::ranges::sort(*keys, {}, &Key::text);
}

// ---- searching ------------------------------------------------------------------------------------------------------

ClassCatalog::Names ClassCatalog::beginning_with(std::string_view word) const
{
    Names found;
    auto at = std::ranges::lower_bound(m_names, word, {}, text_of);
    for (; at != m_names.end() && text_of(*at).starts_with(word) && found.size() < most_found; ++at)
        found.push_back(*at);
    return found;
}

ClassCatalog::Names ClassCatalog::find(const std::vector<Key>& keys, std::string_view word, bool skips_beginnings)
{
    Names found;
    auto lower = in_lower_case(word);
    auto at = std::ranges::lower_bound(keys, lower, {}, &Key::text);
    for (size_t seen = 0; at != keys.end() && at->text.starts_with(lower) && seen < most_found; ++at, ++seen)
        if (!skips_beginnings || !text_of(at->name).starts_with(word))
            found.push_back(at->name);
    std::ranges::sort(found, {}, text_of);
    found.erase(std::unique(found.begin(), found.end()), found.end());
    return found;
}

ClassCatalog::Names ClassCatalog::containing(std::string_view word) const { return find(m_endings, word, true); }
ClassCatalog::Names ClassCatalog::described_with(std::string_view word) const { return find(m_words, word, false); }
