#include <kiv/thread.h>

#include <semaphore.h>

#include <cerrno>

#include "system/os/shared_segment.h"

struct t_semaphore {
    std::unique_ptr<SharedSegment> segment;

    sem_t* operator()() const { return static_cast<sem_t*>(segment->memory()); }
};

namespace {

constexpr int32_t most = 32768;
constexpr const char* kind = "semaphore";

int32_t hand_over(std::unique_ptr<SharedSegment> segment, t_syssem* semaphore)
{
    if (!segment)
        return -1;
    *semaphore = new t_semaphore { std::move(segment) };
    return 0;
}

}

int32_t syssem_create(t_syssem* semaphore, const char* name, int32_t, int32_t count) noexcept
{
    if (!semaphore || !name)
        return -1;
    *semaphore = nullptr;
    if (count < 0 || count > most)
        return -1;
    auto prepare = [=](void* memory) { sem_init(static_cast<sem_t*>(memory), 1, count); };
    return hand_over(SharedSegment::open(kind, name, sizeof(sem_t), false, prepare), semaphore);
}

int32_t syssem_open(t_syssem* semaphore, const char* name) noexcept
{
    if (!semaphore || !name)
        return -1;
    *semaphore = nullptr;
    return hand_over(SharedSegment::open(kind, name, 0), semaphore);
}

int32_t syssem_post(t_syssem semaphore) noexcept
{
    int count;
    if (!semaphore || sem_getvalue((*semaphore)(), &count) != 0 || count >= most)
        return -1;
    return sem_post((*semaphore)());
}

int32_t syssem_wait(t_syssem semaphore) noexcept
{
    if (!semaphore)
        return -1;
    int result;
    do
        result = sem_wait((*semaphore)());
    while (result != 0 && errno == EINTR);
    return result;
}

int32_t syssem_trywait(t_syssem semaphore) noexcept { return semaphore ? sem_trywait((*semaphore)()) : -1; }

int32_t syssem_close(t_syssem semaphore) noexcept
{
    delete semaphore;
    return 0;
}
