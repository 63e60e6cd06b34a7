// A home of the test's own, with a folder "shared" in the search path.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "docs/project_files/default_folders.h"
#include "docs/project_files/lookup.h"
#include "docs/project_window/window.h"
#include "docs/projects/project.h"
#include "files/io/file_watcher.h"
#include "files/paths/names.h"
#include "files/paths/places.h"
#include "files/search/search_path.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"
#include "support/project_files.h"
#include "support/support.h"
#include "system/events/event_context.h"
#include "system/events/main_queue.h"
#include "ui/windows/window_object.h"

using Lines = std::vector<std::string>;

class ProjectTest : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        tree.write("home/Documents/.there", "");
        tree.write("shared/.there", "");
        setenv("HOME", in_tree("home").c_str(), 1);
        project_getdevicesfolder(in_tree("home/Documents").c_str(), DefaultFolder::PROJECTS);
        path_build(tree.path("shared"), true);
        path_setdefault(path_application());
    }

    void TearDown() override
    {
        EXPECT_EQ(close_all_windows(nullptr), 0);
        project_shutdown();
        settle();
        path_searchlist_remove(tree.path("shared"), true);
        setenv("HOME", m_usual_home.c_str(), 1);
    }

    // Of a test with random folders: these are the same at each run, unless --gtest_random_seed asks for others.
    static int seed() { return GTEST_FLAG_GET(random_seed) == 0 ? 1 : testing::UnitTest::GetInstance()->random_seed(); }

    std::string in_tree(const std::string& name) const { return tree.name + '/' + name; }

    // Its window keeps it alive.
    t_project* open(const std::string& keys, const std::string& folder = "Song")
    {
        auto* x = open_project(tree, keys, folder);
        if (x)
            x->window().show();
        settle();
        return x;
    }

    // On a busy machine a pass calls only ten.
    static void settle()
    {
        for (int short_passes = 0; short_passes < 4; sched_servicequeue())
            short_passes = sched_idledequeue() ? short_passes + 1 : 0;
    }

    // Serves the file watchers until something has come about, or ten seconds have passed.
    template<class Condition> static bool is_noticed(Condition condition)
    {
        for (int i = 0; i < 1000 && !condition(); ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            filewatchers_service();
        }
        return condition();
    }

    // A patcher of the project whose file lies in this folder of the tree.
    t_jpatcher* patcher_in(t_project* x, const std::string& folder)
    {
        auto* p = t_jpatcher::create({});
        jpatcher_setproject(p, x);
        p->vol = tree.path(folder);
        return p;
    }

    // The file that a project, or a patcher, gets for a name, from the tree's folder on; empty when there is none.
    std::string found(void* x, const std::string& wanted, Types types = {})
    {
        EventContext context(EVENTCONTEXT_UNKNOWN, x);
        char name[name_size];
        t_pathid path = 0;
        put_name(name, wanted);
        return kiv::locate_file(name, &path, nullptr, types) == 0 ? full_name_in(path, name).substr(tree.name.size() + 1) : "";
    }

    // Each item as "category/name", with what is unusual about it.
    static Lines items(t_project* x)
    {
        Lines lines;
        for (auto* item : x->items().all())
            lines.push_back(std::string(item->category->folder_name) + '/' + item->name->name + (item->is_toplevel ? " top" : "")
                + (item->is_explicit ? "" : " implicit") + (item->is_local ? "" : " global")
                + (item->is_missing ? " missing" : "") + (item->has_scope_mismatch ? " mismatch" : ""));
        return lines;
    }

    FileTree tree;

private:
    std::string m_usual_home = home_folder();
};
