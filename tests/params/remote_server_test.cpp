// The remote control's server and client in one process: a main thread that waits for a response serves its own request.
#include <gtest/gtest.h>
#include <kiv/dictionary.h>
#include <kiv/remote.h>
#include <kiv/scheduler.h>
#include <kiv/string.h>

#include <filesystem>
#include <future>
#include <thread>

#include "core/atoms/atom.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "patcher/model/patcher.h"
#include "support/support.h"
#include "support/wire.h"

using namespace std::literals;

namespace {

// Answers each method with what the test has laid out, or with the request's content as a string.
struct Giver : kiv::Object {
    int32_t give(t_symbol*, kiv::Atoms, t_atom* result)
    {
        *result = gift;
        return 0;
    }
    int32_t echo(t_symbol*, kiv::Atoms, t_atom* result)
    {
        int32_t size;
        char* content;
        int32_t error = kivserver_getcontent(&size, &content);
        atom_setobj(result, string_new(std::string(content, size_t(size)).c_str()));
        return error;
    }

    t_atom gift;
};

size_t entries_in(const char* folder) { return size_t(std::ranges::distance(std::filesystem::directory_iterator(folder))); }

class RemoteServer : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        if (!kiv::class_of<Giver>)
            kiv::Class<Giver>("giver", sym::nobox)
                .on<&Giver::give>("give")
                .on<&Giver::echo>("echo")
                .attribute<&Giver::gift>("gift");
        gensym("giver")->thing = giver = kiv::make<Giver>();
        auto atom = as_atom(std::stoi(port));
        typedmess(sym::kiv->thing, gensym("startkivserver"), 1, &atom);
        ASSERT_TRUE(serve_until([&] { return bool(Wire::to(port)); }));
    }

    void TearDown() override
    {
        typedmess(sym::kiv->thing, gensym("stopkivserver"), 0, nullptr);
        object_free(std::exchange(gensym("giver")->thing, nullptr));
    }

    template<class Condition> static bool serve_until(Condition condition)
    {
        for (int i = 0; i < 10000 && !condition(); ++i) {
            milf_idle();
            std::this_thread::sleep_for(1ms);
        }
        return condition();
    }

    // All that the server says to a client that sends these bytes and no more.
    std::string answer_to(const std::string& bytes)
    {
        auto answer = std::async(std::launch::async, [&] {
            auto client = Wire::to(port);
            client.send(bytes).end_sending();
            return client.receive("");
        });
        serve_until([&] { return answer.wait_for(0s) == std::future_status::ready; });
        return answer.get();
    }

    void expect_answer(const std::string& request, const std::string& atoms)
    {
        auto selector = request.substr(0, request.find(' '));
        EXPECT_EQ(answer_to(wire_line(request)), wire_line(selector + "_response " + atoms)) << request;
    }

    std::string port = free_port();
    std::string url = "kivremote://127.0.0.1:" + port;
    Giver* giver;
};

TEST_F(RemoteServer, AnswersTheSixRequestsWhateverTheirAtoms)
{
    gensym("nonobject")->thing = reinterpret_cast<t_object*>(&port);
    const std::pair<const char*, const char*> exchanges[] = {
        { "object_new_typed nobox obex_tester", "0 1" },
        { "object_get kiv", "0 2" },
        { "object_get kiv", "0 3" },
        { "object_method_typed 1 gimmeback 7", "0 49" },
        { "object_method_typed 1 bang", "0 <unknown>" },
        { "object_attr_setvalueof 1 attrintarray 4 5", "0" },
        { "object_attr_getvalueof 1 attrintarray", "0 4 5" },
        { "object_free 2", "0" },
        { "object_free 2", "-1" },
        { "object_attr_getvalueof 3 quitting", "0 0" },
        { "object_free 1", "0" },
        { "object_method_typed 1 bang", "-1 <unknown>" },
        { "object_new_typed nobox nosuchclass", "-1 0" },
        { "object_new_typed nobox kivserver", "-1 0" },
        { "object_new_typed nobox kivservercontext", "-1 0" },
        { "object_new_typed nobox tcpconnection", "-1 0" },
        { "object_new_typed nobox remoteobject 5", "-1 0" },
        { "object_new_typed nobox", "-1 0" },
        { "object_get \"\"", "-1 0" },
        { "object_get unbound", "-1 0" },
        { "object_get nonobject", "-1 0" },
        { "object_get", "-1 0" },
        { "object_free", "-1" },
        { "object_method_typed 3", "-1 <unknown>" },
        { "object_attr_setvalueof 3", "-1" },
        { "object_attr_getvalueof , ;", "-1" },
        { "object_get giver", "0 4" },
    };
    for (auto [request, atoms] : exchanges)
        expect_answer(request, atoms);
    gensym("nonobject")->thing = nullptr;
}

