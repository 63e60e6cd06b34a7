#include "files/io/folder_watch.h"

#include <kiv/util.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/hooks.h"
#include "files/io/file_watcher.h"
#include "system/scheduler/systimer.h"
#include "system/threads/threads.h"

namespace {

constexpr int64_t quiet_time = 1000;
constexpr uint32_t name_changes =
    IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_DELETE_SELF | IN_MOVE_SELF | IN_IGNORED | IN_UNMOUNT;
constexpr uint32_t watched_changes = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_DELETE_SELF | IN_MOVE_SELF
    | IN_MODIFY | IN_ATTRIB | IN_CLOSE_WRITE | IN_ONLYDIR;

int64_t now() { return int64_t(raw_time()); }

int64_t date_of(const std::string& name)
{
    struct stat status;
    return stat(name.c_str(), &status) == 0 ? status.st_mtim.tv_sec * 1000000000LL + status.st_mtim.tv_nsec : -1;
}

// The inotify watches and their reports. Everything is guarded by the lock, which is held for moments only. The descriptors
// stay open as long as the program runs.
class Reports {
public:
    void begin(WatchedFolder* folder);
    void end(WatchedFolder* folder);
    void take();
    void stop();

    std::mutex lock;
    uint32_t renewals = 0;
    bool is_announced = false;      // the main thread will look for notices

private:
    bool watch(WatchedFolder& folder);
    void change(WatchedFolder& folder, bool names);
    void report(const inotify_event& event);
    void lose(int number, bool with_inner);
    void lose_one(WatchedFolder* folder);
    void lose_inner(const std::vector<std::string>& names);
    void lose_link(int number, std::string_view name);
    void release(std::unordered_multimap<int, WatchedFolder*>& folders, int& number, WatchedFolder* folder);
    void compare_dates();
    int64_t next_notice() const;
    void serve();

