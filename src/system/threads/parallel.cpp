#include <kiv/parallel.h>

#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/post.h>
#include <kiv/scheduler.h>
#include <kiv/thread.h>

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <thread>
#include <utility>

namespace {

constexpr int32_t most_workers = 64;

double time_when(bool is_wanted) { return is_wanted ? systimer_gettime() : 0; }

// ---- threads -------------------------------------------------------------------------------------------------------------

// Threads that are started when they are first needed and wait from then on. Whoever claims the pool has it alone until it
// has given it back.
class Pool {
public:
    explicit Pool(int32_t priority)
        : m_priority(priority)
    {
    }
    ~Pool();
    Pool(const Pool&) = delete;
    Pool& operator=(const Pool&) = delete;

    bool claim()
    {
        std::lock_guard lock(m_mutex);
        return !std::exchange(m_is_claimed, true);
    }
    void give_back()
    {
        std::lock_guard lock(m_mutex);
        m_is_claimed = false;
    }

    bool start(int32_t slot, t_sysparallel_worker* worker);      // false when there is no thread for it
    void wait();

private:
    struct Slot {
        Pool* pool = nullptr;
        t_systhread thread = 0;
        t_sysparallel_worker* worker = nullptr;
        std::condition_variable wake;
    };

    static void* run(void* slot);

    int32_t m_priority;
    std::mutex m_mutex;
    bool m_is_claimed = false;
    bool m_is_over = false;
    int32_t m_running = 0;
    std::condition_variable m_finished;
    Slot m_slots[most_workers];
};

void* Pool::run(void* given)
{
    auto& slot = *static_cast<Slot*>(given);
    auto& pool = *slot.pool;
    std::unique_lock lock(pool.m_mutex);
    for (;;) {
        slot.wake.wait(lock, [&] { return slot.worker || pool.m_is_over; });
        if (!slot.worker)
            return nullptr;
        lock.unlock();
        sysparallel_worker_execute(slot.worker);
        lock.lock();
        slot.worker = nullptr;
        if (--pool.m_running == 0)
            pool.m_finished.notify_all();
    }
}

bool Pool::start(int32_t i, t_sysparallel_worker* worker)
{
    auto& slot = m_slots[i];
    slot.pool = this;
    if (!slot.thread && systhread_create(run, &slot, 0, m_priority, 0, &slot.thread) != 0)
        return false;
    std::lock_guard lock(m_mutex);
    slot.worker = worker;
    ++m_running;
    slot.wake.notify_one();
    return true;
}

void Pool::wait()
{
    std::unique_lock lock(m_mutex);
    m_finished.wait(lock, [this] { return m_running == 0; });
}

Pool::~Pool()
{
    {
        std::lock_guard lock(m_mutex);
        m_is_over = true;
    }
    for (auto& slot : m_slots)
        if (slot.thread) {
            slot.wake.notify_one();
            systhread_join(slot.thread, nullptr);
        }
}

// ---- tasks ---------------------------------------------------------------------------------------------------------------

struct Task : t_sysparallel_task {
    int32_t maximum;
    Pool* own_pool;
};

Pool& pool_for(Task* x)
{
    static Pool& shared = *new Pool(0);      // its threads last as long as the program
    bool has_own = x->priority & 0xa0 || x->priority == SYSPARALLEL_HIGH || x->priority == SYSPARALLEL_TIMECRITICAL;
    if (!has_own)
        return shared;
    if (!x->own_pool)
        x->own_pool = new Pool(x->priority & SYSPARALLEL_TIMECRITICAL ? 30 : x->priority & SYSPARALLEL_HIGH ? 15 : 0);
    return *x->own_pool;
}

t_class* make_worker_class();
t_class* make_task_class();

}

int32_t sysparallel_processorcount() noexcept { return std::max(1, int32_t(std::thread::hardware_concurrency())); }

t_sysparallel_worker* sysparallel_worker_new(void* data, t_sysparallel_function function, t_sysparallel_task* task) noexcept
{
    static t_class* worker_class = make_worker_class();
    auto* x = function && task ? reinterpret_cast<t_sysparallel_worker*>(object_alloc(worker_class)) : nullptr;
    if (x) {
        x->data = data;
        x->function = function;
        x->task = task;
    }
    return x;
}

int32_t sysparallel_worker_execute(t_sysparallel_worker* x) noexcept
{
    x->begin_time = time_when(x->task->benchmark);
    x->function(x);
    x->end_time = time_when(x->task->benchmark);
    return 0;
}

void sysparallel_worker_free(t_sysparallel_worker*) noexcept { }

