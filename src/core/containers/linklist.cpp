#include "core/containers/linklist.h"

#include <kiv/memory.h>
#include <kiv/util.h>

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

namespace {

constexpr int32_t iterating = 0x1000;      // stands among the flags while a walk is running

// Frees a node that is in no list any more, and its element where the list owned it. Called without the lock: an object
// may wait for somebody who wants this list.
void free_node(t_linklist_node* node, int32_t list_flags)
{
    int32_t flags = node->flags | list_flags;
    if (node->element && !(flags & (OBJPTR_KEEP | OBJPTR_DATA))) {
        if (flags & OBJPTR_MEMORY)
            sysmem_freeptr(node->element);
        else
            freeobject(node->element);
    }
    delete node;
}

// Removes the node that `find` answers, if any. OBJPTR_KEEP saves its element.
template<class Find> bool remove(t_linklist* x, Find find, int32_t more_flags = 0)
{
    t_linklist_node* node;
    int32_t flags;
    {
        Access access(x);
        node = find();
        if (!node)
            return false;
        x->unlink(node);
        flags = x->flags | more_flags;
    }
    free_node(node, flags);
    return true;
}

void remove_all(t_linklist* x, int32_t more_flags = 0)
{
    t_linklist_node* node;
    int32_t flags;
    {
        Access access(x);
        node = x->head;
        while (x->head)
            x->unlink(x->head);
        flags = x->flags | more_flags;
    }
    while (node)
        free_node(std::exchange(node, node->next), flags);
}

int32_t step(t_linklist* x, void* element, void* neighbour, t_linklist_node* t_linklist_node::*way)
{
    write_word(neighbour, nullptr);
    if (!x)
        return 0;
    Access access(x);
    if (auto* node = x->node_of(element)) {
        x->reached = node->*way;
        if (node->*way)
            write_word(neighbour, (node->*way)->element);
    }
    return 0;
}

t_linklist_node* move(t_linklist* x, void* element, void* reference, t_linklist_node* (*place)(t_linklist_node*))
{
    if (!x)
        return nullptr;
    Access access(x);
    auto* node = x->node_of(element);
    if (!node || element == reference)
        return node;
    auto* reference_node = x->node_of(reference);
    if (!reference_node)
        return nullptr;
    if (auto* before = place(reference_node); before != node) {
        x->unlink(node);
        x->link(node, before);
    }
    return node;
}

// Merges two runs that are linked by `next` alone. The left one goes first where it may.
t_linklist_node* merge(t_linklist_node* left, t_linklist_node* right, t_linklist_compare compare)
{
    t_linklist_node* first;
    auto** end = &first;
    while (left && right) {
        auto*& taken = compare(left->element, right->element) ? left : right;
        *end = taken;
        end = &taken->next;
        taken = taken->next;
    }
    *end = left ? left : right;
    return first;
}

// Sorts so many nodes and answers the first of them; `rest` is what followed them.
t_linklist_node* sort(t_linklist_node* first, int32_t count, t_linklist_compare compare, t_linklist_node*& rest)
{
    if (count <= 1) {
        rest = std::exchange(first->next, nullptr);
        return first;
    }
    t_linklist_node* middle;
    auto* left = sort(first, count / 2, compare, middle);
    auto* right = sort(middle, count - count / 2, compare, rest);
    return merge(left, right, compare);
}

}

// ---- nodes: callers hold the lock --------------------------------------------------------------------------------

t_linklist_node* t_linklist::node_at(int32_t index)
{
    int32_t size = count;
    if (index < 0 || index >= size)
        return nullptr;
    auto* node = head;
    int32_t place = 0;
    if (size - 1 - index < index) {
        node = tail;
        place = size - 1;
    }
    bool remembers = !is_read_only;      // others may be reading a read-only list now
    if (remembers && indexed && std::abs(indexed_place - index) < std::abs(place - index)) {
        node = indexed;
        place = indexed_place;
    }
    for (; place < index && node; ++place)
        node = node->next;
    for (; place > index && node; --place)
        node = node->previous;
    if (remembers) {
        indexed = node;
        indexed_place = index;
    }
    return node;
}

t_linklist_node* t_linklist::node_of(const void* element)
{
    t_linklist_node* last = reached;
    return last && element && last->element == element ? last : first_node_of(element);
}

