#include "core/plugins/plugin.h"

#include <dlfcn.h>
#include <link.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <exception>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "core/base/crash_reason.h"
#include "core/base/post.h"
#include "core/plugins/classic.h"
#include "core/plugins/own_memory.h"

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

// A library that crashes while it is opened leaves the system's loader locked for this thread. All others would then wait for ever as
// soon as they begin or end. Its locks stand in one record, where no other mutex can be this thread's.
static void unlock_loader()
{
    auto* record = static_cast<char*>(dlvsym(RTLD_DEFAULT, "_rtld_global", "GLIBC_PRIVATE"));
    Dl_info info;
    const ElfW(Sym)* symbol = nullptr;
    if (!record || !dladdr1(record, &info, const_cast<void**>(reinterpret_cast<const void**>(&symbol)), RTLD_DL_SYMENT)
        || !symbol)
        return;
    for (size_t place = 0; place + sizeof(pthread_mutex_t) <= symbol->st_size; place += alignof(pthread_mutex_t)) {
        auto* lock = reinterpret_cast<pthread_mutex_t*>(record + place);
        auto& state = lock->__data;
        if (state.__kind != PTHREAD_MUTEX_RECURSIVE_NP || state.__owner != gettid())
            continue;
        for (auto count = state.__count; count > 0; --count)
            pthread_mutex_unlock(lock);
    }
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
        } catch (const std::exception& e) {
            is_good = false;
            set_crash_reason(e.what());
        } catch (...) {
            is_good = false;
        }
    }
    crash_exit = outer;
    if (!is_good)
        unlock_loader();
    return is_good;
}

static bool report_crash(t_symbol* class_name)
{
    error("external %s crashed while it was loaded", class_name->name);
    if (*crash_reason)
        error("%s", crash_reason);
    set_crash_reason("");
    return false;
}

// ---- libraries in folders where the system's loader doesn't look ------------------------------------------------------

static std::mutex folders_lock;
static auto& library_folders = *new std::vector<std::string>;

void look_for_libraries_in(const std::string& folder)
{
    std::lock_guard guard(folders_lock);
    library_folders.push_back(folder);
}

// False when it crashed.
static bool open_module(const char* path, void*& module)
{
    OwnMemory memory;
    void* volatile opened = nullptr;      // a crash leaves it readable
    bool is_good = survive([&] { opened = dlopen(path, RTLD_NOW | RTLD_LOCAL); });
    module = opened;
    if (opened)
        memory.give_to(opened);
    return is_good;
}

namespace {

// The libraries that one module needs. Once a library is open, the loader takes it for the one of its name.
class NeededLibraries {
public:
    explicit NeededLibraries(const char* module)
        : m_names { module }
    {
    }
    ~NeededLibraries()
    {
        for (auto [library, full_name] : m_renamed)
            library->l_name = full_name;
    }

    // Opens the library that the loader misses, as its message says; false when that was done before, or can't be.
    bool open_missing(const std::string& message)
    {
        auto [name, is_new] = m_names.insert(message.substr(0, message.find(": ")));
        if (!is_new)
            return false;
        auto own_name = name->substr(name->rfind('/') + 1);      // the linker may have noted where the library was then
        std::unique_lock hold(folders_lock);
        auto folders = library_folders;
        hold.unlock();
        return std::ranges::any_of(folders, [&](auto& folder) { return open(folder + '/' + own_name, *name); });
    }

private:
    bool open(const std::string& file, const std::string& name)
    {
        void* module = nullptr;
        if (access(file.c_str(), R_OK) != 0)
            return false;
        while (!module)
            if (!open_module(file.c_str(), module) || (!module && !open_missing(dlerror())))
                return false;
        // The loader knows a library that was linked without a name of its own by its full name only.
        link_map* library = nullptr;
        if (dlinfo(module, RTLD_DI_LINKMAP, &library) == 0)
            m_renamed.emplace_back(library, std::exchange(library->l_name, const_cast<char*>(name.c_str())));
        return true;
    }

    std::set<std::string> m_names;
    std::vector<std::pair<link_map*, char*>> m_renamed;
};

}

// ---- plug-ins ----------------------------------------------------------------------------------------------------------

bool load_plugin(const char* path, t_symbol* class_name, int16_t path_id)
{
    void* module = nullptr;
    std::string reason;
    NeededLibraries libraries(path);
    do {
        if (!open_module(path, module))
            return report_crash(class_name);
        if (!module)
            reason = dlerror();
    } while (!module && libraries.open_missing(reason));
    if (!module) {
        error("Error %d loading external %s", load_error(path), class_name->name);
        error("%s", reason.c_str());
        return false;
    }
    auto main = main_of(module);
    if (!main) {
        error("invalid external %s, undefined main", class_name->name);
        error("%s.kve has no function kiv_main", name_of_plugin_file(path)->name);
        return false;
    }
    ClassicContext context(class_name, name_of_plugin_file(path), path_id);
    return survive([=] { main(module); }) || report_crash(class_name);
}
