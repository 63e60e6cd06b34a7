#include "patcher/model/project_link.h"

#include <atomic>
#include <mutex>
#include <unordered_set>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "files/paths/names.h"
#include "patcher/box/box.h"
#include "patcher/hooks.h"
#include "patcher/model/to_project.h"
#include "patcher/model/unsaved.h"

namespace {

std::mutex& linked_lock = *new std::mutex;
auto& linked = *new std::unordered_set<t_jpatcher*>;      // the patchers that have a project

void find_file_again(t_jpatcher* p)
{
    char name[name_size];
    t_pathid path = 0;
    if (p->vol < 0 && put_name(name, p->filename->name) && !path_fileexists(name, t_pathid(p->vol))
        && locatefile_extended(name, &path, nullptr, nullptr, 0) == 0)
        jpatcher_followfile(p, name, path);
}

}

t_object* jpatcher_getproject(t_jpatcher* p) { return std::atomic_ref(p->project).load(); }

void jpatcher_setproject(t_jpatcher* p, t_object* project)
{
    if (jpatcher_getproject(p) == project)
        return;
    std::lock_guard guard(linked_lock);
    std::atomic_ref(p->project).store(project);
    if (project)
        linked.insert(p);
    else
        linked.erase(p);
}

void jpatcher_forgetproject(t_object* project)
{
    std::lock_guard guard(linked_lock);
    std::erase_if(linked, [=](t_jpatcher* p) {
        auto* expected = project;
        return std::atomic_ref(p->project).compare_exchange_strong(expected, nullptr);
    });
}

void jpatcher_embedproject(t_jpatcher* p, t_object* project)
{
    jpatcher_setproject(p, project);
    object_obex_storeflags(p, sym::embedproject, project, OBJPTR_DATA);
}

void jpatcher_readproject(t_jpatcher* p, t_dictionary* d)
{
    if (auto* project = dictionary_in(d, sym::project))
        patcher_hooks.read_device_project(p, project);
}

void jpatcher_writeproject(t_jpatcher* p, t_dictionary* d)
{
    t_object *project = jpatcher_getproject(p), *embedded = nullptr;
    if (project && object_obex_lookup(p, sym::embedproject, &embedded) == 0 && embedded == project)
        dictionary_appenddictionary(d, sym::project, to_project::serialize(project));
}

void jpatcher_followfile(t_jpatcher* p, const char* name, t_pathid path)
{
    OwnedDictionary dates(dictionary_clone(known_dates(p)));
    p->set_file(name, path, 0);
    set_known_dates(p, dates.get());
}

void jpatcher_updatepathids(t_jpatcher* p)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, p);
    for (auto* b : p->boxes()) {
        auto* inner = is_object(b) ? as_patcher(object_of(b)) : nullptr;
        if (!inner)
            continue;
        find_file_again(inner);
        jpatcher_updatepathids(inner);
    }
}
