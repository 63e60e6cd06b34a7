// Tool files, written and read again.
#include "files/io/toolfile.h"

#include <gtest/gtest.h>
#include <kiv/object.h>

#include <string>

#include "support/file_tree.h"
#include "support/support.h"

namespace {

class Toolfile : public testing::Test {
protected:
    Toolfile() { start_core(); }
    t_toolfile* open(const char* name, uint32_t type = 0) { return toolfile_new(name, tree.path(""), type); }
    static std::string rest(t_toolfile* x)
    {
        std::string text;
        for (int c; (c = toolfile_getc(x)) >= 0;)
            text += char(c);
        return text;
    }
    FileTree tree;
};

TEST_F(Toolfile, WritesAndReadsBack)
{
    std::string text(1000, 'a');
    text += "end";
    auto* out = open("new.txt", kiv::file_type("TEXT"));
    ASSERT_TRUE(out);
    EXPECT_EQ(1000, toolfile_fwrite(out, text.data(), 1000));
    for (char c : { 'e', 'n', 'd' })
        EXPECT_EQ(0, toolfile_putbyte(out, c));
    EXPECT_EQ(-5, toolfile_fwrite(out, text.data(), -5));
    EXPECT_EQ(-1, toolfile_getc(out));
    toolfile_seek(18, out);
    toolfile_fwrite(out, "here", 4);
    freeobject(out);
    text.replace(18, 4, "here");
    EXPECT_EQ(text, tree.read("new.txt"));

    auto* in = open("new.txt");
    ASSERT_TRUE(in);
    EXPECT_EQ(-1, toolfile_putbyte(in, 'x'));
    EXPECT_EQ(text, rest(in));
    EXPECT_EQ(-1, toolfile_getc(in));
    toolfile_seek(1000, in);
    EXPECT_EQ('e', toolfile_getc(in));
    toolfile_readall(in);
    EXPECT_EQ("nd", rest(in));
    toolfile_seek(1, in);
    EXPECT_EQ("d", rest(in));
    toolfile_seek(100, in);
    EXPECT_EQ(-1, toolfile_getc(in));
    toolfile_freehandle(in);
    EXPECT_EQ(-1, toolfile_getc(in));
    EXPECT_EQ(0, toolfile_close(in));
    freeobject(in);
    EXPECT_FALSE(open("none.txt"));
}

TEST_F(Toolfile, ReadsNumbersFromMemory)
{
    const char bytes[] = "\0\0\0\6\0\1\xff\xff\0\2\0";
    auto h = sysmem_newhandle(11);
    std::copy_n(bytes, 11, h->data);
    auto* x = toolfile_newfromhandle(h, 1000);
    int32_t value = 0;
    int16_t a = 0, b = 0, c = 0;
    EXPECT_EQ(1, toolfile_readlongbe(x, &value));
    EXPECT_EQ(6, value);
    EXPECT_EQ(3, toolfile_readshortsbe(x, &a, &b, &c));
    EXPECT_EQ(1, a);
    EXPECT_EQ(-1, b);
    EXPECT_EQ(2, c);
    EXPECT_EQ(0, toolfile_readlongbe(x, &value));
    EXPECT_EQ(-1, toolfile_getc(x));
    freeobject(x);
    EXPECT_EQ(0, sysmem_lockhandle(h, 0));
    sysmem_freehandle(h);
}

}
