// What the user is asked before an edited patcher closes, and what he would lose without a word.
#include <gtest/gtest.h>
#include <kiv/loader.h>
#include <kiv/scheduler.h>

#include <string>

#include "app/services/to_shown.h"
#include "core/atoms/atom.h"
#include "core/base/post.h"
#include "graphics/drawing/display.h"
#include "patcher/box/box.h"
#include "patcher/model/project_link.h"
#include "patcher/model/unsaved.h"
#include "patcherview/editing/controller.h"
#include "patcherview/view/patcher_text.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "ui/editor/text_editor.h"

namespace {

class Unsaved : public testing::Test {
protected:
    Unsaved()
    {
        start_core();
        display_init();
        write_voice("1");
        files.write("song.kivpat", R"({"patcher": {"locked": 0, "boxes": [
            {"box": {"kivclass": "newobj", "id": "a", "text": "voice 1"}},
            {"box": {"kivclass": "newobj", "id": "b", "text": "voice 2"}},
            {"box": {"kivclass": "bpatcher", "id": "c", "name": "voice.kivpat"}}]}})");
        song = static_cast<t_jpatcher*>(fileload("song.kivpat", files.path("")));
    }
    ~Unsaved()
    {
        object_free(song);
        path_setdefault(0);
        EXPECT_EQ(posted(), std::vector<std::string> {});
    }

    void write_voice(const std::string& number)
    {
        files.write(
            "voice.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "newobj", "text": "int )" + number + R"("}}]}})");
    }
    t_jpatcher* inside(const char* id) const { return static_cast<t_jpatcher*>(song->box_by_id(gensym(id))->object); }
    static void edit(t_jpatcher* p)
    {
        newobject_fromboxtext("int", p);
        jpatcher_dirty_propagate(p);
    }
    template<class... Atoms> void edit(const char* message, Atoms... words)
    {
        auto atoms = atoms_of(words...);
        object_method_typed(controller_of(song), gensym(message), int32_t(atoms.size()), atoms.data(), nullptr);
        milf_idle();
    }

    void undo()
    {
        controller_of(song)->undo();
        milf_idle();
    }

    // Where nobody can answer it is written, and the patcher closes.
    static std::string question(t_jpatcher* p)
    {
        t_atom patcher = as_atom(static_cast<t_object*>(p));
        auto* view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, 1, &patcher));
        int16_t answer = 0;
        bool was_mirrored = is_console_mirrored.exchange(true);
        testing::internal::CaptureStderr();
        to_shown::okclose(view, "", &answer);
        auto asked = testing::internal::GetCapturedStderr();
        is_console_mirrored = was_mirrored;
        object_free(view);
        return asked;
    }

    FileTree files;
    t_jpatcher* song;
};

TEST_F(Unsaved, IsAlsoWhatSomebodyElseHasSavedOverTheFile)
{
    const std::string file = files.name + "/voice.kivpat", elsewhere = files.name + "/mine.kivpat";
    for (auto* id : { "a", "b", "c" })
        edit(inside(id));
    EXPECT_FALSE(has_changed_file(inside("a")) || has_changed_file(inside("b")));

    // The text of one is saved over the file of all.
    write_voice("2");
    text_saved_as(inside("a"), gensym(file.c_str()));
    EXPECT_FALSE(has_changed_file(inside("a")));
    jpatcher_followfile(inside("b"), "voice.kivpat", files.path(""));      // as when its project moves it
    EXPECT_TRUE(has_changed_file(inside("b")) && has_changed_file(inside("c")));
    for (auto* id : { "a", "b" }) {      // and those that come back, or get other arguments, are what they were
        edit("removeobjects", gensym(id));
        undo();
        EXPECT_EQ(has_changed_file(inside(id)), id[0] == 'b');
        edit("entertext", gensym(id), 0, gensym("voice 5"));
        EXPECT_EQ(has_changed_file(inside(id)), id[0] == 'b');
    }

    // Whoever saves elsewhere goes on there.
    files.write("mine.kivpat", "1");
    text_saved_as(inside("b"), gensym(elsewhere.c_str()));
    EXPECT_FALSE(has_changed_file(inside("b")));
    edit("removeobjects", gensym("b"));
    undo();
    EXPECT_EQ(inside("b")->savefilepath, gensym(elsewhere.c_str()));
    files.write("mine.kivpat", "2");
    EXPECT_TRUE(has_changed_file(inside("b")));

    // The question says so.
    auto asked = question(inside("b"));
    EXPECT_NE(asked.find("Close voice.kivpat and lose the changes in 3 boxes?"), asked.npos) << asked;
    EXPECT_NE(asked.find("Its file has changed since it was opened here: save the text under another name"), asked.npos) << asked;
    inside("b")->dirty = inside("c")->dirty = 0;
    asked = question(inside("a"));
    EXPECT_NE(asked.find("Close voice.kivpat and lose its changes?"), asked.npos) << asked;
    EXPECT_EQ(asked.find("Its file has changed"), asked.npos) << asked;

    EXPECT_FALSE(has_changed_file(song));
    files.write("song.kivpat", "by another program");
    EXPECT_TRUE(has_changed_file(song));
}

TEST_F(Unsaved, IsAlsoWhatSomebodyHasTypedIntoTheText)
{
    show_patcher_text(song);
    auto* text = all_texts()[0];
    auto save = [&] { EXPECT_EQ(text->saveto("mine.kivpat", files.path(""), 0), 0); };
    save();
    EXPECT_FALSE(has_changed_file(song));
    object_method(text, gensym("inserttext"), " ", gensym("utf-8"));
    save();
    EXPECT_TRUE(has_changed_file(song));
    text->record().document().undo();
    save();
    EXPECT_FALSE(has_changed_file(song));
    object_free(text);
}

}
