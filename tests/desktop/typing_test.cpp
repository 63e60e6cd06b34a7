// Typing into boxes with the real keys, the windows that come with editing, and the clipboard between programs.
#include <algorithm>
#include <csignal>

#include "desktop/desktop.h"

using namespace desktop;

namespace {

class TypingByHand : public DesktopTest {
protected:
    static Window open(Program& in, const std::string& name, const std::string& boxes, int locked = 0)
    {
        in.start({ in.home.write(name + ".kivpat",
            R"({"patcher": {"defrect": [100, 100, 600, 400], "locked": )" + std::to_string(locked) + R"(, "boxes": [)" + boxes
                + "]}}") });
        auto opened = in.window(name);
        opened.wait_until_drawn();
        return opened;
    }

    Point at(int x, int y) const { return work.at(x, y + bars); }      // of the canvas

    std::string copy_all(bool is_compressed = false)
    {
        work.wait_until_drawn();
        set_clipboard("nothing");
        click(at(570, 200));
        work.wait_until_drawn();
        key("ctrl+a");
        work.wait_until_drawn();
        if (is_compressed) {      // the third command of the Edit menu that can be chosen now
            click(work.at(65, 12));
            popup();
            for (auto* name : { "Down", "Down", "Down", "Return" })
                key(name);
        } else {
            key("ctrl+c");
        }
        std::string text;
        EXPECT_TRUE(eventually([&] { return (text = clipboard()) != "nothing"; }));
        return text;
    }

    static ptrdiff_t count(const std::string& text, const std::string& part)
    {
        ptrdiff_t found = 0;
        for (auto place = text.find(part); place != text.npos; place = text.find(part, place + 1))
            ++found;
        return found;
    }

