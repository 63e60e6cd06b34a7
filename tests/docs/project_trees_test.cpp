// Whatever lies in a project's folder, and whatever tidies it: each name that the project needs stands for the same bytes
// afterwards, nothing is lost, and what isn't the project's stays as it is.
#include <algorithm>
#include <filesystem>
#include <map>
#include <random>
#include <set>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "docs/project_files/consolidation.h"
#include "docs/project_files/own_folders.h"
#include "docs/project_fixture.h"
#include "docs/projects/answering.h"
#include "docs/projects/archives.h"
#include "docs/projects/organizing.h"
#include "docs/projects/project.h"
#include "files/hooks.h"
#include "files/paths/names.h"

namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;      // contents by name

const Lines names { "main.kivpat", "second.kivpat", "take.wav", "Take.wav", "cover.png", "notes.txt", "list.json", "page.html",
    "README" };
const Lines folders { "", "patchers/", "media/", "data/", "backup/", "old/deep/", "web/", "Inner/", "Inner/media/" };
const Lines wanted { "main.kivpat", "second.kivpat", "take.wav", "Take.wav", "cover.png", "notes.txt", "list.json", "page.html",
    "README", "second", "web/take.wav", "Inner/main.kivpat" };                    // by patchers, and by the texts that they read
const Lines read_folders { "backup", "old/deep", "old", "media", "linked" };      // whole, by patchers
const Lines steps { "organize items", "organize any file", "consolidate", "deconsolidate", "snapshot" };

// Two names that differ in case only, or one without a suffix, are met in projects alone.
bool is_usual(const std::string& name) { return name != "Take.wav" && name != "README"; }

std::string archive_name;

class ProjectTrees : public ProjectTest, public testing::WithParamInterface<int> {
protected:
    const int m_seed = seed() == 1 ? GetParam() : seed();

    ProjectTrees()
    {
        start_core();
        m_dialog = std::exchange(file_hooks.ask_for_file, [](const FileQuestion&, std::string& choice) {
            choice = archive_name;
            return true;
        });
        m_usual_data_folder = std::getenv("XDG_DATA_HOME") ? std::getenv("XDG_DATA_HOME") : "";
        setenv("XDG_DATA_HOME", in_tree("data").c_str(), 1);
    }
    ~ProjectTrees() override
    {
        file_hooks.ask_for_file = m_dialog;
        setenv("XDG_DATA_HOME", m_usual_data_folder.c_str(), 1);
    }

    bool chance(int percent) { return int(m_random() % 100) < percent; }
    const std::string& any_of(const Lines& lines) { return lines[m_random() % lines.size()]; }

    // A link's slashes part the words of its message.
    static std::string in_link(std::string name)
    {
        if (auto slash = name.find('/'); slash != name.npos)
            name.replace(slash, 1, "%252F");
        return name;
    }

