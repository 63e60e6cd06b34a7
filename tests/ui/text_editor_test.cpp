// The text editor's window.
#include <gtest/gtest.h>
#include <kiv/binbuf.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/dictobj.h>
#include <kiv/texteditor.h>
#include <kiv/window.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "objects/dict/dict.h"
#include "patcher/box/box.h"
#include "patcher/document/contents.h"
#include "patcher/model/patcher.h"
#include "support/file_tree.h"
#include "support/support.h"
#include "system/events/main_queue.h"
#include "ui/editor/text_editor.h"
#include "ui/editor/tokenisers.h"
#include "ui/input/text_clipboard.h"
#include "ui/windows/window_object.h"

namespace {

// The owner of the text that is edited. It records its messages and answers what the test wants.
struct Author : kiv::Object {
    static void set_up()
    {
        kiv::Class<Author>("testauthor", sym::nobox)
            .raw<&Author::closed_with>("edclose")
            .raw<&Author::save>("edsave")
            .raw<&Author::syntax>("getsyntax")
            .raw<&Author::ok_to_close>("okclose");
    }
    void closed_with(t_handle text, int32_t length, t_object*)
    {
        received += "closed " + std::string(text->data, size_t(length)) + ";";
    }
    int32_t save(t_handle text, int32_t, const char* name, int32_t)
    {
        received += "save " + std::string(text->data) + " as " + name + ";";
        return 1;
    }
    void syntax(t_symbol** answer, t_object*) { *answer = gensym(".lua"); }
    void ok_to_close(const char*, int16_t* answer) { *answer = int16_t(closing_answer); }

    std::string received;
    int closing_answer = 3;
};

class TextEditors : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        if (!kiv::class_of<Author>)
            Author::set_up();
    }
    void TearDown() override
    {
        for (auto* window : all_windows())
            if (is_object(window) && object_classname_compare(window->owner, sym::jed))
                object_free(window->owner);
    }

    t_jed* open(const std::string& name, const std::string& bytes)
    {
        files.write(name, bytes);
        int32_t count = jwind_getcount();
        jed_openfile(name.c_str(), files.path(""));
        return jwind_getcount() > count ? static_cast<t_jed*>(all_windows()[0]->owner) : nullptr;
    }
    static t_jed* edit(const char* text, t_object* owner = nullptr)
    {
        auto* x = static_cast<t_jed*>(jed_new(owner, 0));
        object_method(x, sym::settext, text, sym::utf_8);
        return x;
    }
    static void type(t_jed* x, const char* text)
    {
        for (; *text; ++text)
            x->editor().keyPressed(*text == '\n' ? juce::KeyPress(juce::KeyPress::returnKey)
                    : *text == '\t'              ? juce::KeyPress(juce::KeyPress::tabKey)
                                                 : juce::KeyPress(*text, {}, juce::juce_wchar(*text)));
    }
    static std::string text(t_jed* x) { return x->record().text().toStdString(); }
    static std::string selected(t_jed* x) { return x->editor().getTextInRange(x->editor().getHighlightedRegion()).toStdString(); }
    static void command(t_jed* x, const char* name)
    {
        t_atom answer;
        object_method_typed(x, gensym(name), 0, nullptr, &answer);
    }
    static bool is_dirty(t_jed* x) { return object_attr_getchar(x, sym::dirty); }

    FileTree files;
};

}

