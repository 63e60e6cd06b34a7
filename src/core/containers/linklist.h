// Linked lists inside the program, which walks one with
//
//     for (auto* box : elements<t_jbox>(list))
//
// The list is unlocked while the loop's body runs, and anything may be removed there: the walk then goes on with the
// next element that is left, or ends when the list itself has been freed. Null elements are passed over.
#pragma once

#include <kiv/box.h>
#include <kiv/linklist.h>

#include <atomic>
#include <cstring>
#include <iterator>
#include <memory>
#include <unordered_map>

#include "core/base/critical.h"

struct t_linklist_node {
    void* element;
    t_linklist_node* previous;
    t_linklist_node* next;
    int32_t flags;      // OBJPTR_KEEP and OBJPTR_DATA, beside those of the list
};

struct t_linklist : kiv::Object {
    static t_linklist* create() { return linklist_new(); }
    void closed();

    t_linklist_node* node_at(int32_t index);
    t_linklist_node* node_of(const void* element);      // the one reached last, else the first
    t_linklist_node* first_node_of(const void* element);
    t_linklist_node* insert(void* element, t_linklist_node* before);      // null: at the end. Null when memory is out
    void link(t_linklist_node* node, t_linklist_node* before);
    void unlink(t_linklist_node* node);
    void forget_places()
    {
        places.reset();
        passed = 0;
    }

    t_linklist_node* head = nullptr;
    t_linklist_node* tail = nullptr;
    std::atomic<int32_t> count = 0;
    std::atomic<bool> is_read_only = false;
    int32_t flags = 0;
    std::atomic<t_linklist_node*> reached = nullptr;      // the node of the last step of linklist_next and its like
    t_linklist_node* indexed = nullptr;                   // the node that linklist_getindex found last, at indexed_place
    int32_t indexed_place = 0;

    // Where each element stands: made once searches have passed many nodes, and only while no element is there twice.
    std::unique_ptr<std::unordered_map<const void*, t_linklist_node*>> places = nullptr;
    int64_t passed = 0;
    class LinklistWalk* walks = nullptr;      // running now
    CriticalRegion lock;
};

// Holds a container's lock, unless the container is read-only.
class [[nodiscard]] Access {
public:
    template<class Container> explicit Access(Container* x)
        : m_region(x->is_read_only ? nullptr : &x->lock)
    {
        if (m_region)
            critical_enter(m_region);
    }
    ~Access()
    {
        if (m_region)
            critical_exit(m_region);
    }
    Access(const Access&) = delete;
    Access& operator=(const Access&) = delete;

private:
    t_critical m_region;
};

// A walk over a list. The list knows its running walks, so that removing a node can move them off it.
class LinklistWalk {
public:
    explicit LinklistWalk(t_linklist* list);      // null is an empty one
    ~LinklistWalk();
    LinklistWalk(const LinklistWalk&) = delete;
    LinklistWalk& operator=(const LinklistWalk&) = delete;

    bool step(void*& element);                                  // on to the next, which may be null; false, and null, at the end
    t_linklist* list() const { return m_list; }                 // null when it has been freed meanwhile
    t_linklist_node* current() const { return m_current; }      // null when it has been removed; read under the lock

private:
    friend t_linklist;

    t_linklist* m_list;
    t_linklist_node* m_current = nullptr;
    t_linklist_node* m_next = nullptr;
    LinklistWalk* m_other;
};

template<class T> class Elements {
public:
    class Iterator {
    public:
        explicit Iterator(LinklistWalk& walk)
            : m_walk(walk)
        {
            ++*this;
        }
        T* operator*() const { return static_cast<T*>(m_element); }
        Iterator& operator++()
        {
            while (m_walk.step(m_element) && !m_element) { }
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return !m_element; }

    private:
        LinklistWalk& m_walk;
        void* m_element = nullptr;
    };

    explicit Elements(t_linklist* list)
        : m_walk(list)
    {
    }
    Iterator begin() { return Iterator(m_walk); }
    std::default_sentinel_t end() const { return {}; }

private:
    LinklistWalk m_walk;
};

template<class T> Elements<T> elements(t_linklist* list) { return Elements<T>(list); }

// Writes what an out-parameter of any pointer type receives.
inline void write_word(void* place, const void* word) { std::memcpy(place, &word, sizeof word); }

// List functions that are not exported to plug-ins.
void linklist_appendunique(t_linklist* x, void* element);
void linklist_deleteobjects(t_linklist* x, void* const* elements);      // ended by null; stops at one that is not there
int32_t linklist_objflags(t_linklist* x, void* element, int32_t flags);
int32_t linklist_getobjflags(t_linklist* x, void* element);
int32_t linklist_isiterating(t_linklist* x);

void linklist_initclass();
