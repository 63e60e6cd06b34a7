#include "app/lifecycle/engine.h"

#include <dlfcn.h>
#include <kiv/object.h>
#include <kiv/post.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/plugins/plugin.h"
#include "files/paths/names.h"
#include "files/paths/places.h"

static std::string support_folder() { return folder_of(program_file()) + "/support"; }

void main_initsupportfolder()
{
    const char* others = getenv("PATH");
    auto path = support_folder();
    look_for_libraries_in(path);
    if (others && *others)      // an empty part would mean the folder that the user is in
        path.append(":").append(others);
    setenv("PATH", path.c_str(), 1);
}

void ad_load()
{
    static void* engine = nullptr;      // never unloaded: threads of its own may run to the end
    if (engine)
        return;
    auto file = support_folder() + "/libKivAudio.so";
    engine = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!engine) {
        if (auto* reason = dlerror(); access(file.c_str(), F_OK) == 0)
            cpost("%s\n", reason);
        post("unable to load KivAudio.dll!");
        return;
    }
    if (auto initialise = reinterpret_cast<void (*)()>(dlsym(engine, "z_sysinit")))
        initialise();
}

void stop_engine()
{
    if (auto* dsp = sym::dsp->thing; is_object(dsp) && zgetfn(dsp, sym::stop))
        object_method(dsp, sym::stop);
}
