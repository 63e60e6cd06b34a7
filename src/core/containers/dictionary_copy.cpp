// Copying and serializing dictionaries. The JSON reader and writer are classes of a higher layer, reached by
// their names.
#include <kiv/atomarray.h>
#include <kiv/atomtext.h>
#include <kiv/post.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/text/to_json.h"

void clone_object_in(t_atom& value, t_symbol* key, const char* who)
{
    if (value.type != ATOM_OBJECT)
        return;
    Nesting nesting;
    t_object* x = value.o;
    atom_setobj(&value, x && !nesting.is_too_deep() ? object_clone(x) : nullptr);
    if (!value.o)
        cpost("%s: non-clonable entity for key %s; class is %s\n", who, key->name, x ? object_classname(x)->name : "<NULL>");
}

namespace {

constexpr auto clone_name = "dictionary_clone_cb";

struct Copy {
    t_atom value;
    int32_t flags;
};

// Clones what the entry owns, and shares what it doesn't.
Copy copy_of(const DictionaryEntry& entry, const char* who)
{
    Copy copy { entry.value, entry.value.type == ATOM_OBJECT ? entry.flags : 0 };
    if (entry.owns_object()) {
        copy.flags = 0;
        clone_object_in(copy.value, entry.key, who);
    }
    return copy;
}

// Each value is copied under the source's lock, since another thread may turn a string into a symbol, and stored without.
void copy_keys(t_dictionary* source, t_dictionary* destination, const std::vector<t_symbol*>& keys, const char* who)
{
    for (auto* key : keys) {
        Copy copy;
        {
            Access access(source);
            auto* entry = source->find(key);
            if (!entry)
                continue;
            copy = copy_of(*entry, who);
        }
        dictionary_appendatom_flags(destination, key, &copy.value, copy.flags);
    }
}

std::vector<t_symbol*> keys_of(t_dictionary* d)
{
    std::vector<t_symbol*> keys;
    Access access(d);
    for (auto* entry = d->first(); entry; entry = entry->next)
        keys.push_back(entry->key);
    return keys;
}

}

std::vector<t_symbol*> keys_lacking(t_dictionary* source, t_dictionary* destination)
{
    auto keys = keys_of(source);
    Access access(destination);
    std::erase_if(keys, [&](t_symbol* key) { return destination->find(key); });
    return keys;
}

t_dictionary* dictionary_clone(t_dictionary* d) noexcept
{
    auto* clone = dictionary_new();
    if (!clone || !d)
        return clone;
    Access access(d);
    for (auto* entry = d->first(); entry; entry = entry->next) {
        auto copy = copy_of(*entry, clone_name);
        auto* added = clone->add(entry->key);
        if (!added)
            break;
        added->value = copy.value;
        added->flags = copy.flags;
    }
    return clone;
}

// The source may stand in the destination, so the old entries go last.
int32_t dictionary_clone_to_existing(t_dictionary* source, t_dictionary* destination) noexcept
{
    if (!source || !destination || source == destination)
        return -1;
    auto* clone = dictionary_clone(source);
    if (!clone)
        return -1;
    {
        Access access(destination);
        destination->exchange_entries(*clone);
    }
    object_free(clone);
    return 0;
}

int32_t dictionary_copyentries(t_dictionary* source, t_dictionary* destination, t_symbol** keys_and_null) noexcept
{
    if (!source || !destination || !keys_and_null)
        return -1;
    auto** end = keys_and_null;
    while (*end)
        ++end;
    auto keys = keys_of(source);
    std::erase_if(keys, [&](t_symbol* key) { return std::find(keys_and_null, end, key) == end; });
    copy_keys(source, destination, keys, clone_name);
    return 0;
}

int32_t dictionary_copyunique(t_dictionary* destination, t_dictionary* source) noexcept
{
    if (!source || !destination)
        return -1;
    copy_keys(source, destination, keys_lacking(source, destination), "dictionary_copyunique_cb");
    return 0;
}

// ---- JSON --------------------------------------------------------------------------------------------------------
int32_t dictionary_serializeblob(t_dictionary* d, t_handle* text) noexcept
{
    void* writer = d && text ? object_new(sym::nobox, sym::jsonwriter) : nullptr;
    if (!writer)
        return -1;
    auto result = to_jsonwriter::writedictionary(writer, d);
    if (result == 0) {
        to_jsonwriter::getoutput(writer, text);
        to_jsonwriter::detachoutput(writer, 1);
    }
    object_free(writer);
    return result;
}

int32_t dictionary_deserializeblob(t_dictionary* d, int32_t size, const char* text) noexcept
{
    void* reader = d && text && size >= 0 ? object_new(sym::nobox, sym::jsonreader) : nullptr;
    if (!reader)
        return -1;
    t_atom parsed {};
    auto length = static_cast<int32_t>(size > 0 ? strnlen(text, size) : strlen(text));
    auto result = to_jsonreader::parse_len(reader, text, length, &parsed);
    if (result == 0 && atomisdictionary(&parsed)) {
        Access access(d);
        d->exchange_entries(*static_cast<t_dictionary*>(parsed.o));
    }
    if (result == 0 && parsed.type == ATOM_OBJECT)
        object_free(parsed.o);
    object_free(reader);
    return result;
}
