#include "docs/project_files/document_values.h"

#include <kiv/charset.h>
#include <kiv/memory.h>

#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

t_symbol* composed(t_symbol* text)
{
    char* result = nullptr;
    if (!charset_utf8normalize(text->name, int32_t(std::strlen(text->name)), nullptr, &result))
        return text;
    text = gensym(result);
    sysmem_freeptr(result);
    return text;
}

t_symbol* composed_text_in(t_dictionary* d, t_symbol* key)
{
    t_symbol* text = nullptr;
    return d && dictionary_getsym(d, key, &text) == 0 ? composed(text) : sym::empty;
}

std::optional<double> number_in(t_dictionary* d, t_symbol* key)
{
    t_atom value;
    if (!d || dictionary_getatom(d, key, &value) != 0 || (value.type != ATOM_LONG && value.type != ATOM_FLOAT))
        return std::nullopt;
    return value.type == ATOM_LONG ? double(value.l) : double(value.f);
}

t_pathid folder_named(const char* full_name)
{
    auto name = with_slashes(full_name);
    FilePlace place;
    return is_full_name(name) && place_of(name, place) && place.name.empty() ? place.path : t_pathid(0);
}

bool is_set(t_dictionary* d, t_symbol* key) { return number_in(d, key).value_or(0) != 0; }

std::vector<t_symbol*> keys_of(t_dictionary* d)
{
    int32_t count = 0;
    t_symbol** keys = nullptr;
    if (!d || dictionary_getkeys(d, &count, &keys) != 0)
        return {};
    std::vector<t_symbol*> copy(keys, keys + count);
    dictionary_freekeys(d, count, keys);
    return copy;
}
