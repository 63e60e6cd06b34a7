#include <kiv/fifo.h>

#include <kiv/box.h>
#include <kiv/memory.h>

#include <algorithm>
#include <deque>

struct t_fifo : t_object {
    explicit t_fifo(int32_t maximum)
        : maximum(std::max(maximum, 0))
    {
    }

    size_t maximum;
    std::deque<void*> items;
};

t_fifo* fifo_new(int32_t maximum) noexcept
{
    if (!kiv::class_of<t_fifo>)
        kiv::Class<t_fifo>("fifo", sym::nobox);
    return kiv::make<t_fifo>(maximum);
}

void* fifo_push(void* item, t_fifo* x) noexcept
{
    x->items.push_front(item);
    if (x->items.size() <= x->maximum)
        return nullptr;
    void* oldest = x->items.back();
    x->items.pop_back();
    return oldest;
}

void fifo_bringtofront(t_fifo* x, void* item) noexcept
{
    if (!x->items.empty() && x->items.front() == item)
        return;
    if (auto found = std::find(x->items.begin(), x->items.end(), item); found != x->items.end())
        x->items.erase(found);
    fifo_push(item, x);
}

int32_t fifo_contains(void* item, t_fifo* x) noexcept
{
    return std::find(x->items.begin(), x->items.end(), item) != x->items.end();
}

void fifo_removeindex(t_fifo* x, int32_t index) noexcept
{
    if (index >= 0 && size_t(index) < x->items.size())
        x->items.erase(x->items.begin() + index);
}

void fifo_clear(t_fifo* x) noexcept { x->items.clear(); }

void fifo_addatoms(int32_t argc, int32_t flags, t_fifo* x, const t_atom* argv) noexcept
{
    for (int32_t i = 0; i < argc; ++i) {
        void* item = argv[flags & FIFO_INORDER ? i : argc - 1 - i].o;
        if (flags & FIFO_BRINGTOFRONT)
            fifo_bringtofront(x, item);
        else
            fifo_push(item, x);
    }
}

template<class T> static T* new_array(const t_fifo* x, int32_t* count)
{
    auto* array = x->items.empty() ? nullptr : static_cast<T*>(sysmem_newptr(x->items.size() * sizeof(T)));
    if (array)
        *count = int32_t(x->items.size());
    return array;
}

void fifo_getatoms(t_fifo* x, int32_t* argc, t_atom** argv) noexcept
{
    if (auto* atoms = new_array<t_atom>(x, argc)) {
        *argv = atoms;
        for (auto* item : x->items)
            atom_setsym(atoms++, static_cast<t_symbol*>(item));
    }
}

void fifo_getitems(t_fifo* x, int32_t* count, void*** items) noexcept
{
    *count = 0;
    if (auto* array = *items = new_array<void*>(x, count))
        std::copy(x->items.begin(), x->items.end(), array);
}
