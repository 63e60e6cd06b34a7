// Reading, writing and watching files.
#include <gtest/gtest.h>
#include <kiv/asyncfile.h>
#include <kiv/binbuf.h>
#include <kiv/filewatcher.h>
#include <kiv/object.h>
#include <kiv/util.h>

#include <sys/resource.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <thread>

#include "core/atoms/known_symbols.h"
#include "core/text/binbuf.h"
#include "files/io/file_watcher.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/os/sysfile.h"
#include "system/scheduler/systimer.h"

namespace {

class OpenFiles : public testing::Test {
protected:
    OpenFiles() { start_core(); }

    std::string read_text(std::string_view bytes, int32_t flags, uint32_t most = 0)
    {
        t_sysfile* f;
        sysfile_openptrsize(const_cast<char*>(bytes.data()), uint32_t(bytes.size()), 0, &f);
        t_handle text = sysmem_newhandle(0);
        EXPECT_EQ(sysfile_readtextfile(f, text, most, flags), 0);
        std::string result(text->data, sysmem_handlesize(text));
        sysmem_freehandle(text);
        sysfile_close(f);
        return result;
    }

    std::string written_text(std::string_view bytes, int32_t flags)
    {
        t_handle text = sysmem_newhandle(bytes.size()), file = sysmem_newhandle(0);
        bytes.copy(text->data, bytes.size());
        t_sysfile* f;
        sysfile_openhandle(file, SYSFILE_WRITE | SYSFILE_GROW, &f);
        EXPECT_EQ(sysfile_writetextfile(f, text, flags), 0);
        sysfile_close(f);
        std::string result(file->data, sysmem_handlesize(file));
        sysmem_freehandle(text);
        sysmem_freehandle(file);
        return result;
    }

