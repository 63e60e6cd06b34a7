// What a collection answers about its items, on any thread.
#include <kiv/atomarray.h>
#include <kiv/dictionary.h>
#include <kiv/post.h>

#include <algorithm>

#include "collection.h"

using AtomVector = std::vector<t_atom>;

static t_atom symbol(t_symbol* s) { return { .type = ATOM_SYMBOL, .s = s }; }
static t_atom symbol_or_undefined(const std::string& text)
{
    return symbol(text.empty() ? names->undefined : gensym(text.c_str()));
}

static AtomVector describe_whole(const Item& item)
{
    return { { .type = ATOM_LONG, .l = item.index }, symbol(item.buffer_name), symbol_or_undefined(item.path),
        { .type = ATOM_FLOAT, .f = float(item.duration) }, { .type = ATOM_LONG, .l = item.channels },
        { .type = ATOM_FLOAT, .f = float(item.sample_rate) } };
}

// The file's name without its folders and its ending.
static AtomVector describe_briefly(const Item& item)
{
    constexpr const char* separators = "/:\\";
    auto name = item.path.substr(0, item.path.find_last_not_of(separators) + 1);
    name.erase(0, name.find_last_of(separators) + 1);
    name = name.substr(0, name.rfind('.'));
    return { symbol(item.buffer_name), item.path.empty() ? symbol(names->undefined) : symbol(gensym(name.c_str())) };
}

static AtomVector describe_by_name(const Item& item) { return { symbol(item.buffer_name) }; }

template<auto Describe> int32_t Collection::list_items(t_symbol*, kiv::Atoms, t_atom* answer)
{
    AtomVector atoms;
    {
        std::lock_guard guard(m_lock);
        for (auto* item : m_items)
            std::ranges::copy(Describe(*item), std::back_inserter(atoms));
    }
    return answer ? atom_setobj(answer, atomarray_new(int32_t(atoms.size()), atoms.data())) : 0;
}

int32_t Collection::get_buffer_files(t_symbol*, kiv::Atoms, t_atom* answer)
{
    std::lock_guard guard(m_lock);
    if (m_items.empty() || !answer)
        return 0;
    auto* files = dictionary_new();
    for (auto* item : m_items) {
        if (!item->file_name.empty()) {
            dictionary_appendsym(files, item->buffer_name, gensym(item->file_name.c_str()));
            continue;
        }
        auto* size = dictionary_new();
        dictionary_appendfloat(size, names->duration, item->duration);
        dictionary_appendlong(size, names->channels, item->channels);
        dictionary_appenddictionary(files, item->buffer_name, size);
    }
    return atom_setobj(answer, files);
}

void Collection::print(t_symbol*, kiv::Atoms)
{
    object_post(this, "Number of items: %d", int32_t(m_items.size()));
    for (auto* item : m_items)
        object_post(this, "%s %s %s", item->buffer_name->name, item->path.c_str(), item->file_name.c_str());
}

int32_t Collection::count_items()
{
    std::lock_guard guard(m_lock);
    return int32_t(m_items.size());
}

void Collection::add_queries(kiv::Class<Collection>& c)
{
    c.on<kiv::with_atoms<kiv::on_main_thread<&Collection::print>>>("print")
        .on<&Collection::list_items<describe_whole>>("dump")
        .on<&Collection::list_items<describe_briefly>>("getshortname")
        .on<&Collection::list_items<describe_by_name>>("getbufferlist")
        .on<&Collection::get_buffer_files>("getbufferfile")
        .attribute<&Collection::count_items>("count")
        .attribute<&Collection::count_bytes>("size");
}