    int m_queue = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    int m_wake = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    bool m_has_thread = false;
    std::atomic<bool> m_is_over = false;
    std::thread m_thread;
    std::unordered_multimap<int, WatchedFolder*> m_by_number;      // several for the same folder
    std::unordered_multimap<int, WatchedFolder*> m_links;          // by their link_number
    std::vector<WatchedFolder*> m_unwatched;
    std::vector<WatchedFolder*> m_with_notices;
};

Reports& reports()
{
    static auto& reports = *new Reports;
    return reports;
}

bool Reports::watch(WatchedFolder& folder)
{
    folder.number = m_queue < 0 ? -1 : inotify_add_watch(m_queue, folder.name.c_str(), watched_changes);
    if (folder.number < 0)
        return false;
    m_by_number.emplace(folder.number, &folder);
    if (struct stat status; lstat(folder.name.c_str(), &status) == 0 && S_ISLNK(status.st_mode)) {
        folder.link_number =
            inotify_add_watch(m_queue, folder.name.substr(0, folder.name.rfind('/') + 1).c_str(), watched_changes);
        m_links.emplace(folder.link_number, &folder);
    }
    return true;
}

void Reports::release(std::unordered_multimap<int, WatchedFolder*>& folders, int& number, WatchedFolder* folder)
{
    if (number < 0)
        return;
    auto [first, last] = folders.equal_range(number);
    folders.erase(std::find_if(first, last, [=](auto& entry) { return entry.second == folder; }));
    if (!m_by_number.contains(number) && !m_links.contains(number))
        inotify_rm_watch(m_queue, number);
    number = -1;
}

void Reports::begin(WatchedFolder* folder)
{
    if (!watch(*folder)) {
        folder->date = date_of(folder->name);
        m_unwatched.push_back(folder);
    }
    if (!folder->wants_notices)
        return;
    m_with_notices.push_back(folder);
    if (!m_has_thread) {
        m_has_thread = true;
        m_thread = start_thread([this] { serve(); });
        quittask_install([](void*) { reports().stop(); }, nullptr);
    }
}

void Reports::end(WatchedFolder* folder)
{
    std::erase(m_unwatched, folder);
    std::erase(m_with_notices, folder);
    release(m_links, folder->link_number, folder);
    release(m_by_number, folder->number, folder);
}

void Reports::change(WatchedFolder& folder, bool names)
{
    if (names) {
        ++folder.renewals;
        ++renewals;
    }
    if (!folder.wants_notices)
        return;
    if (folder.quiet_at == 0)      // the thread may be asleep
        eventfd_write(m_wake, 1);
    folder.quiet_at = now() + quiet_time;
}

void Reports::report(const inotify_event& event)
{
    if (event.mask & IN_Q_OVERFLOW) {      // reports were lost
        for (auto& [number, folder] : m_by_number)
            change(*folder, true);
        return;
    }
    auto [first, last] = m_by_number.equal_range(event.wd);
    for (auto at = first; at != last; ++at)
        change(*at->second, event.mask & name_changes);
    if (event.len != 0 && event.mask & name_changes)
        lose_link(event.wd, event.name);
    if (event.mask & (IN_IGNORED | IN_MOVE_SELF))
        lose(event.wd, event.mask & IN_MOVE_SELF);
}

void Reports::lose_one(WatchedFolder* folder)
{
    release(m_links, folder->link_number, folder);
    folder->number = -1;
    folder->date = -1;
    m_unwatched.push_back(folder);
}

void Reports::lose_inner(const std::vector<std::string>& names)
{
    std::erase_if(m_by_number, [&](auto& entry) {
        bool is_inside =
            std::any_of(names.begin(), names.end(), [&](auto& name) { return entry.second->name.starts_with(name + '/'); });
        if (is_inside)
            lose_one(entry.second);
        return is_inside;
    });
}

// Drops the watch of a folder that has left its place; another may come there. inotify reports nothing for the folders inside
// one that was moved.
void Reports::lose(int number, bool with_inner)
{
    std::vector<std::string> names;
    auto [first, last] = m_by_number.equal_range(number);
    std::vector<std::pair<int, WatchedFolder*>> lost(first, last);
    m_by_number.erase(first, last);
    for (auto& [_, folder] : lost) {
        names.push_back(folder->name);
        lose_one(folder);
    }
    if (!with_inner)
        return;
    inotify_rm_watch(m_queue, number);
    lose_inner(names);
}

// The same for a link: it may lead to another folder now, or be one.
void Reports::lose_link(int number, std::string_view name)
{
    std::vector<WatchedFolder*> lost;
    auto [first, last] = m_links.equal_range(number);
    for (auto at = first; at != last; ++at)
        if (std::string_view(at->second->name).ends_with('/' + std::string(name)))
            lost.push_back(at->second);
    std::vector<std::string> names;
    for (auto* folder : lost) {
        release(m_by_number, folder->number, folder);
        lose_one(folder);
        names.push_back(folder->name);
    }
    if (!lost.empty())
        lose_inner(names);
}

void Reports::take()
{
    alignas(inotify_event) char buffer[16384];
    for (ssize_t size; (size = read(m_queue, buffer, sizeof buffer)) > 0;) {
        for (char* at = buffer; at < buffer + size;) {
            auto* event = reinterpret_cast<inotify_event*>(at);
            report(*event);
            at += sizeof *event + event->len;
        }
    }
    if (!m_unwatched.empty())
        compare_dates();
}

void Reports::compare_dates()
{
    std::erase_if(m_unwatched, [this](WatchedFolder* folder) {
        int64_t date = date_of(folder->name);
        if (date == folder->date)
            return false;
        folder->date = date;
        change(*folder, true);
        return date >= 0 && watch(*folder);      // perhaps it can be watched now
    });
}

int64_t Reports::next_notice() const
{
    int64_t next = INT64_MAX;
    for (auto* folder : m_with_notices)
        if (folder->quiet_at != 0)
            next = std::min(next, folder->quiet_at);
    return next;
}

void Reports::stop()
{
    m_is_over = true;
    eventfd_write(m_wake, 1);
    m_thread.join();
}

void Reports::serve()
{
    constexpr int64_t usual_wait = 3600000, wait_for_dates = 500, wait_for_main_thread = 50;
    while (!m_is_over) {
        int64_t wait;
        bool announces = false;
        {
            std::lock_guard guard(lock);
            take();
            wait = m_unwatched.empty() ? usual_wait : wait_for_dates;
            int64_t left = next_notice() - now();
            if (left > 0) {
                wait = std::min(wait, left);
            } else {
                wait = wait_for_main_thread;
                announces = !std::exchange(is_announced, true);
            }
        }
        if (announces)
            hooks.call_later(nullptr, reinterpret_cast<t_method>(filewatchers_service), nullptr, 0, nullptr);
        pollfd sources[] = { { m_queue, POLLIN, 0 }, { m_wake, POLLIN, 0 } };
        poll(sources, 2, int(wait));
        eventfd_t count;
        eventfd_read(m_wake, &count);
    }
}

}

FolderWatch watch_folder(const std::string& name, bool wants_notices)
{
    FolderWatch folder(new WatchedFolder { .name = name, .wants_notices = wants_notices });
    std::lock_guard guard(reports().lock);
    reports().begin(folder.get());
    return folder;
}

void EndWatch::operator()(WatchedFolder* folder) const
{
    {
        std::lock_guard guard(reports().lock);
        reports().end(folder);
    }
    delete folder;
}

uint32_t take_folder_reports()
{
    std::lock_guard guard(reports().lock);
    reports().take();
    return reports().renewals;
}

void begin_folder_notices()
{
    std::lock_guard guard(reports().lock);
    reports().take();      // or a folder could pass for quiet that has just changed
    reports().is_announced = false;
}

bool take_folder_notice(WatchedFolder& folder)
{
    std::lock_guard guard(reports().lock);
    if (folder.quiet_at == 0 || folder.quiet_at > now())
        return false;
    folder.quiet_at = 0;
    return true;
}