// The text of a dictionary is taken over also when the object goes whose editor it is: others may have the same dictionary.
TEST_F(TextEditors, OfADictionaryLoseNothingWithTheirBox)
{
    struct Case {
        const char *what, *typed;
        int32_t level;      // as it is then; 2 was set meanwhile
        size_t complaints;
    };
    for (auto& c :
        { Case { "changed", "{\"level\" : 5}", 5, 0 }, { "only opened", "", 2, 0 }, { "broken", "{\"level\" :", 2, 1 } }) {
        SCOPED_TRACE(c.what);
        auto atoms = atoms_of(gensym("edited.twice"));
        auto *one = static_cast<t_dict*>(object_new_typed(sym::box, gensym("dict"), 1, atoms.data())),
             *other = static_cast<t_dict*>(object_new_typed(sym::box, gensym("dict"), 1, atoms.data()));
        one->edit();
        ASSERT_TRUE(one->editor);
        auto* editor = static_cast<t_jed*>(one->editor);
        dictionary_appendlong(other->reference().get(), gensym("level"), 2);
        if (*c.typed) {
            command(editor, "selectall");
            type(editor, c.typed);
        }
        posted();
        object_free(one);
        EXPECT_FALSE(is_object(editor));
        int32_t level = 0;
        dictionary_getlong(other->reference().get(), gensym("level"), &level);
        EXPECT_EQ(level, c.level);
        EXPECT_EQ(posted().size(), c.complaints);
        object_free(other);
    }
}

// What was typed is in the dictionary as soon as the text is saved, closes, or somebody asks what the box holds. An embedded one belongs
// to its document, which has changed. Where nothing was typed, what others have stored meanwhile stays.
TEST_F(TextEditors, OfADictionaryGiveItWhatWasTyped)
{
    auto* patcher = t_jpatcher::create({});
    auto* box = static_cast<t_jbox*>(newobject_fromboxtext("dict typed.into @embed 1", patcher));
    auto* dict = static_cast<t_dict*>(box->object);
    auto* level = gensym("level");
    auto stored = [&] {
        int32_t number = 0;
        dictionary_getlong(dict->reference().get(), level, &number);
        return number;
    };
    struct Case {
        const char* what;
        std::function<void(t_jed*)> end;
    };
    int32_t number = 0;
    for (auto& c : { Case { "saved", [&](t_jed* x) { x->saveto("level.json", files.path(""), 0); } },
             { "closed", [](t_jed* x) { x->close_window(); } },
             { "asked for", [&](t_jed*) { object_free(contents_of(box)); } } }) {
        SCOPED_TRACE(c.what);
        object_attr_setchar(patcher, sym::dirty, 0);
        dict->edit();
        auto* editor = static_cast<t_jed*>(dict->editor);
        command(editor, "selectall");
        type(editor, ("{\"level\" : " + std::to_string(++number) + "}").c_str());
        EXPECT_TRUE(object_attr_getchar(patcher, sym::dirty));
        c.end(editor);
        EXPECT_EQ(stored(), number);
        dictionary_appendlong(dict->reference().get(), level, -1);
        if (dict->editor)
            static_cast<t_jed*>(dict->editor)->close_window();
        EXPECT_EQ(dict->editor, nullptr);
        EXPECT_EQ(stored(), -1);
    }
    EXPECT_NE(files.read("level.json"), "");
    object_free(patcher);
}

// A file takes any text, and the dictionary only what it can read: the window asks about the rest, though it has been saved.
TEST_F(TextEditors, OfADictionaryHaveAChangeWhileTheirFileAloneHasTheText)
{
    auto* dict = static_cast<t_dict*>(object_new_typed(sym::box, gensym("dict"), 0, nullptr));
    dict->edit();
    auto* editor = static_cast<t_jed*>(dict->editor);
    for (bool is_readable : { false, true }) {
        command(editor, "selectall");
        type(editor, is_readable ? "{\"level\" : 5}" : "{\"level\" :");
        editor->saveto("level.json", files.path(""), 0);
        sched_servicequeue();
        EXPECT_EQ(is_dirty(editor), !is_readable);
    }
    posted();
    object_free(dict);
}

