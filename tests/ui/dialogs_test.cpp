// Alerts and file dialogs.
#include <gtest/gtest.h>
#include <kiv/dialogs.h>
#include <kiv/filedialog.h>
#include <kiv/queue.h>
#include <kiv/texteditor.h>

#include <deque>
#include <filesystem>
#include <thread>

#include "core/object/object_range.h"
#include "graphics/drawing/display.h"
#include "support/file_tree.h"
#include "support/folders.h"
#include "support/support.h"
#include "system/events/main_queue.h"
#include "ui/dialogs/name_and_password.h"
#include "ui/editor/text_editor.h"
#include "ui/windows/window_object.h"

// Without a display nobody can be asked.
TEST(Dialogs, AnswerAtOnceWithoutDisplay)
{
    start_core();
    EXPECT_EQ(advise("Really?"), 3);
    wind_nocancel();
    EXPECT_EQ(advise("Really?"), 2);
    EXPECT_EQ(advise("Really?"), 3);
    EXPECT_EQ(advise_explain("Not now", "", "OK", nullptr, nullptr), 1);
    EXPECT_EQ(wind_advise(nullptr, "Save changes to %s?", "a"), 2) << "or the program could not quit";
    const char* text = "";
    EXPECT_EQ(jdialog_showtext("Name", "untitled", 0, &text), 0);
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(jdialog_nameandpassword(nullptr, nullptr), 0);
}

TEST(Dialogs, AlertsFromOtherThreadsWaitOneAtATime)
{
    start_core();
    std::thread([] {
        ouchstring("%s", "100 % full");
        ouchstring("too late");
    }).join();
    EXPECT_EQ(posted(), std::vector<std::string> {});
    sched_servicequeue();      // alone, or the console that another test has opened would take the line
    EXPECT_EQ(posted(), std::vector<std::string> { "100 % full" });
    ouchstring("again");
    EXPECT_EQ(posted(), std::vector<std::string> { "again" });
}

TEST(Dialogs, NameAndPasswordGoWhereTheyBelong)
{
    start_core();
    display_init();
    NameAndPasswordContentComponent content("headline", "Name:", "A much longer caption:", "me", "old", "Remember", "No", "Yes");
    juce::String name = "me", password = "old";
    bool is_remembered = true;
    content.nameOut = &name;
    content.passwordOut = &password;
    content.rememberOut = &is_remembered;
    content.setSize(430, 220);
    for (auto* child : content.getChildren()) {
        if (auto* editor = dynamic_cast<juce::TextEditor*>(child))
            editor->setText(editor->getName() == "password" ? "secret" : "you");
        if (auto* toggle = dynamic_cast<juce::ToggleButton*>(child))
            toggle->setToggleState(false, juce::sendNotificationSync);
        if (auto* label = dynamic_cast<juce::Label*>(child); label && label->getText().endsWith(":")) {
            EXPECT_EQ(label->getRight(), 175);
        }
    }
    juce::MessageManager::getInstance()->runDispatchLoopUntil(20);
    EXPECT_EQ(name, "you");
    EXPECT_EQ(password, "secret");
    EXPECT_FALSE(is_remembered);
}

// Under a display, the answer comes from the keyboard.
class Displayed : public testing::Test {
protected:
    void SetUp() override
    {
        start_core();
        display_init();
        if (!has_display())
            GTEST_SKIP() << "no display";
    }

    // Keeps a picture of the next dialog that stands there, and then presses a key in it.
    static void press_later(const juce::KeyPress& key, const char* picture)
    {
        static auto& user = *new User;
        user.answers.push_back({ key, picture });
        user.startTimer(150);
    }

private:
    struct User : juce::Timer {
        void timerCallback() override
        {
            auto* dialog = juce::ModalComponentManager::getInstance()->getModalComponent(0);
            if (is_pressed && dialog != pressed) {
                answers.pop_front();
                is_pressed = false;
                if (answers.empty())
                    return stopTimer();
            }
            if (!dialog || std::exchange(seen, dialog) != dialog)      // it may only just appear
                return;
            auto& [key, picture] = answers.front();
            if (std::exchange(is_pressed, true))
                return press_button(*dialog, key);
            keep_picture(*dialog, picture);
            expect_whole_texts(*dialog);
            pressed = dialog;
            dialog->getPeer()->handleKeyPress(key);
        }

        // Buttons look whether their key is really down, and without a window manager the keyboard may be elsewhere.
        static void press_button(juce::Component& parent, const juce::KeyPress& key)
        {
            for (auto* child : parent.getChildren()) {
                auto* button = dynamic_cast<juce::Button*>(child);
                if (button && button->isRegisteredForShortcut(key))
                    return button->triggerClick();
                press_button(*child, key);
            }
        }

        static void expect_whole_texts(const juce::Component& dialog)
        {
            for (auto* child : dialog.getChildren())
                if (auto* editor = dynamic_cast<juce::TextEditor*>(child); editor && editor->isMultiLine()) {
                    auto text = editor->getText().trimEnd();
                    EXPECT_LE(editor->getTextBounds({ 0, text.length() }).getBounds().getBottom(), editor->getHeight()) << text;
                }
        }

