// Work on several threads, graphs and searches, and the small services.
#include <gtest/gtest.h>
#include <kiv/astar.h>
#include <kiv/backgroundtask.h>
#include <kiv/box.h>
#include <kiv/boxcolor.h>
#include <kiv/connection.h>
#include <kiv/fifo.h>
#include <kiv/fileformat.h>
#include <kiv/graph.h>
#include <kiv/memory.h>
#include <kiv/services.h>
#include <kiv/util.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <mutex>
#include <semaphore>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "core/containers/linklist.h"
#include "support/support.h"
#include "system/os/crash_report.h"
#include "system/system.h"

namespace {

using Texts = std::vector<std::string>;

class Work : public testing::Test {
protected:
    Work()
    {
        start_core();
        posted();
    }
};

// ---- parallel tasks --------------------------------------------------------------------------------------------------------

struct Shares {
    std::atomic<int32_t> count[64];
    std::atomic<int32_t> own_result;
    std::thread::id caller, last;
};

void take_share(t_sysparallel_worker* worker)
{
    auto* shares = static_cast<Shares*>(worker->data);
    ++shares->count[worker->index];
    if (worker->index == worker->task->worker_count - 1)
        shares->last = std::this_thread::get_id();
    shares->own_result = sysparallel_task_execute(worker->task);      // its threads are busy
}

TEST_F(Work, IsSharedByThreads)
{
    struct Case {
        int32_t maximum, count, priority, expected;
    };
    for (auto& each : { Case { 1, 1, 0, 1 }, { 100, 64, 0, 64 }, { 8, -3, SYSPARALLEL_OWNTHREADS, 3 },
             { 0, 0, SYSPARALLEL_TIMECRITICAL, sysparallel_processorcount() } }) {
        Shares shares {};
        auto* task = sysparallel_task_new(&shares, take_share, each.maximum);
        sysparallel_task_workercount(task, each.count);
        task->priority = uint8_t(each.priority);
        for (int run = 1; run <= 20; ++run) {
            ASSERT_EQ(0, sysparallel_task_execute(task));
            for (int32_t i = 0; i < 64; ++i)
                ASSERT_EQ(i < each.expected ? run : 0, shares.count[i]);
        }
        EXPECT_EQ(-1, shares.own_result);
        EXPECT_EQ(std::this_thread::get_id(), shares.last);
        EXPECT_EQ(0, task->end_time);
        task->no_dispatch = 1;
        sysparallel_task_execute(task);
        for (int32_t i = 0; i < each.expected; ++i)
            EXPECT_EQ(20 + (i == each.expected - 1), shares.count[i]);
        object_free(task);
    }
}

// ---- background tasks ------------------------------------------------------------------------------------------------------

std::counting_semaphore<8> may_go(0);
std::atomic<int32_t> steps;

void wait_to_go(void*, void*, t_backgroundtask*) { may_go.acquire(); }
void count_step(void*, void*, t_backgroundtask*) { ++steps; }

TEST_F(Work, RunsInTheBackground)
{
    t_backgroundtask* tasks[6];
    int x = 0;
    steps = 0;
    for (int i = 0; i < 6; ++i)      // four run, two wait
        backgroundtask_execute(
            i == 5 ? &x : nullptr, nullptr, i < 4 ? wait_to_go : count_step, i < 4 ? nullptr : count_step, &tasks[i], 0);
    EXPECT_EQ(0, backgroundtask_cancel(tasks[4]));
    EXPECT_EQ(1, backgroundtask_cancel(tasks[4]));
    EXPECT_EQ(0, steps);
    may_go.release(4);
    backgroundtask_join_object(&x);
    EXPECT_EQ(2, steps);
    EXPECT_EQ(-1, backgroundtask_join(tasks[5]));
    for (int i = 0; i < 4; ++i)
        backgroundtask_join(tasks[i]);

    // None that waits for its turn begins while those that run are waited for.
    for (int i = 0; i < 5; ++i)
        backgroundtask_execute(&x, nullptr, i < 4 ? wait_to_go : count_step, nullptr, &tasks[i], 0);
    std::thread purge(backgroundtask_purge_object, &x);
    backgroundtask_join(tasks[4]);
    may_go.release(4);
    purge.join();
    EXPECT_EQ(2, steps);

    // Whoever waits for itself, or for one that waits for it, does not.
    static std::atomic<t_backgroundtask*> pair[2];
    static std::atomic<int32_t> results[2];
    pair[0] = pair[1] = nullptr;
    auto join_other = [](void*, void* argument, t_backgroundtask* task) {
        auto own = reinterpret_cast<t_word>(argument);
        results[own] = backgroundtask_join(task);
        pair[own] = task;
        while (!pair[1 - own])
            std::this_thread::yield();
        if (backgroundtask_join(pair[1 - own]) == -1)
            ++steps;
    };
    for (t_word i = 0; i < 2; ++i)
        backgroundtask_execute(nullptr, reinterpret_cast<void*>(i), join_other, nullptr, &tasks[i], 0);
    for (int i = 0; i < 2; ++i)
        backgroundtask_join(tasks[i]);
    EXPECT_GE(steps, 3);
    EXPECT_EQ(-1, results[0]);
    EXPECT_EQ(-1, results[1]);
}

// ---- graphs ----------------------------------------------------------------------------------------------------------------

class Graphs : public Work {
protected:
    // Edges are given as "AB BC": from A to B, from B to C.
    t_multigraph* graph_of(const char* edges, bool is_relaxed = false)
    {
        auto* graph = multigraph_new(nullptr, OBJPTR_KEEP);
        for (auto*& node : nodes)
            node = nullptr;
        std::istringstream stream(edges);
        for (std::string edge; stream >> edge;) {
            for (char name : edge)
                if (auto*& node = nodes[name - 'A']; !node) {
                    node = multinode_new(1, 1, gensym(std::string(1, name).c_str()), OBJPTR_DATA);
                    multigraph_add(graph, node);
                }
            auto connect = is_relaxed ? multigraph_connect_relaxed : multigraph_connect;
            EXPECT_EQ(0, connect(graph, at(edge[0]), 0, at(edge[1]), 0, nullptr, OBJPTR_KEEP));
        }
        return graph;
    }
    t_multinode* at(char name) { return nodes[name - 'A']; }
    static std::string names(t_linklist* list)
    {
        std::string text;
        for (auto* node : elements<t_multinode>(list))
            text += static_cast<t_symbol*>(node->object)->name;
        return text;
    }
    static std::string order(t_linklist* chain)
    {
        auto text = chain ? names(chain) : "circle";
        object_free(chain);
        return text;
    }
    t_multinode* nodes[26];
};

TEST_F(Graphs, KnowTheOrderOfTheirNodes)
{
    struct Case {
        const char *edges, *sources, *sinks, *order;
    };
    for (auto& each :
        { Case { "AB BE", "A", "E", "ABE" }, { "AB AE BD ED", "A", "D", "AEBD" }, { "AD AB BC CD", "A", "D", "ABCD" } }) {
        auto* graph = graph_of(each.edges);
        EXPECT_EQ(each.sources, names(graph->sources));
        EXPECT_EQ(each.sinks, names(graph->sinks));
        EXPECT_EQ(each.order, order(multigraph_dependency_chain(graph, nullptr)));
        EXPECT_EQ(-1, multigraph_connect(graph, at(*each.sinks), 0, at(*each.sources), 0, nullptr, OBJPTR_KEEP));
        object_free(graph);
    }
}

TEST_F(Graphs, FindCircles)
{
    auto* graph = graph_of("AB BE EA", true);
    EXPECT_EQ("", names(graph->sources) + names(graph->sinks) + order(multigraph_dependency_chain(graph, nullptr)));
    t_multinode* where = nullptr;
    EXPECT_EQ("circle", order(multinode_dependency_chain(at('E'), &where)));
    EXPECT_EQ(at('A'), where);
    object_free(graph);

    graph = graph_of("RS QS QR PR RQ QP", true);      // nobody upstream of S begins
    EXPECT_EQ("circle", order(multigraph_dependency_chain(graph, &where)));
    int32_t visits = 0;
    multinode_iterfun(
        at('S'), MULTINODE_UPSTREAM, [](void*, void* count) -> t_word { return ++*static_cast<int32_t*>(count), 0; }, &visits);
    EXPECT_GT(visits, 3);
    auto* scheduler = multigraph_scheduler_new(graph);
    EXPECT_FALSE(multigraph_scheduler_acquire(scheduler));
    object_free(scheduler);
    object_free(graph);
}

TEST_F(Graphs, OrderDeepAndWideOnes)
{
    constexpr int layers = 20000;
    auto* graph = multigraph_new(nullptr, OBJPTR_KEEP);
    t_multinode* last = nullptr;
    for (int i = 0; i < layers; ++i) {      // two ways through each layer: too many paths to walk them all
        auto* node = multinode_new(1, 1, nullptr, OBJPTR_KEEP);
        multigraph_add(graph, node);
        for (int way = 0; last && way < 2; ++way)
            multigraph_connect_relaxed(graph, last, 0, node, 0, nullptr, OBJPTR_KEEP);
        last = node;
    }
    auto* chain = multigraph_dependency_chain(graph, nullptr);
    EXPECT_EQ(layers, linklist_getsize(chain));
    EXPECT_EQ(last, linklist_getindex(chain, layers - 1));
    object_free(chain);
    object_free(graph);
}

TEST_F(Graphs, ForgetWhatIsFreed)
{
    auto* graph = graph_of("AB BC AC");
    object_free(at('B'));
    EXPECT_EQ("AC", order(multigraph_dependency_chain(graph, nullptr)));
    EXPECT_EQ(0, multigraph_disconnect(graph, at('A'), 0, at('C'), 0));
    EXPECT_EQ(-1, multigraph_disconnect(graph, at('A'), 0, at('C'), 0));
    EXPECT_EQ("AC", names(graph->sources));
    EXPECT_EQ("CA", names(graph->sinks));
    EXPECT_EQ(0, linklist_getsize(graph->edges));
    multigraph_connect(graph, at('A'), 0, at('C'), 0, nullptr, OBJPTR_KEEP);
    EXPECT_EQ(-1, multinode_resizeio(at('A'), 2, 0));
    EXPECT_EQ(0, at('C')->indegree);
    EXPECT_EQ(1, multigraph_remove(graph, at('C')));
    object_free(at('C'));
    object_free(graph);
}

TEST_F(Graphs, RunOnSeveralThreadsInTheirOrder)
{
    static std::mutex mutex;
    static std::string ran;
    auto run = [](t_sysparallel_worker*, t_multinode* node, void*) {
        std::lock_guard lock(mutex);
        ran += static_cast<t_symbol*>(node->object)->name;
    };
    auto* graph = graph_of("AB AE BD ED");
    auto* scheduler = multigraph_scheduler_new(graph);
    auto* iterator = multigraph_parallel_iterator_new(scheduler, nullptr, run, 3, 0);
    for (int i = 0; i < 300; ++i) {
        ran.clear();
        multigraph_parallel_iterator_execute(iterator);
        ASSERT_TRUE(ran == "ABED" || ran == "AEBD") << ran;
        multigraph_parallel_iterator_execute(iterator);      // the pass is over
        ASSERT_EQ(4u, ran.size());
        multigraph_scheduler_complete(scheduler);
    }
    multigraph_parallel_iterator_free(iterator);
    object_free(scheduler);
    object_free(graph);
}

// ---- the search for a way --------------------------------------------------------------------------------------------------

struct Wall : kiv::Object {
    static int32_t cost(t_astar*, t_astarnode*, int32_t x, int32_t y, int32_t)
    {
        return x == 2 && y > -3 && y < 3 ? 0x7fffffff : 10;
    }
};

std::string way(t_astar* search, int32_t goal_x, int32_t goal_y)
{
    std::string text = std::to_string(astar_search(search, 0, 0, goal_x, goal_y));
    int32_t count, *cells;
    astar_getpath(search, &count, &cells);
    for (int32_t i = 0; i < count; ++i)
        text += " " + std::to_string(cells[2 * i]) + "," + std::to_string(cells[2 * i + 1]);
    sysmem_freeptr(cells);
    return text;
}

TEST_F(Work, FindsTheCheapestWay)
{
    auto* search = astar_new(nullptr, 1500);
    EXPECT_EQ("0 0,0", way(search, 0, 0));
    EXPECT_EQ("0 0,0 1,1 2,2", way(search, 2, 2));
    search->straight = 1;
    auto text = way(search, 3, 2);
    EXPECT_EQ(5, std::count(text.begin(), text.end(), ',') - 1) << text;
    object_free(search);

    kiv::Class<Wall>("test.wall").raw<Wall::cost>("movementcost");
    search = astar_new(kiv::make<Wall>(), 1500);
    search->straight = 1;
    text = way(search, 4, 0);
    EXPECT_NE(std::string::npos, std::min(text.find(" 2,3"), text.find(" 2,-3"))) << text;
    search->time_limit = -1;
    EXPECT_EQ("-1", way(search, 1000, 0));
    object_free(search);
}

// ---- crashes ---------------------------------------------------------------------------------------------------------------

[[gnu::noinline]] int dive(int depth)
{
    volatile char buffer[4096];
    buffer[0] = char(depth);
    return depth == 0 ? 0 : dive(depth + 1) + buffer[0];
}

// Without the streams, which may be broken by a crash.
static void say(std::string_view text)
{
    if (write(2, text.data(), text.size()) < 0)
        abort();
}

TEST_F(Work, IsReportedWhenItCrashes)
{
    auto own_home = testing::TempDir() + "crash-home-" + std::to_string(getpid());
    setenv("CRASH_HOME", own_home.c_str(), false);      // a death test runs this test again in a process of its own
    std::filesystem::path home = getenv("CRASH_HOME");
    std::filesystem::remove_all(home);      // that of a user who is new here
    auto crash = [&](int signal) {
        setenv("XDG_CONFIG_HOME", home.c_str(), 1);
        install_crash_reports();
        quittask_install(
            [](void*) {
                say("quit task");
                raise(SIGSEGV);
            },
            nullptr);      // crashes as well
        raise(signal);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(crash(SIGFPE), testing::KilledBySignal(SIGFPE), "quit task");
    EXPECT_EXIT(crash(SIGSEGV), testing::KilledBySignal(SIGSEGV), "quit task");
    auto overflow = [&] {
        setenv("XDG_CONFIG_HOME", home.c_str(), 1);
        install_crash_reports();
        quittask_install([](void*) { say("quit task"); }, nullptr);
        t_systhread thread;
        systhread_create([](void* x) -> void* { return dive(1) ? x : nullptr; }, nullptr, 0, 0, 0, &thread);
        systhread_join(thread, nullptr);
    };
    EXPECT_EXIT(overflow(), testing::KilledBySignal(SIGSEGV), "quit task");
    auto file = home / "Vandrel/Logs/Kiv.dmp";
    std::ifstream stream(file);
    std::string text(std::istreambuf_iterator<char>(stream), {});
    EXPECT_TRUE(text.starts_with("KivRT has crashed: Segmentation fault\naddress 0x")) << text.substr(0, 100);
    EXPECT_NE(std::string::npos, text.find("[stack]"));
    EXPECT_EQ(std::filesystem::perms(0600), std::filesystem::status(file).permissions());
    std::filesystem::remove_all(home);
}

// ---- small services --------------------------------------------------------------------------------------------------------

TEST_F(Work, RemembersTheLatest)
{
    auto* fifo = fifo_new(3);
    auto items = [&] {
        std::string text;
        int32_t count = 0;
        t_atom* atoms = nullptr;
        fifo_getatoms(fifo, &count, &atoms);
        for (int32_t i = 0; i < count; ++i)
            text += atoms[i].s->name;
        sysmem_freeptr(atoms);
        return text;
    };
    t_symbol* s[] { gensym("a"), gensym("b"), gensym("c"), gensym("d") };
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(i == 3 ? s[0] : nullptr, fifo_push(s[i], fifo));
    EXPECT_EQ("dcb", items());
    fifo_bringtofront(fifo, s[2]);
    EXPECT_EQ("cdb", items());
    fifo_removeindex(fifo, 7);
    fifo_removeindex(fifo, 0);
    EXPECT_FALSE(fifo_contains(s[2], fifo));
    t_atom atoms[] { { ATOM_SYMBOL, { .s = s[0] } }, { ATOM_SYMBOL, { .s = s[1] } } };
    fifo_addatoms(2, FIFO_BRINGTOFRONT, fifo, atoms);
    EXPECT_EQ("abd", items());
    fifo_clear(fifo);
    EXPECT_EQ("", items());
    int32_t count = 5;
    void** none;
    fifo_getitems(fifo, &count, &none);
    EXPECT_EQ(0, count);
    EXPECT_FALSE(none);
    object_free(fifo);
}

class Client : public kiv::Object {
public:
    static void* next(void* client, void*** link)
    {
        *link = &static_cast<Client*>(client)->link;
        return **link;
    }
    template<char What> void hear(void* server, t_word argument)
    {
        heard += What + std::to_string(server != nullptr) + std::to_string(argument) + " ";
        if (What == 'f' && action)
            action();
    }
    void* link;
    std::string heard;
    std::function<void()> action;
};

TEST_F(Work, ConnectsServersAndClients)
{
    kiv::Class<Client>("test.client", sym::nobox)
        .raw<&Client::hear<'n'>>("newserver")
        .raw<&Client::hear<'f'>>("freeserver")
        .raw<&Client::hear<'m'>>("message");
    auto* name = gensym("test connection");
    auto *server = kiv::make<Client>(), *a = kiv::make<Client>(), *b = kiv::make<Client>();
    EXPECT_EQ(nullptr, connection_client(a, name, gensym("test.client"), Client::next));
    connection_server(server, name);
    EXPECT_EQ(server, connection_client(b, name, gensym("test.client"), Client::next));
    EXPECT_EQ(server, connection_client(b, name, gensym("test.client"), Client::next));
    EXPECT_EQ(reinterpret_cast<void*>(-1), connection_client(a, name, gensym("another"), Client::next));
    connection_send(server, name, gensym("message"), 5);
    connection_send(a, name, gensym("message"), 6);
    connection_delete(a, name);
    connection_delete(server, name);
    connection_send(server, name, gensym("message"), 7);
    EXPECT_EQ("n10 m15 ", a->heard);
    EXPECT_EQ("m15 f10 ", b->heard);

    connection_client(a, name, gensym("test.client"), Client::next);
    connection_server(server, name);
    a->heard = b->heard = "";
    b->action = [&] {
        connection_delete(a, name);
        connection_delete(b, name);
        connection_delete(server, name);
    };
    connection_server(a, name);
    EXPECT_EQ("f10 ", b->heard);
    EXPECT_EQ("", a->heard);      // had gone before its turn
    for (auto* x : { server, a, b })
        object_free(x);
}

TEST_F(Work, KeepsTheColorsOfBoxes)
{
    auto home = std::filesystem::path(testing::TempDir()) / ("color-home-" + std::to_string(getpid()));
    setenv("XDG_CONFIG_HOME", home.c_str(), 1);
    RGBColor before, red { 0xff00, 0x1280, 0 };
    box_getcolor(nullptr, 2, &before);
    boxcolor_set(2, &red, 1);
    EXPECT_EQ(2, boxcolor_rgb2index(&red));
    std::string found;
    for (auto& file : std::filesystem::recursive_directory_iterator(home))
        if (file.path().filename() == "kivboxcolors.txt") {
            std::ifstream stream(file.path());
            found.assign(std::istreambuf_iterator<char>(stream), {});
        }
    EXPECT_NE(std::string::npos, found.find("kiv boxcolor 2 255 18 0 0;")) << found;
    EXPECT_EQ(16, std::count(found.begin(), found.end(), ';'));
    boxcolor_set(2, &before, 0);
    boxcolor_set(0, &red, 0);
    boxcolor_set(16, &red, 0);
    EXPECT_EQ(-1, boxcolor_rgb2index(&red));
    unsetenv("XDG_CONFIG_HOME");
    std::filesystem::remove_all(home);
}

TEST_F(Work, HelpsOldBoxes)
{
    struct Case {
        const char *format, *expected;
    };
    for (auto& each :
        { Case { "Inlet %ld of 100%%", "Inlet 7 of 100%" }, { "%s", "%s" }, { "%n%d", "%n%d" }, { "100%", "100%" } }) {
        const char* texts[] { "one", "two", "three", each.format };
        assist_register(5, 4, texts);
        char text[256];
        assist_string(5, 1, 1, 3, 9, text, 7L);
        EXPECT_STREQ(each.expected, text);
    }
    for (auto [list, number] : { std::pair(5, 0), { 5, 5 }, { 6, 1 } }) {
        char text[256] = "old";
        EXPECT_EQ(assist_lookup(text, list, number), -1);
        EXPECT_STREQ(text, "");
    }
    uint32_t types[] { 1, 2 };
    EXPECT_TRUE(typelist_contains(-1, nullptr, 7));
    EXPECT_TRUE(typelist_contains(2, types, 2));
    EXPECT_FALSE(typelist_contains(1, types, 2));

    RGBColor red { 0xff00, 0, 0 }, grey { 0xaaaa, 0xaaaa, 0xaaaa }, color;
    boxcolor_set(2, &red, 0);
    boxcolor_set(0, &red, 1);
    boxcolor_set(16, &red, 0);
    EXPECT_EQ(2, boxcolor_rgb2index(&red));
    EXPECT_EQ(0, boxcolor_rgb2index(&grey));
    palette_getcolor(nullptr, 48, &color);
    EXPECT_EQ(0, color.red + color.green + color.blue);
    posted();
}

}
