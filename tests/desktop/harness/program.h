// The real program in a home folder of its own. Two of them run side by side, and one can be started again in the same home.
// The test fails when the program crashes or a sanitizer reports something.
#pragma once

#include <optional>
#include <string>

#include "desktop/harness/process.h"
#include "desktop/harness/screen.h"

namespace desktop {

class Program {
public:
    ~Program();

    // Returns when the program has started; its documents may still be loading. What the test wrote or copied into `home`
    // beside a document is found from it, such as in_build_folder("test-plugins/tally.kve").
    void start(const Words& arguments = {});
    void preload(const std::string& library);      // one of the test plug-ins, for the next start
    void open(const std::string& document);        // hands a document to the running program, as a second start does
    void send(const std::string& messages);        // such as "kiv showclue; level 5;". Doesn't wait for their effect.
    Process start_again(const std::string& document) const;      // whose end shows who has taken the document
    int quit();                                                  // asks it to, and returns its exit status
    int wait_for_end();
    pid_t id() const { return m_process->id(); }

    // The window of this program whose title holds the text, when it has appeared.
    Window window(const std::string& title) const { return desktop::window(title, id()); }

    std::string console() const { return home.read("console.log"); }      // all that it has posted since the last start
    // Waits for a line that holds the text and comes after the line that was last waited for, and returns that line.
    std::string wait_for_line(const std::string& text);

    Folder home;
    Words environment;      // "NAME=value", for the next start

private:
    Words whole_environment() const;

    std::optional<Process> m_process;
    size_t m_read = 0;      // bytes of the console's text
    int m_scripts = 0;
    bool m_has_ended = false;      // as the test expected
};

}
