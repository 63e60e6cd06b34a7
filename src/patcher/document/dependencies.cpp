// The files that a document says it needs.
#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "patcher/model/patcher.h"

static auto find(t_jpatcher* p, t_symbol* name, uint32_t type)
{
    return std::find_if(p->dependencies.begin(), p->dependencies.end(),
        [=](auto& each) { return each.name == name && (type == 0 || each.type == type); });
}

static PatcherDependency* dependency_at(t_jpatcher* p, int32_t index)
{
    return p && index >= 0 && size_t(index) < p->dependencies.size() ? &p->dependencies[index] : nullptr;
}

int32_t jpatcher_adddependency(t_jpatcher* p, t_symbol* name, uint32_t type) noexcept
{
    if (!p || !name || name == sym::empty)
        return -1;
    if (std::any_of(p->dependencies.begin(), p->dependencies.end(), [=](auto& d) { return d.name == name && d.type == type; }))
        return -1;
    p->dependencies.push_back({ name, type });
    return 0;
}

int32_t jpatcher_removedependency(t_symbol* name, uint32_t type, t_jpatcher* p) noexcept
{
    if (!p)
        return -1;
    auto found = find(p, name, type);
    if (found == p->dependencies.end())
        return -1;
    p->dependencies.erase(found);
    return 0;
}

int32_t jpatcher_setdependency(t_jpatcher* p, int32_t index, t_symbol* name, uint32_t type) noexcept
{
    auto* entry = dependency_at(p, index);
    if (!entry)
        return -1;
    *entry = { name, type };
    return 0;
}

int32_t jpatcher_getdependency(t_jpatcher* p, int32_t index, uint32_t* type, t_symbol** name) noexcept
{
    auto* entry = dependency_at(p, index);
    if (!entry)
        return -1;
    if (type)
        *type = entry->type;
    if (name)
        *name = entry->name;
    return 0;
}

// Writes "dependencies" as pairs of a file name and a type code.
int32_t jpatcher_appenddependencies(t_jpatcher* p, t_dictionary* d) noexcept
{
    if (!p || !d)
        return -1;
    AtomList atoms;
    for (auto& [name, type] : p->dependencies) {
        atoms.append(as_atom(name));
        atoms.append(as_atom(static_cast<int32_t>(type)));
    }
    return dictionary_appendatoms(d, sym::dependencies, atoms.size(), atoms.data());
}

int32_t jpatcher_readdependencies(t_jpatcher* p, t_dictionary* d) noexcept
{
    if (!p || !d)
        return -1;
    p->dependencies.clear();
    auto atoms = entry_atoms(d, sym::dependencies);
    for (size_t i = 0; i + 1 < atoms.size(); i += 2)
        if (atoms[i].type == ATOM_SYMBOL)
            jpatcher_adddependency(p, atoms[i].s, static_cast<uint32_t>(atom_getlong(&atoms[i + 1])));
    return 0;
}
