// When the program crashes, a text report goes into the user's folder "Vandrel/Logs", the quit tasks run, a last line tells why and
// where the report lies, and the system then ends the program as it always does.
#pragma once

#include <memory>

void install_crash_reports();      // first of all, before any thread is there

// The stack that a thread's crash is reported on, since its usual stack may have run out. It lasts as long as the thread.
class CrashStack {
public:
    CrashStack();
    ~CrashStack();
    CrashStack(const CrashStack&) = delete;
    CrashStack& operator=(const CrashStack&) = delete;

private:
    std::unique_ptr<char[]> m_memory;
};
