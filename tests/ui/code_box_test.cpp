// The code box and the graphics test box in a view.
#include <kiv/convenience.h>
#include <kiv/string.h>

#include <fstream>

#include "files/paths/places.h"
#include "support/hand.h"
#include "support/viewed_patcher.h"
#include "system/events/main_queue.h"
#include "ui/editor/code_box_component.h"

namespace {

using CodeBoxes = ViewedPatcher;
using GraphicsTester = ViewedPatcher;

CodeBoxComponent& shown(t_patcherview* view, t_jbox* box)
{
    return dynamic_cast<CodeBoxComponent&>(*view->canvas->getComponentForObject(box)->containedComponent());
}

std::string saved_code(t_jpatcher* p)
{
    auto* d = dictionary_of(p, p->boxes());
    t_dictionary* box = nullptr;
    const char* code = "none";
    dictionary_getdictionary(reinterpret_cast<t_dictionary*>(entry_atoms(d, sym::boxes)[0].o), sym::box, &box);
    dictionary_getstring(box, gensym("code"), &code);
    std::string result = code;
    object_free(d);
    return result;
}

TEST_F(CodeBoxes, WhatIsTypedOutlivesTheLastViewAndErrorsReachLaterViews)
{
    auto* box = add_box("@kivclass codebox");
    EXPECT_EQ(saved_code(patcher), "none");
    auto* view = add_view(sym::empty);
    shown(view, box).record.editor().insertAsTyped("out = 1;");
    object_free(view);
    EXPECT_EQ(saved_code(patcher), "out = 1;");

    auto* error = dictionary_fromtext("@line 1 @msg wrong");
    object_method_obj(box, gensym("seterror"), error, nullptr);
    object_free(error);
    auto *first = add_view(sym::empty), *second = add_view(sym::empty);
    EXPECT_EQ(shown(second, box).record.text(), "out = 1;");
    EXPECT_EQ(shown(second, box).record.component().annotationCount(), 1u);
    shown(first, box).record.editor().insertAsTyped("a");
    shown(second, box).record.editor().insertAsTyped("b");
    EXPECT_EQ(saved_code(patcher), "aout = 1;");

    auto* text = string_new("new");
    object_method(box, gensym("setcode"), text);
    object_free(text);
    EXPECT_EQ(shown(second, box).record.text(), "new");
    object_free(box);
    EXPECT_EQ(posted(), std::vector<std::string> {});
}

TEST_F(CodeBoxes, TheDocumentsTextIsTheFirstAndTypingChangesTheDocument)
{
    auto* inner = static_cast<t_jpatcher*>(static_cast<t_jbox*>(newobject_fromboxtext("p inner", patcher))->object);
    auto* box = static_cast<t_jbox*>(newobject_sprintf(inner, "@kivclass codebox @code abc"));
    auto atoms = atoms_of(static_cast<t_object*>(inner), sym::empty);
    auto* view = as_view(object_new_typed(sym::nobox, sym::patcherview, 2, atoms.data()));
    auto& editor = shown(view, box).record.editor();
    editor.undo();
    EXPECT_EQ(shown(view, box).record.text(), "abc");
    EXPECT_FALSE(object_attr_getchar(patcher, sym::dirty));
    editor.insertAsTyped("x");
    EXPECT_TRUE(object_attr_getchar(patcher, sym::dirty));
    editor.undo();
    EXPECT_EQ(shown(view, box).record.text(), "abc");
}

TEST_F(CodeBoxes, TheEditorFollowsZoomAndMarginAndShowsHighlights)
{
    auto* box = add_box("@kivclass codebox @code abcdef");
    auto* view = add_view(sym::empty);
    auto& c = shown(view, box);
    view->canvas->setZoom(2);
    EXPECT_EQ(c.record.component().getBounds(), c.getLocalBounds().reduced(8, 32));

    auto middle_of_second_letter = c.record.editor().getCharacterBounds({ c.record.document(), 1 }).getTopLeft().translated(1, 1);
    auto color = [&] {
        auto picture = c.record.editor().createComponentSnapshot(c.record.editor().getLocalBounds());
        return picture.getPixelAt(middle_of_second_letter.x, middle_of_second_letter.y);
    };
    auto plain = color();
    object_method_parse(box, gensym("highlight_range"), "-5 -5 2000000000 2000000000", nullptr);
    EXPECT_NE(color(), plain);
    object_method(box, gensym("clear_highlights"));
    EXPECT_EQ(color(), plain);

    object_attr_setlong(box, gensym("margin"), -9);
    object_attr_setlong(box, gensym("insidebar"), 5);
    EXPECT_EQ(object_attr_getlong(box, gensym("insidebar")), 1);
    sched_servicequeue();
    EXPECT_EQ(c.record.component().getBounds(), c.getLocalBounds());
}

struct Compiler : kiv::Object {
    void compile() { ++count; }
    int count = 0;
};

TEST_F(CodeBoxes, TheButtonAndTheKeyCompile)
{
    kiv::Class<Compiler>("test_compiler", sym::nobox).raw<&Compiler::compile>("compile");
    auto* compiler = kiv::make<Compiler>();
    auto* box = add_box("@kivclass codebox");
    object_attr_setlong(patcher, sym::locked, 1);
    auto* view = add_view(sym::empty);
    object_method(box, gensym("setcompiletarget"), compiler);
    Hand hand(*view->canvas);
    hand.drag({ 15, 193 }, { 100, 193 });
    EXPECT_EQ(compiler->count, 0);
    hand.click({ 15, 193 });
    shown(view, box).record.editor().keyPressed({ juce::KeyPress::returnKey, juce::ModifierKeys::ctrlModifier, 0 });
    EXPECT_EQ(compiler->count, 2);
    object_free(compiler);
}

TEST_F(GraphicsTester, PaintsWhatItsMessagesBuild)
{
    auto* box = add_box("@kivclass jgraphics_tester");
    auto* view = add_view(sym::empty);
    auto color_at = [&](int x, int y) {
        sched_servicequeue();
        view->canvas->boxChanged(sym::redraw, box);
        return view->canvas->paintToImage({ 0, 0, 128, 128 }).getPixelAt(x, y).getARGB();
    };
    auto send = [&](const char* selector, const char* words) { object_method_parse(box, gensym(selector), words, nullptr); };
    auto blank = color_at(100, 10);
    struct Step {
        const char *selector, *words;
        uint32_t color;
    };
    for (auto step : { Step { "setpattern", "1. 0. 0.", 0xffff0000 }, { "setpattern", "1 0 0", blank },
             { "setpattern", "linear 0 0 50 0", blank }, { "addcolorstop", "0 1 0 0", blank },
             { "addcolorstop", "1 0 0 1", 0xff0000ff }, { "int", "18", 0xffff0000 }, { "int", "30", 0xffff0000 },
             { "paintmeth", "other", 0xff0000ff }, { "translate", "110 0", 0xffff0000 }, { "identity", "", 0xff0000ff },
             { "clearcolorstops", "", blank } }) {
        send(step.selector, step.words);
        EXPECT_EQ(color_at(100, 10), step.color) << step.selector << ' ' << step.words;
    }

    send("int", "8");
    EXPECT_NE(color_at(64, 64), blank);
    auto file = private_folder() + "/green.SVG";
    std::ofstream(file) << R"(<svg width="10" height="10"><rect width="10" height="10" fill="#00ff00"/></svg>)";
    object_method_sym(box, sym::read, gensym(file.c_str()), nullptr);
    EXPECT_EQ(color_at(100, 10), 0xff00ff00);
    EXPECT_EQ(posted(), std::vector<std::string> {});
}

}
