#include "params/remote/protocol.h"

#include <kiv/box.h>
#include <kiv/convenience.h>
#include <kiv/thread.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/atoms/symbol.h"
#include "core/base/number.h"
#include "core/text/atom_text.h"
#include "params/remote/log.h"
#include "params/remote/request_queue.h"
#include "params/remote/to_connection.h"

namespace {

constexpr size_t longest_header = 2047;      // up to the atoms; also the longest selector that is read
constexpr std::string_view line_end = "\r\n";

using Block = std::unique_ptr<char, decltype([](char* block) { sysmem_freeptr(block); })>;

// ---- writing ---------------------------------------------------------------------------------------------------------------

std::string header_text(int32_t flags, size_t content_size, t_symbol* selector)
{
    std::string text = "remote ";
    if (flags != 0)
        text += "flags " + std::to_string(flags) + ' ';
    if (content_size != 0)
        text += "content-length " + std::to_string(content_size) + ' ';
    return text + "message " + selector->name;
}

bool write_all(void* connection, std::string_view bytes)
{
    return to_connection::write(connection, bytes.data(), int32_t(bytes.size())) == int32_t(bytes.size());
}

bool write_message(void* connection, std::string line, const std::string& atoms, std::string_view content)
{
    if (line.size() > longest_header)
        return false;
    if (!atoms.empty())
        line.append(atoms).push_back(0);
    if (line.find('\r') != line.npos || line.find('\n') != line.npos)
        return false;
    return write_all(connection, line.append(line_end))
        && (content.empty() || (write_all(connection, content) && write_all(connection, line_end)));
}

// ---- reading ---------------------------------------------------------------------------------------------------------------

struct Header {
    int32_t flags = 0;
    int32_t content_size = 0;
    t_symbol* selector = nullptr;      // null when the line has no "message "
    const char* atoms = "";
};

bool skip_past(std::string_view& text, std::string_view mark)
{
    size_t place = text.find(mark);
    if (place != text.npos)
        text.remove_prefix(place + mark.size());
    return place != text.npos;
}

bool skip_prefix(std::string_view& text, std::string_view prefix) { return text.starts_with(prefix) && skip_past(text, prefix); }

std::optional<Header> parse_header(const char* line)
{
    Header header;
    std::string_view rest = line;
    if (!skip_past(rest, "remote "))
        return {};
    if (skip_prefix(rest, "flags ")) {
        header.flags = leading_int(rest).value_or(0);
        if (!skip_past(rest, " "))
            return {};
    }
    if (skip_prefix(rest, "content-length "))
        header.content_size = leading_int(rest).value_or(0);
    if (header.content_size < 0 || header.content_size > largest_remote_content)
        return {};
    if (!skip_past(rest, "message "))
        return header;
    header.selector = gensym(rest.substr(0, std::min(rest.find(' '), longest_header)));
    if (skip_past(rest, " "))
        header.atoms = rest.data();
    return header;
}

// Skips empty lines, such as the end of the previous message's content.
int32_t read_header_line(void* connection, Block& line)
{
    for (;;) {
        char* text = nullptr;
        int32_t length = 0;
        auto result = to_connection::readline(connection, &text, &length);
        line.reset(text);
        if (result != 0 || length > 0)
            return result;
    }
}

// Null unless all of it arrives. The block grows with what has arrived, so a header alone can't claim much memory; it grows
// steeply, so that little is copied.
Block read_content(void* connection, int32_t size)
{
    constexpr int32_t first_size = 64 << 10, growth = 16;
    Block content;
    for (int32_t have = 0; have < size;) {
        int32_t wanted = int32_t(std::min<int64_t>(size, have == 0 ? first_size : int64_t(have) * growth));
        Block larger(static_cast<char*>(sysmem_newptr(size_t(wanted))));
        if (!larger)
            return nullptr;
        std::copy_n(content.get(), have, larger.get());
        content = std::move(larger);
        if (to_connection::read(connection, content.get() + have, wanted - have) != wanted - have)
            return nullptr;
        have = wanted;
    }
    return content;
}

template<class T> void set_output(T* place, std::type_identity_t<T> value)
{
    if (place)
        *place = value;
}

// Where the results of one read go.
struct ReadRequest {
    void* connection;
    t_symbol** selector;
    int32_t* argc;
    t_atom** argv;
    int32_t* flags;
    int32_t* content_size;
    char** content;

