// Tests that use the real program as a user does. Each test has an X display of its own with a window manager, real pointer and
// keys, and programs with homes of their own. Each subject has a file tests/desktop/SUBJECT_test.cpp:
//
//     using namespace desktop;
//     using Playing = DesktopTest;
//
//     TEST_F(Playing, AClickSendsTheMessage)
//     {
//         Program program;
//         program.start({ example("hello.kivpat") });
//         auto hello = window("hello");
//         program.wait_for_line("Hello world");
//         click(hello.at(40, 150));
//         program.wait_for_line("Hello world");
//     }
//
// Tests wait for conditions, never for a time. A wait that is in vain ends the test, and a test that fails leaves a picture of
// the screen in desktop-results/ of the build folder. Run them with `./test Desktop`, or with build/desktop-tests.
#pragma once

#include <gtest/gtest.h>

#include "desktop/harness/input.h"
#include "desktop/harness/program.h"
#include "desktop/harness/screen.h"
#include "desktop/harness/waiting.h"
#include "support/folders.h"

namespace desktop {

class DesktopTest : public testing::Test {
protected:
    DesktopTest() { open_screen(); }
    ~DesktopTest() override { close_screen(); }
};

inline std::string example(const std::string& name) { return in_source_folder("examples/" + name); }

// The question that is asked about a window, when it can be answered.
inline Window dialog_of(Window asked_about)
{
    std::optional<Window> found;
    wait_for(
        "a dialog of " + asked_about.title(), [&] { return (found = active_window()) && found->transient_for() == asked_about; });
    found->wait_until_drawn();
    settle();
    return *found;
}

}
