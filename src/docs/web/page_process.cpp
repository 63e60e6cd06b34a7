#include "docs/web/page_process.h"

#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "system/os/process.h"

std::string page_program_file() { return full_name_in(path_application(), "support/kivrt-web"); }

std::unique_ptr<PageProcess> PageProcess::start(Listener listener)
{
    int channel = -1;
    errno = start_process_with_channel({ page_program_file() }, &channel);
    return std::unique_ptr<PageProcess>(errno == 0 ? new PageProcess(channel, std::move(listener)) : nullptr);
}

PageProcess::PageProcess(int channel, Listener listener)
    : m_channel(channel)
    , m_listener(std::move(listener))
{
    listen();
}

PageProcess::~PageProcess()
{
    juce::LinuxEventLoop::unregisterFdCallback(m_channel);
    close(m_channel);
}

void PageProcess::listen()
{
    juce::LinuxEventLoop::registerFdCallback(m_channel, [this](int) { readEvents(); });
}

// A listener may run the event loop, for a dialog. The next events wait meanwhile, so that they keep their order.
void PageProcess::readEvents()
{
    char bytes[1024];
    ssize_t count = recv(m_channel, bytes, sizeof bytes, MSG_DONTWAIT);
    if (count < 0 && (errno == EAGAIN || errno == EINTR))
        return;
    juce::WeakReference<PageProcess> self(this);
    auto listener = m_listener;
    juce::LinuxEventLoop::unregisterFdCallback(m_channel);
    if (count > 0)
        m_reader.add({ bytes, size_t(count) });
    while (auto event = m_reader.take()) {
        listener(*event);
        if (!self)
            return;
    }
    if (count <= 0 || m_reader.is_broken())
        listener({ web::Kind::CRASHED });
    else
        listen();
}

// A program that takes no commands any more counts as crashed.
void PageProcess::send(const web::Packet& command)
{
    constexpr size_t most_unsent = 4 * web::longest_text;
    if (m_unsent.size() > most_unsent) {
        shutdown(m_channel, SHUT_RDWR);
        return;
    }
    m_unsent += bytes_of(command);
    writeCommands();
}

void PageProcess::writeCommands()
{
    constexpr int retry_time = 10;
    ssize_t count = ::send(m_channel, m_unsent.data(), m_unsent.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    if (count >= 0)
        m_unsent.erase(0, size_t(count));
    else if (errno != EAGAIN && errno != EINTR)
        m_unsent.clear();      // the program has ended, which readEvents will report
    if (m_unsent.empty())
        stopTimer();
    else if (!isTimerRunning())
        startTimer(retry_time);
}