    void clear() const
    {
        set_output(selector, nullptr);
        set_output(argc, 0);
        set_output(argv, nullptr);
        set_output(flags, 0);
        set_output(content_size, 0);
        set_output(content, nullptr);
    }

    int32_t run() const { return kivremote_readmessage_direct(connection, selector, argc, argv, flags, content_size, content); }
};

// A read that another thread does for the main thread.
struct ClientContext : kiv::Object {
    ReadRequest request;
    int32_t result = -1;
    bool is_done = false;      // guarded by the request queue's lock
};

void* kivremote_readthread(void* argument)
{
    auto* context = static_cast<ClientContext*>(argument);
    context->result = context->request.run();
    end_serving_while_waiting(context->is_done);
    return nullptr;
}

int32_t read_while_serving(const ReadRequest& request)
{
    request.clear();
    auto* context = kiv::make<ClientContext>();
    if (!context)
        return -1;
    context->request = request;
    if (t_systhread thread; systhread_create(kivremote_readthread, context, 0, 0, 0, &thread) == 0) {
        serve_while_waiting(context->is_done);
        systhread_join(thread, nullptr);
    }
    int32_t result = context->result;
    object_free(context);
    return result;
}

const char* thread_kind() { return systhread_ismainthread() ? "main" : "secondary"; }

}

int32_t kivremote_sendmessage(int32_t flags, void* connection, t_symbol* selector, int32_t argc, const t_atom* argv,
    int32_t content_size, const char* content)
{
    if (!connection || !selector || (content && content_size < 0))
        return -1;
    auto bytes = content ? std::string_view(content, size_t(content_size)) : std::string_view();
    auto header = header_text(flags, bytes.size(), selector);
    auto atoms = argc > 0 && argv ? atoms_text({ argv, size_t(argc) }, ATOM_TEXT_QUOTED) : std::string();
    if (!atoms.empty())
        header += ' ';
    kivremote_log(0, "kivremote_sendmessage: (%s thread) [%s%s]\n", thread_kind(), header.c_str(), atoms.c_str());
    int32_t result = write_message(connection, std::move(header), atoms, bytes) ? 0 : -1;
    kivremote_log(0, "kivremote_sendmessage: out err=%d\n", result);
    return result;
}

int32_t kivremote_readmessage_direct(
    void* connection, t_symbol** selector, int32_t* argc, t_atom** argv, int32_t* flags, int32_t* content_size, char** content)
{
    ReadRequest { connection, selector, argc, argv, flags, content_size, content }.clear();
    if (!connection || !selector)
        return -1;
    Block line;
    if (int32_t error = read_header_line(connection, line))
        return error;
    auto header = line ? parse_header(line.get()) : std::nullopt;
    if (!header)
        return -1;
    auto bytes = read_content(connection, header->content_size);
    if (header->content_size > 0 && !bytes)
        return -1;

    *selector = header->selector;
    set_output(flags, header->flags);
    if (argc && argv)
        atom_setparse(argc, argv, header->atoms);
    if (content_size && content) {
        *content_size = header->content_size;
        *content = bytes.release();
    }
    return header->selector ? 0 : -1;
}

int32_t kivremote_readmessage(
    void* connection, t_symbol** selector, int32_t* argc, t_atom** argv, int32_t* flags, int32_t* content_size, char** content)
{
    static std::atomic<int32_t> calls;
    int32_t call = ++calls;
    kivremote_log(0, "kivremote_readmessage in(%d): called on %s thread\n", call, thread_kind());
    ReadRequest request { connection, selector, argc, argv, flags, content_size, content };
    int32_t result = systhread_ismainthread() ? read_while_serving(request) : request.run();
    kivremote_log(0, "kivremote_readmessage out(%d): err=%d s=%s argc=%d flags=%d contentlength=%d\n", call, result,
        selector && *selector ? (*selector)->name : "(null)", argc ? *argc : 0, flags ? *flags : 0,
        content_size ? *content_size : 0);
    return result;
}

int32_t RemoteMessage::read(void* connection, decltype(kivremote_readmessage) reader)
{
    clear();
    return reader(connection, &selector, &argc, &argv, &flags, &content_size, &content);
}

void RemoteMessage::clear()
{
    sysmem_freeptr(std::exchange(argv, nullptr));
    sysmem_freeptr(std::exchange(content, nullptr));
    argc = 0;
    content_size = 0;
}

void kivremote_clientcontext_initclass() { kiv::Class<ClientContext>("kivremote_clientcontext", sym::nobox); }
