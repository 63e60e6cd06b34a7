// Posting lines to the console.
#include <gtest/gtest.h>

#include <kiv/box.h>
#include <kiv/hashtab.h>
#include <kiv/post.h>

#include <pty.h>
#include <termios.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "core/base/post.h"
#include "core/hooks.h"
#include "support/support.h"

using Texts = std::vector<std::string>;

namespace {

class Posting : public testing::Test {
protected:
    void SetUp() override { start_core(); }
    void TearDown() override { hooks = m_hooks; }

private:
    CoreHooks m_hooks = hooks;
};

// A reader that keeps the posted rows.
struct Rows : PostReader {
    Rows()
    {
        while (drain_posts(*this))
            ;
    }
    void add_row(PostRow row) override { rows.push_back(std::move(row)); }
    bool add_to_last_row(const std::string&) override { return false; }
    std::vector<PostRow> rows;
};

}

TEST_F(Posting, JoinsTextsIntoRowsAsTheirLevelsSay)
{
    struct {
        int32_t level;
        const char* text;
    } lines[] = {
        { 7, "one" }, { 7, "" }, { 7, "two\n" }, { 7, "open" }, { 6, "row" },      // added to the row before
        { 3, "be" }, { 2, "gun" }, { 4, "" },                                      // gathered, and ended later
        { 2, "left" }, { 1, "" }, { 6, "new" },      // what was gathered belongs to the row before, then that ends
    };
    for (auto& line : lines)
        object_poststring(nullptr, POST_MESSAGE, line.level, line.text);
    EXPECT_EQ(posted(), (Texts { "one", "two", "open row", "be gun left", "new" }));
}

TEST_F(Posting, ShowsTextAsItIsAndCutsItBetweenCharacters)
{
    post("%s", "100% %s\n\n");
    xsetpost();
    t_atom number { ATOM_FLOAT, { .f = 0.5f } };
    postatom(&number);
    post("%s", (std::string(2046, 'x') + "é").c_str());
    object_poststring(nullptr, POST_MESSAGE, 7, (std::string(2047, 'x') + "€").c_str());
    EXPECT_EQ(posted(), (Texts { "100% %s\n", "0.500000 ", std::string(2046, 'x'), std::string(2047, 'x') }));
}

TEST_F(Posting, TellsOnceHowMuchWasLost)
{
    for (int i = 0; i < 10002; ++i)
        post("%d", i);
    auto texts = posted();
    ASSERT_EQ(texts.size(), 10001u);
    EXPECT_EQ(texts[9999], "9999");
    EXPECT_EQ(texts[10000], "Too many lines (more than 10000) were posted to the Kiv Window at once; output truncated.");
    post("again");
    EXPECT_EQ(posted(), Texts { "again" });
}

// Whoever shows the lines is woken by announcements alone, so a line must never wait for the next one.
TEST_F(Posting, AnnouncesEveryLineThatWouldBeLeftWaiting)
{
    static std::atomic<bool> is_announced;
    hooks.lines_posted = [] { is_announced = true; };
    constexpr int posters = 4, each = 2000;
    std::atomic<int> still_posting = posters;
    std::vector<std::jthread> threads;
    for (int t = 0; t < posters; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < each; ++i)
                post("line");
            --still_posting;
        });
    size_t count = 0;
    while (still_posting || is_announced) {
        if (is_announced.exchange(false))
            count += posted().size();
    }
    EXPECT_EQ(count, size_t(posters * each));
}

TEST_F(Posting, NamesWhoPostedAndForgetsTheDead)
{
    struct Named : kiv::Object {
        void postname(t_symbol** name) { *name = given; }
        t_symbol* given;
    };
    struct Plain : kiv::Object { };
    static bool is_set_up = false;
    if (!std::exchange(is_set_up, true)) {
        kiv::Class<Named>("posting_named", sym::nobox).raw<&Named::postname>("postname");
        kiv::Class<Plain>("jpatcher", sym::nobox);
    }
    auto* named = kiv::make<Named>();
    auto* plain = kiv::make<Plain>();
    object_warn(named, "a");
    named->given = gensym("mine");
    object_warn(named, "b");
    object_bug(plain, "c");
    post_warn("d");
    object_free(plain);
    object_post(plain, "e");

    auto rows = Rows().rows;
    struct {
        const char* class_name;
        int32_t kind;
        t_object* object;
    } expected[] = {
        { "posting_named", POST_WARNING, named },
        { "mine", POST_WARNING, named },
        { "patcher", POST_BUG, nullptr },
        { "", POST_WARNING, nullptr },
        { "", POST_MESSAGE, nullptr },
    };
    ASSERT_EQ(rows.size(), std::size(expected));
    for (size_t i = 0; i < rows.size(); ++i) {
        SCOPED_TRACE(rows[i].text);
        EXPECT_STREQ(rows[i].class_name->name, expected[i].class_name);
        EXPECT_EQ(rows[i].kind, expected[i].kind);
        EXPECT_EQ(rows[i].source ? rows[i].source->object.load() : nullptr, expected[i].object);
    }
    object_free(named);
    EXPECT_EQ(rows[0].source->object, nullptr);
}

TEST_F(Posting, CountsErrorsAndLetsOthersHearThem)
{
    static Texts heard, shown;
    hooks.hear_error = [](t_object*, const char* text) { heard.push_back(text); };
    hooks.show_error = [](t_object*, const char* text) {
        shown.push_back(text);
        return true;
    };
    auto* in_patcher = hashtab_new(0);
    errorcount_set(0);
    error("one");
    object_error(in_patcher, "two");
    object_warn(in_patcher, "no error");
    object_error_obtrusive(in_patcher, "in the window");
    object_error_obtrusive(nullptr, "nowhere else");
    EXPECT_EQ(heard, (Texts { "one", "two", "nowhere else" }));
    EXPECT_EQ(shown, Texts { "in the window" });
    EXPECT_EQ(errorcount_get(), 3);
    object_free(in_patcher);
}

TEST_F(Posting, SendsNoControlCharactersToATerminal)
{
    int terminal, end, usual = dup(STDERR_FILENO);
    termios as_is {};
    ASSERT_EQ(openpty(&terminal, &end, nullptr, &as_is, nullptr), 0);
    dup2(end, STDERR_FILENO);
    is_console_mirrored = true;
    object_post(nullptr, "\x1b]0;title\a\tstill \u00e9\u009b2J");
    is_console_mirrored = false;
    dup2(usual, STDERR_FILENO);
    char shown[200] {};
    EXPECT_GT(read(terminal, shown, sizeof shown - 1), 0);
    EXPECT_STREQ(shown, "\\x1b]0;title\\x07\tstill \u00e9\\x9b2J\n");
    for (int file : { terminal, end, usual })
        close(file);
}

TEST_F(Posting, MirrorsToTheDebuggerOutput)
{
    for (bool is_asked_for : { true, false }) {
        is_console_mirrored = true;
        is_mirror_doubled = is_asked_for;
        testing::internal::CaptureStderr();
        post("post");
        error("error");
        object_post(nullptr, "once");
        cpost("no line feed");
        is_console_mirrored = is_mirror_doubled = false;
        post("not at all");
        EXPECT_EQ(testing::internal::GetCapturedStderr(),
            is_asked_for ? "post\npost\nerror\nerror\nonce\nno line feed" : "post\nerror\nonce\nno line feed");
    }
}