TEST_F(TextEditors, EditFiles)
{
    auto* x = open("note.txt", "a\nb");
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(x->wind->window->getName(), "note.txt");
    EXPECT_FALSE(is_dirty(x));
    type(x, "x");
    EXPECT_TRUE(is_dirty(x));
    command(x, "undo");
    EXPECT_FALSE(is_dirty(x)) << "it is as it was saved";
    EXPECT_EQ(text(x), "a\r\nb");

    type(x, "x\n");
    command(x, "windsave");
    EXPECT_FALSE(is_dirty(x));
    EXPECT_EQ(files.read("note.txt"), "x\r\na\r\nb");

    command(x, "undo");
    type(x, "y\n");
    command(x, "redo");
    EXPECT_NE(text(x), "x\r\na\r\nb");
    EXPECT_TRUE(is_dirty(x)) << "as many steps from the start as when it was saved, but others";
    EXPECT_EQ(posted(), std::vector<std::string> {});
}

TEST_F(TextEditors, KeepWhatCannotBeSaved)
{
    auto* x = open("note.txt", "old");
    files.write("folder/inside", "");
    type(x, "new ");
    EXPECT_NE(x->saveto("folder", files.path(""), 0), 0);
    EXPECT_TRUE(is_dirty(x));
    EXPECT_EQ(posted().size(), 1u);
    EXPECT_NE(x->wind->save(), 0) << "so the window stays open";
    EXPECT_TRUE(is_object(x));
    EXPECT_EQ(text(x), "new old");
    EXPECT_EQ(x->saveto("script.js", files.path(""), 0), 0);
    EXPECT_EQ(files.read("script.js"), "new old");
    EXPECT_EQ(files.read("note.txt"), "old");
    EXPECT_EQ(object_attr_getsym(x, gensym("syntax")), gensym(".js"));
    EXPECT_EQ(text(x), "new old");
}

TEST_F(TextEditors, KeepTheCharacterSetOfFiles)
{
    struct {
        const char* name;
        std::string bytes;
        const char* text;
        // clang-format off
    } const cases[] = {
        { "utf8.txt", "caf\xc3\xa9", "café" },
        { "marked.txt", "\xef\xbb\xbf" "a", "\xef\xbb\xbf" "a" },
        { "old.txt", "caf\x8e", "café" },
        { "wide.txt", std::string("\xff\xfe" "a\0b\0", 6), nullptr },
    };
    // clang-format on
    for (auto& c : cases) {
        auto* x = open(c.name, c.bytes);
        ASSERT_NE(x, nullptr) << c.name;
        if (c.text) {
            EXPECT_EQ(text(x), c.text) << c.name;
        }
        type(x, "x");
        command(x, "undo");
        command(x, "windsave");
        EXPECT_EQ(files.read(c.name), c.bytes) << c.name;
    }
    EXPECT_EQ(posted(), std::vector<std::string> {});

    auto* x = open("old.txt", "caf\x8e");
    x->editor().insertTextAtCaret(juce::String::fromUTF8("ш"));
    command(x, "windsave");
    EXPECT_EQ(files.read("old.txt"), "шcafé");
    EXPECT_EQ(posted(), std::vector<std::string> { "old.txt: saved as UTF-8" });

    EXPECT_EQ(open("picture.txt", std::string("a\0b", 3)), nullptr) << "the rest would be lost";
    EXPECT_EQ(posted().size(), 1u);
}

TEST_F(TextEditors, TellTheirOwner)
{
    auto* author = kiv::make<Author>();
    auto* x = edit("one", author);
    EXPECT_EQ(object_attr_getsym(x, gensym("syntax")), gensym(".lua"));
    type(x, "\t{\n");
    EXPECT_EQ(text(x), "\t{\r\none") << "within a line";
    EXPECT_EQ(x->saveto("a.lua", files.path(""), 0), 0);
    EXPECT_FALSE(is_dirty(x));
    EXPECT_EQ(files.read("a.lua"), "");
    type(x, "x");

    author->closing_answer = 4;
    EXPECT_EQ(x->wind->close(), -1);
    EXPECT_TRUE(is_object(x));
    author->closing_answer = 3;
    EXPECT_EQ(x->wind->close(), 0);
    EXPECT_FALSE(is_object(x));
    EXPECT_EQ(author->received, "save \t{\r\none as a.lua;closed \t{\r\nxone;");

    x = edit("orphan", author);
    object_free(author);
    type(x, "x");
    object_free(x);
}

