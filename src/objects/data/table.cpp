#include <kiv/object.h>
#include <kiv/table.h>

#include "core/atoms/known_symbols.h"

static t_object* table_named(t_symbol* name)
{
    auto* x = name ? name->thing : nullptr;
    return x && object_classname_compare(x, sym::tabledata) ? x : nullptr;
}

int32_t table_get(t_symbol* name, t_handle* integers, int32_t* size) noexcept
{
    auto* x = table_named(name);
    if (!x)
        return -1;
    object_method(x, sym::gettabhandle, integers);
    object_method(x, sym::getsize, size);
    return 0;
}

int32_t table_dirty(t_symbol* name) noexcept
{
    auto* x = table_named(name);
    if (!x)
        return -1;
    object_notify(x, sym::modified, nullptr);
    return 0;
}

int32_t tabfromhandle() noexcept { return 0; }
