// The record behind a file watcher, and the main thread's part of its work.
#pragma once

#include <kiv/box.h>
#include <kiv/filewatcher.h>

#include <string>

#include "files/io/folder_watch.h"

struct t_filewatcher : kiv::Object {
    static t_filewatcher* create(void* owner, int32_t path, const char* name)
    {
        return filewatcher_new(owner, int16_t(path), name);
    }
    t_filewatcher(t_object* owner, int16_t path, const char* name);
    void closed() { filewatcher_stop(this); }
    bool take_date();      // reads the file's date; true when it is new
    void look();           // notifies the owner when the file has changed

    t_object* owner;
    int16_t path;
    std::string name;
    int32_t date = 0;           // an owner that saves the file itself may set this, and is not notified
    int32_t seen_date = 0;      // the date as the watcher last read it
    int64_t seen_time = 0;      // that date more exactly, since a file may change twice in a second
    char is_started = 0;
    FolderWatch folder;
};

// Notifies the owners of all files that changed a second ago.
void filewatchers_service();

void filewatcher_initclass();
