// Typing into boxes, and what completes it.
#include <kiv/eventcontext.h>
#include <kiv/path.h>
#include <kiv/textfield.h>
#include <kiv/uibox.h>

#include <array>
#include <cstdio>

#include "patcher/classes/class_catalog.h"
#include "patcher/classes/object_data.h"
#include "patcherview/components/text_field_component.h"
#include "patcherview/editing/clipboard.h"
#include "patcherview/typing/box_text_editor.h"
#include "patcherview/typing/completion_popup.h"
#include "support/edited_patcher.h"
#include "support/own_process.h"

namespace {

using juce::KeyPress;

// A field that takes no digits, turns "q" into "Q", and frees itself for "!".
struct Field : kiv::Box {
    static constexpr int32_t box_flags = JBOX_TEXTFIELD;
    void build(t_dictionary*) { textfield_edit_when_unlocked(textfield); }
    int32_t filter(void*, int32_t*, int32_t*, int32_t* classic)
    {
        if (*classic == '!')
            object_free(this);
        if (*classic == 'q')
            *classic = 'Q';
        return *classic < '0' || *classic > '9';
    }
    void count_command() { ++commands; }

    int commands = 0;      // those that changed its text
};

struct Tunable : kiv::Object {
    static Tunable* create(kiv::Optional<int32_t>)
    {
        if (auto* context = eventcontext_get())
            made_while = context->variant;
        return kiv::make<Tunable>();
    }
    static inline int32_t made_while = EVENTVARIANT_NONE;
    int32_t depth, speed;
};

template<int> struct Plain : kiv::Object {
    static Plain* create(kiv::Atoms) { return kiv::make<Plain>(); }
};

class Typing : public EditedPatcherTest {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::BoxClass<Field>("zz.field", JBOXCLASS_TEXT)
            .raw<&Field::filter>("keyfilter")
            .raw<&Field::count_command>("textchangedfrommenu");
        kiv::Class<Tunable>("zz.tunable").attribute<&Tunable::depth>("depth").attribute<&Tunable::speed>("speed");
        kiv::Class<Plain<0>>("zz.oboe");
        kiv::Class<Plain<1>>("zz.organ");
        kiv::Class<Plain<2>>("zz.organist");
    }

    t_jbox* edit(const std::string& what)
    {
        auto* b = box(what, 20, 20, 60, 22);
        object_method(view, sym::begineditbox, b);
        return b;
    }
    TextfieldTextEditor* editor() const { return canvas->editingBox() ? canvas->editingBox()->textField()->editor() : nullptr; }
    void key(int code, int modifiers = 0) { editor()->keyPressed(KeyPress(code, modifiers, 0)); }
    void type(const char* text)
    {
        for (auto c : juce::String::fromUTF8(text))
            editor()->keyPressed(c == '\n' ? KeyPress(KeyPress::returnKey) : KeyPress(int(c), 0, c));
    }
    // The editor's text, with its selection in brackets.
    std::string shown() const
    {
        auto text = editor()->getText();
        auto [start, end] = std::pair(editor()->getHighlightedRegion().getStart(), editor()->getHighlightedRegion().getEnd());
        return (start == end ? text : text.replaceSection(end, 0, "]").replaceSection(start, 0, "[")).toStdString();
    }
    std::string only_text() const { return patcher->box_count() == 1 ? box_text(patcher->first_box()) : "not one box"; }
};

TEST_F(Typing, AnEditIsOneStepAndKeepsTheCords)
{
    auto* above = box("newobj @text \"+ 1\"", 20, 100, 60, 22);
    auto* b = edit("newobj @text \"- 2\" @presentation 1 @presentation_rect 20 20 60 18");
    jpatcher_connectboxes(above, patcher, 0, b, 0, -1, 0);
    auto* id = b->id;
    type("\n");
    EXPECT_EQ(controller->undo_name(), nullptr);

    object_method(view, sym::begineditbox, b);
    EXPECT_EQ(object_attr_getobj(view, sym::editbox), b);
    EXPECT_EQ(shown(), "[- 2]");
    type("pack 100 200 300 400 500");
    EXPECT_GT(b->patching_rect.width, 100);
    EXPECT_LT(b->patching_rect.height, 30);
    type("\n");
    EXPECT_EQ(editor(), nullptr);
    EXPECT_EQ(canvas->selectedBoxes(), std::vector { b });
    EXPECT_EQ(object_classname(object_of(b)), sym::pack);
    EXPECT_EQ(b->presentation_rect.height, b->patching_rect.height);
    controller->undo();
    EXPECT_EQ(box_text(patcher->box_by_id(id)), "- 2");
    EXPECT_EQ(patcher->box_by_id(id)->patching_rect.width, 60);
    EXPECT_EQ(patcher->lines().size(), 1);
    EXPECT_EQ(controller->undo_name(), nullptr);
    controller->redo();
    b = patcher->box_by_id(id);
    EXPECT_EQ(box_text(b), "pack 100 200 300 400 500");

    for (double height : { 22, 200 }) {      // as the user wants it
        jbox_setrect(b, sym::presentation_rect, { 20, 20, 200, height });
        object_method(view, sym::begineditbox, b);
        type("pack 1\n");
        b = patcher->box_by_id(id);
        EXPECT_EQ(b->presentation_rect.height, height);
    }

    // What is typed first is too long there.
    b->presentation_rect = b->patching_rect;
    for (auto* text : { "pack 1", "pack 1", "pack 2" }) {
        object_method(view, sym::begineditbox, b);
        type((std::string(text) + " 3 4 5 6 7").c_str());
        for (int i = 0; i < 10; ++i)
            key(KeyPress::backspaceKey);
        type("\n");
        b = patcher->box_by_id(id);
        EXPECT_EQ(box_text(b), text);
        EXPECT_EQ(b->presentation_rect.height, b->patching_rect.height);
    }

    edit("newobj");
    type("zz.tunable\n");
    EXPECT_EQ(Tunable::made_while, EVENTVARIANT_ENTERTEXT);
}

