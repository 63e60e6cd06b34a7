// What belongs to an object hangs in a list that begins in the object's extra data, so that freeing the object finds it
// without a search. The lists have one lock for each kind of thing.
#pragma once

// The links of such a list: a T holds them as its member `owned`.
template<class T> class Owned {
public:
    void enter(T*& first, T* self)
    {
        m_next = first;
        if (m_next)
            m_next->owned.m_link = &m_next;
        m_link = &first;
        first = self;
    }
    void leave()
    {
        if (!m_link)
            return;
        *m_link = m_next;
        if (m_next)
            m_next->owned.m_link = m_link;
        m_link = nullptr;
    }
    T* next() const { return m_next; }

private:
    T* m_next = nullptr;
    T** m_link = nullptr;      // null: no owner
};
