// Walks through boxes and patchers, and what an object is.
#include <kiv/hashtab.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/hooks.h"

int16_t ispatcher(const void* x) noexcept { return object_classname_compare(x, sym::jpatcher) != 0; }
int16_t isbpatcher(const void* x) noexcept { return object_classname_compare(x, sym::bpatcher) != 0; }

int16_t newex_knows(void* x, t_symbol* selector) noexcept
{
    if (!isnewex(x))
        return 0;
    t_atom name = as_atom(selector), answer = as_atom(0);
    return object_method_typed(x, sym::understands, 1, &name, &answer) == 0 && atom_getlong(&answer) ? -1 : 0;
}

t_jpatcher* object_subpatcher(void* x, int32_t* index, void* argument) noexcept
{
    auto* entry = is_object(x) ? class_of(static_cast<t_object*>(x))->messages->find(sym::subpatcher) : nullptr;
    if (!entry || !entry->function)
        return nullptr;
    t_object* found;
    if (entry->types[0] == ATOM_GIMMEBACK) {
        t_atom number = as_atom(*index), answer = as_atom(0);
        object_method_typed(x, sym::subpatcher, 1, &number, &answer);
        found = answer.type == ATOM_OBJECT ? answer.o : nullptr;
    } else {
        found = reinterpret_cast<t_object*>(kiv::call(entry->function, x, t_word(*index), argument));
    }
    ++*index;
    return as_patcher(found);
}

template<class Visit> static t_word each_subpatcher(t_jpatcher* p, Visit visit)
{
    for (auto* b : p->boxes()) {
        int32_t index = 0;
        while (auto* inner = is_object(b) ? object_subpatcher(object_of(b), &index, nullptr) : nullptr)
            if (t_word result = inner == p ? 0 : visit(inner))
                return result;
    }
    return 0;
}

// The patchers in a patcher come before it.
t_word t_jpatcher::traverse(t_word (*function)(t_jpatcher*, void*), void* argument)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    return each_subpatcher(this, [&](t_jpatcher* inner) {
        t_word result = inner->traverse(function, argument);
        return result || !is_object(inner) ? result : function(inner, argument);
    });
}

enum { ITERATE_DEEP = 1, ITERATE_OBJECTS = 2, ITERATE_BOXES = 4 };

t_word t_jpatcher::iterate(t_word (*function)(void*, t_object*), void* argument, int32_t flags, t_word* result)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    t_word answer = 0;
    for (auto* b : boxes()) {
        if (is_object(b) && flags & ITERATE_BOXES)
            answer = function(argument, b);
        if (!answer && is_object(b) && flags & ITERATE_OBJECTS)
            answer = function(argument, object_of(b));
        if (answer)
            break;
    }
    if (!answer && flags & ITERATE_DEEP)
        answer = each_subpatcher(this, [&](t_jpatcher* inner) { return inner->iterate(function, argument, flags, nullptr); });
    if (result)
        *result = answer;
    return answer;
}

t_word t_jpatcher::traverse_unique(t_patcher_function function, void* data, t_hashtab* visited, int32_t* stop)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    auto* key = reinterpret_cast<t_symbol*>(this);
    if (t_object* known = nullptr; hashtab_lookup(visited, key, &known) == 0)
        return 0;
    hashtab_storeflags(visited, key, this, OBJPTR_KEEP);
    if (function(this, data) != 0)
        return *stop = 1;
    return each_subpatcher(this, [&](t_jpatcher* inner) { return inner->traverse_unique(function, data, visited, stop); });
}

namespace {

struct Walk {
    t_patcher_function function;
    void* data;
    t_hashtab* visited;
};

}

// Patchers that belong to another object are reached through that.
static void visit_window(t_object* window, void* word)
{
    auto* walk = static_cast<Walk*>(word);
    int32_t index = 0, stop = 0;
    while (auto* p = object_subpatcher(window, &index, walk->data)) {
        if (!p->box && !p->owner)
            p->traverse_unique(walk->function, walk->data, walk->visited, &stop);
        if (stop)
            return;
    }
}

void patcher_eachdo(t_patcher_function function, void* data) noexcept
{
    Walk walk { function, data, hashtab_new(0) };
    hashtab_flags(walk.visited, OBJPTR_KEEP);
    patcher_hooks.each_window(visit_window, &walk);
    for (auto* p : std::vector(shown_patchers))
        if (is_object(p))
            visit_window(p, &walk);
    object_free(walk.visited);
}
