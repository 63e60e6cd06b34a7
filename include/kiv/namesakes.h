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
// What they share comes back by Undo with the box, when the class says so where it is set up. The methods copy it and replace it, as for
// keep_contents (contents.h). An empty value is one that has `empty()`, or equals a new one. Each box of the name is asked: what is large
// is copied once, and shared until it changes.
//
//     kiv::keep_shared_contents<s_all, &Notes::notes, &Notes::set_notes>(c);
//
// When others have begun the name anew, the box comes back without it. The console says so when the class can tell whether that is a loss:
//
//     bool holds(const std::shared_ptr<…>& notes);      // public: whether the name stands for the same
//
// A new box that brings something of its own to the name, such as a file that it reads, says so just before: s_all.will_replace(this, notes).
// Undo of the edit that makes it then takes that back, for all of the name, and Redo takes back what Undo did. What was stored since stays,
// so the class has a method that tells what is there then. It changes as much of `brought` as is still there into `former`:
//
//     std::shared_ptr<…> taken_back(const std::shared_ptr<…>& brought, const std::shared_ptr<…>& former);
//
// Boxes may get their names on any thread. The rest is for the main thread.
#pragma once

#include <kiv/contents.h>
#include <kiv/post.h>
#include <kiv/symbol.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace kiv {

// What was stored under a name, for the history. Wherever a box of the name is recorded, all records get the newest value: so none brings
// back what was replaced later, and two boxes of the name count once.
template<class Value> struct KeptByName {
    t_symbol* name;
    Value value = {};
    bool is_before_start = false;      // and is to stand again after it
    bool is_said_lost = false;
    bool is_pasted = false;      // in another document, after it was cut: who is pasted there again is a copy
    size_t bytes() const { return bytes_of(value); }
};

template<class T> class Namesakes {
public:
    using Box = T;

    void add(T* x, t_symbol* name)
    {
        std::lock_guard lock(m_lock);
        auto* other = find(name);
        m_all.push_back({ name, x, return_number(), other ? other->kept : std::weak_ptr<void>() });
    }
    void remove(T* x)
    {
        std::lock_guard lock(m_lock);
        std::erase_if(m_all, [=](auto& entry) { return entry.box == x; });
    }

    // The one that was made last, apart from `but`; null when there is none. The empty name is nobody's.
    T* newest(t_symbol* name, const T* but = nullptr) const
    {
        std::lock_guard lock(m_lock);
        auto* found = find(name, but);
        return found ? found->box : nullptr;
    }
    std::vector<T*> all(t_symbol* name) const      // the newest last
    {
        std::lock_guard lock(m_lock);
        std::vector<T*> boxes;
        for (auto& entry : m_all)
            if (entry.name == name && name != sym::empty)
                boxes.push_back(entry.box);
        return boxes;
    }

    // What the name stood for has gone with the box that kept it, and the others begin anew.
    void begin_anew(t_symbol* name)
    {
        std::lock_guard lock(m_lock);
        for (auto& entry : m_all)
            if (entry.name == name)
                entry.kept.reset();
    }

    template<class Value> void will_replace(T* x, const Value& brought) const
    {
        static_assert(std::is_same_v<decltype(&T::taken_back), Value (T::*)(const Value&, const Value&)>);
        if (replaced && newest(name_of(x), x))
            keep_replaced_contents(x, &brought, replaced);
    }

    // ---- what keep_shared_contents asks -------------------------------------------------------------------------------
    t_object* (*replaced)(t_object* x, const void* brought) = nullptr;      // what the name of x holds, to be swapped

    t_symbol* name_of(const T* x) const
    {
        std::lock_guard lock(m_lock);
        return name_in(x);
    }
    template<class Value> std::shared_ptr<KeptByName<Value>> keep(const T* x, Value value)
    {
        using Kept = KeptByName<Value>;
        std::lock_guard lock(m_lock);
        auto kept = std::static_pointer_cast<Kept>(kept_of(x));
        if (!kept)
            keep_for_all(x, kept = std::make_shared<Kept>(Kept { name_in(x) }));
        std::swap(kept->value, value);      // the former one ends without the lock
        kept->is_before_start = contents_around_start();
        kept->is_said_lost = false;
        return kept;
    }

    // Who comes back brings the former value back, for all of the name. But when that has lived on since he went, even if it was emptied, or
    // others have begun the name anew, he finds what is there. What was cut goes its own way in another document, so that Undo of Cut brings
    // back what was there then. After a start the value from just before it stands again.
    template<auto Get, auto Set, class Value> void take_back(T* x, std::shared_ptr<KeptByName<Value>> former)
    {
        auto record = former;      // knows what has been said and pasted
        std::unique_lock lock(m_lock);
        if (auto* name = name_in(x); name != former->name)      // "#0" has become another number
            former = std::make_shared<KeptByName<Value>>(KeptByName<Value> { name, former->value });
        auto present = std::static_pointer_cast<KeptByName<Value>>(kept_of(x));
        bool has_others = was_there_before(x);
        lock.unlock();
        if (contents_around_start()) {
            if (present && std::exchange(present->is_before_start, false))
                std::invoke(Set, x, std::as_const(present->value));
            return;
        }
        if (present == former)
            return;
        if (has_others && !is_empty(std::invoke(Get, x))) {
            if constexpr (requires { x->holds(former->value); })
                if (!is_empty(former->value) && !x->holds(former->value) && !(record->is_pasted && box_was_cut_elsewhere())
                    && !std::exchange(record->is_said_lost, true))
                    object_warn(
                        x, "others have begun the name %s anew, so this box doesn't get back what it held", former->name->name);
            return;
        }
        if (box_was_cut_elsewhere()) {
            record->is_pasted = true;
            former = std::make_shared<KeptByName<Value>>(KeptByName<Value> { former->name, former->value });
        }
        lock.lock();
        keep_for_all(x, former);
        lock.unlock();
        std::invoke(Set, x, std::as_const(former->value));
    }

private:
    struct Entry {
        t_symbol* name;
        T* box;
        int32_t number;      // of those that came back together with it; 0 for a new one
        std::weak_ptr<void> kept;

        bool shares_with(const Entry& other) const { return box == other.box || (name == other.name && name != sym::empty); }
    };

    t_symbol* name_in(const T* x) const
    {
        auto own = std::ranges::find(m_all, x, &Entry::box);
        return own == m_all.end() ? sym::empty : own->name;
    }
    const Entry* find(t_symbol* name, const T* but = nullptr) const
    {
        auto is_meant = [&](auto& entry) { return entry.name == name && entry.box != but; };
        auto found = std::find_if(m_all.rbegin(), m_all.rend(), is_meant);
        return found == m_all.rend() || name == sym::empty ? nullptr : &*found;
    }
    std::shared_ptr<void> kept_of(const T* x) const
    {
        auto found = std::ranges::find(m_all, x, &Entry::box);
        return found == m_all.end() ? nullptr : found->kept.lock();
    }
    void keep_for_all(const T* x, const std::shared_ptr<void>& kept)
    {
        if (auto own = std::ranges::find(m_all, x, &Entry::box); own != m_all.end())
            for (auto& entry : m_all)
                if (entry.shares_with(*own))
                    entry.kept = kept;
    }
    bool was_there_before(const T* x) const      // the box, or another of its name
    {
        auto own = std::ranges::find(m_all, x, &Entry::box);
        return own != m_all.end() && std::ranges::any_of(m_all, [&](auto& entry) {
            return entry.shares_with(*own) && (entry.number == 0 || entry.number != return_number());
        });
    }
    template<class Value> static bool is_empty(const Value& value)
    {
        if constexpr (requires { value->empty(); })
            return !value || value->empty();
        else if constexpr (requires { value.empty(); })
            return value.empty();
        else
            return value == Value();
    }

    mutable std::mutex m_lock;      // for those who get their names on another thread
    std::vector<Entry> m_all;
};

