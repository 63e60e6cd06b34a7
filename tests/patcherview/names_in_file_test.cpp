// The parameters of an abstraction have the names that its author gave them, in its own file. What the document around it calls them is
// that one's alone.
#include <gtest/gtest.h>
#include <kiv/loader.h>
#include <kiv/scheduler.h>

#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "files/markup/json.h"
#include "graphics/drawing/display.h"
#include "params/hub/hub.h"
#include "params/window/cells.h"
#include "patcher/box/box.h"
#include "patcher/document/references.h"
#include "patcherview/editing/controller.h"
#include "support/file_tree.h"
#include "support/support.h"

namespace {

class NamesInFile : public testing::Test {
protected:
    NamesInFile()
    {
        start_core();
        display_init();
        files.write("beat.kivpat", R"({"patcher": {"fileversion": 1, "locked": 0, "boxes": [
            {"box": {"kivclass": "slider", "id": "level", "varname": "gain", "parameter_enable": 1,
                "saved_attribute_attributes": {"valueof": {"parameter_longname": "Volume", "parameter_shortname": "Vol"}}}},
            {"box": {"kivclass": "slider", "id": "plain", "varname": "Tone", "parameter_enable": 1}},
            {"box": {"kivclass": "slider", "id": "given", "varname": "pitch", "parameter_enable": 1,
                "saved_attribute_attributes": {"valueof": {"parameter_longname": "#1 Pitch"}}}}], "lines": []}})");
        files.write("band.kivpat", R"({"patcher": {"fileversion": 1, "locked": 0, "boxes": [
            {"box": {"kivclass": "newobj", "id": "inner", "text": "beat snare"}}], "lines": [],
            "parameters": {"inner::level": ["Loudness", "Loud", 3]}}})");
        files.write("song.kivpat", R"({"patcher": {"fileversion": 1, "locked": 0, "boxes": [
            {"box": {"kivclass": "newobj", "id": "a", "text": "beat kick"}},
            {"box": {"kivclass": "newobj", "id": "b", "text": "beat kick"}},
            {"box": {"kivclass": "newobj", "id": "band", "text": "band"}},
            {"box": {"kivclass": "bpatcher", "id": "panel", "name": "beat.kivpat", "args": ["kick"]}}], "lines": []}})");
        song = open("song.kivpat");
    }
    ~NamesInFile()
    {
        object_free(song);
        path_setdefault(0);
    }

    t_jpatcher* open(const char* name)
    {
        auto* p = static_cast<t_jpatcher*>(fileload(name, files.path("")));
        milf_idle();
        return p;
    }
    t_jpatcher* inside(const char* id) const { return static_cast<t_jpatcher*>(song->box_by_id(gensym(id))->object); }
    static t_param_object* parameter(t_jpatcher* p, const char* id) { return parameter_of(object_of(p->box_by_id(gensym(id)))); }

    // What the song calls it.
    static std::string called(t_jpatcher* p, const char* id = "level")
    {
        auto* x = parameter(p, id);
        return std::string(x->longname.load()->name) + '/' + x->shortname.load()->name + '/' + std::to_string(x->order);
    }
    // As its author keeps it.
    static std::string as_file(t_jpatcher* p)
    {
        WritingForEditor writing;
        auto* d = dictionary_new();
        p->write(d);
        auto* writer = jsonwriter_new();
        jsonwriter_writedictionary(writer, d);
        std::string text = writer->text.c_str();
        object_free(writer);
        object_free(d);
        return text;
    }
    static bool has(const std::string& text, const char* part) { return text.find(part) != text.npos; }

    template<class... Atoms> static void edit(t_jpatcher* p, const char* message, Atoms... words)
    {
        auto atoms = atoms_of(words...);
        object_method_typed(controller_of(p), gensym(message), int32_t(atoms.size()), atoms.data(), nullptr);
        milf_idle();
    }
    static void undo(t_jpatcher* p)
    {
        EXPECT_EQ(controller_of(p)->undo(), 0);
        milf_idle();
    }
    // In the parameters window.
    static void name(t_param_object* p, const char* column, t_atom value)
    {
        set_cell(p, gensym(column), { &value, 1 });
        milf_idle();
    }

    FileTree files;
    t_jpatcher* song;
};

