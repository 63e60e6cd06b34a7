// Values that plug-ins keep for a patcher and all those within it. They have nothing to do with the defaults of attributes.
#include <kiv/jpatcher.h>

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "patcher/model/patcher.h"
#include "patcher/settings/defaults.h"

using ValuesByPatcher = std::unordered_map<t_object*, std::vector<t_atom>>;
static std::unordered_map<t_symbol*, ValuesByPatcher> values;

static t_object* everywhere() { return reinterpret_cast<t_object*>(t_word(-1)); }

int32_t patcher_setdefault(t_object* patcher, t_symbol* key, int32_t count, const t_atom* atoms) noexcept
{
    values[key][patcher].assign(atoms, atoms + std::max(count, 0));
    return 0;
}

int32_t patcher_getdefault(t_object* patcher, t_symbol* key, int32_t* count, t_atom* atoms) noexcept
{
    auto found = values.find(key);
    if (found == values.end())
        return -1;
    auto& by_patcher = found->second;
    auto value = by_patcher.end();
    for (auto* p = patcher; is_patcher(p) && value == by_patcher.end(); p = static_cast<t_jpatcher*>(p)->parent())
        value = by_patcher.find(p);
    if (value == by_patcher.end())
        value = by_patcher.find(everywhere());
    if (value == by_patcher.end())
        return -1;
    *count = static_cast<int32_t>(value->second.size());
    std::copy(value->second.begin(), value->second.end(), atoms);
    return 0;
}

int32_t patcher_removedefault(t_object* patcher, t_symbol* key) noexcept
{
    auto found = values.find(key);
    return found != values.end() && found->second.erase(patcher) ? 0 : -1;
}

// A freed patcher's values must go, since a new patcher may get its address.
void patcher_forgetdefaults(t_object* patcher)
{
    for (auto& [key, by_patcher] : values)
        by_patcher.erase(patcher);
}
