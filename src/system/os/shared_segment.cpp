#include "system/os/shared_segment.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

namespace {

// Everyone who has the segment open holds the lock in its shared form. So whoever gets it alone is the only one.
bool lock(int file, short form)
{
    struct flock whole = {};
    whole.l_type = form;
    return fcntl(file, F_OFD_SETLK, &whole) == 0;
}

// Whoever makes a segment holds the lock alone for as long as that takes.
bool wait_for_shared_lock(int file)
{
    using namespace std::chrono_literals;
    for (auto end = std::chrono::steady_clock::now() + 1s; std::chrono::steady_clock::now() < end;) {
        if (lock(file, F_RDLCK))
            return true;
        std::this_thread::sleep_for(1ms);
    }
    return false;
}

// Another user's segment could be cut while it is read here, or its lock held for ever.
bool is_own(int file)
{
    struct stat state;
    return fstat(file, &state) == 0 && state.st_uid == geteuid();
}

std::string file_name(const char* kind, const char* name)
{
    std::string result = "/kiv." + segment_owner + '.' + kind + '.';
    for (; *name; ++name) {
        if (*name == '/' || *name == '%')
            result += *name == '/' ? "%2f" : "%25";
        else
            result += *name;
    }
    return result;
}

}

std::unique_ptr<SharedSegment> SharedSegment::open(
    const char* kind, const char* name, size_t size, bool is_read_only, const std::function<void(void*)>& prepare)
{
    for (;;) {
        std::unique_ptr<SharedSegment> segment(new SharedSegment);
        segment->m_file_name = file_name(kind, name);
        segment->m_file = shm_open(segment->m_file_name.c_str(), O_RDWR | (size > 0 ? O_CREAT : 0), 0600);
        if (segment->m_file < 0)
            return nullptr;
        if (!is_own(segment->m_file)) {
            close(std::exchange(segment->m_file, -1));
            return nullptr;
        }
        if (segment->attach(size, is_read_only, prepare))
            return segment;
        if (!segment->is_removed())
            return nullptr;
    }
}

bool SharedSegment::attach(size_t size, bool is_read_only, const std::function<void(void*)>& prepare)
{
    bool is_alone = lock(m_file, F_WRLCK);
    if ((!is_alone && !wait_for_shared_lock(m_file)) || is_removed())
        return false;
    if (is_alone && (size == 0 || ftruncate(m_file, 0) != 0 || posix_fallocate(m_file, 0, off_t(size)) != 0))
        return false;
    struct stat state;
    if (fstat(m_file, &state) != 0 || size_t(state.st_size) < std::max<size_t>(size, 1))
        return false;
    int access = is_read_only ? PROT_READ : PROT_READ | PROT_WRITE;
    void* memory = mmap(nullptr, state.st_size, access, MAP_SHARED, m_file, 0);
    if (memory == MAP_FAILED)
        return false;
    m_memory = memory;
    m_size = state.st_size;
    if (is_alone && prepare)
        prepare(memory);
    return !is_alone || lock(m_file, F_RDLCK);
}

SharedSegment::~SharedSegment()
{
    if (m_memory)
        munmap(m_memory, m_size);
    if (m_file < 0)
        return;
    if (lock(m_file, F_WRLCK) && !is_removed())
        shm_unlink(m_file_name.c_str());
    close(m_file);
}

// Whether the last holder has taken the name away since the file was opened.
bool SharedSegment::is_removed() const
{
    struct stat state;
    return fstat(m_file, &state) != 0 || state.st_nlink == 0;
}