t_sysparallel_task* sysparallel_task_new(void* data, t_sysparallel_function function, int32_t maximum) noexcept
{
    static t_class* task_class = make_task_class();
    auto* x = function ? reinterpret_cast<Task*>(object_alloc(task_class)) : nullptr;
    if (!x)
        return nullptr;
    x->data = data;
    x->function = function;
    x->maximum = std::min(maximum < 1 ? sysparallel_processorcount() : maximum, most_workers);
    x->worker_count = x->maximum;
    x->workers = static_cast<t_sysparallel_worker**>(sysmem_newptrclear(most_workers * sizeof(t_sysparallel_worker*)));
    for (int32_t i = 0; i < x->maximum; ++i) {
        auto* worker = x->workers ? sysparallel_worker_new(data, function, x) : nullptr;
        if (!worker) {
            object_free(x);
            return nullptr;
        }
        worker->index = i;
        x->workers[i] = worker;
    }
    return x;
}

void sysparallel_task_free(t_sysparallel_task* task) noexcept
{
    auto* x = static_cast<Task*>(task);
    delete x->own_pool;
    for (int32_t i = 0; x->workers && i < x->maximum; ++i)
        object_free(x->workers[i]);
    sysmem_freeptr(x->workers);
}

void sysparallel_task_data(t_sysparallel_task* x, void* data) noexcept
{
    x->data = data;
    for (int32_t i = 0; i < static_cast<Task*>(x)->maximum; ++i)
        x->workers[i]->data = data;
}

void sysparallel_task_workerproc(t_sysparallel_task* x, t_sysparallel_function function) noexcept
{
    x->function = function;
    for (int32_t i = 0; i < static_cast<Task*>(x)->maximum; ++i)
        x->workers[i]->function = function;
}

int32_t sysparallel_task_workercount(t_sysparallel_task* x, int32_t count) noexcept
{
    uint32_t wanted = count < 0 ? 0u - uint32_t(count) : uint32_t(count);
    if (wanted == 0)
        wanted = uint32_t(sysparallel_processorcount());
    x->worker_count = int32_t(std::min(wanted, uint32_t(static_cast<Task*>(x)->maximum)));
    return 0;
}

// The calling thread takes the last share, and those for which there is no thread.
int32_t sysparallel_task_execute(t_sysparallel_task* x) noexcept
{
    auto& pool = pool_for(static_cast<Task*>(x));
    if (!pool.claim())
        return -1;
    x->begin_time = time_when(x->benchmark);
    int32_t last = x->worker_count - 1;
    int32_t started = x->no_dispatch & 1 ? last : 0;
    while (started < last && pool.start(started, x->workers[started]))
        ++started;
    for (int32_t i = started; i <= last; ++i)
        sysparallel_worker_execute(x->workers[i]);
    pool.wait();
    x->end_time = time_when(x->benchmark);
    pool.give_back();
    return 0;
}

int32_t sysparallel_task_cancel(t_sysparallel_task* x) noexcept
{
    __atomic_store_n(&x->cancelled, 1, __ATOMIC_RELAXED);
    return 0;
}

void sysparallel_task_benchprint(t_sysparallel_task* x) noexcept
{
    post("SYSPARALLEL BENCH");
    post("PROCESSOR COUNT: %d", sysparallel_processorcount());
    post("WORKER COUNT: %d", x->worker_count);
    post("TOTAL TASK TIME:  %f", x->end_time - x->begin_time);
    double sum = 0;
    for (int32_t i = 0; i < x->worker_count; ++i) {
        double time = x->workers[i]->end_time - x->workers[i]->begin_time;
        post("WORKER[%d] TIME:  %f", i, time);
        sum += time;
    }
    post("AVERAGE WORKER TIME: %f", sum / x->worker_count);
}

// ---- classes -------------------------------------------------------------------------------------------------------------

namespace {

t_class* make_worker_class()
{
    auto* c = class_new("sysparallel_worker", nullptr, reinterpret_cast<t_method>(sysparallel_worker_free),
        sizeof(t_sysparallel_worker), nullptr, 0);
    kiv::Members<t_sysparallel_worker>(c)
        .raw<sysparallel_worker_execute>("execute")
        .attribute<&t_sysparallel_worker::index>("id")
        .attribute<&t_sysparallel_worker::begin_time>("begintime")
        .attribute<&t_sysparallel_worker::end_time>("endtime");
    class_register(sym::nobox, c);
    return c;
}

t_class* make_task_class()
{
    auto* c = class_new("sysparallel_task", nullptr, reinterpret_cast<t_method>(sysparallel_task_free), sizeof(Task), nullptr, 0);
    class_addattr(c, attr_offset_new("priority", sym::char_, 0, nullptr, nullptr, offsetof(t_sysparallel_task, priority)));
    kiv::Members<t_sysparallel_task>(c)
        .raw<sysparallel_task_execute>("execute")
        .raw<sysparallel_task_cancel>("cancel")
        .raw<sysparallel_task_workerproc>("workerproc")
        .raw<sysparallel_task_data>("data")
        .attribute<&t_sysparallel_task::benchmark>("benchmark")
        .attribute<&t_sysparallel_task::iteration>("iteration")
        .attribute<&t_sysparallel_task::begin_time>("begintime")
        .attribute<&t_sysparallel_task::end_time>("endtime");
    class_register(sym::nobox, c);
    return c;
}

}
