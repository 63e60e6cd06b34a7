// Hands out the nodes of a graph to several threads, each node once all those upstream of it have run.
#include <condition_variable>
#include <functional>
#include <mutex>
#include <queue>
#include <unordered_map>
#include <vector>

#include "core/containers/linklist.h"
#include "system/graph/graph.h"

struct t_multigraph_scheduler : t_object {
    explicit t_multigraph_scheduler(t_multigraph* graph);

    void begin_pass();
    void note_ready(t_multinode* node) { ready.push(places[node]); }
    bool is_over() const { return ready.empty() && running == 0; }      // also when a circle keeps nodes from running

    std::vector<t_multinode*> nodes;                      // in the order of the graph
    std::unordered_map<t_multinode*, size_t> places;      // indexes into `nodes`
    std::mutex mutex;
    std::condition_variable changed;
    std::priority_queue<size_t, std::vector<size_t>, std::greater<>> ready;
    int32_t running = 0;
};

t_multigraph_scheduler::t_multigraph_scheduler(t_multigraph* graph)
{
    auto* chain = multigraph_dependency_chain(graph, nullptr);
    for (auto* node : elements<t_multinode>(chain)) {
        places[node] = nodes.size();
        nodes.push_back(node);
    }
    object_free(chain);
    begin_pass();
}

void t_multigraph_scheduler::begin_pass()
{
    ready = {};
    for (auto* node : nodes) {
        node->ready_count = 0;
        if (node->indegree == 0)
            note_ready(node);
    }
}

t_multigraph_scheduler* multigraph_scheduler_new(t_multigraph* graph) noexcept
{
    return kiv::make<t_multigraph_scheduler>(graph);
}

t_multinode* multigraph_scheduler_acquire(t_multigraph_scheduler* x) noexcept
{
    std::unique_lock lock(x->mutex);
    x->changed.wait(lock, [x] { return !x->ready.empty() || x->is_over(); });
    if (x->ready.empty())
        return nullptr;
    auto* node = x->nodes[x->ready.top()];
    x->ready.pop();
    ++x->running;
    return node;
}

int32_t multigraph_scheduler_release(t_multigraph_scheduler* x, t_multinode* node) noexcept
{
    std::lock_guard lock(x->mutex);
    int32_t count = 0;
    for (int32_t i = 0; i < node->outlet_count; ++i)
        for (auto* edge : elements<t_multiedge>(node->outlets[i]))
            if (auto* next = edge->destination; ++next->ready_count == next->indegree) {
                x->note_ready(next);
                ++count;
            }
    node->ready_count = 0;
    --x->running;
    if (count > 0 || x->is_over())
        x->changed.notify_all();
    return count;
}

void multigraph_scheduler_complete(t_multigraph_scheduler* x) noexcept
{
    std::lock_guard lock(x->mutex);
    x->begin_pass();
}

// ---- with a parallel task ------------------------------------------------------------------------------------------------

struct t_multigraph_parallel_iterator {
    t_sysparallel_task* task;
    t_multigraph_scheduler* scheduler;
    void* data;
    t_multigraph_function function;
};

t_multigraph_parallel_iterator* multigraph_parallel_iterator_new(t_multigraph_scheduler* scheduler, void* data,
    t_multigraph_function function, int32_t worker_count, int32_t priority) noexcept
{
    auto* x = new t_multigraph_parallel_iterator { nullptr, scheduler, data, function };
    x->task = sysparallel_task_new(x, multigraph_parallel_iterator_workerproc, worker_count);
    x->task->priority = uint8_t(priority);
    return x;
}

void multigraph_parallel_iterator_free(t_multigraph_parallel_iterator* x) noexcept
{
    object_free(x->task);
    delete x;
}

void* multigraph_parallel_iterator_data(t_multigraph_parallel_iterator* x, void* data) noexcept { return x->data = data; }

t_multigraph_scheduler* multigraph_parallel_iterator_scheduler(
    t_multigraph_parallel_iterator* x, t_multigraph_scheduler* scheduler) noexcept
{
    return x->scheduler = scheduler;
}

void multigraph_parallel_iterator_workerproc(t_sysparallel_worker* worker) noexcept
{
    auto* x = static_cast<t_multigraph_parallel_iterator*>(worker->data);
    while (auto* node = multigraph_scheduler_acquire(x->scheduler)) {
        x->function(worker, node, x->data ? x->data : x);
        multigraph_scheduler_release(x->scheduler, node);
    }
}

// While the shared threads are busy, the calling thread runs all nodes alone.
void multigraph_parallel_iterator_execute(t_multigraph_parallel_iterator* x) noexcept
{
    if (sysparallel_task_execute(x->task) != 0)
        sysparallel_worker_execute(x->task->workers[0]);
}

void set_up_graph_schedulers() { kiv::Class<t_multigraph_scheduler>("multigraph_scheduler", sym::nobox); }
