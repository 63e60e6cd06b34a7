#include "core/plugins/plugin.h"

#include <dlfcn.h>
#include <link.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "core/base/post.h"
#include "core/plugins/classic.h"

using Main = int (*)(void* module);

// dlerror gives a sentence, not a number: the code is errno when the file can't be read, else that it is no plug-in.
static int load_error(const char* path) { return access(path, R_OK) == 0 ? ENOEXEC : errno; }

// dlsym also finds what the libraries define that the file needs. Their main is not the plug-in's.
static Main main_of(void* module)
{
    void* found = dlsym(module, "main");
    link_map *wanted = nullptr, *actual = nullptr;
    Dl_info info;
    if (!found || dlinfo(module, RTLD_DI_LINKMAP, &wanted) != 0
        || !dladdr1(found, &info, reinterpret_cast<void**>(&actual), RTLD_DL_LINKMAP) || wanted != actual)
        return nullptr;
    return reinterpret_cast<Main>(found);
}

// Runs code of the plug-in's. False when it crashed or threw an exception. Nothing that has a destructor may stand between here and there.
template<class Call> static bool survive(Call call)
{
    auto* outer = crash_exit;
    sigjmp_buf exit;
    bool is_good = sigsetjmp(exit, 1) == 0;
    if (is_good) {
        crash_exit = &exit;
        try {
            call();
        } catch (...) {
            is_good = false;
        }
    }
    crash_exit = outer;
    return is_good;
}

static bool report_crash(t_symbol* class_name)
{
    error("external %s crashed while it was loaded", class_name->name);
    return false;
}

bool load_plugin(const char* path, t_symbol* class_name, int16_t path_id)
{
    void* volatile module = nullptr;      // a crash leaves it readable
    if (!survive([&] { module = dlopen(path, RTLD_NOW | RTLD_LOCAL); }))
        return report_crash(class_name);
    if (!module) {
        std::string reason = dlerror();
        error("Error %d loading external %s", load_error(path), class_name->name);
        error("%s", reason.c_str());
        return false;
    }
    auto main = main_of(module);
    if (!main) {
        error("invalid external %s, undefined main", class_name->name);
        return false;
    }
    ClassicContext context(class_name, name_of_plugin_file(path), path_id);
    return survive([=] { main(module); }) || report_crash(class_name);
}
