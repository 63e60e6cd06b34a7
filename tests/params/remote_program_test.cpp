// The real program under remote control, driven through plain sockets.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <filesystem>
#include <optional>
#include <thread>
#include <vector>

#include "support/file_tree.h"
#include "support/folders.h"
#include "support/support.h"
#include "support/wire.h"

using namespace std::literals;

namespace {

template<class Condition> bool eventually(Condition condition)
{
    for (int i = 0; i < 30000 && !condition(); ++i)
        std::this_thread::sleep_for(10ms);
    return condition();
}

std::vector<char*> pointers_to(std::vector<std::string>& texts)
{
    std::vector<char*> pointers;
    for (auto& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

// A copy of the program with a home and a run-time folder of its own, which begins with a text of messages.
class Copy {
public:
    explicit Copy(const std::string& messages, std::vector<std::string> arguments = {})
    {
        home.write("start.txt", messages);
        arguments.insert(arguments.begin(), { in_build_folder("KivRT"), home.name + "/start.txt" });
        std::vector<std::string> environment { "HOME=" + home.name, "XDG_RUNTIME_DIR=" + home.name };
        for (auto** each = environ; *each; ++each)
            if (std::string_view(*each).find("SAN_OPTIONS=") != std::string_view::npos)
                environment.push_back(*each);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addopen(&actions, 2, (home.name + "/output").c_str(), O_WRONLY | O_CREAT, 0600);
        posix_spawn(
            &process, arguments[0].c_str(), &actions, nullptr, pointers_to(arguments).data(), pointers_to(environment).data());
        posix_spawn_file_actions_destroy(&actions);
    }

    ~Copy()
    {
        if (process > 0 && !m_status) {
            kill(process, SIGKILL);
            waitpid(process, nullptr, 0);
        }
        if (testing::Test::HasFailure())
            std::fputs(home.read("output").c_str(), stderr);
    }

    std::string pipe() const { return home.name + '/' + getpwuid(getuid())->pw_name + "zud_613"; }
    bool says(const std::string& line)
    {
        return eventually([&] { return home.read("output").find('\n' + line + '\n') != std::string::npos; });
    }

    int exit_status()
    {
        eventually([&] {
            if (int status; !m_status && waitpid(process, &status, WNOHANG) == process)
                m_status = status;
            return m_status.has_value();
        });
        return m_status.value_or(-1);
    }

    FileTree home;
    pid_t process = 0;

private:
    std::optional<int> m_status;
};

bool listens(const std::string& address)
{
    return eventually([&] { return bool(Wire::to(address)); });
}

Wire request(const std::string& address, const std::string& text, const std::string& fields = "")
{
    return std::move(Wire::to(address).send(wire_line(text, fields)));
}

// In a text of messages, quotes are dropped only from a name that has blanks.
std::string adding_plugins()
{
    auto folder = in_build_folder("test-plugins");
    return "kiv setsearchpath " + (folder.find(' ') == folder.npos ? folder : '"' + folder + '"') + "; ";
}

const std::string done = wire_line("object_method_typed_response 0 <unknown>");
const std::string first_id = wire_line("object_get_response 0 1");

void drive(Copy& copy, const std::string& address)
{
    copy.home.write("hear.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "id": "a", "text": "receive ear"}},
        {"box": {"kivclass": "newobj", "id": "b", "text": "print"}}],
        "lines": [{"patchline": {"source": ["a", 0], "destination": ["b", 0]}}]}})");
    ASSERT_TRUE(listens(address));
    ASSERT_EQ(request(address, "object_get \"kiv\"").receive(), first_id);
    EXPECT_EQ(request(address, "object_method_typed 1 openfile p \"" + copy.home.name + "/hear.kivpat\"").receive(), done);
    for (auto* message : { "int", "float", "int 4711" })      // the first two lack their number
        EXPECT_EQ(request(address, "object_method_typed 1 handleremotesend ear " + std::string(message)).receive(), done);
    EXPECT_TRUE(copy.says("4711"));
    EXPECT_EQ(request(address, "object_method_typed 1 quit").receive(), done);
    EXPECT_EQ(copy.exit_status(), 0);
    EXPECT_FALSE(std::filesystem::exists(copy.pipe()));
}

class RemoteProgram : public testing::Test {
    void SetUp() override { start_core(); }
};

