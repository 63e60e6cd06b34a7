// A child process that never outlives its test.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

namespace desktop {

using Words = std::vector<std::string>;

class Process {
public:
    // `environment` holds "NAME=value" for what differs from ours. Both output streams are appended to the file `output`.
    explicit Process(const Words& command, const Words& environment = {}, const std::string& output = "/dev/null");
    ~Process();      // kills it
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    pid_t id() const { return m_id; }
    const std::string& name() const { return m_name; }      // of its program's file
    void signal(int number);
    std::optional<int> status();      // nothing while it runs; 128 and the signal's number when a signal ended it
    int wait();

private:
    const std::string m_name;
    pid_t m_id;
    std::optional<int> m_status;
};

// A new folder under /tmp that is removed with all that it holds. Its name is short, since sockets lie in it.
class Folder {
public:
    Folder();
    ~Folder();
    Folder(const Folder&) = delete;
    Folder& operator=(const Folder&) = delete;

    std::string path(const std::string& file = "") const;
    std::string write(const std::string& file, const std::string& bytes) const;      // makes its folders; returns its path
    std::string copy(const std::string& full_name) const;                            // a file or a folder; returns the new path
    std::string read(const std::string& file) const;                                 // empty when it is missing

private:
    std::string m_name = "/tmp/kiv-XXXXXX";
};

}