TEST_F(TextEditors, ChangeDictionaries)
{
    t_atom name = as_atom(gensym("edited"));
    auto* dict = static_cast<t_object*>(object_new_typed(sym::box, gensym("dict"), 1, &name));
    auto* contents = dictobj_findregistered_retain(name.s);
    dictionary_appendlong(contents, gensym("a"), 1);
    auto edit = [&](const char* from, const char* to) {
        object_method_typed(dict, gensym("edit"), 0, nullptr, nullptr);
        auto* x = static_cast<t_jed*>(all_windows()[0]->owner);
        auto changed = x->record().text().replace(from, to);
        x->record().replace(changed);
        EXPECT_EQ(x->wind->close(), 0);
        EXPECT_FALSE(is_object(x));
    };
    int32_t value = 0;
    edit("1", "2");
    dictionary_getlong(contents, gensym("a"), &value);
    EXPECT_EQ(value, 2);
    EXPECT_EQ(posted(), std::vector<std::string> {});
    edit("2", "3 {");
    dictionary_getlong(contents, gensym("a"), &value);
    EXPECT_EQ(value, 2);
    EXPECT_FALSE(posted().empty());

    object_method_typed(dict, gensym("edit"), 0, nullptr, nullptr);
    int32_t count = jwind_getcount();
    object_free(dict);
    EXPECT_EQ(jwind_getcount(), count - 1);
    dictobj_release(contents);
}

TEST_F(TextEditors, AnswerCommands)
{
    auto* x = edit("one two one");
    auto is_enabled = [&](const char* name) {
        int32_t flag = 0;
        return object_method(x, sym::updatecommand, gensym(name), &flag) != 0;
    };
    copy_to_clipboard({});
    EXPECT_FALSE(
        is_enabled("cut") || is_enabled("paste") || is_enabled("undo") || is_enabled("findnext") || is_enabled("nonsense"));
    command(x, "selectall");
    EXPECT_TRUE(is_enabled("cut"));
    command(x, "cut");
    EXPECT_EQ(text(x), "");
    command(x, "paste");
    x->editor().keyPressed(juce::KeyPress('v', juce::ModifierKeys::ctrlModifier, 0));
    EXPECT_EQ(text(x), "one two oneone two one");
    command(x, "undo");
    command(x, "undo");
    command(x, "undo");
    EXPECT_EQ(text(x), "one two one");
    EXPECT_TRUE(is_enabled("redo"));

    command(x, "find");
    EXPECT_TRUE(x->frame->findBar().isVisible());
    x->frame->findBar().setSearchText("ONE");
    x->editor().moveCaretTo({ x->record().document(), 3 }, false);
    auto found = [&](const char* name) {
        command(x, name);
        return x->editor().getHighlightedRegion().getStart();
    };
    EXPECT_EQ(found("findprev"), 8) << "the one that ends at the caret isn't before it";
    EXPECT_EQ(found("findnext"), 0);
    EXPECT_EQ(found("findnext"), 8);
    EXPECT_EQ(found("findprev"), 0);
    x->frame->findBar().setSearchText("three");
    EXPECT_EQ(found("findnext"), 0);
    x->editor().keyPressed(juce::KeyPress(juce::KeyPress::escapeKey));
    EXPECT_FALSE(x->frame->findBar().isVisible());
}

TEST_F(TextEditors, AreMadeFromPlainWordsOnTheClipboard)
{
    auto* source = edit("plain words");
    command(source, "selectall");
    command(source, "copy");
    object_free(source);
    int32_t count = jwind_getcount();
    auto* clipboard = object_new(sym::nobox, sym::clipboard);
    object_method(clipboard, gensym("newfrom"));
    object_free(clipboard);
    ASSERT_EQ(jwind_getcount(), count + 1);
    auto* x = static_cast<t_jed*>(all_windows()[0]->owner);
    EXPECT_EQ(text(x), "plain words");
    EXPECT_TRUE(std::string(x->title->name).starts_with("Untitled"));
}

