#include "desktop/harness/program.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <sstream>

#include "desktop/harness/waiting.h"
#include "support/folders.h"

namespace desktop {

static void expect_no_report(const std::string& console) { EXPECT_EQ(console.find("Sanitizer"), std::string::npos) << console; }

Program::~Program()
{
    if (!m_process)
        return;
    if (!m_has_ended) {
        EXPECT_EQ(m_process->status().value_or(0), 0) << "The program has ended with an error";
    }
    expect_no_report(console());
    if (!testing::Test::HasFailure() && !std::uncaught_exceptions())
        return;
    keep_picture_of_failure();
    std::istringstream lines(console());
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with("startup call: "))
            std::cout << "console: " << line << '\n';
}

Words Program::whole_environment() const
{
    Words all { "HOME=" + home.path(), "XDG_CONFIG_HOME=" + home.path("config"), "XDG_DATA_HOME=" + home.path("data"),
        "XDG_CACHE_HOME=" + home.path("cache"), "XDG_RUNTIME_DIR=" + home.path(), "LC_ALL=C.UTF-8", "TZ=UTC",
        "DBUS_SESSION_BUS_ADDRESS=disabled:", "WAYLAND_DISPLAY=" };
    all.insert(all.end(), environment.begin(), environment.end());
    return all;
}

void Program::preload(const std::string& library)
{
    auto* options = std::getenv("ASAN_OPTIONS");      // the address sanitizer wants to be the first library
    environment.push_back("ASAN_OPTIONS=" + std::string(options ? options : "") + ":verify_asan_link_order=0");
    environment.push_back("LD_PRELOAD=" + in_build_folder("test-plugins/" + library + ".so"));
}

void Program::start(const Words& arguments)
{
    expect_no_report(console());
    m_process.reset();
    m_read = 0;
    m_has_ended = false;
    home.write("console.log", "");
    auto script = home.write(".scripts/start.txt", "kiv setmirrortoconsole 1;");
    Words command { in_build_folder("KivRT"), script };
    command.insert(command.end(), arguments.begin(), arguments.end());
    m_process.emplace(command, whole_environment(), home.path("console.log"));
    wait_for("the program to start", [&] { return console().find("startup call: eventcontext_end") != std::string::npos; });
}

void Program::open(const std::string& document)
{
    constexpr int unanswered = 1;      // a second start waits ten seconds, and a busy machine may need longer
    int status = 0;
    wait_for("the program to take " + document, [&] {
        return (status = Process({ in_build_folder("KivRT"), document }, whole_environment()).wait()) != unanswered;
    });
    EXPECT_EQ(status, 0) << "Opening " << document;
}

Process Program::start_again(const std::string& document) const
{
    return Process({ in_build_folder("KivRT"), document }, whole_environment());
}

void Program::send(const std::string& messages)
{
    const std::string opening = "kiv hidesubs;";      // does nothing, but only a text that begins with "kiv" is run
    open(home.write(".scripts/" + std::to_string(++m_scripts) + ".txt", opening + messages));
}

int Program::quit()
{
    m_process->signal(SIGTERM);
    return wait_for_end();
}

int Program::wait_for_end()
{
    m_has_ended = true;
    return m_process->wait();
}

std::string Program::wait_for_line(const std::string& text)
{
    std::string line;
    wait_for("\"" + text + "\" in the console", [&] {
        auto all = console();
        auto found = all.find(text, m_read);
        auto end = all.find('\n', found);
        if (end == std::string::npos)
            return false;
        auto begin = all.rfind('\n', found) + 1;
        line = all.substr(begin, end - begin);
        m_read = end + 1;
        return true;
    });
    return line;
}

}