TEST_F(Typing, AClassWithAFaceTakesTheObjectBoxesPlace)
{
    edit("newobj @text \"+ 1\"");
    type("zz.field\n");
    ASSERT_EQ(patcher->box_count(), 1);
    EXPECT_EQ(object_classname(patcher->first_box()), gensym("zz.field"));
    EXPECT_EQ(canvas->selectedBoxes(), std::vector { patcher->first_box() });
    controller->undo();
    EXPECT_EQ(only_text(), "+ 1");
}

// Whoever types means the class. What comes back may have meant a file that isn't there now.
TEST_F(Typing, ClassesCountInAnyLetters)
{
    auto* b = edit("newobj");
    for (auto* text : { "ZZ.Oboe", "ZZ.Obo", "ZZ.Oboe" }) {
        type((std::string(text) + '\n').c_str());
        EXPECT_EQ(posted().size(), b->bogus) << text;
        object_method(view, sym::begineditbox, b);
    }
    type("ZZ.Field\n");
    EXPECT_EQ(object_classname(patcher->first_box()), gensym("zz.field"));
    controller->undo();
    EXPECT_EQ(posted(), std::vector<std::string> { "ZZ.Oboe: no file of that name was found, so this is the class zz.oboe" });
    controller->redo();
    EXPECT_EQ(object_classname(patcher->first_box()), gensym("zz.field"));
    object_free(patcher->first_box());

    b = edit("newobj @text \"ZZ.Field 1\"");
    type("ZZ.Field 2\n");
    EXPECT_EQ(only_text(), "ZZ.Field 2");
    EXPECT_TRUE(b->bogus);
    EXPECT_EQ(posted().size(), 2);
}

TEST_F(Typing, ArgumentsOfThePatcherAreTypedAsNumberSigns)
{
    patcher->arguments = { as_atom(0), as_atom(7), as_atom(8) };
    auto* b = edit("newobj @text \"+ #1\"");
    EXPECT_EQ(shown(), "[+ #1]");
    type("+ #2\n");
    EXPECT_EQ(only_text(), "+ 8");
    object_method(view, sym::begineditbox, b);
    EXPECT_EQ(shown(), "[+ #2]");
    type("+ 3\n");
    object_method(view, sym::begineditbox, b);
    EXPECT_EQ(shown(), "[+ 3]");
}

TEST_F(Typing, TheBoxFiltersKeys)
{
    edit("zz.field");
    type("a1qé日");
    key(KeyPress::returnKey, juce::ModifierKeys::shiftModifier);
    EXPECT_EQ(shown(), "aQé日\n");
    type("!");
    EXPECT_EQ(patcher->box_count(), 0);
    EXPECT_EQ(editor(), nullptr);
}

TEST_F(Typing, CommandsMeanTheTextMeanwhile)
{
    auto* b = edit("zz.field @text \"größer als\"");
    auto can = [&](t_symbol* name) { return object_method(view, sym::updatecommand, name, nullptr) != 0; };
    EXPECT_FALSE(can(sym::undo) || can(sym::redo));
    object_method(view, sym::seteditboxhighlightedregion, 2, 3);
    EXPECT_EQ(shown(), "gr[öße]r als");
    command(sym::cut);
    EXPECT_TRUE(can(sym::undo) && !can(sym::redo));
    command(sym::undo);
    EXPECT_TRUE(!can(sym::undo) && can(sym::redo));
    command(sym::redo);
    EXPECT_EQ(clipboard_composed_text(), "öße");
    object_method(view, sym::seteditboxcaretposition, 100);
    command(sym::paste);
    object_method(view, sym::insertboxtext, b, "?");
    clipboard_settext(R"({"boxes": []})");
    command(sym::paste);
    EXPECT_STREQ(reinterpret_cast<const char*>(object_method(b->textfield, sym::getptr)), "grr alsöße?");
    EXPECT_EQ(static_cast<Field*>(b)->commands, 4);
    command(sym::dup);
    EXPECT_EQ(patcher->box_count(), 2);
}

