// Finding pages of the documentation: by name, by folder and by searching their text.
#include <gtest/gtest.h>
#include <kiv/attribute.h>

#include <filesystem>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "docs/reference/page_address.h"
#include "docs/reference/search_page.h"
#include "files/database/database.h"
#include "files/markup/named_tag.h"
#include "files/search/search_path.h"
#include "support/file_tree.h"
#include "support/own_process.h"
#include "support/support.h"
#include "system/os/sysfile.h"

namespace {

std::string times(int count, const std::string& text)
{
    std::string all;
    while (count-- > 0)
        all += text;
    return all;
}

TEST(SearchExcerpt, BeginsNearTheHitAndCountsCharacters)
{
    start_core();
    struct {
        std::string text, wanted, excerpt;
    } cases[] = {
        { "One. Then a gate", "gate", "Then a <strong>gate</strong>" },
        { "A" + times(49, "ж") + "x", "x", "A" + times(49, "ж") + "<strong>x</strong>" },
        { "A" + times(50, "ж") + "x", "x", "<strong>x</strong>" },
        { "one Gate", "gate", "one Gate" },
        { "a\ta\na", "a", "<strong>a</strong> <strong>a</strong> <strong>a</strong>" },
        { times(150, "т"), "x", times(150, "т") },
        { times(151, "т") + " more", "x", times(151, "т") + " ..." },
        { "\xd2old\xd3\xca\xd1 caf\x8e", "x", "&quot;old&quot; - café" },
        { "<b> & amp", "amp", "<strong>amp</strong>" },
        { "<script>&</script>", "<script>", "<strong>&lt;script&gt;</strong>&amp;&lt;/script&gt;" },
    };
    for (auto& c : cases)
        EXPECT_EQ(c.excerpt, search_excerpt(c.text, c.wanted));
}

TEST(PageTitle, IsTheNameInTheFirstTagOfItsElement)
{
    start_core();
    struct {
        const char *text, *title;
        bool is_private;
    } cases[] = {
        { R"(<?xml version="1.0"?><chapter name="A &amp; B">)", "A & B", false },
        { R"(<chapter name="A" private="1"><x private="0">)", "A", true },
        { R"(<chapter name="private" private="0">)", "private", false },
        { R"(<chapter name="A"><x private="1">)", "A", false },
        { R"(<chapter private="1"><x name="A">)", "", false },
        { R"(<chapter name="A>)", "", false },
        { R"(<chapter name="A")", "", false },
        { "", "", false },
    };
    for (auto& c : cases) {
        auto tag = read_named_tag(c.text, "chapter");
        EXPECT_STREQ(c.title, name_of(tag.name)) << c.text;
        EXPECT_EQ(c.is_private, tag.is_private) << c.text;
    }
}

// The database lies in the test's own folder.
class OwnPages : public testing::Test {
protected:
    OwnPages()
    {
        setenv("XDG_CONFIG_HOME", (tree.name + "/config").c_str(), 1);
        tree.write(
            "pages/zebra.kivref.xml", R"(<vandrelobject name="Equus &amp; kin">A <b>zebra</b> says "neigh"</vandrelobject>)");
        tree.write("pages/a<i>.kivref.xml", "<vandrelobject>No zebra</vandrelobject>");
        tree.write("pages/zoo.kivvig.xml", "<vignette>ZEBRAS</vignette>");
        tree.write("pages/c++ 100%.kivhelp",
            R"({"patcher": {"boxes": [{"box": {"patcher": {"boxes": [{"box": {"text": "an inner zebra"}}]}}}]}})");
        tree.write("pages/broken.kivhelp", R"({"patcher": {"boxes": [{"box": {"text": "zebra)");
    }
    void start()
    {
        start_core();
        path_build(tree.path("pages"), true);
        pathcache_update();
        pathcache_wait();
    }
    static std::string search(const char* text)
    {
        std::string page;
        read_file(write_search_page(text), page);
        return page;
    }
    static bool holds(const std::string& page, const std::string& text) { return page.find(text) != page.npos; }

