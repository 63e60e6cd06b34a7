// Counted records: whoever makes one holds its first reference, and the last to let go deletes it. The counts are plain
// numbers, since a drawing and all it uses belong to one thread at a time.
#pragma once

#include <cstdint>
#include <utility>

struct Counted {
    int32_t references = 1;
};

template<class T> T* reference(T* x)
{
    if (x)
        x->references++;
    return x;
}

template<class T> void release(T* x)
{
    if (x && --x->references <= 0)
        delete x;
}

// Holds one reference.
template<class T> class Ref {
public:
    Ref() = default;
    Ref(T* x)
        : m_x(reference(x))
    {
    }
    Ref(const Ref& other)
        : Ref(other.m_x)
    {
    }
    Ref(Ref&& other) noexcept
        : m_x(std::exchange(other.m_x, nullptr))
    {
    }
    ~Ref() { release(m_x); }

    Ref& operator=(Ref other) noexcept
    {
        std::swap(m_x, other.m_x);
        return *this;
    }

    // Takes over the reference that the caller holds.
    static Ref adopt(T* x)
    {
        Ref ref;
        ref.m_x = x;
        return ref;
    }

    T* get() const { return m_x; }
    T* operator->() const { return m_x; }
    explicit operator bool() const { return m_x; }

private:
    T* m_x = nullptr;
};
