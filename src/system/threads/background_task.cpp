#include <kiv/backgroundtask.h>

#include <kiv/object.h>
#include <kiv/post.h>
#include <kiv/thread.h>
#include <kiv/util.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <utility>
#include <vector>

namespace {

struct Message {
    Message(void* x, t_symbol* selector, int32_t argc, const t_atom* argv)
        : x(x)
        , selector(selector)
        , atoms(argv, argv + (argv ? std::max(argc, 0) : 0))
    {
    }
    void send()
    {
        t_atom result {};
        if (x)
            object_method_typed(x, selector, int32_t(atoms.size()), atoms.data(), &result);
    }

    void* x;
    t_symbol* selector;
    std::vector<t_atom> atoms;
};

struct Task {
    void run()
    {
        for (auto step : steps)
            if (step)
                step(x, argument, id);
        for (auto& message : messages)
            message.send();
    }
    bool concerns(const void* object) const
    {
        return x == object || std::any_of(messages.begin(), messages.end(), [=](auto& message) { return message.x == object; });
    }

    t_backgroundtask* id = nullptr;      // no address but a number, which is never given again
    void* x = nullptr;
    void* argument = nullptr;
    t_backgroundtask_function steps[2] {};      // a task has either steps
    std::vector<Message> messages;              // or messages
    t_backgroundtask* awaited = nullptr;        // the task that this one waits for
};

// Four threads and the tasks that wait for them, first come first served.
class Pool {
public:
    int32_t add(Task task, t_backgroundtask** id);
    int32_t join(t_backgroundtask* id);
    int32_t cancel(t_backgroundtask* id);
    void drop_waiting(const void* x);
    std::vector<t_backgroundtask*> all_that_concern(const void* x);
    bool is_started() const { return m_is_started; }

private:
    using Tasks = std::list<Task>;

    static Tasks::iterator find(Tasks& tasks, t_backgroundtask* id)
    {
        return std::find_if(tasks.begin(), tasks.end(), [=](auto& task) { return task.id == id; });
    }
    bool is_there(t_backgroundtask* id)
    {
        return find(m_waiting, id) != m_waiting.end() || find(m_running, id) != m_running.end();
    }
    bool waits_for_caller(t_backgroundtask* id);

    void start();
    void stop();
    void work();
    void run(std::unique_lock<std::mutex>& lock, Tasks::iterator task);