    std::string any_contents(const std::string& name)
    {
        auto mark = chance(20) ? "same" : std::to_string(++m_mark);
        if (name.ends_with(".kivpat"))
            return patcher_needing({},
                { "mark " + mark, "read " + any_of(wanted), "read " + any_of(wanted),
                    chance(15) ? "readfolder " + any_of(read_folders) : "nothing" });
        if (name.ends_with(".html"))
            return "<img src=cover.png> " + mark
                + (chance(50) ? "<a href=\"kivmessage:read/" + in_link(any_of(wanted)) + "\">" : "");
        if (name.ends_with(".json"))
            return R"({"mark": ")" + mark + R"(", "sounds": ["read )" + any_of(wanted) + "\"]}";
        return name.ends_with(".txt") && chance(50) ? "1 \"read " + any_of(wanted) + "\"; " + mark : mark;
    }

    // Global, or pinned to a folder, or neither.
    std::string any_item()
    {
        if (chance(20))
            return "{}";
        auto pin = R"(, "singleton": {"projectrelativepath": "./)" + any_of(folders) + "\"}";
        return "{\"local\": 1" + (chance(20) ? pin : "") + '}';
    }

    void write_any_files(const std::string& folder)
    {
        for (auto& name : names)
            if (chance(5) && is_usual(name)) {
                fs::create_directories(in_tree(folder));
                fs::create_symlink(in_tree("library/" + name), in_tree(folder + name));
            } else if (chance(25)) {
                tree.write(folder + name, any_contents(name));
            }
    }

    t_project* open_any_project(const std::string& folder)
    {
        for (auto& inner : folders)
            write_any_files(folder + inner);
        if (chance(70))
            tree.write(folder + "Inner/Inner.kivproj", "{}");
        if (chance(20))
            fs::create_directory_symlink(in_tree("library"), in_tree(folder + "linked"));
        if (chance(30))
            tree.write(folder + "Other.kivproj", "{" + any_items(30) + "}");
        std::string search = chance(20) ? R"("searchpath": {"0": {"projectrelativepath": "../../library", "enabled": 1}}, )" : "";
        return open(search + any_items(60), folder.substr(0, folder.size() - 1));
    }

    std::string any_items(int percent)
    {
        std::string items;
        for (auto& name : names)
            if (chance(percent) && name != "Take.wav")
                items += (items.empty() ? "\"" : ", \"") + name + "\": " + any_item();
        return R"("contents": {"other": {)" + items + "}}";
    }

    // What each name stands for: for the project itself, for each of its patchers, and for those that stand in these, wherever they lie.
    // The keys tell who asks, as in "main.kivpat/second.kivpat/take.wav".
    Files meanings(t_project* x)
    {
        Files meanings;
        for (auto* item : x->items().all()) {
            std::string name = item->name->name;
            auto file = x->locate(item);
            EXPECT_EQ(found(x, name), file ? full_name_in(file->path, file->name).substr(tree.name.size() + 1) : "");
            if (file)
                add_meanings(x, nullptr, name_key(name), found(x, name), meanings);      // a copy has the name of its file
        }
        return meanings;
    }

    // Of another project in the same folder, too.
    Files all_meanings(t_project* x, const std::string& folder)
    {
        auto all = meanings(x);
        if (!fs::exists(in_tree(folder + "Other.kivproj")))
            return all;
        project_endanswers(x);
        auto* other = project_new(gensym("Other"), x->path(), ProjectUse::COPY);
        for (auto& [key, bytes] : meanings(other))
            all["Other: " + key] = bytes;
        object_free(other);
        project_beginanswers(x);
        return all;
    }

    void add_meanings(t_project* x, t_jpatcher* around, const std::string& key, const std::string& file, Files& meanings)
    {
        auto& text = meanings[key] = tree.read(file);
        if (auto picture = file.substr(0, file.rfind('/')) + "/cover.png";
            file.ends_with(".html") && fs::exists(in_tree(picture)))
            meanings[key + "/cover.png"] = tree.read(picture);
        if (std::ranges::count(key, '/') >= 3)
            return;
        bool is_patcher = file.ends_with(".kivpat");
        if (!is_patcher && around)      // whoever reads a text looks for what it names
            return add_named(x, around, key, text, meanings);
        auto* patcher = t_jpatcher::create({});
        patcher->vol = is_patcher ? tree.path(file.substr(0, file.rfind('/'))) : x->path();
        if (around)
            object_obex_store(patcher, sym::hash_P, around);
        else
            jpatcher_setproject(patcher, x);
        add_named(x, patcher, key, text, meanings);
        object_obex_store(patcher, sym::hash_P, nullptr);
        object_free(patcher);
    }

    void add_named(t_project* x, t_jpatcher* patcher, const std::string& key, const std::string text, Files& meanings)
    {
        for (auto& name : wanted)
            if (text.find("read " + name + '"') != text.npos || text.find("read/" + in_link(name) + '"') != text.npos)
                if (auto named = found(patcher, name, name == "second" ? Types(patcher_types) : Types()); !named.empty())
                    add_meanings(x, patcher, key + '/' + name, named, meanings);
        for (auto& name : read_folders)
            if (auto folder = full_name_in(x->path(), name);
                text.find("readfolder " + name + '"') != text.npos && is_folder(folder))
                for (auto& entry : fs::directory_iterator(folder))
                    if (auto file = entry.path().lexically_relative(tree.name).string(); entry.is_regular_file())
                        meanings[key + "/files of " + name + '/' + entry.path().filename().string()] = tree.read(file);
    }

    void expect_same_meanings(const Files& before, const Files& after)
    {
        auto mark = [](const std::string& bytes) {
            size_t start = bytes.find("mark ");
            return start == bytes.npos ? bytes : bytes.substr(start, bytes.find('"', start) - start);
        };
        for (auto& [key, bytes] : before)
            EXPECT_TRUE(after.contains(key) && after.at(key) == bytes)
                << key << " was " << mark(bytes) << " and is " << (after.contains(key) ? mark(after.at(key)) : "lost");
    }

    Files all_files(const std::string& folder)
    {
        Files files;
        for (auto& entry : fs::recursive_directory_iterator(in_tree(folder)))
            if (auto name = entry.path().lexically_relative(tree.name).string(); !entry.is_directory() && fs::exists(entry))
                files[name] = tree.read(name);
        return files;
    }

    void take(const std::string& step, t_project* x, const std::string& folder)
    {
        if (step == "consolidate" || step == "deconsolidate")
            x->consolidate(step == "consolidate" ? Consolidation::LOCAL : Consolidation::GLOBAL);
        else if (step != "snapshot")
            x->organize(step == "organize items" ? Organizing::ITEMS : Organizing::ANY_FILE);
        else
            take_snapshot(x, folder);
        settle();
        for (auto& line : posted())
            EXPECT_EQ(line.find("might stand for other files"), line.npos) << line;
    }

    // As an external disk. Not from projects without a link there: nothing tells them that it will be back.
    bool take_library_away(const std::string& folder)
    {
        fs::rename(in_tree("library"), in_tree("away"));
        if (!lost_link_in(in_tree(folder.substr(0, folder.size() - 1))).empty())
            return true;
        fs::rename(in_tree("away"), in_tree("library"));
        return false;
    }

    void bring_library_back(t_project* x)
    {
        fs::rename(in_tree("away"), in_tree("library"));
        x->locate_all();
    }

    void take_snapshot(t_project* x, const std::string& folder)
    {
        auto before = meanings(x);
        archive_name = in_tree("archives/" + folder.substr(0, folder.find('/')) + ".kivzip");
        t_atom unread;
        object_method_typed(x, gensym("snapshot"), 0, nullptr, &unread);
        if (!fs::exists(archive_name)) {      // when two files that stay need one place, or when there is nothing in the project
            EXPECT_TRUE(before.empty() || posted().back() == "Song: could not create project snapshot");
            return;
        }
        auto* unpacked = project_openzip(archive_name.c_str(), 0);
        ASSERT_TRUE(unpacked);
        expect_same_meanings(before, meanings(unpacked));
        object_free(unpacked);
        fs::remove(archive_name);
    }

    void expect_nothing_lost(const Files& before, const Files& after, const std::string& folder)
    {
        std::set<std::string> contents;
        for (auto& [name, bytes] : after)
            contents.insert(bytes);
        bool has_inner = after.contains(folder + "Inner/Inner.kivproj");
        for (auto& [name, bytes] : before) {
            EXPECT_TRUE(contents.contains(bytes)) << name << " is lost";
            bool is_projects = name.starts_with(folder) && !(has_inner && name.starts_with(folder + "Inner/"));
            EXPECT_TRUE(is_projects || (after.contains(name) && after.at(name) == bytes)) << name << " isn't the project's";
        }
    }

