#include "docs/project_items/item_list.h"

#include <kiv/fileformat.h>

#include <algorithm>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "files/paths/names.h"

static std::string base_of(const std::string& key) { return key.substr(0, key.size() - suffix_of(key).size()); }

t_projectitem::t_projectitem(const ItemSettings& settings)
    : name(settings.name)
    , kind(settings.kind)
    , path(settings.path)
    , is_local(settings.is_local)
    , is_toplevel(settings.is_toplevel)
    , is_explicit(settings.is_explicit)
{
    if (!kind || kind == sym::empty)
        filekind_forfile(name->name, 0, &kind);
}

std::vector<t_projectitem*> t_projectitem::release_dependencies()
{
    std::vector<t_projectitem*> released(dependencies.begin(), dependencies.end());
    dependencies.clear();
    for (auto* dependency : released)
        dependency->parents.erase(this);
    return released;
}

void t_projectitem::release_parents()
{
    for (auto* parent : std::exchange(parents, {}))
        parent->dependencies.erase(this);
}

bool t_projectitem::is_patcher_like() const { return kind == sym::patcher || kind == sym::helpfile; }

t_projectitem* ItemList::at(const t_projectcategory& category, int64_t index) const
{
    auto& list = in(category);
    return index >= 0 && size_t(index) < list.size() ? list[size_t(index)] : nullptr;
}

int32_t ItemList::index_of(const t_projectitem* item) const
{
    auto& list = in(*item->category);
    return int32_t(std::ranges::find(list, item) - list.begin());
}

std::vector<t_projectitem*> ItemList::all() const
{
    std::vector<t_projectitem*> items;
    for (auto& list : m_lists)
        items.insert(items.end(), list.begin(), list.end());
    return items;
}

t_projectitem* ItemList::find(std::string_view name) const
{
    auto found = m_by_name.find(name_key(name));
    return found == m_by_name.end() ? nullptr : found->second.get();
}

void ItemList::enter(t_projectitem* item, const t_projectcategory& category, int32_t index)
{
    auto& list = m_lists[category.index()];
    list.insert(index >= 0 && size_t(index) < list.size() ? list.begin() + index : list.end(), item);
    item->category = &category;
}

// Searches from the end, where those lie that are taken when all are.
void ItemList::leave(t_projectitem* item)
{
    auto& list = m_lists[item->category->index()];
    list.erase(std::prev(std::find(list.rbegin(), list.rend(), item).base()));
}

t_projectitem* ItemList::insert(OwnedItem owned, const t_projectcategory& category, int32_t index)
{
    auto* item = owned.get();
    auto key = name_key(item->name->name);
    enter(item, category, index);
    std::lock_guard guard(m_lock);
    m_by_base.emplace(base_of(key), item);
    m_by_name.emplace(std::move(key), std::move(owned));
    return item;
}

void ItemList::move(t_projectitem* item, const t_projectcategory& category, int32_t index)
{
    leave(item);
    enter(item, category, index);
}

OwnedItem ItemList::take(t_projectitem* item)
{
    auto key = name_key(item->name->name);
    leave(item);
    std::lock_guard guard(m_lock);
    auto [first, last] = m_by_base.equal_range(base_of(key));
    m_by_base.erase(std::find_if(first, last, [=](auto& entry) { return entry.second == item; }));
    return std::move(m_by_name.extract(key).mapped());
}

const t_projectitem* ItemList::complete(const std::string& key, Types types) const
{
    auto [first, last] = m_by_base.equal_range(key);
    if (first == last || type_of_suffix(suffix_of(key), types) != 0)
        return nullptr;
    const t_projectitem* best = nullptr;
    std::pair<ptrdiff_t, size_t> best_rank;      // of the type and the suffix
    for (auto at = first; at != last; ++at) {
        for (auto* format : formats_of_suffix(suffix_of(at->second->name->name))) {
            auto type = std::ranges::find(types, format->type);
            std::pair rank(type - types.begin(), format->number);
            if (type == types.end() || format->flags & FORMAT_HIDDEN || (best && best_rank <= rank))
                continue;
            best = at->second;
            best_rank = rank;
        }
    }
    return best;
}

std::optional<ItemList::Entry> ItemList::look_up(std::string_view name, Types types) const
{
    auto key = name_key(name);
    std::lock_guard guard(m_lock);
    auto found = m_by_name.find(key);
    auto* item = found != m_by_name.end() ? found->second.get() : complete(key, types);
    if (!item)
        return std::nullopt;
    return Entry { item->name, item->path, item->is_local, item->is_explicit };
}
