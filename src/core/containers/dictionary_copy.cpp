// Copying and serializing dictionaries. The JSON reader and writer are classes of a higher layer, reached by
// their names.
#include <kiv/atomarray.h>
#include <kiv/atomtext.h>
#include <kiv/post.h>

#include <algorithm>
#include <cstring>

#include "core/atoms/atomarray.h"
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

// ---- what differs ------------------------------------------------------------------------------------------------
static bool say_the_same(std::span<const t_atom> a, std::span<const t_atom> b)
{
    return std::ranges::equal(a, b, [](auto& one, auto& other) { return say_the_same(one, other); });
}

bool say_the_same(const t_atom& a, const t_atom& b)
{
    if (atomisdictionary(&a) && atomisdictionary(&b))
        return say_the_same(static_cast<t_dictionary*>(a.o), static_cast<t_dictionary*>(b.o));
    if (atomisatomarray(&a) && atomisatomarray(&b))
        return say_the_same(static_cast<t_atomarray*>(a.o)->atoms, static_cast<t_atomarray*>(b.o)->atoms);
    auto text = [](const t_atom& atom) { return atom.type == ATOM_SYMBOL || atomisstring(&atom) ? plain_text(atom) : nullptr; };
    if (text(a) && text(b))
        return std::strcmp(text(a), text(b)) == 0;
    return a.type == b.type && (a.type == ATOM_OBJECT ? a.o == b.o : a.l == b.l);
}

bool say_the_same(t_dictionary* a, t_dictionary* b)
{
    DictionaryWalk walk(a);
    while (auto* entry = walk.next()) {
        auto* other = b->find(entry->key);
        if (!other || !say_the_same(entry->atoms(), other->atoms()))
            return false;
    }
    return a->size() == b->size();
}

void repeat_changes(t_dictionary* d, t_dictionary* before, t_dictionary* after)
{
    for (auto* key : keys_lacking(before, after))
        dictionary_deleteentry(d, key);
    OwnedDictionary nothing(dictionary_new());
    DictionaryWalk walk(after);
    while (auto* entry = walk.next()) {
        if (auto* former = before->find(entry->key); former && say_the_same(former->atoms(), entry->atoms()))
            continue;
        t_atom value = entry->value;
        if (!atomisdictionary(&value)) {
            clone_object_in(value, entry->key, clone_name);
            dictionary_appendatom(d, entry->key, &value);
            continue;
        }
        if (!dictionary_in(d, entry->key))
            dictionary_appenddictionary(d, entry->key, dictionary_new());
        auto* inner = dictionary_in(before, entry->key);
        repeat_changes(dictionary_in(d, entry->key), inner ? inner : nothing.get(), static_cast<t_dictionary*>(value.o));
    }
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