    std::mutex m_mutex;
    std::condition_variable m_added;
    std::condition_variable m_finished;
    Tasks m_waiting;
    Tasks m_running;
    uintptr_t m_last_id = 0;
    std::atomic<bool> m_is_started = false;
    bool m_is_over = false;
    bool m_has_threads = false;
};

thread_local Task* own_task = nullptr;

Pool& pool = *new Pool;      // its threads may outlive static objects

void Pool::start()
{
    m_is_started = true;
    for (int i = 0; i < 4; ++i) {
        auto work = [](void* x) -> void* {
            static_cast<Pool*>(x)->work();
            return nullptr;
        };
        if (int32_t result = systhread_create(work, this, 0, 0, 0, nullptr); result != 0)
            error("backgroundtask thread could not be created: %d", result);
        else
            m_has_threads = true;
    }
    quittask_install([](void* x) { static_cast<Pool*>(x)->stop(); }, this);
}

// A task that takes long is left behind, or the next start would wait for it. Nobody waits for one that has just crashed.
void Pool::stop()
{
    std::unique_lock lock(m_mutex);
    m_is_over = true;
    m_waiting.clear();
    m_added.notify_all();
    m_finished.notify_all();
    m_finished.wait_for(lock, std::chrono::seconds(4), [this] { return m_running.empty() || own_task; });
}

void Pool::work()
{
    std::unique_lock lock(m_mutex);
    for (;;) {
        m_added.wait(lock, [this] { return m_is_over || !m_waiting.empty(); });
        if (m_is_over)
            return;
        run(lock, m_waiting.begin());
    }
}

void Pool::run(std::unique_lock<std::mutex>& lock, Tasks::iterator task)
{
    m_running.splice(m_running.end(), m_waiting, task);
    lock.unlock();
    auto* outer = std::exchange(own_task, &*task);
    task->run();
    own_task = outer;
    lock.lock();
    m_running.erase(task);
    m_finished.notify_all();
}

int32_t Pool::add(Task task, t_backgroundtask** id)
{
    std::lock_guard lock(m_mutex);
    if (m_is_over)
        return -1;
    if (!m_is_started)
        start();
    task.id = reinterpret_cast<t_backgroundtask*>(++m_last_id);
    if (id)
        *id = task.id;
    m_waiting.push_back(std::move(task));
    m_added.notify_one();
    return 0;
}

// Follows who waits for whom, from a task that the caller would wait for.
bool Pool::waits_for_caller(t_backgroundtask* id)
{
    while (own_task && id) {
        if (id == own_task->id)
            return true;
        auto task = find(m_running, id);
        id = task == m_running.end() ? nullptr : task->awaited;
    }
    return false;
}

int32_t Pool::join(t_backgroundtask* id)
{
    std::unique_lock lock(m_mutex);
    if (!is_there(id) || waits_for_caller(id))
        return -1;
    if (own_task)
        own_task->awaited = id;
    auto waiting = find(m_waiting, id);
    if (waiting != m_waiting.end() && (own_task || !m_has_threads))
        run(lock, waiting);      // there may be no other thread for it
    else
        m_finished.wait(lock, [&] { return !is_there(id); });
    if (own_task)
        own_task->awaited = nullptr;
    return 0;
}

int32_t Pool::cancel(t_backgroundtask* id)
{
    {
        std::lock_guard lock(m_mutex);
        if (auto waiting = find(m_waiting, id); waiting != m_waiting.end()) {
            m_waiting.erase(waiting);
            m_finished.notify_all();
            return 0;
        }
    }
    join(id);
    return 1;
}

// All at once, so that none of them begins meanwhile.
void Pool::drop_waiting(const void* x)
{
    std::lock_guard lock(m_mutex);
    std::erase_if(m_waiting, [=](auto& task) { return x && task.concerns(x); });
    m_finished.notify_all();
}

std::vector<t_backgroundtask*> Pool::all_that_concern(const void* x)
{
    std::lock_guard lock(m_mutex);
    std::vector<t_backgroundtask*> found;
    for (auto* tasks : { &m_running, &m_waiting })
        for (auto& task : *tasks)
            if (x && task.concerns(x))
                found.push_back(task.id);
    return found;
}

}

int32_t backgroundtask_execute(void* x, void* argument, t_backgroundtask_function function, t_backgroundtask_function completion,
    t_backgroundtask** task, int32_t) noexcept
{
    return pool.add({ .x = x, .argument = argument, .steps = { function, completion } }, task);
}

int32_t backgroundtask_execute_method(void* x, t_symbol* selector, int32_t argc, const t_atom* argv, void* completion_x,
    t_symbol* completion_selector, int32_t completion_argc, const t_atom* completion_argv, t_backgroundtask** task,
    int32_t) noexcept
{
    return pool.add({ .messages = { Message(x, selector, argc, argv),
                          Message(completion_x, completion_selector, completion_argc, completion_argv) } },
        task);
}

int32_t backgroundtask_join(t_backgroundtask* task) noexcept { return pool.is_started() ? pool.join(task) : 0; }
int32_t backgroundtask_cancel(t_backgroundtask* task) noexcept { return pool.is_started() ? pool.cancel(task) : 0; }

void backgroundtask_join_object(void* x) noexcept
{
    for (auto* task : pool.all_that_concern(x))
        pool.join(task);
}

void backgroundtask_purge_object(void* x) noexcept
{
    pool.drop_waiting(x);
    backgroundtask_join_object(x);
}