    FileTree tree;
};

using namespace std::string_literals;

TEST_F(OpenFiles, HoldTextOfEveryKind)
{
    struct {
        std::string bytes;
        int32_t flags;
        std::string text;
    } cases[] = {
        { "a\r\nb\rc\nd", SYSFILE_TEXT_LF, "a\nb\nc\nd" },
        { "a\r\nb\rc\nd", SYSFILE_TEXT_CRLF, "a\r\nb\r\nc\r\nd" },
        { "a\r\nb\rc\nd\n", SYSFILE_TEXT_CR, "a\rb\rc\rd\r" },
        { "a\r\rb", SYSFILE_TEXT_LF, "a\n\nb" },
        { "a\r\nb", SYSFILE_TEXT_TERMINATE, "a\r\nb\0"s },
        { "\xef\xbb\xbf"
          "a",
            SYSFILE_TEXT_LF, "a" },
        { "\xff\xfe"
          "a\0\r\0\n\0b\0"s,
            SYSFILE_TEXT_LF, "a\nb" },
        { "caf\x8e", SYSFILE_TEXT_LF, "café" },
        { "caf\x8e\r", SYSFILE_TEXT_LF | SYSFILE_TEXT_KEEP_CHARSET, "caf\x8e\n" },
        { "", SYSFILE_TEXT_CRLF, "" },
    };
    for (auto& c : cases)
        EXPECT_EQ(read_text(c.bytes, c.flags), c.text) << c.bytes;
    EXPECT_EQ(read_text("abcdef", SYSFILE_TEXT_LF, 3), "abc");
    EXPECT_EQ(read_text("\xc3\xa4\xc3\xb6", SYSFILE_TEXT_LF, 3), "\xc3\xa4");      // no half characters

    EXPECT_EQ(written_text("x\r\ny\0"s, SYSFILE_TEXT_CR), "x\ry");
    EXPECT_EQ(written_text("x\r\ny\n", 0), "x\r\ny\n");
    EXPECT_EQ(written_text("\n", SYSFILE_TEXT_CRLF), "\r\n");
}

TEST_F(OpenFiles, InMemoryKnowTheirLimits)
{
    char memory[100], data[10] = "123456789";
    t_sysfile* f;
    EXPECT_EQ(sysfile_openptrsize(memory, 100, SYSFILE_GROW, &f), -1);
    ASSERT_EQ(sysfile_openptrsize(memory, 100, SYSFILE_WRITE, &f), 0);
    uint32_t position, count = 10;
    auto moves_to = [&](int32_t mode, int32_t offset) {
        sysfile_setpos(f, mode, offset);
        sysfile_getpos(f, &position);
        return position;
    };
    EXPECT_EQ(moves_to(SYSFILE_FROM_START, -5), 0u);
    EXPECT_EQ(moves_to(SYSFILE_FROM_START, 500), 100u);
    EXPECT_EQ(moves_to(SYSFILE_FROM_POSITION, -10), 100u);      // at the end it stays there
    EXPECT_EQ(moves_to(SYSFILE_FROM_END, -5), 95u);
    EXPECT_EQ(sysfile_write(f, &count, data), 0);
    EXPECT_EQ(count, 5u);
    EXPECT_EQ(sysfile_seteof(f, 101), -1);
    EXPECT_EQ(sysfile_seteof(f, 50), 0);
    EXPECT_EQ(moves_to(0, 0), 50u);
    sysfile_close(f);

    t_handle h = sysmem_newhandle(100);
    sysfile_openhandle(h, SYSFILE_WRITE | SYSFILE_GROW, &f);
    sysfile_setpos(f, SYSFILE_FROM_START, 95);
    count = 10;
    EXPECT_EQ(sysfile_write(f, &count, data), 0);
    EXPECT_EQ(count, 10u);
    sysfile_close(f);
    EXPECT_EQ(sysmem_handlesize(h), 105u);
    sysmem_freehandle(h);
}

TEST_F(OpenFiles, WithAWindowShowOnlyThat)
{
    tree.write("file", "0123456789");
    t_sysfile* f;
    ASSERT_EQ(path_opensysfile("FILE", tree.path(""), &f, 1), 0);
    EXPECT_EQ(sysfile_setwindow(f, 3, 4), 0);
    t_handle h;
    EXPECT_EQ(sysfile_readtohandle(f, &h), 0);
    EXPECT_EQ(std::string(h->data, sysmem_handlesize(h)), "3456");
    sysmem_freehandle(h);
    char byte = 'x';
    uint32_t count = 1;
    EXPECT_EQ(sysfile_read(f, &count, &byte), -39);
    EXPECT_EQ(count, 0u);
    count = 1;
    EXPECT_EQ(sysfile_write(f, &count, &byte), -1);
    sysfile_close(f);

    char memory[] = "0123456789", bytes[10] {};
    sysfile_openptrsize(memory, 10, 0, &f);
    EXPECT_EQ(sysfile_setwindow(f, 7, 400), 0);
    count = 10;
    EXPECT_EQ(sysfile_read(f, &count, bytes), 0);
    EXPECT_STREQ(bytes, "789");
    sysfile_close(f);
}

// A limit on the size of files stands in for a full disk.
TEST_F(OpenFiles, LeaveTheOldFileWhenWritingFails)
{
    std::string old(1000, 'o'), fresh(100000, 'n');
    tree.write("file", old);
    signal(SIGXFSZ, SIG_IGN);
    rlimit before, small;
    getrlimit(RLIMIT_FSIZE, &before);
    small = before;
    small.rlim_cur = 50000;
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_NE(write_file(tree.name + "/file", fresh), 0);
    EXPECT_NE(write_file(tree.name + "/new", fresh), 0);
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(tree.read("file"), old);
    EXPECT_EQ(write_file(tree.name + "/file", fresh), 0);
    EXPECT_EQ(tree.read("file"), fresh);

    auto* folder = path_openfolder(tree.path(""));
    char name[2048];
    int count = 0;
    while (path_foldernextfile(folder, nullptr, name, nullptr))
        ++count;
    path_closefolder(folder);
    EXPECT_EQ(count, 1);      // nothing is left beside it
}

TEST_F(OpenFiles, KeepMessagesAsTextAndInTheOldForm)
{
    auto* x = binbuf_new();
    binbuf_parsetext(x, "a 1 -2.5 \"b c\" $1 $2d, e;", 25, 1);
    auto atoms = x->atoms;
    for (int32_t is_binary : { 0, 1 }) {
        EXPECT_EQ(binbuf_write(x, "messages", tree.path(""), is_binary), 0);
        EXPECT_EQ(binbuf_read(x, "messages", tree.path(""), is_binary), 0);
        ASSERT_EQ(x->atoms.size(), atoms.size());
        for (size_t i = 0; i < atoms.size(); ++i)
            EXPECT_TRUE(x->atoms[i].type == atoms[i].type && x->atoms[i].l == atoms[i].l) << i;
    }
    posted();
    tree.write("messages", "\0\0\0\1"s);
    EXPECT_EQ(binbuf_read(x, "messages", tree.path(""), 1), 1);
    tree.write("messages", "\4\0\0\0"s);
    EXPECT_EQ(binbuf_read(x, "messages", tree.path(""), 1), -1);
    tree.write("messages", "\2\0\0\0\x01"s);
    EXPECT_EQ(binbuf_read(x, "messages", tree.path(""), 1), 0);
    EXPECT_TRUE(x->atoms.empty());
    EXPECT_EQ(posted(), (std::vector<std::string> { "messages: can't read old format files", "messages: bad magic number" }));
    object_free(x);
}

TEST_F(OpenFiles, AreReadAndWrittenByAThreadOfTheirOwn)
{
    static std::atomic<int> done;
    t_asyncfile* file;
    ASSERT_EQ(asyncfile_create("async", tree.path(""), 2, kiv::file_type("TEXT"), &file, 0), 0);
    char bytes[] = "0123456789", read[20] {};
    t_asyncfile_params requests[3] {};
    for (int i = 0; i < 3; ++i) {
        requests[i] = { .file = file, .count = 10, .buffer = bytes, .position = i * 10, .callback = [](auto*) { ++done; } };
        EXPECT_EQ(asyncfile_write(&requests[i]), 0);
    }
    t_asyncfile_params reading { .file = file, .flags = ASYNCFILE_WAIT, .count = 20, .buffer = read, .position = 25 };
    EXPECT_EQ(asyncfile_read(&reading), 0);
    EXPECT_EQ(done, 3);
    EXPECT_EQ(reading.transferred, 5);
    EXPECT_STREQ(read, "56789");
    int64_t size;
    EXPECT_EQ(asyncfile_seteof(file, 12), 0);
    EXPECT_EQ(asyncfile_geteof(file, &size), 0);
    EXPECT_EQ(size, 12);
    EXPECT_EQ(asyncfile_close(file), 0);
    EXPECT_EQ(tree.read("async"), "012345678901");

    EXPECT_NE(asyncfile_create("none", tree.path(""), 1, 0, &file, 0), 0);
    reading = { .file = file, .flags = ASYNCFILE_WAIT, .count = 1, .buffer = read };
    EXPECT_EQ(asyncfile_read(&reading), 0);
    EXPECT_EQ(reading.result, -1);
    asyncfile_close(file);
    reading.result = 0;
    EXPECT_EQ(asyncfile_read(&reading), 0);      // of a file that is gone
    EXPECT_EQ(reading.result, -1);
}

struct Owner : kiv::Object {
    void filechanged(const char* name, int32_t path)
    {
        EXPECT_GE(raw_time() - last_change, 999) << "it may still be written";
        heard.push_back({ path, name });
    }
    std::vector<std::pair<int32_t, std::string>> heard;
    double last_change = 0;
};

// Serves the file watchers for a time, as the main thread does.
void serve(int milliseconds)
{
    using namespace std::chrono;
    for (auto end = steady_clock::now() + std::chrono::milliseconds(milliseconds); steady_clock::now() < end;) {
        filewatchers_service();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

TEST_F(OpenFiles, AreWatched)
{
    kiv::Class<Owner>("watching", sym::nobox).raw<&Owner::filechanged>("filechanged");
    tree.write("watched/a", "x");
    tree.write("watched/b", "x");
    t_pathid path = tree.path("watched");
    auto* owner = kiv::make<Owner>();
    auto *a = filewatcher_new(owner, path, "a"), *b = filewatcher_new(owner, path, "b");
    auto* folder = filewatcher_new(owner, tree.path(""), "watched");
    auto* none = filewatcher_new(owner, path, "none");
    for (auto* watcher : { a, b, folder, none })
        EXPECT_EQ(filewatcher_start(watcher), 0);
    EXPECT_FALSE(object_attr_getlong(none, gensym("started")));
    EXPECT_EQ(filewatcher_start(filewatcher_new(owner, 12, "a")), 12);

    for (int i = 0; i < 3; ++i) {
        owner->heard.clear();      // a machine that stands still for a second makes the folder quiet
        owner->last_change = raw_time();
        tree.write("watched/a", "changed " + std::to_string(i));
        serve(150);
    }
    auto serve_until_heard = [&](size_t count) {
        for (int i = 0; i < 1000 && owner->heard.size() < count; ++i)
            serve(20);
        serve(200);      // nothing more may come
    };
    serve_until_heard(2);
    using Heard = std::vector<std::pair<int32_t, std::string>>;
    EXPECT_EQ(owner->heard, (Heard { { path, "a" }, { path, "" } }));

    owner->heard.clear();
    filewatcher_stop(a);
    object_free(folder);
    std::filesystem::remove_all(tree.name + "/watched");      // and another folder comes in its place
    for (auto text : { "again", "and again" }) {
        tree.write("watched/a", text);
        tree.write("watched/b", text);
        serve_until_heard(1);
        EXPECT_EQ(std::exchange(owner->heard, {}), (Heard { { path, "b" } })) << text;
    }
    object_free(b);
    object_free(a);
    object_free(none);

    tree.write("elsewhere/Song", "x");
    auto full_name = tree.name + "/elsewhere/song";      // in no folder with an id, and in another case
    auto* song = filewatcher_new(owner, 0, full_name.c_str());
    filewatcher_start(song);
    std::filesystem::remove(tree.name + "/elsewhere/Song");
    serve_until_heard(1);
    EXPECT_EQ(owner->heard, (Heard { { 0, full_name } }));
    object_free(song);
    object_free(owner);
}

}
