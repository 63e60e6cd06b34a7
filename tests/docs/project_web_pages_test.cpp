// Whatever tidies a project, its web pages find the same pictures as before, in whatever way they write their names.
#include <algorithm>
#include <ctime>
#include <filesystem>
#include <map>
#include <random>
#include <regex>
#include <utility>
#include <vector>

#include "docs/project_files/consolidation.h"
#include "docs/project_fixture.h"
#include "docs/projects/organizing.h"
#include "docs/projects/project.h"
#include "files/paths/url.h"

namespace {

namespace fs = std::filesystem;

const Lines steps { "organize", "consolidate", "deconsolidate" };
const Lines page_folders { "Song/", "Song/a/", "Song/a/deep/", "Song/data/", "shared/", "shared/deep/" };
const Lines picture_folders { "Song/", "Song/a/", "Song/a/deep/", "Song/b/", "Song/media/", "shared/", "shared/deep/" };
const Lines picture_names { "x.png", "y z.png", "T\u00fcr's.png" };

struct Page {
    std::string text;
    std::map<std::string, std::string> pictures;      // contents by the way from the page's folder
};

class ProjectWebPages : public ProjectTest {
protected:
    const int m_seed = seed();

    const std::string& any_of(const Lines& lines) { return lines[m_random() % lines.size()]; }

    std::string picture(const std::string& way)
    {
        auto with = [&](const char* pattern, const char* text) { return std::regex_replace(way, std::regex(pattern), text); };
        switch (m_random() % 6) {
        case 0: return "<img src=" + percent_encoded(way) + ">";
        case 1: return "<img src=\"" + with("\u00fc", "&uuml;") + "\">";
        case 2: return "<style>body { background: url(" + with("[ ']", "\\$&") + ") }</style>";
        case 3: return "<script>show(`" + way + "`)</script>";
        case 4: return "<img src=\"" + with("/", "\\") + "\">";
        default: return "<img src=\"" + way + "\">";
        }
    }

    // The project lists the pages and some pictures. A page from elsewhere shows what lies there.
    t_project* open_any_project(const std::string& root)
    {
        std::map<std::string, std::string> pictures { { "Song/link/near.png", "near" } };
        tree.write(root + "near/near.png", "near");
        fs::create_directories(in_tree(root + "Song"));
        fs::create_symlink("../near", in_tree(root + "Song/link"));
        Lines items;
        for (int i = 0; i < 8; ++i) {
            auto& name = any_of(picture_names);
            auto file = any_of(picture_folders) + name;
            pictures[file] = "picture " + std::to_string(i);
            tree.write(root + file, pictures[file]);
            if (m_random() % 3 == 0 && file.starts_with("Song/"))
                items.push_back(name);
        }
        m_pages.clear();
        for (std::string name : { "one.html", "two.html", "three.html" }) {
            auto folder = any_of(page_folders);
            bool has_base = folder != "Song/" && folder != "shared/" && m_random() % 3 == 0;
            auto begin = fs::path(folder + (has_base ? "../" : "")).lexically_normal();
            Page page { "<title>" + name + "</title>" + (has_base ? "<BASE href='../'>" : ""), {} };
            for (auto& [file, contents] : pictures)
                if (m_random() % 3 == 0 && (!folder.starts_with("shared/") || file.starts_with("shared/"))) {
                    auto way = fs::path(file).lexically_relative(begin).string();
                    page.text += picture(way);
                    page.pictures[(has_base ? "../" : "") + way] = contents;
                }
            tree.write(root + folder + name, page.text);
            items.push_back((folder.starts_with("shared/") ? "~" : "") + name);
            m_pages.push_back(std::move(page));
        }
        path_build(tree.path(root + "shared"), true);
        return open(R"("autoorganize": 0, )" + contents_of(items), root + "Song");
    }