TEST_F(RemoteProgram, IsDrivenThroughAPortOrAPipe)
{
    auto port = free_port();
    Copy on_port("kiv startkivserver " + port + "; kiv debugipc 1;");
    drive(on_port, port);
    EXPECT_TRUE(on_port.says("KIV (0.     0): kivremote_sendmessage: (main thread) [remote message object_get_response 0 1]"));

    Copy on_pipe("kiv startkivserver anything;");
    drive(on_pipe, on_pipe.pipe());
}

TEST_F(RemoteProgram, StartsItsServerWhenTheSearchPathChanges)
{
    auto change = adding_plugins();
    Copy asked(change, { "/sms", "pipe" });
    drive(asked, asked.pipe());

    auto port = free_port();
    auto say_done = "kiv hidesubs; kiv nosuchmessage;"s;
    Copy unchanged(say_done, { "/sms", port }), unasked(change + say_done, { "/home/a/sms " + port + " /x.kivpat" });
    EXPECT_TRUE(unchanged.says("doesn't understand \"nosuchmessage\""));
    EXPECT_TRUE(unasked.says("doesn't understand \"nosuchmessage\""));
    std::this_thread::sleep_for(100ms);      // listening would begin with the next event
    EXPECT_FALSE(Wire::to(port));
}

// The second copy is held up by a missing file, so the first is sure to be waiting for it when the second calls, too.
TEST_F(RemoteProgram, CallsAPeerThatIsCallingIt)
{
    auto start = adding_plugins() + "kiv startkivserver ";
    auto first_port = free_port(), second_port = free_port();
    Copy first(start + first_port + ';'), second(start + second_port + ';');
    for (auto& port : { first_port, second_port }) {
        ASSERT_TRUE(listens(port));
        ASSERT_EQ(request(port, "object_new_typed nobox peercaller").receive(), wire_line("object_new_typed_response 0 1"));
    }
    auto call = [](const std::string& port, const std::string& peer, const std::string& file) {
        return request(port, "object_method_typed 1 call \"kivremote://127.0.0.1:" + peer + "\" \"" + file + '"');
    };
    auto second_call = call(second_port, first_port, second.home.name + "/go");
    ASSERT_TRUE(second.says("calling"));
    auto first_call = call(first_port, second_port, "/");
    ASSERT_TRUE(first.says("calling"));

    auto patient = request(first_port, "object_free 99", "flags 1 ");
    EXPECT_EQ(request(first_port, "object_free 99").receive(), wire_line("object_free_response -1"));
    EXPECT_FALSE(patient.is_readable(100));

    second.home.write("go", "");
    for (auto [wire, peer] : { std::pair(&first_call, &second), std::pair(&second_call, &first) }) {
        wire->end_sending();
        auto answer = wire->receive("");
        EXPECT_NE(answer.find("message object_method_typed_response 0 \"dictionary\"\0\r\n{"s), answer.npos) << answer;
        EXPECT_NE(answer.find("\"process\" : " + std::to_string(peer->process)), answer.npos) << answer;
    }
    EXPECT_EQ(patient.receive(), wire_line("object_free_response -1"));
    for (auto* copy : { &first, &second }) {
        kill(copy->process, SIGTERM);
        EXPECT_EQ(copy->exit_status(), 0);
    }
}

TEST_F(RemoteProgram, EndsWhateverItsClientsDo)
{
    for (bool stops_server : { true, false }) {
        Copy copy(adding_plugins() + "kiv startkivserver;");
        auto pipe = copy.pipe();
        ASSERT_TRUE(listens(pipe));
        auto lingering = request(pipe, "object_get kiv");
        ASSERT_EQ(lingering.receive(), first_id);
        ASSERT_EQ(request(pipe, "object_new_typed nobox peercaller").receive(), wire_line("object_new_typed_response 0 2"));
        auto silent = Wire::to(pipe), cut = Wire::to(pipe);
        cut.send(wire_line("object_get kiv", "content-length 100 "));
        auto deaf = request(pipe, "object_method_typed 2 describe 5000000");
        ASSERT_TRUE(deaf.is_readable(30000));
        request(pipe, "object_method_typed 2 describe 5000000").close();

        auto last = request(pipe, "object_method_typed 1 "s + (stops_server ? "stopkivserver" : "debugipc 0"));
        EXPECT_EQ(last.receive(), done);
        if (stops_server) {
            EXPECT_EQ(silent.receive(), "");
            EXPECT_EQ(cut.receive(), "");
            EXPECT_FALSE(std::filesystem::exists(pipe));
        }
        kill(copy.process, SIGTERM);
        EXPECT_EQ(copy.exit_status(), 0);
    }
}

}
