// The names that can be typed into an object box: the registered classes with their short names, and the plug-ins and
// abstractions of the search path, none of which is loaded for this. A search costs the same however many names there are.
// Main thread only.
#pragma once

#include <kiv/dictionary.h>

#include <string>
#include <string_view>
#include <vector>

class ClassCatalog {
public:
    static constexpr size_t most_found = 100;      // for each search
    using Names = std::vector<t_symbol*>;

    static ClassCatalog& instance();
    void refresh(t_symbol* name_space);      // takes in the classes and files that have come or gone

    // All in the order of the alphabet, so a name that is the word itself comes first. The last two ignore the case.
    Names beginning_with(std::string_view word) const;
    Names containing(std::string_view word) const;          // without those that begin with it
    Names described_with(std::string_view word) const;      // a word of the digest or of a category begins so

    static t_symbol* digest_of(t_symbol* name);      // one line on what the object does, or the empty symbol

private:
    struct Key {
        std::string text;      // in lower case
        t_symbol* name;
    };

    void index_description(t_symbol* name);
    static Names find(const std::vector<Key>& keys, std::string_view word, bool skips_beginnings);

    Names m_gathered;      // as they were found, to see whether anything has changed
    Names m_names;
    std::vector<Key> m_endings, m_words;
};
