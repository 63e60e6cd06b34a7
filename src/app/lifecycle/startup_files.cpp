#include "app/lifecycle/startup_files.h"

#include <kiv/box.h>
#include <kiv/loader.h>
#include <kiv/queue.h>

#include <array>

#include "core/atoms/known_symbols.h"
#include "core/plugins/classic.h"
#include "files/formats/collective.h"
#include "files/formats/file_types.h"
#include "files/hooks.h"
#include "files/paths/names.h"
#include "files/paths/places.h"
#include "files/search/object_names.h"
#include "files/search/search_path.h"
#include "objects/objects.h"
#include "patcher/model/patcher.h"
#include "system/events/later.h"

using kiv::file_type;

static void open_patcher(const char* name, t_pathid folder, uint32_t type)
{
    internals_initclass();      // it may have any box
    path_buildcache();
    std::array<t_atom, 10> arguments;
    crosshatch(arguments.data());
    t_object* made;
    {
        Binding messages_to_nobody(gensym("//"), sym::kiv->thing);      // are for the program, in older texts
        made = file_hooks.load_file(name, folder, type, int32_t(arguments.size()), arguments.data());
    }
    if (made)
        object_method(made, sym::front);
}

static void open_file(const char* name, t_pathid folder, uint32_t type)
{
    switch (type) {
    case plugin_type: {
        t_symbol* class_name;
        nametab_namefromfilename(name, &class_name);
        loader_loadexternal(name, folder, class_name);
        break;
    }
    case file_type("JSON"):
    case file_type("TEXT"):
    case old_patcher_type: open_patcher(name, folder, type);
    }
}

void startup_load(const char* folder_name)
{
    for (auto path : folders_of_packages(folder_name, 1)) {
        auto* folder = path_openfolder(path);
        char name[name_size];
        for (uint32_t type; path_foldernextfile(folder, &type, name, nullptr);)
            open_file(name, path, type);
        path_closefolder(folder);
    }
}

// ---- the standalone's collective ------------------------------------------------------------------------------------------

static t_collective* own_collective = nullptr;

void single_open()
{
    auto name = standalone_name();
    if (is_standalone && path_fileexists(name.c_str(), path_application()))
        own_collective = xpcoll_open(name.c_str(), path_application(), collective_type, false, 0, nullptr);
}

void kernel_init()
{
    if (own_collective)
        later<[](t_collective* x) { xpcoll_load(x, 0, nullptr); }>(own_collective);
}

// ---- onecopy --------------------------------------------------------------------------------------------------------------

void onecopy_init()
{
    struct OneCopy : kiv::Object {
        static OneCopy* create() { return kiv::make<OneCopy>(); }
    };
    kiv::Class<OneCopy>("onecopy");
}