    Program program;
    Window work {};
    int bars = 24;      // above the canvas
};

TEST_F(TypingByHand, AMessageIsTypedJoinedAndPlayed)
{
    program.start({ example("scratch.kivpat") });
    work = window("scratch");
    work.wait_until_drawn();
    move(at(400, 350));
    key("b");
    auto before = copy_all();
    EXPECT_EQ(count(before, "\"kivclass\""), 6);      // with the help texts, though they are background
    click(at(570, 240));
    move(at(60, 250));
    type("mgrüß dich\n");
    move(at(60, 350));
    type("nprint @popup 1\n");
    move(at(68, 265));
    move(at(69, 266));
    auto bubble = popup();
    work.wait_until_drawn();
    keep_picture("typing-bubble");
    drag(at(69, 266), at(69, 351));
    wait_until_gone(bubble);
    click(at(90, 260), "ctrl");
    program.wait_for_line("grüß dich");
    popup();
    work.wait_until_drawn();
    keep_picture("typing-printed");

    auto after = copy_all();
    for (int i = 0; i < 5; ++i)
        key("ctrl+z");
    EXPECT_EQ(copy_all(), before);
    for (int i = 0; i < 5; ++i)
        key("ctrl+shift+z");
    EXPECT_EQ(copy_all(), after);
}

// Whatever plays a patcher hears a dead key at once.
TEST_F(TypingByHand, DeadKeysAndTheComposeKeyMakeLettersWhereTextIsTyped)
{
    auto type_accents = [] {
        key("dead_acute");
        type("e");
        key("Multi_key");
        type("'o");
    };
    auto copied = [] {
        key("dead_acute");      // makes no letter with a shortcut
        key("ctrl+a");
        key("ctrl+c");
        return clipboard();
    };
    for (Words surroundings : { Words {}, Words { "LC_ALL=C", "XMODIFIERS=@im=missing" } }) {
        program.environment = surroundings;
        work = open(
            program, "work", R"({"box": {"id": "k", "kivclass": "newobj", "text": "key", "patching_rect": [300, 50, 40, 22]}},
            {"box": {"id": "p", "kivclass": "newobj", "text": "print", "patching_rect": [300, 100, 90, 22]}}],
            "lines": [{"patchline": {"source": ["k", 0], "destination": ["p", 0]}}], "unread": [)");
        click(at(570, 200));
        key("dead_acute");
        program.wait_for_line("180");
        type("e");
        program.wait_for_line("101");

        move(at(60, 60));
        type("m");
        type_accents();
        EXPECT_EQ(copied(), "éó");
        key("Return");      // selects the box, and opens it again
        key("Return");
        type_accents();
        EXPECT_EQ(copied(), "éó");
        key("ctrl+f");
        type_accents();
        EXPECT_EQ(copied(), "éó");
        key("ctrl+shift+n");
        program.window("Untitled");
        type_accents();
        EXPECT_EQ(copied(), "éó");
    }
}

TEST_F(TypingByHand, ShortcutsAreTheLatinLettersOfAnyKeyboard)
{
    const struct {
        const char* layouts;
        int in_use;
        std::string typed, all;      // with the key "s", and the key that has the letter A
    } cases[] = { { "ru", 0, "ы", "a" }, { "ru,us", 1, "s", "a" }, { "us,gr", 1, "σ", "a" }, { "us,fr", 1, "s", "q" } };
    for (auto& keyboard : cases) {
        Layout layout(keyboard.layouts, keyboard.in_use);
        work = open(program, "work", R"({"box": {"kivclass": "newobj", "text": "pack", "patching_rect": [200, 150, 80, 22]}})");
        click(at(570, 200));
        move(at(60, 60));
        type("ns\n");      // a new box
        set_clipboard("nothing");
        key("ctrl+" + keyboard.all);
        key("ctrl+c");
        EXPECT_TRUE(eventually([&] { return count(clipboard(), "\"" + keyboard.typed + "\"") == 1; })) << keyboard.layouts;
        EXPECT_EQ(count(clipboard(), "\"pack\""), 1) << keyboard.layouts;
        key("alt+f");
        popup().wait_until_drawn();
        key("t");
        program.window("Untitled");
    }
}

TEST_F(TypingByHand, AShiftedSignIsTheOneOfALatinKeyboard)
{
    Layout layout("ru");
    work = open(program, "work", "");
    key("ctrl+shift+comma");      // "<", which is no shortcut
    key("ctrl+shift+n");
    program.window("Untitled");
    EXPECT_FALSE(find_window("Preferences"));
    key("ctrl+comma");
    program.window("Preferences");
}

TEST_F(TypingByHand, ACompletionIsChosenWithTheMouse)
{
    work = open(program, "work", "");
    move(at(60, 60));
    type("ntri");
    auto list = popup();
    work.wait_until_drawn();
    keep_picture("typing-completion");
    click(list.at(100, 30));
    keep_picture("typing-chosen");
    while_stopped(program.id(), [&] { click(list.at(100, -40)); });      // a short click on the description
    type(" b b\n");
    EXPECT_TRUE(eventually([] { return popups().empty(); }));
    EXPECT_EQ(count(copy_all(), "\"trigger b b\""), 1);
}

TEST_F(TypingByHand, HintsGoWithTheKeyboardWhereverThePointerIs)
{
    work = open(program, "work", "");
    move(at(60, 60));
    type("nprint ");
    auto hints = popup();
    work.wait_until_drawn();
    click(hints.at(100, 80));      // where they are empty
    EXPECT_EQ(popup(), hints);
    key("ctrl+shift+n");
    program.window("Untitled");
    wait_until_gone(hints);
}

TEST_F(TypingByHand, TheCircleMenuDuplicatesAndClearsItsBox)
{
    work = open(program, "work", R"({"box": {"kivclass": "newobj", "text": "pack", "patching_rect": [200, 150, 80, 22]}})");
    auto is_menu_open = [] { return std::ranges::any_of(popups(), [](auto& w) { return w.area().height > 50; }); };
    bars += 26;
    for (auto [ups, boxes] : { std::pair(2, 2), { 1, 1 } }) {
        key("ctrl+f");      // the menu means the box all the same
        for (int x : { 215, 203, 202, 180 })
            move(at(x, x > 200 ? 160 : 149));
        popup();
        work.wait_until_drawn();
        keep_picture("typing-ring");
        click(at(180, 149));
        EXPECT_TRUE(eventually(is_menu_open));
        work.wait_until_drawn();
        keep_picture("typing-ring-menu");
        for (int i = 0; i < ups; ++i)
            key("Up");
        key("Return");
        EXPECT_TRUE(eventually([&] { return !is_menu_open(); }));
        EXPECT_EQ(count(copy_all(), "\"pack\""), boxes);
        click(at(570, 250));
    }
}

TEST_F(TypingByHand, ASearchFieldIsTypedIntoWhileLocked)
{
    work = open(program, "work", R"({"box": {"kivclass": "searchentry", "patching_rect": [50, 50, 200, 22]}})", 1);
    click(at(120, 60));
    type("é日 one\n two");
    key("ctrl+a");
    keep_picture("typing-search");
    key("ctrl+x");
    EXPECT_EQ(clipboard(), "é日 one two");
    set_clipboard("pasted");
    for (auto* keys : { "ctrl+v", "ctrl+v", "ctrl+a", "ctrl+c" })
        key(keys);
    EXPECT_EQ(clipboard(), "pastedpasted");
}

// Cuts a typed word in the find bar, by key and from the Edit menu. Both would take the selected boxes, or the found word.
static void cut_in_find_bar(const Window& w)
{
    key("ctrl+f");
    type("beta\n");
    for (auto* keys : { "ctrl+d", "ctrl+a", "ctrl+x" })
        key(keys);
    EXPECT_EQ(clipboard(), "beta");
    for (auto* keys : { "ctrl+v", "ctrl+v", "ctrl+v", "ctrl+z", "ctrl+a" })
        key(keys);
    click(w.at(65, 12));
    popup().wait_until_drawn();
    key("t");
    EXPECT_TRUE(eventually([] { return clipboard() == "betabeta"; })) << clipboard();
}

TEST_F(TypingByHand, EditingCommandsAreForTheFindBarThatHasTheKeyboard)
{
    work = open(program, "work", R"({"box": {"kivclass": "newobj", "text": "pack", "patching_rect": [200, 150, 80, 22]}})");
    copy_all();      // with the box selected
    cut_in_find_bar(work);
    EXPECT_EQ(count(copy_all(), "\"pack\""), 1);
    EXPECT_EQ(work.title(), "work");

    program.open(program.home.write("notes.txt", "alpha beta"));
    auto notes = program.window("notes");
    notes.wait_until_drawn();
    cut_in_find_bar(notes);
    click(notes.at(200, 200));
    type("\n\n");
    key("ctrl+a");
    key("ctrl+c");
    EXPECT_EQ(clipboard(), "alpha beta\n\n");
}

TEST_F(TypingByHand, AClipboardThatIsSilentOrDamagedChangesNothing)
{
    auto* box = R"({"box": {"kivclass": "newobj", "text": "pack", "patching_rect": [200, 150, 80, 22]}})";
    work = open(program, "work", box);
    auto copied = copy_all();
    Process owner({ "xclip", "-quiet", "-selection", "clipboard", program.home.write("copied.txt", copied + ' ') });
    EXPECT_TRUE(eventually([&] { return clipboard() != copied; }));
    owner.signal(SIGSTOP);
    key("ctrl+v");
    work.wait_until_drawn();
    owner.signal(SIGKILL);      // xclip would wait for it for ever
    owner.wait();
    for (auto& text : { copied.substr(0, copied.size() / 2), "\xff" + copied, "{\"boxes\": " + std::string(100000, '[') }) {
        set_clipboard(text);
        key("ctrl+v");
    }
    EXPECT_EQ(count(copy_all(), "\"pack\""), 1);
}

TEST_F(TypingByHand, ACutThatCannotCopySaysSoAndRemovesNothing)
{
    work = open(program, "work", R"({"box": {"kivclass": "newobj", "text": "pack", "patching_rect": [200, 150, 80, 22]}})");
    click(at(250, 160));
    while_display_is_full([] { key("ctrl+x"); });
    program.wait_for_line("could not copy to the clipboard");
    work.wait_until_drawn();
    EXPECT_EQ(work.title(), "work");      // without the star of a changed patcher
}

TEST_F(TypingByHand, ThousandsOfBoxesGoToAnotherProgram)
{
    constexpr int many = 5000;
    std::string boxes;
    for (int i = 0; i < many; ++i)
        boxes += std::string(i ? "," : "") + R"({"box": {"kivclass": "newobj", "text": "+ )" + std::to_string(i)
            + R"(", "patching_rect": [)" + std::to_string(i % 5 * 70) + ',' + std::to_string(i / 5 * 25) + ", 60, 22]}}";
    auto source = open(program, "source", boxes);
    Program other;
    auto target = open(other, "target", "");
    auto shows_text = [&] {
        work.wait_until_drawn();
        return picture({ at(20, 20).x, at(20, 20).y, 300, 200 }).count(0, 150) > 0;
    };
    for (bool is_compressed : { false, true }) {
        (work = source).activate();
        EXPECT_EQ(count(copy_all(is_compressed), "\"newobj\""), is_compressed ? 0 : many);
        (work = target).activate();
        // A busy machine may keep the source silent for a second, and then nothing is pasted.
        ASSERT_TRUE(eventually([&] {
            key("ctrl+v");
            return shows_text();
        }));
        EXPECT_EQ(count(copy_all(), "\"newobj\""), many) << is_compressed;
        key("ctrl+z");
        ASSERT_TRUE(eventually([&] { return !shows_text(); }));
    }
}

}
