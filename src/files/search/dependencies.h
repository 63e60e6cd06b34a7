// The files that a document needs. Each is recorded once, with the objects that need it.
#pragma once

#include <kiv/box.h>
#include <kiv/path.h>

#include <memory>
#include <string>
#include <vector>

#include "files/formats/file_formats.h"

struct t_dependency : kiv::Object {
    t_symbol* name;
    t_pathid path;
    uint32_t type;
    bool is_folder;
    int64_t time;      // of its last change; 0 while it is missing
    int32_t flags;
    std::vector<t_symbol*> owners;
};

struct t_dependencylist : kiv::Object {
    void closed();

    std::vector<t_dependency*> dependencies;
};

enum { DEPENDENCY_IGNORED = 1 };

void dependencylist_initclass();
void dependency_initclass();
t_dependencylist* dependencylist_new();

// With path 0 the file is looked for. The type "fold" among the types makes it a folder.
t_dependency* dependencylist_adddependency(
    t_dependencylist* list, t_symbol* name, t_pathid path, const uint32_t* types, int32_t count, int32_t flags, t_symbol* owner);
void dependencylist_addfile(t_dependencylist* list, int32_t flags, t_symbol* name, t_pathid path);
