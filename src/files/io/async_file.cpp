#include <kiv/asyncfile.h>

#include <kiv/memory.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <algorithm>
#include <array>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <unordered_set>
#include <utility>

#include "system/threads/threads.h"

struct t_asyncfile {
    t_sysfile* file;
    t_word value;
    int32_t permission;
};

namespace {

enum Operation : int32_t { READ = 1, WRITE, CLOSE, GET_END, SET_END };

constexpr size_t most_requests = 4096;

// The requests that wait, in memory that is there from the start: the audio thread adds to them.
class RequestQueue {
public:
    size_t size() const { return m_count; }
    bool empty() const { return m_count == 0; }
    void push(t_asyncfile_params* request) { m_requests[(m_first + m_count++) % m_requests.size()] = request; }
    t_asyncfile_params* pop()
    {
        --m_count;
        return m_requests[std::exchange(m_first, (m_first + 1) % m_requests.size())];
    }

private:
    std::array<t_asyncfile_params*, most_requests> m_requests;
    size_t m_first = 0, m_count = 0;
};

// Runs the requests one after another on a thread of its own, which begins with the first file and ends when the
// program quits: from then on, every request but those that close a file is refused. A request may outlive its file.
class FileThread {
public:
    bool start();
    int32_t run(t_asyncfile_params* request);

    void add(t_asyncfile* file);
    void remove(t_asyncfile* file);
    bool knows(t_asyncfile* file);

private:
    void serve();
    void stop();

    std::mutex m_lock;
    std::condition_variable m_has_requests, m_has_finished;
    RequestQueue m_requests;
    std::unordered_set<t_asyncfile*> m_files;
    std::thread m_thread;
    bool m_is_stopping = false, m_has_ended = false;
};

FileThread& file_thread()
{
    static auto& thread = *new FileThread;
    return thread;
}

int32_t transfer(t_sysfile* f, t_asyncfile_params& request)
{
    if (request.count < 0 || request.count > UINT32_MAX)
        return -1;
    if (int32_t result = sysfile_setabspos64(f, request.position); result != 0)
        return result;
    auto count = uint32_t(request.count);
    bool reads = request.operation == READ;
    int32_t result = reads ? sysfile_read(f, &count, request.buffer) : sysfile_write(f, &count, request.buffer);
    request.count = request.transferred = count;
    return result;
}

int32_t perform(t_asyncfile_params& request)
{
    auto* f = file_thread().knows(request.file) ? request.file->file : nullptr;
    if (!f)
        return -1;
    switch (request.operation) {
    case READ:
    case WRITE: return transfer(f, request);
    case CLOSE: request.file->file = nullptr; return sysfile_close(f);
    case GET_END: return sysfile_geteof64(f, &request.position);
    case SET_END: return sysfile_seteof64(f, request.position);
    }
    return -1;
}

// Completes a request. The owner may free it in its callback, unless the owner waits for it.
void finish(t_asyncfile_params* request)
{
    request->result = perform(*request);
    if (request->callback)
        request->callback(request);
}

bool FileThread::start()
{
    std::lock_guard guard(m_lock);
    if (m_thread.joinable() || m_is_stopping)
        return !m_is_stopping;
    try {
        m_thread = start_thread([this] { serve(); });
    } catch (const std::system_error& problem) {
        error("asyncfile thread could not be created: %d", problem.code().value());
        return false;
    }
    quittask_install([](void*) { file_thread().stop(); }, nullptr);
    return true;
}

int32_t FileThread::run(t_asyncfile_params* request)
{
    if (!request)
        return -1;
    std::unique_lock lock(m_lock);
    bool is_refused = m_is_stopping || m_requests.size() >= most_requests;
    if (m_has_ended || !m_thread.joinable() || (is_refused && request->operation != CLOSE))
        return -1;
    bool waits = request->flags & ASYNCFILE_WAIT;
    if (waits && std::this_thread::get_id() == m_thread.get_id()) {      // from a callback: nobody else would do it
        lock.unlock();
        finish(request);
        return 0;
    }
    // Closing is never refused: it waits until the queue has space, and so for the requests before it.
    m_has_finished.wait(lock, [this] { return m_requests.size() < most_requests; });
    if (m_has_ended)
        return -1;
    request->state = 1;
    m_requests.push(request);
    m_has_requests.notify_one();
    if (waits)
        m_has_finished.wait(lock, [=] { return request->state == 0; });
    return 0;
}

void FileThread::serve()
{
    std::unique_lock lock(m_lock);
    for (;;) {
        m_has_requests.wait(lock, [this] { return !m_requests.empty() || m_is_stopping; });
        if (m_requests.empty()) {
            m_has_ended = true;
            return;
        }
        auto* request = m_requests.pop();
        bool waits = request->flags & ASYNCFILE_WAIT;
        request->state = waits ? 2 : 0;
        lock.unlock();
        finish(request);
        lock.lock();
        if (waits)
            request->state = 0;
        m_has_finished.notify_all();
    }
}

void FileThread::stop()
{
    {
        std::lock_guard guard(m_lock);
        m_is_stopping = true;
    }
    m_has_requests.notify_one();
    m_thread.join();      // what was asked before is still done
}

void FileThread::add(t_asyncfile* file)
{
    std::lock_guard guard(m_lock);
    m_files.insert(file);
}

void FileThread::remove(t_asyncfile* file)
{
    std::lock_guard guard(m_lock);
    m_files.erase(file);
}

bool FileThread::knows(t_asyncfile* file)
{
    std::lock_guard guard(m_lock);
    return m_files.contains(file);
}

int32_t run_and_wait(t_asyncfile* file, Operation operation, int64_t& position)
{
    t_asyncfile_params request { .file = file, .operation = operation, .flags = ASYNCFILE_WAIT, .position = position };
    if (file_thread().run(&request) != 0)
        return -1;
    position = request.position;
    return request.result;
}

}