TEST_F(RemoteServer, RunsNothingOfBadInput)
{
    const std::string get = wire_line("object_get kiv");
    for (auto& bytes : { "POST / HTTP/1.1\r\n\r\n" + get, get.substr(0, get.size() - 1), std::string(1 << 20, ' ') + get,
             wire_line("object_get kiv", "content-length 9 ") + "short", wire_line("object_get kiv", "content-length 268435457 "),
             wire_line("free"), wire_line("classname") })
        EXPECT_EQ(answer_to(bytes), "") << bytes.substr(0, 60);
    EXPECT_EQ(posted(), std::vector<std::string> {});
    expect_answer("object_get kiv", "0 1");
}

TEST_F(RemoteServer, ForgetsAnObjectThatFreedItself)
{
    expect_answer("object_new_typed nobox obex_tester", "0 1");
    expect_answer("object_method_typed 1 complete", "0 <unknown>");
    void* next = object_new_typed(sym::nobox, gensym("obex_tester"), 0, nullptr);      // gets the same memory
    expect_answer("object_method_typed 1 bang", "-1 <unknown>");
    expect_answer("object_free 1", "0");
    ASSERT_TRUE(is_object(next));
    object_free(next);
}

TEST_F(RemoteServer, FreesReturnedObjectsButNoPatchers)
{
    expect_answer("object_get giver", "0 1");
    giver->gift = as_atom(static_cast<t_object*>(object_new_typed(sym::nobox, gensym("obex_tester"), 0, nullptr)));
    expect_answer("object_method_typed 1 give", "0 0");
    EXPECT_FALSE(is_object(giver->gift.o));

    giver->gift = as_atom(static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr)));
    expect_answer("object_method_typed 1 give", "0 0");
    ASSERT_TRUE(is_patcher(giver->gift.o));
    object_free(giver->gift.o);

    giver->gift = as_atom(gensym("two\nlines"));
    expect_answer("object_method_typed 1 give", "-1 <unknown>");
    expect_answer("object_attr_getvalueof 1 gift", "-1");
}

TEST_F(RemoteServer, IsDrivenThroughProxies)
{
    EXPECT_EQ(kivserver_getremoteurl()->name, "kivremote://127.0.0.1:" + std::to_string(std::stoi(port) + 1));
    EXPECT_EQ(remote_object_get(url.c_str(), gensym("unbound"), 0, nullptr), nullptr);
    auto* x = remote_object_new_typed(url.c_str(), sym::nobox, gensym("obex_tester"), 0, nullptr, 0, nullptr);
    ASSERT_TRUE(x);
    auto values = atoms_of(12, 2.5f, gensym("a b"));
    t_atom result;
    EXPECT_EQ(remote_object_method_typed(x, gensym("gimmeback"), 1, values.data(), &result, 0, nullptr), 0);
    EXPECT_EQ(atom_getlong(&result), 144);
    EXPECT_EQ(remote_object_attr_setvalueof(x, gensym("attratomarray"), 3, values.data(), 0, nullptr), 0);
    ReceivedAtoms read;
    EXPECT_EQ(remote_object_attr_getvalueof(x, gensym("attratomarray"), &read.argc, &read.argv, 0, nullptr), 0);
    EXPECT_EQ(atoms_text({ read.argv, size_t(read.argc) }), "12 2.5 \"a b\"");
    auto broken = as_atom(gensym("a\nb"));
    EXPECT_EQ(remote_object_attr_setvalueof(x, gensym("attrsym"), 1, &broken, 0, nullptr), -1);
    object_free(x);
    expect_answer("object_free 1", "-1");

    x = remote_object_get(url.c_str(), gensym("giver"), 0, nullptr);
    std::string content(20'000'000, 'c');      // more than a socket takes at once
    ASSERT_EQ(remote_object_method_typed(x, gensym("echo"), 0, nullptr, &result, int32_t(content.size()), content.data()), 0);
    ASSERT_TRUE(atomisstring(&result));
    EXPECT_TRUE(string_getptr(reinterpret_cast<t_string*>(result.o)) == content);
    object_free(result.o);
    object_free(x);
    int32_t size = 1;
    char* outside;
    EXPECT_EQ(kivserver_getcontent(&size, &outside), -1);
    EXPECT_EQ(size, 0);
}