    FileTree tree;
    const std::string database_file = "config/Vandrel/__kiv5db__.db3";
};

TEST_F(OwnPages, AreFoundByTheirTextAndLinkedSafely)
{
    start();
    auto page = search("zebra");
    size_t place = 0;
    for (auto* text : { " 4 total search results", "Vignettes (1 results)", "/pages/zoo.kivvig.xml\">zoo</a>", "<p>ZEBRAS</p>",
             "Reference Pages (2 results)", ">Equus &amp; kin</a>", "<p>A <strong>zebra</strong> says &quot;neigh&quot;</p>",
             "a%3Ci%3E.kivref.xml\">a&lt;i&gt;</a>", "Help Patchers (1 results)",
             "kiv:openfilefront/c%252B%252B%2520100%2525.kivhelp/c%252B" })
        EXPECT_NE(page.npos, place = page.find(text, place)) << text << " in " << page;
    EXPECT_TRUE(holds(search("equus"), " 1 total"));
    EXPECT_TRUE(holds(search("says \"n"), " 1 total"));
    EXPECT_TRUE(holds(search("z_bra"), " 0 total"));
    page = search("\" OR 1 OR \"' OR 1 --");
    EXPECT_TRUE(holds(page, " 0 total") && !holds(page, "header2"));

    tree.write("pages/zoo.kivvig.xml", "<vignette>Closed</vignette>");
    std::filesystem::last_write_time(tree.name + "/pages/zoo.kivvig.xml", {});
    std::filesystem::remove(tree.name + "/pages/a<i>.kivref.xml");
    pathcache_update();
    EXPECT_TRUE(holds(search("zebra"), " 2 total"));
}

TEST_F(OwnPages, AreFoundWhenTheDatabaseWasDamaged)
{
    if (has_run_in_own_process())      // the database is opened at the start
        return;
    tree.write(database_file, times(1000, "no database"));
    start();
    EXPECT_TRUE(holds(search("zebra"), " 4 total"));

    // Now only the tables are damaged. The new change counter makes SQLite read them again.
    auto bytes = tree.read(database_file);
    ASSERT_TRUE(bytes.starts_with("SQLite") && bytes.size() > 20000);
    std::fill(bytes.begin() + 8192, bytes.end(), 'x');
    bytes[24] = bytes[92] = 1;
    tree.write(database_file, bytes);
    EXPECT_TRUE(holds(search("zebra"), " 4 total"));
    EXPECT_TRUE(holds(tree.read(database_file), "an inner zebra"));
}

TEST_F(OwnPages, AreReadAgainIntoADatabaseOfAnOlderVersion)
{
    if (has_run_in_own_process())      // the database is opened at the start
        return;
    start();
    t_object* database = nullptr;
    ASSERT_EQ(0, db_open(gensym("__kiv5db__"), nullptr, &database));
    ASSERT_EQ(0, db_execute(database, "ALTER TABLE docs DROP COLUMN title; PRAGMA user_version = 1"));
    object_free(database);
    pathcache_new();
    EXPECT_TRUE(holds(search("equus"), " 1 total"));
}

TEST_F(OwnPages, AreFoundWhenTheDatabaseCannotBeWritten)
{
    tree.write(database_file + "/in the way", "");
    start();
    EXPECT_TRUE(holds(search("zebra"), " 4 total"));
}

TEST_F(OwnPages, AreNamedAsBoxesShowThemAndMayStandInOneFile)
{
    start();
    auto file_of = [](const char* page) { return std::filesystem::path(name_of(address_of_page(page))).filename().string(); };
    EXPECT_EQ("div.kivref.xml", file_of("/.kivref.xml"));
    EXPECT_EQ("trigger.kivref.xml", file_of("t.kivref.xml"));
    EXPECT_EQ("patcher.kivref.xml", file_of("patcher - a/b.kivref.xml"));
    EXPECT_STREQ("https://a.example/b?c", name_of(address_of_page("https://a.example/b?c")));
    EXPECT_FALSE(address_of_page(""));

    EXPECT_FALSE(object_new(sym::nobox, sym::docwindow, gensym("none.kivref.xml"), sym::empty, t_word(0)));
    EXPECT_EQ(std::vector<std::string> { "docwindow: can't find the page none.kivref.xml" }, posted());

    tree.write("package/vandrel_docs.html", "");
    path_build(tree.path("package"), true);
    EXPECT_EQ("vandrel_docs.html#first", file_of("first.kivtut.xml"));
    EXPECT_EQ("zebra.kivref.xml", file_of("zebra.kivref.xml"));      // no table lists it
    object_attr_setlong(sym::kiv->thing, gensym("usedynamicdocs"), 0);
    EXPECT_EQ("", file_of("first.kivtut.xml"));
}

}
