#include "dataview/inspector/recent.h"

#include <kiv/fifo.h>
#include <kiv/post.h>

#include <map>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"

static constexpr const char* file_name = "inspector_recent.kivpref";

// The list of box attributes stands under "jboxattr", as in the file.
static std::map<t_symbol*, t_fifo*>& lists()
{
    static auto& all = *new std::map<t_symbol*, t_fifo*>;
    return all;
}

static t_symbol* key_for(t_symbol* class_name) { return class_name ? class_name : sym::jboxattr; }

void add_recent_attribute(t_symbol* class_name, t_symbol* attribute)
{
    auto*& list = lists()[key_for(class_name)];
    if (!list)
        list = fifo_new(key_for(class_name) == sym::jboxattr ? 4 : 10);
    fifo_bringtofront(list, attribute);
}

bool is_recent_attribute(t_symbol* class_name, t_symbol* attribute)
{
    auto found = lists().find(key_for(class_name));
    return found != lists().end() && fifo_contains(attribute, found->second);
}

void read_recent_attributes(t_pathid folder)
{
    t_dictionary* d = nullptr;
    if (!path_fileexists(file_name, folder) || dictionary_read(file_name, folder, &d) != 0 || !d)
        return;
    for (DictionaryWalk walk(d); auto* entry = walk.next();) {
        int32_t count = 0;
        t_atom* names = nullptr;
        dictionary_getatoms(d, entry->key, &count, &names);
        while (count-- > 0)
            if (names[count].type == ATOM_SYMBOL)
                add_recent_attribute(entry->key, names[count].s);
    }
    object_free(d);
}

void write_recent_attributes(t_pathid folder)
{
    if (lists().empty())
        return;
    auto* d = dictionary_new();
    for (auto [key, list] : lists()) {
        int32_t count = 0;
        void** items = nullptr;
        fifo_getitems(list, &count, &items);
        AtomList names;
        for (int32_t i = 0; i < count; ++i)
            names.append(as_atom(static_cast<t_symbol*>(items[i])));
        sysmem_freeptr(items);
        dictionary_appendatoms(d, key, names.size(), names.data());
    }
    if (dictionary_write(d, file_name, folder) != 0)
        error("%s: could not be saved", file_name);
    object_free(d);
}