void asyncfile_init() noexcept { file_thread().start(); }

int32_t asyncfile_create(
    const char* name, int16_t path, int32_t permission, uint32_t type, t_asyncfile** file, t_word value) noexcept
{
    asyncfile_init();
    auto* made = *file = new t_asyncfile { nullptr, value, permission };
    file_thread().add(made);
    if (permission == 2 || permission == 3)
        return path_createsysfile(name, path, type, &made->file);
    return path_opensysfile(name, path, &made->file, permission);
}

// Closes the file on the file thread, or here once that thread has ended.
int32_t asyncfile_close(t_asyncfile* file) noexcept
{
    if (!file)
        return 0;
    int64_t unused = 0;
    int32_t result = file->file ? run_and_wait(file, CLOSE, unused) : 0;
    if (file->file)
        result = sysfile_close(file->file);
    file_thread().remove(file);
    delete file;
    return result;
}

int32_t asyncfile_read(t_asyncfile_params* request) noexcept
{
    if (request)
        request->operation = READ;
    return file_thread().run(request);
}

int32_t asyncfile_write(t_asyncfile_params* request) noexcept
{
    if (request)
        request->operation = WRITE;
    return file_thread().run(request);
}

int32_t asyncfile_geteof(t_asyncfile* file, int64_t* size) noexcept
{
    *size = 0;
    return run_and_wait(file, GET_END, *size);
}

int32_t asyncfile_seteof(t_asyncfile* file, int64_t size) noexcept { return run_and_wait(file, SET_END, size); }

t_asyncfile_params* asyncfile_params_new() noexcept
{
    return static_cast<t_asyncfile_params*>(sysmem_newptrclear(sizeof(t_asyncfile_params)));
}

t_asyncfile_params* asyncfile_params_default(t_asyncfile_params* request) noexcept
{
    if (request)
        *request = {};
    return request;
}

void asyncfile_params_free(t_asyncfile_params* request) noexcept { sysmem_freeptr(request); }

t_asyncfile_callback asyncfile_callback_new(t_asyncfile_callback function) noexcept { return function; }
void asyncfile_callback_free(t_asyncfile_callback) noexcept { }
