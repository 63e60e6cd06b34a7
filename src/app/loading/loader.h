// Opens files of every kind that the program knows, each in its own way: documents, plug-ins, collectives. A file that asks
// for itself is refused, and whatever a load binds while it runs is as before when it is over.
#pragma once

#include <kiv/binbuf.h>
#include <kiv/loader.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include "files/formats/file_types.h"

// What the user can open as a document: patchers in all their forms first.
inline constexpr uint32_t openable_types[] = { kiv::file_type("JSON"), old_patcher_type, kiv::file_type("TEXT"),
    code_patcher_type, project_type, project_archive_type, collective_type };

// A file of a kind that the program does not open goes to the "opened" boxes. False when none of them takes it.
bool open_file_bytype(const char* name, t_pathid path);

// While this lives, a person waits for a document, or for what a command does to files. If no window comes up, and errors were posted, the
// console shows them.
class AwaitedDocument {
public:
    AwaitedDocument();
    ~AwaitedDocument();
    AwaitedDocument(const AwaitedDocument&) = delete;
    AwaitedDocument& operator=(const AwaitedDocument&) = delete;
    static bool is_any() { return s_count > 0; }

private:
    friend class OthersAtWork;
    int32_t m_errors, m_windows;      // how many there were
    static inline int32_t s_count = 0;
};

// While this lives, what is posted, opened and closed has nothing to do with what a person waits for.
class OthersAtWork {
public:
    OthersAtWork();
    ~OthersAtWork();
    OthersAtWork(const OthersAtWork&) = delete;
    OthersAtWork& operator=(const OthersAtWork&) = delete;

private:
    int32_t m_errors, m_windows, m_awaited;
};

// Opens a file that a person chose, dropped, or named at a start.
void open_chosen_file(const char* name, t_pathid path);

// The object maker's answer to every name that it has no message for.
t_object* newobject_loadbyname(t_symbol* name, int32_t argc, t_atom* argv);

// What opens the files that are no patchers.
struct LoaderHooks {
    void (*edit_text)(const char* name, t_pathid path) = [](const char* name, t_pathid) {
        error("%s: a text without messages to the program", name);
    };
    void (*edit_messages)(t_binbuf* text, const char* name) = [](t_binbuf*, const char* name) {
        error("%s: a text without messages to the program", name);
    };
    void (*open_project)(const char* name, t_pathid path) = [](const char*, t_pathid) {};
    void (*open_project_archive)(const char* name, t_pathid path) = [](const char*, t_pathid) {};
};
inline LoaderHooks loader_hooks;

void loader_init();      // from then on boxes find their files