private:
    std::mt19937 m_random { unsigned(m_seed) };
    int m_mark = 0;
    decltype(file_hooks.ask_for_file) m_dialog;
    std::string m_usual_data_folder;
};

// Other folders come with other seeds: build/tests --gtest_filter=ProjectTrees.*/0 --gtest_shuffle --gtest_random_seed=1 --gtest_repeat=30
TEST_P(ProjectTrees, KeepStandingForTheSameFiles)
{
    fs::create_directories(in_tree("archives"));
    for (auto& name : names)
        for (std::string folder : { "library/", "shared/" })
            if (is_usual(name) && (folder == "library/" || chance(50)))
                tree.write(folder + name, any_contents(name));
    for (int round = 0; round < 30 && !HasFailure(); ++round) {
        auto folder = std::to_string(round) + "/Song/";
        auto* x = open_any_project(folder);
        ASSERT_TRUE(x);
        for (int i = 0; i < 4 && !HasFailure(); ++i) {
            auto& step = any_of(steps);
            SCOPED_TRACE(step + " of " + folder + " with seed " + std::to_string(m_seed));
            auto files = all_files(""), before = all_meanings(x, folder);
            bool is_away = step != "snapshot" && chance(15) && take_library_away(folder);
            take(step, x, folder);
            if (is_away)
                bring_library_back(x);
            expect_same_meanings(before, all_meanings(x, folder));
            expect_nothing_lost(files, all_files(""), folder);
        }
        object_free(x);
        fs::remove_all(in_tree(std::to_string(round)));
    }
}

// With these seeds, a folder once stayed untidied though the rest of it could be.
INSTANTIATE_TEST_SUITE_P(, ProjectTrees, testing::Values(1, 42, 106, 149, 70044));

}
