// Changes in folders, as inotify reports them. A report is waiting when the call that made the change returns, so code that
// takes the reports in before it uses what it knows of a folder is never behind the disk. Code that wants notices instead
// gets them on the main thread, when the folder has been quiet for a second.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

struct WatchedFolder {
    std::string name;
    bool wants_notices = false;

    std::atomic<uint32_t> renewals = 0;      // how often names in it have changed

    // The rest belongs to folder_watch.cpp.
    int number = -1;      // inotify's; -1 when it can't watch this folder
    int link_number =
        -1;                // that of a folder around, where what this one's name says may come or go: it is missing, or a link
    int64_t date = 0;      // compared instead when the folder can't be watched
    int64_t quiet_at = 0;      // in milliseconds; 0 while nothing has happened
};

struct EndWatch {
    void operator()(WatchedFolder* folder) const;
};
using FolderWatch = std::unique_ptr<WatchedFolder, EndWatch>;

// With notices, filewatchers_service is called on the main thread after changes.
FolderWatch watch_folder(const std::string& name, bool wants_notices = false);

// Takes in the waiting reports. The result is a count that changes when names changed in any watched folder.
uint32_t take_folder_reports();

void begin_folder_notices();                         // first in filewatchers_service
bool take_folder_notice(WatchedFolder& folder);      // whether it changed and has since been quiet for a second