        static void keep_picture(juce::Component& dialog, const char* name)
        {
            juce::FileOutputStream file(juce::File { in_build_folder(name) });
            file.setPosition(0);
            file.truncate();
            juce::PNGImageFormat().writeImageToStream(dialog.createComponentSnapshot(dialog.getLocalBounds()), file);
        }

        struct Answer {
            juce::KeyPress key;
            const char* picture;
        };
        std::deque<Answer> answers;
        juce::Component::SafePointer<juce::Component> seen, pressed;
        bool is_pressed = false;
    };
};

TEST_F(Displayed, AlertsTakeTheUsersAnswer)
{
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "alert.png");
    EXPECT_EQ(wind_advise(nullptr, "Save changes to \"%s\" before closing?", "100%.kivpat"), 1);
    press_later(juce::KeyPress(juce::KeyPress::escapeKey), "alert-explained.png");
    EXPECT_EQ(
        advise_explain("Quitting is not possible now", "Before you can quit, you need to finish debugging", "OK", "", ""), 1);
    press_later(juce::KeyPress(juce::KeyPress::escapeKey), "alert-cancelled.png");
    EXPECT_EQ(advise("Go on?"), 3);
    press_later(juce::KeyPress(juce::KeyPress::escapeKey), "alert-cancel-first.png");
    EXPECT_EQ(advise_explain("Close it?", nullptr, "Cancel", "Close", nullptr), 1);
}

// How wide an alert is depends on its question, and so does where the lines of its explanation break.
TEST_F(Displayed, AlertsExplainThemselvesToTheLastLine)
{
    for (int length = 10; length < 30; ++length) {
        auto question = "Close " + std::string(length, 'n') + ".kivpat and lose its changes?";
        press_later(juce::KeyPress(juce::KeyPress::escapeKey), "alert-long.png");
        advise_explain(question.c_str(),
            "Patchers can't be saved, but their text can. \"Show Text\" opens it in a window: save it there, under a name that "
            "ends in .kivpat.",
            "Show Text", "Close", "Cancel");
    }
}

TEST_F(Displayed, TextsAreKeptUntilTheNextIsConfirmed)
{
    const char* text;
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "textdialog.png");
    EXPECT_EQ(jdialog_showtext("Settings Filename", "untitled", 0, &text), 1);
    EXPECT_STREQ(text, "untitled");
    press_later(juce::KeyPress(juce::KeyPress::escapeKey), "textdialog-cancelled.png");
    EXPECT_EQ(jdialog_showtext("Settings Filename", "other", 0, &text), 0);
    EXPECT_EQ(text, nullptr);

    char name[256] = "me", password[256] = "old";
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "password.png");
    EXPECT_EQ(jdialog_nameandpassword(name, password), 1);
    EXPECT_STREQ(name, "me");
}

TEST_F(Displayed, FilesAreChosenOrNot)
{
    FileTree files;
    char name[2048] = "new.txt";
    t_pathid path = files.path("");
    uint32_t type = 0, types[] = { kiv::file_type("TEXT") };
    press_later(juce::KeyPress(juce::KeyPress::escapeKey), "filedialog-cancelled.png");
    EXPECT_NE(saveasdialog_extended(name, &path, &type, types, 1), 0);
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "filedialog.png");
    EXPECT_EQ(saveasdialog_extended(name, &path, &type, types, 1), 0);
    EXPECT_STREQ(name, "new.txt");
    EXPECT_EQ(path, files.path(""));
}

TEST_F(Displayed, TextsAreSavedBeforeTheyClose)
{
    FileTree files;
    files.write("note.txt", "old");
    jed_openfile("note.txt", files.path(""));
    auto* x = static_cast<t_jed*>(all_windows()[0]->owner);
    x->editor().insertTextAtCaret("new ");

    // The file's place is taken, and the user has no other idea.
    std::filesystem::remove(files.name + "/note.txt");
    files.write("note.txt/inside", "");
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "savechanges.png");
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "savechanges-failed.png");      // the reason
    press_later(juce::KeyPress(juce::KeyPress::escapeKey), "savechanges-elsewhere.png");
    EXPECT_EQ(x->wind->close(), -1);
    ASSERT_TRUE(is_object(x));
    EXPECT_EQ(x->dirty, 1);

    // Another program has written to the file, and the user presses Return without looking, which replaces nothing.
    std::filesystem::remove_all(files.name + "/note.txt");
    files.write("note.txt", "theirs");
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "savechanges.png");
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "savechanges-changed.png");
    press_later(juce::KeyPress(juce::KeyPress::escapeKey), "savechanges-elsewhere.png");
    EXPECT_EQ(x->wind->close(), -1);
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "savechanges.png");
    press_later(juce::KeyPress(juce::KeyPress::escapeKey), "savechanges-changed.png");      // and no other place is asked for
    EXPECT_EQ(x->wind->close(), -1);
    EXPECT_EQ(files.read("note.txt"), "theirs");

    files.write("note.txt", "old");
    press_later(juce::KeyPress(juce::KeyPress::returnKey), "savechanges.png");
    EXPECT_EQ(x->wind->close(), 0);
    EXPECT_FALSE(is_object(x));
    EXPECT_EQ(files.read("note.txt"), "new old");
}