TEST_F(TextEditors, IndentWholeLines)
{
    auto* x = open("a.js", "\tif (x) {");
    command(x, "selectall");
    x->editor().moveCaretToEnd(false);
    type(x, "\ny\n1");
    EXPECT_EQ(text(x), "\tif (x) {\r\n\t\ty\r\n\t\t1");

    x = edit("a\nbcd\nef\n");
    x->editor().setHighlightedRegion({ 3, 7 });
    type(x, "\t");
    EXPECT_EQ(text(x), "a\n\tbcd\n\tef\n");
    EXPECT_EQ(selected(x), "cd\n\te");
    command(x, "undo");
    EXPECT_EQ(text(x), "a\nbcd\nef\n");
    command(x, "redo");
    x->editor().setHighlightedRegion({ 0, 7 });
    x->editor().keyPressed(juce::KeyPress(juce::KeyPress::tabKey, juce::ModifierKeys::shiftModifier, 0));
    EXPECT_EQ(text(x), "a\nbcd\nef\n");
    for (auto [key, character] : { std::pair(']', '\0'), std::pair('i', '\t') }) {
        x->editor().keyPressed(juce::KeyPress(key, juce::ModifierKeys::ctrlModifier, character));
        EXPECT_EQ(text(x), "\ta\n\tbcd\n\tef\n") << key;
        EXPECT_EQ(selected(x), "\ta\n\tbcd\n\t") << key;
        x->editor().keyPressed(juce::KeyPress('[', juce::ModifierKeys::ctrlModifier, 0));
        EXPECT_EQ(text(x), "a\nbcd\nef\n") << key;
    }
}

// Where each line was changed by itself, this took minutes.
TEST_F(TextEditors, IndentLongTexts)
{
    std::string lines, indented;
    for (int i = 0; i < 120000; ++i) {
        lines += "a line\n";
        indented += "\ta line\n";
    }
    auto* x = edit(lines.c_str());
    command(x, "selectall");
    type(x, "\t");
    EXPECT_TRUE(text(x) == indented + "\t");
    command(x, "undo");
    EXPECT_TRUE(text(x) == lines);
}

TEST_F(TextEditors, NumberTheirLines)
{
    auto* x = edit(juce::String::repeatedString("\n", 12344).toRawUTF8());
    auto& numbers = x->record().component().line_numbers;
    int width = numbers.getWidth();
    command(x, "selectall");
    EXPECT_GT(numbers.getWidth(), width) << "for a fifth digit";
    EXPECT_EQ(x->editor().getX(), numbers.getRight());
}

TEST_F(TextEditors, SelectWords)
{
    struct {
        const char* text;
        int clicked;
        const char* word;
    } const cases[] = { { "x 3.14;", 3, "3.14" }, { "a.b", 0, "a" }, { "a.b", 2, "b" }, { "-x_1+", 2, "x_1" } };
    for (auto& c : cases) {
        auto* x = edit(c.text);
        juce::CodeDocument::Position start(x->record().document(), c.clicked), end = start;
        x->editor().findWordAt(start, end);
        EXPECT_EQ(x->record().document().getTextBetween(start, end).toStdString(), c.word) << c.text;
    }
}

TEST_F(TextEditors, ShowErrorsAgainWhenTheSyntaxChanges)
{
    auto* x = edit("one\ntwo");
    auto* error = dictionary_new();
    dictionary_appendlong(error, sym::line, 2);
    dictionary_appendstring(error, sym::msg, "no such word");
    t_atom atom = as_atom(reinterpret_cast<t_object*>(error));
    object_method_typed(x, gensym("seterror"), 1, &atom, nullptr);
    object_free(error);
    type(x, "x");
    object_method(x, sym::filename, "a.lua", 0);
    x->update_syntax();
    EXPECT_EQ(text(x), "xone\ntwo");
    EXPECT_TRUE(is_dirty(x));
    EXPECT_EQ(x->record().component().annotationCount(), 1u);
    object_method_typed(x, gensym("clearerrors"), 0, nullptr, nullptr);
    EXPECT_EQ(x->record().component().annotationCount(), 0u);
}

