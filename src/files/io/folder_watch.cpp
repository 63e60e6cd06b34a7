#include "files/io/folder_watch.h"

#include <kiv/util.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <mutex>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "files/io/file_watcher.h"
#include "files/paths/names.h"
#include "system/events/later.h"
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

bool is_there(const std::string& folder)
{
    struct stat status;
    return stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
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
    struct Awaited {
        WatchedFolder* folder;
        std::string name;      // a full one
    };

    bool watch(WatchedFolder& folder);
    void change(WatchedFolder& folder, bool names);
    void report(const inotify_event& event);
    bool await(WatchedFolder& folder, const std::string& name);
    void end_watching(WatchedFolder& folder);
    void end_waiting(WatchedFolder& folder);
    void forget_unneeded(int number);
    void lose(int number, bool with_inner);
    void lose_awaited(int number, std::string_view name = {});
    void lose_all(const std::vector<WatchedFolder*>& folders, bool with_inner);
    void lose_one(WatchedFolder* folder);
    template<class Test> void lose_if(Test is_lost);
    void compare_dates();
    int64_t next_notice() const;
    void serve();

    int m_queue = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    int m_wake = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    bool m_has_thread = false;
    std::atomic<bool> m_is_over = false;
    std::thread m_thread;
    std::unordered_multimap<int, WatchedFolder*> m_by_number;      // several for the same folder
    std::unordered_multimap<int, Awaited> m_awaited;               // by their link_number
    std::vector<WatchedFolder*> m_unwatched;
    std::vector<WatchedFolder*> m_with_notices;
};

Reports& reports()
{
    static auto& reports = *new Reports;
    return reports;
}

// Hears when something of this name, which is the watched folder's or begins it, comes or goes.
bool Reports::await(WatchedFolder& folder, const std::string& name)
{
    folder.link_number = inotify_add_watch(m_queue, openable_folder_of(name).c_str(), watched_changes);
    if (folder.link_number >= 0)
        m_awaited.emplace(folder.link_number, Awaited { &folder, name });
    return folder.link_number >= 0;
}

// False when only its date can tell of changes. One that is missing is awaited from the nearest folder around that is there.
bool Reports::watch(WatchedFolder& folder)
{
    folder.number = inotify_add_watch(m_queue, folder.name.c_str(), watched_changes);
    if (folder.number >= 0) {
        m_by_number.emplace(folder.number, &folder);
        if (struct stat status;
            lstat(folder.name.c_str(), &status) == 0 && S_ISLNK(status.st_mode))      // it watches where that leads
            await(folder, folder.name);
        return true;
    }
    for (auto name = folder.name; (errno == ENOENT || errno == ENOTDIR) && name.size() > 1; name = openable_folder_of(name))
        if (await(folder, name)) {
            if (!is_there(name))
                return true;
            end_waiting(folder);      // it has just come
            return false;
        }
    return false;
}

void Reports::forget_unneeded(int number)
{
    if (!m_by_number.contains(number) && !m_awaited.contains(number))
        inotify_rm_watch(m_queue, number);
}

void Reports::end_watching(WatchedFolder& folder)
{
    int number = std::exchange(folder.number, -1);
    auto [first, last] = m_by_number.equal_range(number);
    if (auto found = std::find_if(first, last, [&](auto& entry) { return entry.second == &folder; }); found != last) {
        m_by_number.erase(found);
        forget_unneeded(number);
    }
}

void Reports::end_waiting(WatchedFolder& folder)
{
    int number = std::exchange(folder.link_number, -1);
    auto [first, last] = m_awaited.equal_range(number);
    if (auto found = std::find_if(first, last, [&](auto& entry) { return entry.second.folder == &folder; }); found != last) {
        m_awaited.erase(found);
        forget_unneeded(number);
    }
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
    end_waiting(*folder);
    end_watching(*folder);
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
        return lose_if([](auto& folder) { return folder.link_number >= 0; });
    }
    auto [first, last] = m_by_number.equal_range(event.wd);
    for (auto at = first; at != last; ++at)
        change(*at->second, event.mask & name_changes);
    if (event.len != 0 && event.mask & name_changes)
        lose_awaited(event.wd, event.name);
    if (event.mask & (IN_IGNORED | IN_MOVE_SELF)) {
        lose(event.wd, event.mask & IN_MOVE_SELF);
        lose_awaited(event.wd);
    }
}

void Reports::lose_one(WatchedFolder* folder)
{
    end_watching(*folder);
    end_waiting(*folder);
    folder->date = -1;
    m_unwatched.push_back(folder);
}

template<class Test> void Reports::lose_if(Test is_lost)
{
    std::unordered_set<WatchedFolder*> lost;
    for (auto& [number, folder] : m_by_number)
        if (is_lost(*folder))
            lost.insert(folder);
    for (auto& [number, awaited] : m_awaited)
        if (is_lost(*awaited.folder))
            lost.insert(awaited.folder);
    for (auto* folder : lost)
        lose_one(folder);
}

// Drops the watch of a folder that has left its place; another may come there. inotify reports nothing for the folders inside
// one that was moved.
void Reports::lose(int number, bool with_inner)
{
    std::vector<WatchedFolder*> lost;
    auto [first, last] = m_by_number.equal_range(number);
    std::transform(first, last, std::back_inserter(lost), [](auto& entry) { return entry.second; });
    lose_all(lost, with_inner);
}

// Looks anew for those that wait for something of this name, or for anything, in the folder of this number.
void Reports::lose_awaited(int number, std::string_view name)
{
    std::vector<WatchedFolder*> lost;
    auto [first, last] = m_awaited.equal_range(number);
    for (auto at = first; at != last; ++at)
        if (name.empty() || last_component(at->second.name) == name)
            lost.push_back(at->second.folder);
    lose_all(lost, true);
}

void Reports::lose_all(const std::vector<WatchedFolder*>& folders, bool with_inner)
{
    for (auto* folder : folders)
        lose_one(folder);
    if (with_inner && !folders.empty())
        lose_if([&](auto& inner) {
            return std::ranges::any_of(folders, [&](auto* folder) { return inner.name.starts_with(folder->name + '/'); });
        });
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
        bool has_changed = std::exchange(folder->date, date) != date;
        if (has_changed)
            change(*folder, true);
        return (has_changed || date < 0) && watch(*folder);      // perhaps it can be watched now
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
            later<filewatchers_service>();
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
