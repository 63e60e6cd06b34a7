// The remote control's messages as bytes, and the connections that carry them.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "core/atoms/atom.h"
#include "core/text/atom_text.h"
#include "params/remote/connection.h"
#include "params/remote/protocol.h"
#include "params/remote/socket.h"
#include "support/byte_connection.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "support/wire.h"

using namespace std::literals;

namespace {

std::string written(int32_t flags, const std::string& selector, std::vector<t_atom> atoms, std::string content = "")
{
    auto* connection = ByteConnection::with("");
    int32_t result = kivremote_sendmessage(flags, connection, gensym(selector.c_str()), int32_t(atoms.size()), atoms.data(),
        int32_t(content.size()), content.data());
    auto bytes = (result == 0 ? "" : "failed") + connection->bytes;
    object_free(connection);
    return bytes;
}

// Result, selector, flags, atoms and content.
std::string read_from(const std::string& bytes)
{
    auto* connection = ByteConnection::with(bytes);
    RemoteMessage m;
    int32_t result = m.read(connection);
    object_free(connection);
    return std::to_string(result) + '|' + name_of(m.selector) + '|' + std::to_string(m.flags) + '|' + atoms_text(m.atoms()) + '|'
        + std::string(std::string_view(m.content, size_t(m.content_size)));
}

TEST(RemoteProtocol, WritesExactBytesOrNothing)
{
    start_core();
    EXPECT_EQ(written(0, "object_free_response", { as_atom(0) }), "remote message object_free_response 0\0\r\n"s);
    EXPECT_EQ(written(0, "bare", {}), "remote message bare\r\n");
    EXPECT_EQ(written(1, "m", { as_atom(1.5f), as_atom(gensym("a \"b\\")), t_atom {} }, "x\n\0"s),
        "remote flags 1 content-length 3 message m 1.5 \"a \\\"b\\\\\" <unknown>\0\r\nx\n\0\r\n"s);
    EXPECT_EQ(written(0, "m", { as_atom(gensym("two\nlines")) }), "failed");
    EXPECT_EQ(written(0, "m", { as_atom(gensym("a\rb")) }), "failed");
    EXPECT_EQ(written(0, std::string(2040, 's'), {}), "failed");
}

TEST(RemoteProtocol, ReadsMessagesAndRefusesTheRest)
{
    start_core();
    std::string large(3'000'000, 'x');
    for (size_t i = 0; i < large.size(); i += 997)
        large[i] = char(i);
    const std::pair<std::string, std::string> cases[] = {
        { "\r\n\r\nremote message m 0 \"a b\"\0\r\n"s, "0|m|0|0 \"a b\"|" },
        { "anything remote message m\n", "0|m|0||" },
        { "remote flags 3 content-length 2 message m 1\0\r\n\n\n\r\n"s, "0|m|3|1|\n\n" },
        { "remote message " + std::string(3000, 's') + " 5\r\n", "0|" + std::string(2047, 's') + "|0|5|" },
        { "remote content-length 3000000 message m\r\n" + large, "0|m|0||" + large },
        { "remote content-length 2 nothing\r\nab", "-1||0||ab" },
        { "POST / HTTP/1.1\r\n\r\nremote message m\r\n", "-1||0||" },
        { "remote message m 1", "-1||0||" },
        { "remote flags 1\r\n", "-1||0||" },
        { "remote content-length 5 message m 1\r\nabcd", "-1||0||" },
        { "remote content-length -1 message m\r\n", "-1||0||" },
        { "remote content-length 4294967297 message m\r\na", "-1||0||" },
    };
    for (auto& [bytes, expected] : cases)
        EXPECT_TRUE(read_from(bytes) == expected) << bytes.substr(0, 60) << " gave " << read_from(bytes).substr(0, 60);
}

int32_t start_listening(void* connection, t_atom where)
{
    auto atoms = atoms_of(where, 0);
    return int32_t(typedmess(connection, gensym("startlistening"), 2, atoms.data()));
}

TEST(RemoteConnection, ConnectsByUrlAndReadsLinesAndBlocks)
{
    start_core();
    auto server = Wire::listening_at("0");
    void* x = object_new(sym::nobox, gensym("tcpconnection"));
    auto connect = [&](const std::string& url) { return object_method(x, gensym("connect"), gensym(url.c_str())); };
    for (auto url : { "kivremote://127.0.0.1"s, "kivremote://127.0.0.1:" + std::to_string(65536 + std::stoi(server.port())) })
        EXPECT_EQ(connect(url), -1) << url;
    ASSERT_EQ(connect("localhost:" + server.port()), 0);
    EXPECT_EQ(object_method(x, gensym("isconnected")), 1);
    server.accept().send("a\rbc\r\n\r\n12345rest");

    auto line = [&] {
        char* text = nullptr;
        int32_t length = -1;
        auto result = std::to_string(object_method(x, gensym("readline"), &text, &length)) + ' ';
        result.append(text, size_t(length));
        sysmem_freeptr(text);
        return result;
    };
    EXPECT_EQ(line(), "0 abc");
    EXPECT_EQ(line(), "0 ");
    char block[6] = "";
    EXPECT_EQ(object_method(x, gensym("read"), block, 5), 5);
    EXPECT_STREQ(block, "12345");
    EXPECT_EQ(line(), "-1 rest");

    for (auto where : atoms_of(gensym("name"), 0, 65536, std::stoi(server.port())))
        EXPECT_EQ(start_listening(x, where), -1) << atoms_text({ &where, 1 });
    object_free(x);
}

TEST(RemoteConnection, ReplacesADeadPipeButNeverALiveOne)
{
    start_core();
    FileTree folder;
    setenv("XDG_RUNTIME_DIR", folder.name.c_str(), 1);
    auto path = pipe_address("pipe").path;
    auto other = Wire::listening_at(path);
    void* x = object_new(sym::nobox, gensym("namedpipeconnection"));
    for (auto& name : { "/../pipe"s, std::string(120, 'p') })
        EXPECT_EQ(start_listening(x, as_atom(gensym(name.c_str()))), -1);

    ASSERT_EQ(start_listening(x, as_atom(gensym("pipe"))), 0);
    other.accept();      // the connection's probe
    auto client = Wire::to(path);
    EXPECT_TRUE(other.is_readable());
    other.close();
    for (int i = 0; i < 1000 && !Wire::to(path); ++i)
        std::this_thread::sleep_for(10ms);
    EXPECT_TRUE(Wire::to(path));
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    object_free(x);
    EXPECT_FALSE(std::filesystem::exists(path));
    unsetenv("XDG_RUNTIME_DIR");
}

}