static std::unique_ptr<std::unordered_map<const void*, t_linklist_node*>> places_in(const t_linklist* x)
{
    auto places = std::make_unique<std::unordered_map<const void*, t_linklist_node*>>(size_t(x->count));
    for (auto* node = x->head; node; node = node->next)
        if (node->element && !places->try_emplace(node->element, node).second)
            return nullptr;
    return places;
}

t_linklist_node* t_linklist::first_node_of(const void* element)
{
    constexpr int64_t much = 100;      // for each node, more than it takes to note its place
    if (!element)
        return nullptr;
    if (passed > much * (count + much) && !is_read_only) {
        places = places_in(this);
        passed = 0;
    }
    if (places) {
        auto found = places->find(element);
        return found == places->end() ? nullptr : found->second;
    }
    auto* node = head;
    int64_t steps = 0;
    for (; node && node->element != element; node = node->next)
        ++steps;
    if (!is_read_only)
        passed += steps;
    return node;
}

t_linklist_node* t_linklist::insert(void* element, t_linklist_node* before)
{
    auto* node = new (std::nothrow) t_linklist_node { element };
    if (node)
        link(node, before);
    return node;
}

void t_linklist::link(t_linklist_node* node, t_linklist_node* before)
{
    node->next = before;
    node->previous = before ? before->previous : tail;
    (node->previous ? node->previous->next : head) = node;
    (before ? before->previous : tail) = node;
    count.store(count.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
    if (places && node->element && !places->try_emplace(node->element, node).second)
        forget_places();
    if (before)
        indexed = nullptr;
}

void t_linklist::unlink(t_linklist_node* node)
{
    for (auto* walk = walks; walk; walk = walk->m_other) {
        if (walk->m_next == node)
            walk->m_next = node->next;
        if (walk->m_current == node)
            walk->m_current = nullptr;
    }
    (node->previous ? node->previous->next : head) = node->next;
    (node->next ? node->next->previous : tail) = node->previous;
    count.store(count.load(std::memory_order_relaxed) - 1, std::memory_order_relaxed);
    if (places)
        places->erase(node->element);
    indexed = nullptr;
    if (reached == node)
        reached = nullptr;
}

void t_linklist::closed()
{
    linklist_clear(this);
    for (auto* walk = walks; walk; walk = walk->m_other)
        walk->m_list = nullptr;
}

// ---- walking -----------------------------------------------------------------------------------------------------
// A walk is entered in its list under the lock even when the list is read-only: several threads may be reading it.

LinklistWalk::LinklistWalk(t_linklist* list)
    : m_list(list)
{
    if (!m_list)
        return;
    Locked locked(m_list->lock);
    m_next = m_list->head;
    m_other = std::exchange(m_list->walks, this);
}

LinklistWalk::~LinklistWalk()
{
    if (!m_list)
        return;
    Locked locked(m_list->lock);
    auto** place = &m_list->walks;
    while (*place != this)
        place = &(*place)->m_other;
    *place = m_other;
}

bool LinklistWalk::step(void*& element)
{
    element = nullptr;
    if (!m_list)
        return false;
    Access access(m_list);
    m_current = m_next;
    if (!m_current)
        return false;
    m_next = m_current->next;
    element = m_current->element;
    return true;
}

t_word linklist_funall(t_linklist* x, t_linklist_function function, void* argument) noexcept
{
    LinklistWalk walk(x);
    for (void* element; walk.step(element);)
        function(element, argument);
    return 0;
}

t_word linklist_funall_break(t_linklist* x, t_linklist_function function, void* argument) noexcept
{
    LinklistWalk walk(x);
    for (void* element; walk.step(element);) {
        if (function(element, argument))
            return 1;
    }
    return 0;
}

t_word linklist_methodall_imp(
    t_linklist* x, t_symbol* selector, t_word a, t_word b, t_word c, t_word d, t_word e, t_word f, t_word g, t_word h) noexcept
{
    for (auto* object : elements<t_object>(x)) {
        if (!(linklist_getflags(x) & (OBJPTR_DATA | OBJPTR_MEMORY)))
            object_method_imp(object, selector, a, b, c, d, e, f, g, h);
    }
    return 0;
}

void linklist_prune(t_linklist* x, t_linklist_function test, void* argument, int32_t keep_elements) noexcept
{
    LinklistWalk walk(x);
    for (void* element; walk.step(element);) {
        if (test(element, argument) && walk.list())
            remove(
                x, [&] { return walk.current(); }, keep_elements & OBJPTR_KEEP);
    }
}

// ---- making and freeing ------------------------------------------------------------------------------------------

t_linklist* linklist_new() noexcept { return kiv::make<t_linklist>(); }

int32_t linklist_chuck(t_linklist* x) noexcept
{
    if (!x)
        return 0;
    remove_all(x, OBJPTR_KEEP);
    freeobject(x);
    return 0;
}

void linklist_clear(t_linklist* x) noexcept
{
    if (x)
        remove_all(x);
}

// ---- adding ------------------------------------------------------------------------------------------------------

int32_t linklist_append(t_linklist* x, void* element) noexcept
{
    if (!x)
        return -1;
    Access access(x);
    return x->insert(element, nullptr) ? x->count.load() : -1;
}

void linklist_appendunique(t_linklist* x, void* element)
{
    if (!x)
        return;
    Access access(x);
    if (!x->node_of(element))
        x->insert(element, nullptr);
}

int32_t linklist_insertindex(t_linklist* x, void* element, int32_t index) noexcept
{
    if (!x)
        return -1;
    Access access(x);
    int32_t last = std::max(x->count - 1, 0);
    index = std::max(index, 0);
    return x->insert(element, x->node_at(index)) ? std::min(index, last) : -1;
}

t_linklist_node* linklist_insertbeforeobjptr(t_linklist* x, void* element, void* reference) noexcept
{
    if (!x)
        return nullptr;
    Access access(x);
    auto* node = x->node_of(reference);
    return node ? x->insert(element, node) : nullptr;
}

t_linklist_node* linklist_insertafterobjptr(t_linklist* x, void* element, void* reference) noexcept
{
    if (!x)
        return nullptr;
    Access access(x);
    auto* node = x->node_of(reference);
    return node ? x->insert(element, node->next) : nullptr;
}

int32_t linklist_insert_sorted(t_linklist* x, void* element, t_linklist_compare compare) noexcept
{
    if (!x)
        return -1;
    Access access(x);
    int32_t index = 0;
    auto* node = x->head;
    for (; node && !compare(element, node->element); node = node->next)
        ++index;
    return x->insert(element, node) ? index : -1;
}

// ---- reading -----------------------------------------------------------------------------------------------------

int32_t linklist_getsize(t_linklist* x) noexcept { return x ? x->count.load(std::memory_order_relaxed) : 0; }

void* linklist_getindex(t_linklist* x, int32_t index) noexcept
{
    if (!x)
        return nullptr;
    Access access(x);
    auto* node = x->node_at(index);
    return node ? node->element : nullptr;
}

int32_t linklist_objptr2index(t_linklist* x, void* element) noexcept
{
    void* found;
    return linklist_findfirst(x, &found, linklist_match, element);
}

int32_t linklist_makearray(t_linklist* x, void** array, int32_t most) noexcept
{
    if (!x || !array)
        return -1;
    Access access(x);
    if (!x->head)
        return -1;
    int32_t count = 0;
    for (auto* node = x->head; node && count < most; node = node->next)
        array[count++] = node->element;
    return count;
}

int32_t linklist_last(t_linklist* x, void* element) noexcept
{
    write_word(element, nullptr);
    if (!x)
        return 0;
    Access access(x);
    x->reached = x->tail;
    if (x->tail)
        write_word(element, x->tail->element);
    return 0;
}

int32_t linklist_next(t_linklist* x, void* element, void* next) noexcept
{
    return step(x, element, next, &t_linklist_node::next);
}

int32_t linklist_prev(t_linklist* x, void* element, void* previous) noexcept
{
    return step(x, element, previous, &t_linklist_node::previous);
}

t_word linklist_match(void* a, void* b) noexcept { return a == b; }

int32_t linklist_findfirst(t_linklist* x, void* element, t_linklist_function test, void* argument) noexcept
{
    write_word(element, nullptr);
    if (!x)
        return -1;
    Access access(x);
    int32_t index = 0;
    for (auto* node = x->head; node; node = node->next, ++index) {
        if (node->element && test(node->element, argument)) {
            write_word(element, node->element);
            return index;
        }
    }
    return -1;
}

void linklist_findall(t_linklist* x, t_linklist** found, t_linklist_function test, void* argument) noexcept
{
    *found = nullptr;
    if (!x)
        return;
    Access access(x);
    for (auto* node = x->head; node; node = node->next) {
        if (!node->element || !test(node->element, argument))
            continue;
        if (!*found)
            *found = linklist_new();
        linklist_append(*found, node->element);
    }
}

t_word linklist_funindex(t_linklist* x, int32_t index, t_linklist_function function, void* argument) noexcept
{
    void* element = linklist_getindex(x, index);
    return element ? function(element, argument) : 0;
}

t_word linklist_methodindex_imp(t_linklist* x, int32_t index, t_symbol* selector, t_word a, t_word b, t_word c, t_word d,
    t_word e, t_word f, t_word g) noexcept
{
    void* element = linklist_getindex(x, index);
    if (!element || linklist_getflags(x) & (OBJPTR_DATA | OBJPTR_MEMORY))
        return 0;
    return object_method_imp(element, selector, a, b, c, d, e, f, g, 0);
}

// ---- removing ----------------------------------------------------------------------------------------------------

int32_t linklist_deleteindex(t_linklist* x, int32_t index) noexcept
{
    return x && remove(x, [&] { return x->node_at(index); }) ? index : -1;
}

int32_t linklist_chuckindex(t_linklist* x, int32_t index) noexcept
{
    return x
            && remove(
                x, [&] { return x->node_at(index); }, OBJPTR_KEEP)
        ? index
        : -1;
}

int32_t linklist_deleteobject(t_linklist* x, void* element) noexcept
{
    return x && remove(x, [&] { return x->first_node_of(element); }) ? 0 : -1;
}

int32_t linklist_chuckobject(t_linklist* x, void* element) noexcept
{
    return x
            && remove(
                x, [&] { return x->first_node_of(element); }, OBJPTR_KEEP)
        ? 0
        : -1;
}

int32_t linklist_chuckptr(t_linklist* x, t_linklist_node* node) noexcept
{
    return remove(
               x, [&] { return x->head ? node : nullptr; }, OBJPTR_KEEP)
        ? linklist_getsize(x)
        : -1;
}

void linklist_deleteobjects(t_linklist* x, void* const* elements)
{
    while (*elements && linklist_deleteobject(x, *elements) == 0)
        ++elements;
}

int32_t linklist_substitute(t_linklist* x, void* old_element, void* new_element) noexcept
{
    if (!x)
        return 0;
    Access access(x);
    if (auto* node = x->node_of(old_element))
        node->element = new_element;
    x->forget_places();
    return 0;
}

// ---- order -------------------------------------------------------------------------------------------------------

void linklist_sort(t_linklist* x, t_linklist_compare compare) noexcept
{
    if (!x || !x->count)
        return;
    Access access(x);
    if (!x->head)      // another thread emptied the list meanwhile
        return;
    t_linklist_node* rest;
    x->head = sort(x->head, x->count, compare, rest);
    x->tail = nullptr;
    for (auto* node = x->head; node; node = node->next)
        node->previous = std::exchange(x->tail, node);
    x->indexed = nullptr;
}

void linklist_swap(t_linklist* x, int32_t i, int32_t j) noexcept
{
    if (!x)
        return;
    Access access(x);
    auto* a = x->node_at(i);
    auto* b = x->node_at(j);
    if (a && b)
        std::swap(a->element, b->element);
    x->forget_places();
}

void linklist_shuffle(t_linklist* x) noexcept
{
    if (!x)
        return;
    Access access(x);
    std::vector<t_linklist_node*> nodes;
    for (auto* node = x->head; node; node = node->next)
        nodes.push_back(node);
    for (auto* node : nodes)
        std::swap(node->element, nodes[size_t(rerand()) % nodes.size()]->element);
    x->forget_places();
}

// Each step moves the last element to the front, or with fewer than 0 steps the first one to the end.
void linklist_rotate(t_linklist* x, int32_t steps) noexcept
{
    if (!x)
        return;
    Access access(x);
    int32_t size = x->count;
    if (size < 2 || steps % size == 0)
        return;
    int32_t shift = steps % size;
    auto* first = x->node_at(shift > 0 ? size - shift : -shift);
    x->tail->next = x->head;
    x->head->previous = x->tail;
    x->head = first;
    x->tail = std::exchange(first->previous, nullptr);
    x->tail->next = nullptr;
    x->indexed = nullptr;
}

void linklist_reverse(t_linklist* x) noexcept
{
    if (!x)
        return;
    Access access(x);
    for (auto* node = x->head; node; node = node->previous)
        std::swap(node->previous, node->next);
    std::swap(x->head, x->tail);
    x->indexed = nullptr;
}

t_linklist_node* linklist_movebeforeobjptr(t_linklist* x, void* element, void* reference) noexcept
{
    return move(x, element, reference, [](t_linklist_node* node) { return node; });
}

t_linklist_node* linklist_moveafterobjptr(t_linklist* x, void* element, void* reference) noexcept
{
    return move(x, element, reference, [](t_linklist_node* node) { return node->next; });
}

// ---- flags -------------------------------------------------------------------------------------------------------

void linklist_readonly(t_linklist* x, int32_t flag) noexcept
{
    if (!x)
        return;
    Locked locked(x->lock);
    x->is_read_only = flag != 0;
    x->indexed = nullptr;
}

void linklist_flags(t_linklist* x, int32_t flags) noexcept
{
    if (!x)
        return;
    Locked locked(x->lock);
    x->flags = flags & ~iterating;      // linklist_getflags reports this flag, but only walks set it
}

int32_t linklist_getflags(t_linklist* x) noexcept
{
    if (!x)
        return 0;
    Locked locked(x->lock);
    return x->flags | (x->walks ? iterating : 0);
}

int32_t linklist_objflags(t_linklist* x, void* element, int32_t flags)
{
    if (!x)
        return 0;
    Access access(x);
    if (auto* node = x->node_of(element))
        node->flags = flags;
    return 0;
}

int32_t linklist_getobjflags(t_linklist* x, void* element)
{
    if (!x)
        return 0;
    Access access(x);
    auto* node = x->node_of(element);
    return node ? node->flags : 0;
}

int32_t linklist_isiterating(t_linklist* x) { return (linklist_getflags(x) & iterating) != 0; }

// ---- the class ---------------------------------------------------------------------------------------------------

void linklist_initclass()
{
    kiv::Class<t_linklist>("linklist", sym::nobox)
        .raw<linklist_append>("append")
        .raw<linklist_insertindex>("insert")
        .raw<linklist_deleteindex>("delete")
        .raw<linklist_chuck>("chuck")
        .raw<linklist_chuckindex>("chuckindex")
        .raw<linklist_clear>("clear")
        .raw<linklist_substitute>("substitute")
        .raw<linklist_getsize>("getsize")
        .raw<linklist_getindex>("getindex")
        .raw<linklist_objptr2index>("objptr2index")
        .raw<linklist_makearray>("makearray")
        .raw<linklist_last>("last")
        .raw<linklist_next>("next")
        .raw<linklist_prev>("prev")
        .raw<linklist_findfirst>("findfirst")
        .raw<linklist_findall>("findall")
        .raw<linklist_funall>("funall")
        .raw<linklist_funall>("funallsafe")
        .raw<linklist_funall_break>("funall_break")
        .raw<linklist_funindex>("funindex")
        .raw<linklist_methodall_imp>("methodall")
        .raw<linklist_methodindex_imp>("methodindex")
        .raw<linklist_isiterating>("isiterating")
        .raw<linklist_sort>("sort")
        .raw<linklist_swap>("swap")
        .raw<linklist_shuffle>("shuffle")
        .raw<linklist_rotate>("rotate")
        .raw<linklist_reverse>("reverse")
        .raw<linklist_readonly>("readonly")
        .raw<linklist_flags>("flags")
        .raw<linklist_getflags>("getflags")
        .raw<linklist_objflags>("objptrflags")
        .raw<linklist_getobjflags>("getobjptrflags");
}
