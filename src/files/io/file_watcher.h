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
    bool take_date();      // whether it is a new one
    void look();           // and tell the owner when there is something new

    t_object* owner;
    int16_t path;
    std::string name;
    int32_t date = 0;           // whoever saves the file himself may set it, and hears nothing
    int32_t seen_date = 0;      // what it was here
    int64_t seen_time = 0;      // the same more exactly, since a file may change twice in a second
    char is_started = 0;
    FolderWatch folder;
};

// Tells the owners of all that changed a second ago.
void filewatchers_service();

void filewatcher_initclass();