TEST_F(NamesInFile, AreWhatItsAuthorGave)
{
    for (auto* id : { "a", "b", "panel" }) {
        SCOPED_TRACE(id);
        auto text = as_file(inside(id));
        for (auto* given : { R"("parameter_longname" : "Volume")", R"("parameter_shortname" : "Vol")", R"("#1 Pitch")" })
            EXPECT_TRUE(has(text, given)) << text;
        EXPECT_FALSE(has(text, "[1]") || has(text, "[2]") || has(text, "[3]") || has(text, "kick")) << text;
    }
    // It names those in its own abstractions, and itself, once it is open alone.
    EXPECT_TRUE(has(as_file(inside("band")), "Loudness"));
    auto* itself = open("band.kivpat");
    EXPECT_EQ(called(static_cast<t_jpatcher*>(itself->box_by_id(gensym("inner"))->object)), "Loudness/Loud/3");
    object_free(itself);
}

TEST_F(NamesInFile, StayWhenTheSongHasOthers)
{
    auto in_file = as_file(inside("a"));
    auto* level = parameter(inside("a"), "level");
    object_attr_setlong(level, gensym("parameter_linknames"), 1);
    auto linked = as_file(inside("a"));
    name(level, "parameter_longname", as_atom(gensym("Bass")));
    name(level, "parameter_shortname", as_atom(gensym("B")));
    name(level, "parameter_order", as_atom(7));
    EXPECT_FALSE(is_cell_enabled(level, gensym("parameter_invisible")));      // the file decides about the rest
    EXPECT_EQ(called(inside("a")), "Bass/B/7");
    EXPECT_EQ(as_file(inside("a")), linked);      // also the scripting name
    object_attr_setlong(level, gensym("parameter_linknames"), 0);

    edit(song, "removeobjects", gensym("a"));
    undo(song);
    EXPECT_EQ(called(inside("a")), "Bass/B/7");
    EXPECT_EQ(as_file(inside("a")), in_file);

    edit(inside("a"), "removeobjects", gensym("level"));
    undo(inside("a"));
    EXPECT_EQ(called(inside("a")), "Bass/B/7");
    EXPECT_EQ(as_file(inside("a")), in_file);

    edit(song, "removeobjects", gensym("a"));      // once it differs from its file
    undo(song);
    EXPECT_EQ(called(inside("a")), "Bass/B/7");
    EXPECT_EQ(as_file(inside("a")), in_file);

    files.write("song.kivpat", R"({"patcher": )" + as_file(song) + "}");
    object_free(song);
    song = open("song.kivpat");
    EXPECT_EQ(called(inside("a")), "Bass/B/7");
    EXPECT_EQ(as_file(inside("a")), in_file);
}

// Whoever opens the abstraction from its box, and names a parameter there, names it for all documents.
TEST_F(NamesInFile, AreChangedByTheirAuthor)
{
    auto* b = inside("b");
    auto in_file = as_file(b), called_before = called(b);
    for (auto* name : { "Level", "Tone" }) {      // the second is taken here
        edit(b, "setattr", gensym("_parameter_longname"), 1, gensym(name), gensym("level"));
        EXPECT_TRUE(has(as_file(b), (R"("parameter_longname" : ")" + std::string(name) + '"').c_str())) << as_file(b);
        undo(b);
        EXPECT_EQ(called(b), called_before);
        EXPECT_EQ(as_file(b), in_file);
    }
    edit(b, "duplicate", gensym("level"), gensym("given"));
    for (auto* own : { R"("Volume")", R"("Volume[1]")", R"("#1 Pitch")", R"("#1 Pitch[1]")" })
        EXPECT_TRUE(has(as_file(b), own)) << own << as_file(b);
    undo(b);
    EXPECT_EQ(as_file(b), in_file);
}

// A panel that the song holds itself has the song's names.
TEST_F(NamesInFile, AreTheSongsWhereItHoldsThePanel)
{
    name(parameter(inside("panel"), "level"), "parameter_longname", as_atom(gensym("Bass")));
    edit(song, "setattr", gensym("embed"), 1, 1, gensym("panel"));
    edit(song, "duplicate", gensym("panel"));
    EXPECT_TRUE(has(as_file(song), R"("parameter_longname" : "Bass")")) << as_file(song);
    EXPECT_TRUE(has(as_file(song), "Bass[1]"));
}

}
