#include "files/io/file_watcher.h"

#include <kiv/path.h>
#include <kiv/post.h>

#include <algorithm>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/thread_state.h"
#include "core/object/object_range.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

// The watchers that are running. Only the main thread uses this list.
static std::vector<t_filewatcher*> started;

t_filewatcher::t_filewatcher(t_object* owner, int16_t path, const char* name)
    : owner(owner)
    , path(path)
    , name(name)
{
    t_pathid folder;
    if (*name && !is_collective(path) && path_subfolderid(path, name, &folder) == 0) {
        this->path = folder;
        this->name.clear();
    }
}

bool t_filewatcher::take_date()
{
    int64_t time = 0;
    uint32_t new_date = 0;
    if (!file_time(existing_name_in(path, name), time) || path_getfilemoddate(name.c_str(), path, &new_date) != 0)
        time = new_date = 0;      // the file has gone, which is a change too
    bool is_same = int32_t(new_date) == date && (date != seen_date || time == seen_time);
    date = seen_date = int32_t(new_date);
    seen_time = time;
    return !is_same;
}

t_filewatcher* filewatcher_new(void* owner, int16_t path, const char* name) noexcept
{
    if (!kiv::class_of<t_filewatcher>)
        filewatcher_initclass();
    return kiv::make<t_filewatcher>(static_cast<t_object*>(owner), path, name ? name : "");
}

int32_t filewatcher_start(t_filewatcher* x) noexcept
{
    if (is_collective(x->path))
        return x->path;
    if (x->is_started)
        return 0;
    auto full_name = existing_name_in(x->path, x->name);
    if (full_name.empty()) {
        full_name = full_name_in(x->path, x->name);
        cpost("filewatcher_start: file [%s] doesn't appear to exist\n", full_name.empty() ? x->name.c_str() : full_name.c_str());
        return 0;
    }
    if (!x->name.empty())      // the name may be a full one, or begin with folders
        full_name.resize(std::max<size_t>(full_name.rfind('/'), 1));
    x->folder = watch_folder(full_name, true);
    x->take_date();
    x->is_started = 1;
    started.push_back(x);
    return 0;
}

void filewatcher_stop(t_filewatcher* x) noexcept
{
    if (!x->is_started)
        return;
    std::erase(started, x);
    x->is_started = 0;
    x->folder.reset();
}

void t_filewatcher::look()
{
    bool is_new = take_date();
    if ((is_new || name.empty()) && is_object(owner))
        kiv::call(getfn(owner, sym::filechanged), owner, name.c_str(), t_word(path));
}

// Notifies the owners of changed files. An owner may stop or free any watcher meanwhile.
void filewatchers_service()
{
    begin_folder_notices();
    if (!on_main_thread())      // there is no service for it yet: the next call will find them
        return;
    auto all = started;
    for (auto* watcher : all)
        if (std::find(started.begin(), started.end(), watcher) != started.end() && take_folder_notice(*watcher->folder))
            watcher->look();
}

void filewatcher_initclass()
{
    constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    kiv::Class<t_filewatcher>("filewatcher", sym::nobox)
        .raw<filewatcher_start>("start")
        .raw<filewatcher_stop>("stop")
        .attribute<&t_filewatcher::path>("path", read_only)
        .attribute<&t_filewatcher::date>("moddate")
        .attribute<&t_filewatcher::is_started>("started", read_only);
}
