// The named objects between brellik and a mixer, each a block of shared memory that vanishes with its last holder.
#pragma once

#include <kiv/sysshmem.h>
#include <linux/futex.h>
#include <semaphore.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <ctime>
#include <string>
#include <utility>

#include "wire.h"

namespace brellik {

// What the objects' names begin with.
inline std::string base_name(std::string device_name)
{
    std::ranges::replace(device_name, '\\', '/');
    return device_name;
}

template<class T> class Block {
public:
    Block() = default;
    ~Block() { close(); }
    Block(const Block&) = delete;
    Block& operator=(const Block&) = delete;

    // Each answers false when there is no block of at least `count` elements.
    bool create(const std::string& name, size_t count = 1) { return attach(name, count, true); }      // may hold old contents
    bool open(const std::string& name, size_t count = 1) { return attach(name, count, false); }

    void close()
    {
        m_data = nullptr;
        sysshmem_close(std::exchange(m_memory, nullptr));
    }

    explicit operator bool() const { return m_data != nullptr; }
    T* get() const { return m_data; }
    T* operator->() const { return m_data; }

private:
    bool attach(const std::string& name, size_t count, bool creates)
    {
        close();
        auto size = int32_t(count * sizeof(T));
        if (sysshmem_alloc(&m_memory, name.c_str(), creates ? size : 0, std::is_const_v<T>) == 0
            && sysshmem_getsize(m_memory) >= size)
            m_data = static_cast<T*>(sysshmem_getptr(m_memory));
        else
            close();
        return m_data != nullptr;
    }

    t_sysshmem* m_memory = nullptr;
    T* m_data = nullptr;
};

// False when the time has passed.
inline bool wait_for_post(sem_t* semaphore, int32_t milliseconds)
{
    timespec end;
    ::clock_gettime(CLOCK_MONOTONIC, &end);
    int64_t nanoseconds = end.tv_nsec + int64_t(milliseconds) * 1'000'000;
    end = { end.tv_sec + nanoseconds / 1'000'000'000, nanoseconds % 1'000'000'000 };
    int result;
    do
        result = sem_clockwait(semaphore, CLOCK_MONOTONIC, &end);
    while (result != 0 && errno == EINTR);
    return result == 0;
}

class Semaphore : public Block<sem_t> {
public:
    void reset(unsigned count) { sem_init(get(), 1, count); }
    bool try_wait() { return ended(is_intact() && sem_trywait(get()) == 0); }
    bool wait(int32_t milliseconds) { return ended(is_intact() && wait_for_post(get(), milliseconds)); }
    bool wait() { return ended(is_intact() && sem_wait(get()) == 0); }

    // Ends a wait of this process, whatever the peer has written over the semaphore meanwhile.
    void break_wait()
    {
        if (!is_intact())
            reset(0);
        post();
        syscall(SYS_futex, get(), FUTEX_WAKE, INT32_MAX);
    }
    void post()
    {
        precede_wait();
        if (is_intact())
            sem_post(get());
    }

    // The C library hands a semaphore's third word to the kernel, and ends the program when that refuses it. A count that no
    // peer would reach would keep a thread from ever sleeping.
    bool is_intact() const
    {
        constexpr size_t kind_offset = 8;
        constexpr int most_posts = 4096;
        static const sem_t model = [] {
            sem_t semaphore {};
            sem_init(&semaphore, 1, 0);
            return semaphore;
        }();
        auto kind = [](const sem_t* semaphore) { return reinterpret_cast<const char*>(semaphore) + kind_offset; };
        int count = 0;
        return get() && std::memcmp(kind(get()), kind(&model), sizeof(int)) == 0 && sem_getvalue(get(), &count) == 0 && count >= 0
            && count <= most_posts;
    }

private:
    // When both ends live in one process, each maps the semaphore at an address of its own, and the thread sanitizer takes them
    // for two. This counter shows it that a wait ends after a post.
#ifdef __SANITIZE_THREAD__
    static inline std::atomic<int32_t> posts = 0;
    static void precede_wait() { ++posts; }
    static void follow_post() { posts.load(); }
#else
    static void precede_wait() { }
    static void follow_post() { }
#endif

    static bool ended(bool was_posted)
    {
        follow_post();
        return was_posted;
    }
};

// The objects without which there is no link. The server creates them.
struct LinkObjects {
    bool create(const std::string& base)
    {
        return for_all([&](auto& block, const char* suffix) { return block.create(base + suffix); });
    }
    bool open(const std::string& base)
    {
        return for_all([&](auto& block, const char* suffix) { return block.open(base + suffix); });
    }
    void close()
    {
        for_all([](auto& block, const char*) {
            block.close();
            return true;
        });
    }

    Semaphore client_slot, commands_waiting, answers_waiting;
    Block<LinkWords> words;
    Block<CommandQueue> commands, answers;

private:
    template<class Action> bool for_all(Action act)
    {
        return act(client_slot, "c1") && act(commands_waiting, "c2") && act(answers_waiting, "c3") && act(words, "c4")
            && act(commands, "c5") && act(answers, "c6");
    }
};

}
