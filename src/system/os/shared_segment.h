// Memory that processes of one user share under a name. It vanishes with the last who holds it, even when that one was
// killed: whoever opens a segment that nobody holds gets a fresh one.
#pragma once

#include <unistd.h>

#include <cstddef>
#include <functional>
#include <memory>
#include <string>

inline std::string segment_owner = std::to_string(getuid());      // tests that run at the same time each have their own

class SharedSegment {
public:
    // Null when the system refuses. The kind keeps segments for different purposes apart. Without a size only a segment
    // that somebody holds is opened. `prepare` fills a new one, which is all 0, before anybody else can see it.
    static std::unique_ptr<SharedSegment> open(const char* kind, const char* name, size_t size, bool is_read_only = false,
        const std::function<void(void* memory)>& prepare = {});
    ~SharedSegment();
    SharedSegment(const SharedSegment&) = delete;
    SharedSegment& operator=(const SharedSegment&) = delete;

    void* memory() const { return m_memory; }
    size_t size() const { return m_size; }

private:
    SharedSegment() = default;
    bool attach(size_t size, bool is_read_only, const std::function<void(void*)>& prepare);
    bool is_removed() const;

    std::string m_file_name;
    int m_file = -1;
    void* m_memory = nullptr;
    size_t m_size = 0;
};