template<auto& All, auto Get, auto Set, class T> struct SharedContents {
    static auto get(T* x) { return All.keep(x, std::invoke(Get, x)); }
    static void set(T* x, const decltype(get(nullptr))& former) { All.template take_back<Get, Set>(x, former); }
};

// What a name held before an edit gave it something else, and that. Undo swaps the two, and so does Redo.
template<auto& All, auto Get, auto Set, class T = std::remove_cvref_t<decltype(All)>::Box> class ReplacedContents
    : public Contents<T, Get, Set> {
public:
    using Value = decltype(ReplacedContents::m_value);
    explicit ReplacedContents(T* x, const Value& brought)
        : Contents<T, Get, Set>(x)
        , m_name(All.name_of(x))
        , m_brought(brought)
    {
    }
    static t_object* of(t_object* x, const void* brought)
    {
        return make<ReplacedContents>(static_cast<T*>(x), *static_cast<const Value*>(brought));
    }
    t_object* swap()      // null when nobody has the name any more
    {
        auto* x = All.newest(m_name);
        if (!x)
            return nullptr;
        auto next = x->taken_back(m_brought, this->m_value);
        auto* present = make<ReplacedContents>(x, next);
        std::invoke(Set, x, std::as_const(next));
        return present;
    }
    int64_t size(const void** whose) { return Contents<T, Get, Set>::size(whose) + int64_t(bytes_of(m_brought)); }

private:
    t_symbol* m_name;
    Value m_brought;
};

template<auto& All, auto Get, auto Set, class T> void keep_shared_contents(Members<T>& c)
{
    using Shared = SharedContents<All, Get, Set, T>;
    add_contents<&Shared::get, &Shared::set>(c);
    if constexpr (requires { &T::taken_back; }) {
        using Replaced = ReplacedContents<All, Get, Set>;
        auto name = std::string(class_nameget(c.get())->name) + " replaced contents";
        Class<Replaced>(name.c_str(), sym::nobox)
            .template raw<&Replaced::swap>("swap")
            .template raw<&Replaced::size>("getcontentsize");
        All.replaced = Replaced::of;
    }
}

}
