#include "system/os/crash_report.h"

#include <execinfo.h>
#include <fcntl.h>
#include <kiv/lowlevel.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string>

#include "core/base/crash_reason.h"
#include "core/plugins/plugin.h"

namespace {

constexpr int signals[] { SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT };
constexpr unsigned seconds_for_quit_tasks = 5;

// Everything is prepared before a crash: after one, neither memory nor locks can be relied on.
std::string& user_folder = *new std::string;
std::string& config_folder = *new std::string;
std::string& log_folder = *new std::string;
std::string& report_file = *new std::string;

std::atomic<pid_t> reporting_thread;
volatile sig_atomic_t crash_signal;
volatile sig_atomic_t has_report = false;

void write_text(int file, const char* text) { (void)!write(file, text, strlen(text)); }

void write_number(int file, const char* name, uint64_t value)
{
    char text[20] = "0x";
    for (int i = 0; i < 16; ++i)
        text[2 + i] = "0123456789abcdef"[value >> (60 - 4 * i) & 15];
    text[18] = '\n';
    write_text(file, name);
    write_text(file, text);
}

void copy_file(int file, const char* name)
{
    int source = open(name, O_RDONLY | O_CLOEXEC);
    char buffer[4096];
    for (ssize_t size; source >= 0 && (size = read(source, buffer, sizeof buffer)) > 0;)
        (void)!write(file, buffer, size_t(size));
    close(source);
}

const char* reason(int signal) { return *crash_reason ? crash_reason : sigdescr_np(signal); }

void write_report(int number, const siginfo_t* info, const ucontext_t* context)
{
    for (auto* folder : { &user_folder, &config_folder, &log_folder })
        mkdir(folder->c_str(), 0700);
    int file = open(report_file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600);
    if (file < 0)
        return;
    write_text(file, "KivRT has crashed: ");
    write_text(file, reason(number));
    write_number(file, "\naddress ", reinterpret_cast<uint64_t>(info->si_addr));
    static constexpr const char* names[] { "r8  ", "r9  ", "r10 ", "r11 ", "r12 ", "r13 ", "r14 ", "r15 ", "rdi ", "rsi ", "rbp ",
        "rbx ", "rdx ", "rax ", "rcx ", "rsp ", "rip " };
    for (int i = 0; i < int(std::size(names)); ++i)
        write_number(file, names[i], uint64_t(context->uc_mcontext.gregs[i]));
    void* frames[64];
    write_text(file, "\n");
    backtrace_symbols_fd(frames, backtrace(frames, int(std::size(frames))), file);
    write_text(file, "\n");
    copy_file(file, "/proc/self/maps");
    close(file);
    has_report = true;
}

void write_last_line()
{
    write_text(STDERR_FILENO, "KivRT has crashed: ");
    write_text(STDERR_FILENO, reason(crash_signal));
    if (has_report) {
        write_text(STDERR_FILENO, "; the report lies in ");
        write_text(STDERR_FILENO, report_file.c_str());
    }
    write_text(STDERR_FILENO, "\n");
}

// Ends the program as the signal would have without a handler.
void end_program()
{
    write_last_line();
    sigset_t all;
    sigemptyset(&all);
    sigaddset(&all, crash_signal);
    signal(crash_signal, SIG_DFL);
    pthread_sigmask(SIG_UNBLOCK, &all, nullptr);
    raise(crash_signal);
    _exit(1);
}

void handle_crash(int number, siginfo_t* info, void* context)
{
    if (crash_exit)
        siglongjmp(*crash_exit, 1);
    pid_t none = 0, thread = pid_t(syscall(SYS_gettid));
    if (!reporting_thread.compare_exchange_strong(none, thread)) {
        if (none == thread)
            end_program();      // the report or a quit task crashed as well
        for (;;)
            pause();
    }
    crash_signal = number;
    signal(SIGALRM, [](int) { end_program(); });      // a quit task may wait for what will never come
    alarm(seconds_for_quit_tasks);
    write_report(number, info, static_cast<ucontext_t*>(context));
    quittask_runall();
    end_program();
}

}

static constexpr size_t crash_stack_size = 64 * 1024;

CrashStack::CrashStack()
    : m_memory(new char[crash_stack_size])
{
    stack_t own { m_memory.get(), 0, crash_stack_size };
    sigaltstack(&own, nullptr);
}

CrashStack::~CrashStack()
{
    stack_t none { nullptr, SS_DISABLE, 0 };
    sigaltstack(&none, nullptr);
}

void install_crash_reports()
{
    const char* config = getenv("XDG_CONFIG_HOME");
    const char* home = getenv("HOME");
    user_folder = config && *config == '/' ? config : std::string(home ? home : "") + "/.config";
    config_folder = user_folder + "/Vandrel";
    log_folder = config_folder + "/Logs";
    report_file = log_folder + "/Kiv.dmp";
    void* frame;
    backtrace(&frame, 1);      // loads the unwinder now, not in the handler

    [[maybe_unused]] static auto* main_stack = new CrashStack;
    struct sigaction action { };
    action.sa_sigaction = handle_crash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    for (int number : signals)
        sigaction(number, &action, nullptr);
    are_crashes_reported = true;
}
