#include "core/plugins/own_memory.h"

#include <dlfcn.h>
#include <link.h>
#include <sys/mman.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>

namespace {

struct Range {
    uintptr_t begin, end;
};

Range range_of(const link_map* library)
{
    struct Search {
        uintptr_t address;
        Range found;
    } search { library->l_addr, { UINTPTR_MAX, 0 } };
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* data) {
            auto& [address, found] = *static_cast<Search*>(data);
            if (info->dlpi_addr != address)
                return 0;
            for (auto* part = info->dlpi_phdr; part != info->dlpi_phdr + info->dlpi_phnum; ++part)
                if (part->p_type == PT_LOAD)
                    found = { std::min(found.begin, address + part->p_vaddr),
                        std::max(found.end, address + part->p_vaddr + part->p_memsz) };
            return 1;
        },
        &search);
    return search.found;
}

// Where the system grants no such memory, the file's stays.
void replace(uintptr_t place, size_t size, int access)
{
    void* copy = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (copy == MAP_FAILED)
        return;
    auto* old = reinterpret_cast<void*>(place);
    iovec to { copy, size }, from { old, size };      // the system reads also what a sanitizer keeps the program from
    if (process_vm_readv(getpid(), &to, 1, &from, 1, 0) != ssize_t(size) || mprotect(copy, size, access) != 0
        || mremap(copy, size, size, MREMAP_MAYMOVE | MREMAP_FIXED, old) == MAP_FAILED)
        munmap(copy, size);
}

}

std::set<std::string> OwnMemory::running_threads()
{
    std::set<std::string> all;
    std::error_code failure;      // one that ends is left out
    for (std::filesystem::directory_iterator next("/proc/self/task", failure), end; !failure && next != end;
         next.increment(failure))
        all.insert(next->path().filename());
    return all;
}

void OwnMemory::give_to(void* module) const
{
    link_map* library = nullptr;
    if (dlinfo(module, RTLD_DI_LINKMAP, &library) != 0 || !std::ranges::includes(m_threads, running_threads()))
        return;
    auto [first, last] = range_of(library);
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        unsigned long begin = 0, end = 0, file = 0;
        char access[5] = "";
        if (std::sscanf(line.c_str(), "%lx-%lx %4s %*s %*s %lu", &begin, &end, access, &file) == 4 && file != 0 && begin >= first
            && begin < last && access[0] == 'r')
            replace(begin, end - begin, PROT_READ | (access[1] == 'w' ? PROT_WRITE : 0) | (access[2] == 'x' ? PROT_EXEC : 0));
    }
}
