#include "desktop/harness/process.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <system_error>

#include "desktop/harness/waiting.h"

namespace desktop {

namespace fs = std::filesystem;

Process::Process(const Words& command, const Words& environment, const std::string& output)
    : m_name(fs::path(command[0]).filename())
{
    Words words { "env" };
    words.insert(words.end(), environment.begin(), environment.end());
    words.insert(words.end(), command.begin(), command.end());
    std::vector<char*> arguments;
    for (auto& word : words)
        arguments.push_back(word.data());
    arguments.push_back(nullptr);

    m_id = fork();
    if (m_id < 0)
        throw std::system_error(errno, std::generic_category(), "fork");
    if (m_id > 0)
        return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    dup2(open("/dev/null", O_RDONLY | O_CLOEXEC), STDIN_FILENO);
    dup2(open(output.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600), STDOUT_FILENO);
    dup2(STDOUT_FILENO, STDERR_FILENO);
    execvp(arguments[0], arguments.data());
    _exit(127);
}

Process::~Process()
{
    if (status())
        return;
    kill(m_id, SIGKILL);
    waitpid(m_id, nullptr, 0);
}

void Process::signal(int number)
{
    if (!status())
        kill(m_id, number);
}

std::optional<int> Process::status()
{
    if (int result; !m_status && waitpid(m_id, &result, WNOHANG) == m_id)
        m_status = WIFEXITED(result) ? WEXITSTATUS(result) : 128 + WTERMSIG(result);
    return m_status;
}

int Process::wait()
{
    wait_for("the end of " + m_name, [&] { return status().has_value(); });
    return *m_status;
}

Folder::Folder()
{
    if (!mkdtemp(m_name.data()))
        throw std::system_error(errno, std::generic_category(), "mkdtemp");
}

Folder::~Folder()
{
    std::error_code ignored;
    fs::remove_all(m_name, ignored);
}

std::string Folder::path(const std::string& file) const { return file.empty() ? m_name : m_name + '/' + file; }

std::string Folder::write(const std::string& file, const std::string& bytes) const
{
    fs::create_directories(fs::path(path(file)).parent_path());
    std::ofstream(path(file), std::ios::binary) << bytes;
    return path(file);
}

std::string Folder::copy(const std::string& full_name) const
{
    auto copied = path(fs::path(full_name).filename());
    fs::copy(full_name, copied, fs::copy_options::recursive);
    return copied;
}

std::string Folder::read(const std::string& file) const
{
    std::ostringstream bytes;
    bytes << std::ifstream(path(file), std::ios::binary).rdbuf();
    return bytes.str();
}

}