TEST_F(TextEditors, ShowTheMarkOfAnErrorWhileItsLineIsInSight)
{
    auto* x = edit(std::string(100, '\n').c_str());
    auto& component = x->record().component();
    component.setSize(300, 200);
    component.addAnnotation(2, "no such word");
    auto shows_mark = [&] {
        return std::ranges::any_of(
            component.getChildren(), [](auto* part) { return part->isAlwaysOnTop() && part->isVisible(); });
    };
    EXPECT_TRUE(shows_mark());
    x->editor().scrollToLine(50);
    EXPECT_FALSE(shows_mark());
    x->editor().scrollToLine(0);
    EXPECT_TRUE(shows_mark());
}

TEST_F(TextEditors, OfABinaryPatcherAreSavedToItsFileOnlyWhenThatIsNamedAsATextIs)
{
    auto* messages = binbuf_new();
    char words[] = "one 2", *start = words;
    binbuf_text(messages, &start, 5);
    for (auto [name, own_file] : { std::pair("old", "old"), { "old.patch", "" } }) {
        ASSERT_EQ(binbuf_write(messages, name, files.path(""), 1), 0);
        auto* x = open(name, files.read(name));
        ASSERT_TRUE(x) << name;
        EXPECT_TRUE(text(x).starts_with("one 2")) << text(x);
        EXPECT_STREQ(x->filename->name, own_file);
    }
    object_free(messages);
}

// One letter for each token: what it is, in the order of the types.
TEST_F(TextEditors, ColourTheirWords)
{
    syntax_addtoken(gensym(".js"), "outlet", 1);
    syntax_addtoken(gensym(".js"), "i", 1);
    syntax_addtoken(gensym(".dwixexpr"), "nothing", 0);
    struct {
        const char* syntax;
        const char* text;
        const char* types;
    } const cases[] = {
        { ".lua", "a~=b", "ioi" },
        { ".lua", "~ a..b ...", "xioip" },
        { ".lua", "x = [==[ ]] ]=] ]==] y", "iosi" },
        { ".lua", "--[[ a\nb ]] end -- c\nif", "ckck" },
        { ".lua", "t[1] -2", "ibnbn" },
        { ".js", "x >>= 1", "ion" },
        { ".js", "0x1F 3f 1e5 1e .5 -1", "nffxifn" },
        { ".js", "var outlet = i /* a */ / 'b\\'' // c\n;", "kuoicoscp" },
        { ".dwixexpr", "E * pi + Pi - in12 nothing", "=o=oioki" },
    };
    for (auto& c : cases) {
        juce::CodeDocument document;
        document.replaceAllContent(c.text);
        juce::CodeDocument::Iterator source(document);
        auto tokeniser = make_tokeniser(gensym(c.syntax));
        std::string types;
        for (source.skipWhitespace(); !source.isEOF(); source.skipWhitespace())
            types += "xckinfsobpvu="[tokeniser->readNextToken(source)];
        EXPECT_EQ(types, c.types) << c.text;
    }
}

// The time for a line grows with the square of its tokens.
TEST_F(TextEditors, ColourOnlyTheBeginningOfAnEndlessLine)
{
    juce::CodeDocument document;
    document.replaceAllContent(juce::String::repeatedString("(", 200000) + "\nif");
    juce::CodeDocument::Iterator source(document);
    auto tokeniser = make_tokeniser(gensym(".js"));
    int tokens = 0, type = 0;
    for (; !source.isEOF(); ++tokens)
        type = tokeniser->readNextToken(source);
    EXPECT_LT(tokens, 20000);
    EXPECT_EQ(type, 2);
}