TEST_F(Typing, CopiesAndUndoKeepTheFontOfAnOldDocument)
{
    patcher->fileversion = 0;
    auto* b = box("comment @text old @fontsize 9", 20, 20, 60, 22);
    double size = b->fontsize;
    canvas->selectOnly(*canvas->getComponentForObject(b));
    for (auto* name : { sym::dup, sym::copy, sym::paste, sym::selectall, sym::clr, sym::undo })
        command(name);
    ASSERT_EQ(patcher->box_count(), 3);
    for (auto* each : patcher->boxes())
        EXPECT_NEAR(each->fontsize, size, 0.001);
    EXPECT_EQ(patcher->fileversion, 0);
}

TEST_F(Typing, NamesAreCompleted)
{
    edit("newobj");
    type("zz.t");
    EXPECT_EQ(shown(), "zz.t[unable]");
    type("u");
    EXPECT_EQ(shown(), "zz.tu[nable]");
    key(KeyPress::backspaceKey);
    EXPECT_EQ(shown(), "zz.tu");
    key(KeyPress::downKey);
    EXPECT_EQ(shown(), "zz.tunable");
    key(KeyPress::downKey);
    EXPECT_EQ(shown(), "zz.tu");
    type("n 5 @SP");
    key(KeyPress::tabKey);
    EXPECT_EQ(shown(), "zz.tunable 5 @speed");

    command(sym::selectall);
    type("unab");      // in the middle of a name
    key(KeyPress::upKey);
    EXPECT_EQ(shown(), "zz.tunable");
    command(sym::selectall);
    command(sym::clr);
    EXPECT_FALSE(editor()->completion()->isVisible());
    type("t b b\n");
    EXPECT_EQ(only_text(), "t b b");
}

TEST_F(Typing, EachStepBackOverACompletedNameChangesTheText)
{
    edit("newobj");
    type("zz.tu");
    key(KeyPress::downKey);
    type(" 5");
    auto go_all_the_way = [&](t_symbol* way) {
        while (object_method(view, sym::updatecommand, way, nullptr)) {
            auto before = editor()->getText();
            command(way);
            ASSERT_NE(editor()->getText(), before);
        }
    };
    go_all_the_way(sym::undo);
    EXPECT_EQ(shown(), "");
    go_all_the_way(sym::redo);
    EXPECT_EQ(shown(), "zz.tunable 5");
}

TEST_F(Typing, EveryNameThatIsOfferedMakesABox)
{
    if (has_run_in_own_process())      // other tests add classes that need arguments
        return;
    edit("newobj");
    type("\n");
    size_t count = 0;
    for (char first = '!'; first <= '~'; ++first)
        for (auto* name : ClassCatalog::instance().beginning_with({ &first, 1 })) {
            if (name == gensym("s") || name == gensym("v"))
                continue;      // they need an argument, like "send" and "value", whose entries have one
            char file[2048];
            t_pathid folder = 0;
            std::snprintf(file, sizeof file, "%s", name->name);
            if (kiv::locate_file(file, &folder, nullptr, std::array { kiv::file_type("JSON") }) == 0)
                continue;      // a patcher makes a box, and may open windows
            SCOPED_TRACE(name->name);
            auto* d = dictionary_new();
            dictionary_appenddictionary(d, sym::box, objdata_boxforname(name));
            auto* made = static_cast<t_jbox*>(newobject_fromdictionary(patcher, d));
            object_free(d);
            ASSERT_TRUE(made);
            EXPECT_FALSE(std::string_view(object_classname(object_of(made))->name).ends_with("bogus"));
            object_free(made);
            ++count;
        }
    EXPECT_GT(count, 100u);
    posted();
}

TEST_F(Typing, NamesTypedBeforeAreOfferedFirst)
{
    auto offer_after = [&](const char* entered, const char* beginning) {
        edit("newobj");
        type(entered);
        edit("newobj");
        type(beginning);
        auto offer = shown();
        command(sym::selectall);
        command(sym::clr);
        type("\n");
        return offer;
    };
    EXPECT_EQ(offer_after("zz.oboe 1\n", "zz.o"), "zz.o[boe]");
    EXPECT_EQ(offer_after("zz.organist 1\n", "zz.o"), "zz.o[rganist]");
    EXPECT_EQ(offer_after("zz.organist 2\n", "zz.organ"), "zz.organ");      // a whole name is not made longer
}

}
