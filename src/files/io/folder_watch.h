// What the system reports about folders. The report of a change is waiting when the call that made it returns, so
// whoever takes the reports in before he looks at what he knows of a folder is never behind the disk. Those who want to
// be told instead hear of a folder on the main thread, when it has been quiet for a second.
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
    int number = -1;           // the system's; -1 when it can't watch this folder,
    int64_t date = 0;          // and its date is compared instead
    int64_t quiet_at = 0;      // in milliseconds; 0 while nothing has happened
};

struct EndWatch {
    void operator()(WatchedFolder* folder) const;
};
using FolderWatch = std::unique_ptr<WatchedFolder, EndWatch>;

// With notices, filewatchers_service is called on the main thread after changes.
FolderWatch watch_folder(const std::string& name, bool wants_notices = false);

// Takes in what was reported. The answer is another one when names changed in any watched folder.
uint32_t take_folder_reports();

void begin_folder_notices();                         // first in filewatchers_service
bool take_folder_notice(WatchedFolder& folder);      // whether it has had its quiet second since it was asked last
