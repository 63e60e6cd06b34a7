// For authors in C++ (box.h): the boxes of one class that go by the same name, and share something by it. Each finds the others here,
// so nobody counts users or keeps a table of his own:
//
//     Notes(t_symbol* name) : m_name(name)
//     {
//         auto* other = s_all.newest(name);
//         m_notes = other ? other->m_notes : std::make_shared<…>();      // shared; it ends with the last box
//         s_all.add(this, name);
//     }
//     void closed() { s_all.remove(this); … }      // s_all.newest(m_name) may take over now
//
// Main thread only.
#pragma once

#include <kiv/symbol.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace kiv {

template<class T> class Namesakes {
public:
    void add(T* x, t_symbol* name) { m_all.emplace_back(name, x); }
    void remove(T* x)
    {
        std::erase_if(m_all, [=](auto& entry) { return entry.second == x; });
    }

    // The one that was made last, apart from `but`; null when there is none. The empty name is nobody's.
    T* newest(t_symbol* name, const T* but = nullptr) const
    {
        auto is_meant = [&](auto& entry) { return entry.first == name && entry.second != but; };
        auto found = std::find_if(m_all.rbegin(), m_all.rend(), is_meant);
        return found == m_all.rend() || name == sym::empty ? nullptr : found->second;
    }

private:
    std::vector<std::pair<t_symbol*, T*>> m_all;
};

}