    void expect_all_found(const std::string& root)
    {
        for (auto& page : m_pages) {
            int count = 0;
            for (auto& entry : fs::recursive_directory_iterator(in_tree(root))) {
                auto file = entry.path().lexically_relative(tree.name);
                if (!entry.is_regular_file() || file.string().find("/_DeletedItems/") != std::string::npos
                    || tree.read(file) != page.text)
                    continue;
                ++count;
                for (auto& [way, contents] : page.pictures) {
                    auto picture = (file.parent_path() / way).lexically_normal();
                    EXPECT_TRUE(fs::exists(in_tree(picture)) && tree.read(picture) == contents)
                        << file << " misses " << way << ": " << page.text;
                }
            }
            EXPECT_GT(count, 0) << page.text;
        }
    }

private:
    std::mt19937 m_random { unsigned(m_seed) };
    std::vector<Page> m_pages;
};

// They may be private.
TEST_F(ProjectWebPages, BringNoOtherFilesFromAroundTheirFolder)
{
    tree.write(
        "shared/deep/page.html", "<img src=../x.png><a href=../key.txt><a href=../.hidden><a href=near.txt><a href=%2Essh/key>");
    for (std::string name : { "x.png", "key.txt", ".hidden", "deep/near.txt", "deep/.ssh/key" })
        tree.write("shared/" + name, name);
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "~page.html" }));
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    for (std::string name : { "x.png", "deep/near.txt" })
        EXPECT_TRUE(fs::exists(in_tree("Song/data/page/" + name))) << name;
    for (std::string name : { "key.txt", ".hidden", "deep/.ssh/key" })
        EXPECT_FALSE(fs::exists(in_tree("Song/data/page/" + name))) << name;
}

// Each leads to all others. Without care for that this takes hours.
TEST_F(ProjectWebPages, AreReadOnceEach)
{
    constexpr int count = 100;
    std::string links = "<script src=../all.js></script><img src=own.png>";
    for (int i = 0; i < count; ++i)
        links += "<a href=../" + std::to_string(i) + "/page" + std::to_string(i) + ".html>";
    for (int i = 0; i < count; ++i) {
        tree.write("Song/site/" + std::to_string(i) + "/page" + std::to_string(i) + ".html", links);
        tree.write("Song/site/" + std::to_string(i) + "/own.png", std::to_string(i));
        tree.write("Song/site/" + std::to_string(i) + "/by script.png", std::to_string(i));
    }
    tree.write("Song/site/all.js", "show('by script.png')");
    auto* x = open(R"("autoorganize": 0, )" + contents_of({ "page7.html" }));
    auto begin = std::clock();      // others may keep the machine busy
    x->organize(Organizing::ANY_FILE);
    EXPECT_TRUE(x->consolidate(Consolidation::LOCAL));
    EXPECT_LT(std::clock() - begin, 30 * CLOCKS_PER_SEC);
    for (int i = 0; i < count; ++i)
        for (std::string picture : { "/own.png", "/by script.png" })
            EXPECT_TRUE(fs::exists(in_tree("Song/site/" + std::to_string(i) + picture))) << i << picture;
}

TEST_F(ProjectWebPages, FindTheirPictures)
{
    for (int round = 0; round < 20 && !HasFailure(); ++round) {
        auto root = std::to_string(round) + '/';
        auto* x = open_any_project(root);
        ASSERT_TRUE(x);
        expect_all_found(root);
        for (int i = 0; i < 3 && !HasFailure(); ++i) {
            auto& step = any_of(steps);
            SCOPED_TRACE(step + " in " + root + " with seed " + std::to_string(m_seed));
            if (step == "organize")
                x->organize(Organizing::ANY_FILE);
            else
                x->consolidate(step == "consolidate" ? Consolidation::LOCAL : Consolidation::GLOBAL);
            expect_all_found(root);
        }
        path_searchlist_remove(tree.path(root + "shared"), true);
        object_free(x);
        fs::remove_all(in_tree(root));
    }
}

}
