#include "core/containers/held_dictionary.h"

#include <kiv/post.h>

#include <cstdarg>
#include <cstdio>
#include <utility>

#include "core/object/object_range.h"

HeldDictionary::HeldDictionary(void* owner, OwnedDictionary d)
    : m_owner(owner)
    , m_dictionary(std::move(d))
    , m_access(std::in_place, m_dictionary.get())
{
}

HeldDictionary::~HeldDictionary()
{
    m_access.reset();
    for (auto& text : m_errors)
        object_error(m_owner, "%s", text.c_str());
    for (auto* x : m_kept)
        object_release(x);
}

void HeldDictionary::error(const char* format, ...)
{
    char text[2048];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    m_errors.push_back(text);
}

void HeldDictionary::keep(const t_atom& value)
{
    if (value.type == ATOM_OBJECT && is_object(value.o) && object_retain(value.o) == 0)
        m_kept.push_back(value.o);
}

// ---- paths -------------------------------------------------------------------------------------------------------
OwnedDictionary HeldDictionary::make_inner(t_symbol* name)
{
    if (auto* entry = m_dictionary->find(name))
        keep(entry->value);
    auto* made = dictionary_new();
    dictionary_appenddictionary(get(), name, made);
    return reference_to(made);
}

t_symbol* HeldDictionary::enter(const KeyPath& path, bool creates)
{
    for (auto* name : path.dictionaries) {
        t_dictionary* found = nullptr;
        dictionary_getdictionary(get(), name, &found);
        auto inner = found || !creates ? reference_to(found) : make_inner(name);
        if (!inner)
            return name;
        m_access.reset();
        m_dictionary = std::move(inner);
        m_access.emplace(get());
    }
    return nullptr;
}

bool HeldDictionary::find_place(const KeyPath& path, bool creates)
{
    if (!path.key || path.dictionaries.size() > deepest_nesting)
        return false;
    auto* missing = enter(path, creates);
    if (missing)
        error("no dictionary named %s, cannot set value", missing->name);
    return !missing;
}

std::span<t_atom> HeldDictionary::atoms_at(const KeyPath& path) const
{
    auto* entry = m_dictionary->find(path.key);
    if (!entry)
        return {};
    entry->convert_strings();
    auto atoms = entry->atoms();
    if (path.index < 0)
        return atoms;
    return size_t(path.index) < atoms.size() ? atoms.subspan(size_t(path.index), 1) : std::span<t_atom>();
}
