#include "patcher/document/contents.h"

#include <kiv/attrargs.h>
#include <kiv/queue.h>

#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"

t_object* contents_of(t_jbox* b)
{
    static auto* getcontents = gensym("getcontents");
    auto* x = object_of(b);
    return zgetfn(x, getcontents) ? reinterpret_cast<t_object*>(object_method(x, getcontents)) : nullptr;
}

void set_contents(t_jbox* b, t_object* contents)
{
    static auto* setcontents = gensym("setcontents");
    if (auto* x = object_of(b); contents && zgetfn(x, setcontents))
        object_method(x, setcontents, contents);
}

int64_t size_of_contents(t_object* contents)
{
    static auto* getcontentsize = gensym("getcontentsize");
    if (!object_classname_compare(contents, sym::dictionary))
        return zgetfn(contents, getcontentsize) ? object_method(contents, getcontentsize) : 0;
    int64_t size = 0;
    DictionaryWalk walk(static_cast<t_dictionary*>(contents));
    while (auto* entry = walk.next())
        if (entry->value.type == ATOM_OBJECT)
            size += size_of_contents(entry->value.o);
    return size;
}

// ---- patchers -------------------------------------------------------------------------------------------------------

// With "#1" where its file has that.
static t_dictionary* document_of(t_jpatcher* p)
{
    static auto* save_frozen_text = gensym("save_frozen_text");
    auto* d = dictionary_new();
    auto usual = std::exchange(p->save_frozen_text, 1);
    p->write(d);
    p->save_frozen_text = usual;
    dictionary_deleteentry(d, save_frozen_text);      // it is the file's
    return d;
}

static t_object* contents_of_patcher(t_jpatcher* p)
{
    auto* d = dictionary_new();
    if (p->is_abstraction && p->dirty)
        dictionary_appenddictionary(d, sym::patcher, document_of(p));
    auto* boxes = dictionary_new();
    for (auto* b : p->boxes())
        if (auto* contents = contents_of(b))
            dictionary_appendobject(boxes, b->id, contents);
    dictionary_appenddictionary(d, sym::boxes, boxes);
    return d;
}

// The patcher was just made from its file, and nobody has heard of it yet.
static void change_into(t_jpatcher* p, t_dictionary* document)
{
    for (auto* b : p->boxes())
        object_free(b);
    attr_dictionary_process(p, document);
    p->load_contents(document);
    auto mark = [](void* x, t_symbol*, int32_t, t_atom*) { jpatcher_set_dirty(static_cast<t_jpatcher*>(x), 1); };
    defer_low(p, mark, nullptr, 0, nullptr);      // since the loadbang that follows calls it clean
}

static void set_contents_of_patcher(t_jpatcher* p, t_object* contents)
{
    auto* d = object_classname_compare(contents, sym::dictionary) ? static_cast<t_dictionary*>(contents) : nullptr;
    if (auto* changed = dictionary_in(d, sym::patcher))
        change_into(p, changed);
    auto* boxes = dictionary_in(d, sym::boxes);
    if (!boxes)
        return;
    DictionaryWalk walk(boxes);
    while (auto* entry = walk.next())
        if (auto* b = p->box_by_id(entry->key); b && entry->value.type == ATOM_OBJECT)
            set_contents(b, entry->value.o);
}

void add_contents_messages(t_class* c)
{
    kiv::Members<t_jpatcher>(c).raw<contents_of_patcher>("getcontents").raw<set_contents_of_patcher>("setcontents");
}