TEST_F(RemoteServer, LeavesNoThreadsOrDescriptorsBehind)
{
    auto open_things = [] { return entries_in("/proc/self/task") + entries_in("/proc/self/fd"); };
    answer_to("\n");
    size_t before = open_things();
    {
        std::vector<Wire> silent;
        for (int i = 0; i < 20; ++i)
            silent.push_back(Wire::to(port));
        for (int i = 1; i <= 20; ++i)
            expect_answer("object_get kiv", "0 " + std::to_string(i));
    }
    EXPECT_TRUE(serve_until([&] { return open_things() <= before; }));
}

TEST_F(RemoteServer, SaysThatAPortIsTakenAndStartsOnceItIsFree)
{
    auto start = [&] {
        auto atom = as_atom(std::stoi(port));
        typedmess(sym::kiv->thing, gensym("startkivserver"), 1, &atom);
    };
    typedmess(sym::kiv->thing, gensym("stopkivserver"), 0, nullptr);
    posted();
    {
        auto stranger = Wire::listening_at(port = "0");
        port = stranger.port();
        std::vector<std::string> lines;
        start();
        serve_until([&] { return !lines.empty() || !(lines = posted()).empty(); });
        EXPECT_EQ(lines, std::vector { "port " + port + " is taken" });
    }
    start();
    EXPECT_TRUE(serve_until([&] { return bool(Wire::to(port)); }));
    EXPECT_EQ(posted(), std::vector<std::string> {});
}

TEST(RemoteClient, TakesAWrongResponseAsAFailure)
{
    start_core();
    const std::string response = "object_method_typed_response ";
    const std::pair<std::string, int32_t> cases[] = {
        { wire_line(response + "-7 1"), -7 },
        { "", -1 },
        { wire_line("object_get_response 0 1"), -1 },
        { wire_line(response), -1 },
        { wire_line(response + "word"), -1 },
        { wire_line(response + "0 dictionary", "content-length 9 ") + "{}", -1 },
        { wire_line(response + "0 dictionary", "content-length 1 ") + "{", -1 },
        { wire_line(response + "0 obex_tester", "content-length 2 ") + "{}", -1 },
    };
    auto server = Wire::listening_at("0");
    std::jthread peer([&] {
        auto answer = [&](const std::string& bytes) {
            auto client = server.accept();
            client.receive();
            client.send(bytes);
        };
        answer(wire_line("object_get_response 0 5"));
        for (auto& [bytes, result] : cases)
            answer(bytes);
        EXPECT_EQ(server.accept().receive(), wire_line("object_free 5"));
    });
    auto* x = remote_object_get(("kivremote://127.0.0.1:" + server.port()).c_str(), gensym("any"), 0, nullptr);
    for (auto& [bytes, expected] : cases) {
        t_atom result;
        EXPECT_EQ(remote_object_method_typed(x, gensym("m"), 0, nullptr, &result, 0, nullptr), expected) << bytes;
        EXPECT_NE(result.type, ATOM_OBJECT);
    }
    object_free(x);
}

}
