#include "core/containers/quickmap.h"

t_quickmap::t_quickmap()
{
    hashtab_flags(second_of, OBJPTR_DATA);
    hashtab_flags(first_of, OBJPTR_DATA);
}

void t_quickmap::closed()
{
    object_free(second_of);
    object_free(first_of);
}

t_quickmap* quickmap_new() noexcept { return kiv::make<t_quickmap>(); }

// When a key already had a partner, that old partner still maps to the key.
int32_t quickmap_add(t_quickmap* x, void* first, void* second) noexcept
{
    if (!x)
        return -1;
    hashtab_store(x->second_of, first, second);
    return hashtab_store(x->first_of, second, first);
}

int32_t quickmap_drop(t_quickmap* x, void* first, void* second) noexcept
{
    if (!x)
        return -1;
    hashtab_chuckkey(x->second_of, first);
    return hashtab_chuckkey(x->first_of, second);
}

int32_t quickmap_lookup_key1(t_quickmap* x, void* first, void* second) noexcept
{
    return hashtab_lookup(x ? x->second_of : nullptr, first, second);
}

int32_t quickmap_lookup_key2(t_quickmap* x, void* second, void* first) noexcept
{
    return hashtab_lookup(x ? x->first_of : nullptr, second, first);
}

void quickmap_readonly(t_quickmap* x, int32_t flag) noexcept
{
    if (!x)
        return;
    hashtab_readonly(x->second_of, flag);
    hashtab_readonly(x->first_of, flag);
}

void quickmap_initclass()
{
    kiv::Class<t_quickmap>("quickmap", sym::nobox)
        .raw<quickmap_add>("add")
        .raw<quickmap_drop>("drop")
        .raw<quickmap_lookup_key1>("lookup_key1")
        .raw<quickmap_lookup_key2>("lookup_key2");
}
