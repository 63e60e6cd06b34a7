#include "support/vocabulary.h"

#include <kiv/attribute.h>

#include <algorithm>
#include <span>
#include <string_view>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "patcher/box/box.h"
#include "support/folders.h"

namespace {

constexpr std::string_view left_out[] = { "classname", "write", "export", "wclose" };

t_atom any_word(Random& random)
{
    static const auto words = [] {
        std::vector<t_symbol*> words;
        for (auto* word : { "", "one", "two", "a longer word that takes some room", "7", "Arial", "Mono", "list", "set" })
            words.push_back(gensym(word));
        for (auto* picture : { "tests/data/drawings.png", "screenshot.png" })
            words.push_back(gensym(in_source_folder(picture).c_str()));
        return words;
    }();
    return as_atom(words[size_t(below(random, words.size()))]);
}

// Mostly small, as users choose them, with some that lie out of most ranges.
double any_number(Random& random)
{
    constexpr int limits[] { 2, 4, 12, 12, 128, 128, 1000 };
    double number = below(random, size_t(limits[below(random, std::size(limits))]));
    return below(random, 10) == 0 ? -number : number;
}

t_atom any_atom(Random& random)
{
    switch (below(random, 4)) {
    case 0: return any_word(random);
    case 1: return as_atom(any_number(random) / 4);
    default: return as_atom(int32_t(any_number(random)));
    }
}

std::vector<t_atom> any_arguments(Random& random, const int8_t* types)
{
    std::vector<t_atom> atoms;
    for (; *types; ++types)
        switch (*types) {
        case ATOM_GIMME:
        case ATOM_GIMMEBACK: return any_atoms(random, 5);
        case ATOM_FLOAT:
        case ATOM_OPTFLOAT: atoms.push_back(as_atom(any_number(random) / 4)); break;
        case ATOM_SYMBOL:
        case ATOM_OPTSYMBOL: atoms.push_back(any_word(random)); break;
        default: atoms.push_back(as_atom(int32_t(any_number(random))));
        }
    return atoms;
}

std::vector<t_atom> any_value(Random& random, const Vocabulary::Attribute& attribute)
{
    std::string_view name = attribute.name->name;
    double x = below(random, 1000), y = below(random, 700), width = 10 + below(random, 150), height = 10 + below(random, 60);
    auto as_list = [](auto atoms) { return std::vector(atoms.begin(), atoms.end()); };
    if (name.ends_with("rect"))      // boxes stay where they can be seen
        return as_list(atoms_of(x, y, width, height));
    if (name.ends_with("position"))
        return as_list(atoms_of(x, y));
    if (name.ends_with("_size") || name == "size")
        return as_list(atoms_of(width, height));
    if (attribute.type == sym::atom)
        return any_atoms(random, 6);
    std::vector<t_atom> values(size_t(std::clamp(attribute.size, 1, 8)));
    std::ranges::generate(values, [&] {
        if (attribute.type == sym::symbol)
            return any_word(random);
        bool is_whole = attribute.type == sym::char_ || attribute.type == sym::long_;
        return is_whole ? as_atom(int32_t(any_number(random))) : as_atom(any_number(random) / 12);
    });
    return values;
}

}

std::vector<t_atom> any_atoms(Random& random, size_t most)
{
    std::vector<t_atom> atoms(size_t(below(random, most + 1)));
    std::ranges::generate(atoms, [&] { return any_atom(random); });
    return atoms;
}

Vocabulary::Vocabulary(t_jbox* b)
{
    auto* x = object_of(b);
    learn_messages(x);
    learn_attributes(x, false);
    if (x != b)
        learn_attributes(b, true);
}

void Vocabulary::learn_messages(t_object* x)
{
    for (auto* entry : class_of(x)->messages->entries()) {
        bool is_for_users = entry->function && entry->types[0] != ATOM_CANT && entry->types[0] != ATOM_OBJECT;
        if (is_for_users && std::ranges::count(left_out, entry->selector->name) == 0)
            m_messages.push_back(entry);
    }
}

void Vocabulary::learn_attributes(t_object* x, bool is_of_holder)
{
    int32_t count = 0;
    t_symbol** names = nullptr;
    object_attr_getnames(x, &count, &names);
    for (auto* name : std::span(names, size_t(count))) {
        auto* attribute = object_attr_get(x, name);
        auto* type = reinterpret_cast<t_symbol*>(object_method(attribute, sym::gettype));
        if (object_attr_usercanset(x, name) && type != sym::object)
            m_attributes.push_back({ name, type, int32_t(object_method(attribute, sym::getsize)), is_of_holder });
    }
    sysmem_freeptr(names);
}

Message Vocabulary::any(Random& random) const
{
    if (m_attributes.empty() || below(random, 3) > 0) {
        auto* entry = m_messages[size_t(below(random, m_messages.size()))];
        auto* selector = entry->selector == sym::anything ? any_word(random).s : entry->selector;
        return { selector, any_arguments(random, entry->types) };
    }
    auto& attribute = m_attributes[size_t(below(random, m_attributes.size()))];
    auto values = any_value(random, attribute);
    if (!attribute.is_of_holder)
        return { attribute.name, values };
    values.insert(values.begin(), as_atom(attribute.name));
    return { sym::sendbox, values };
}
