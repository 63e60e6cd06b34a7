#include "core/base/post.h"

#include <kiv/object.h>

#include <sys/uio.h>
#include <unistd.h>

#include <cstring>
#include <mutex>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/base/thread_state.h"
#include "core/hooks.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/formatted_text.h"
#include "core/text/translation.h"

namespace {

constexpr size_t longest_text = 2049;
constexpr int32_t own_row = POSTROW_BEGIN | POSTROW_TEXT | POSTROW_END;

// A terminal obeys control characters, and a text may come from a stranger's document. So they are shown as "\\x1b" and the like. The
// second half of them takes two bytes in UTF-8.
std::string without_controls(std::string_view text)
{
    std::string shown;
    for (size_t i = 0; i < text.size(); ++i) {
        auto byte = uint8_t(text[i]), next = uint8_t(i + 1 < text.size() ? text[i + 1] : 0);
        bool is_control = (byte < 0x20 && byte != '\t' && byte != '\n') || byte == 0x7f;
        if (byte == 0xc2 && next >= 0x80 && next < 0xa0) {
            is_control = true;
            byte = next;
            ++i;
        }
        if (is_control)
            shown.append({ '\\', 'x', "0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15] });
        else
            shown += char(byte);
    }
    return shown;
}

void write_to_debugger(std::string_view text, std::string_view end = {})
{
    if (!has_debugger_output && !is_console_mirrored)
        return;
    std::string shown;
    if (isatty(STDERR_FILENO))
        text = shown = without_controls(text);
    iovec parts[] = { { const_cast<char*>(text.data()), text.size() }, { const_cast<char*>(end.data()), end.size() } };
    [[maybe_unused]] auto written = writev(STDERR_FILENO, parts, 2);      // a failure can't be reported anywhere
}

void mirror(const char* text)
{
    if (is_console_mirrored)
        write_to_debugger(text, "\n");
}

// What `post` and `error` write a second time.
void mirror_again(const char* text)
{
    if (is_mirror_doubled)
        mirror(text);
}

struct Line {
    std::shared_ptr<PostSource> source;
    t_symbol* class_name;
    std::string text;      // slots keep their capacity, so steady posting allocates nothing
    int32_t kind;
    int32_t level;
};

class Ring {
public:
    // Adds a line. True when it must be announced through hooks.lines_posted.
    bool add(t_object* x, t_symbol* class_name, int32_t kind, int32_t level, std::string_view text)
    {
        std::lock_guard lock(m_lock);
        if (m_has_lost || m_count == capacity) {
            m_has_lost = true;
            return false;
        }
        if (m_lines.empty())
            m_lines.resize(capacity);
        auto& line = m_lines[(m_first + m_count++) % capacity];
        line.source = source(x);
        line.class_name = class_name;
        line.text = text;
        line.kind = kind;
        line.level = level;
        return !std::exchange(m_is_announced, true);
    }

    enum Taken { NOTHING, LINE, LAST_BEFORE_LOSS };

    Taken take(Line& line)
    {
        std::lock_guard lock(m_lock);
        if (m_count == 0) {
            m_is_announced = false;
            return NOTHING;
        }
        std::swap(line, m_lines[m_first]);
        m_first = (m_first + 1) % capacity;
        return --m_count == 0 && std::exchange(m_has_lost, false) ? LAST_BEFORE_LOSS : LINE;
    }

    void forget(t_object* x)
    {
        std::lock_guard lock(m_lock);
        if (auto known = m_sources.find(x); known != m_sources.end()) {
            known->second->object = nullptr;
            m_sources.erase(known);
        }
    }

    static constexpr size_t capacity = most_waiting_lines;

private:
    std::shared_ptr<PostSource> source(t_object* x)
    {
        if (!is_object(x))      // asked under the lock: whoever frees the object will forget it after this
            return nullptr;
        auto& known = m_sources[x];
        if (!known)
            known.reset(new PostSource { x });
        return known;
    }

    std::mutex m_lock;
    std::vector<Line> m_lines;
    size_t m_first = 0;
    size_t m_count = 0;
    bool m_has_lost = false;
    bool m_is_announced = false;
    std::unordered_map<t_object*, std::shared_ptr<PostSource>> m_sources;
};

Ring& ring = *new Ring;      // other threads may post until the very end

// Joins texts into rows as their levels say. The last row made stays open: texts that do not begin a row are added to it.
class RowMaker {
public:
    void take(Line& line, PostReader& reader)
    {
        if (line.level & POSTROW_BEGIN || (line.level & POSTROW_BEGIN_OTHER && line.source != m_source)) {
            if (!m_text.empty())
                put_text(reader);
            m_has_open_row = false;
            m_source = nullptr;
            m_class_name = sym::empty;
            m_kind = POST_MESSAGE;
        }
        if (line.level & POSTROW_TEXT) {
            if (!m_text.empty())
                m_text += ' ';
            m_text += line.text;
            m_text.resize(cut_text(m_text, longest_text).size());
            m_source = std::move(line.source);
            m_class_name = line.class_name;
            m_kind = line.kind;
        }
        if (line.level & POSTROW_END && !m_text.empty())
            put_text(reader);
    }

private:
    void put_text(PostReader& reader)
    {
        if (!m_has_open_row || !reader.add_to_last_row(m_text))
            reader.add_row({ m_source, m_class_name == sym::jpatcher ? sym::patcher : m_class_name, m_text, m_kind });
        m_has_open_row = true;
        m_text.clear();
    }

    std::string m_text;
    bool m_has_open_row = false;
    std::shared_ptr<PostSource> m_source;
    t_symbol* m_class_name = sym::empty;
    int32_t m_kind = POST_MESSAGE;
};

std::atomic<int32_t> error_count;

void post_error(void* x, const char* text)
{
    object_poststring(x, POST_ERROR, own_row, text);
    hooks.hear_error(is_object(x) ? static_cast<t_object*>(x) : nullptr, text);
    ++error_count;
    this_thread.errors += this_thread.depth <= this_thread.heard_depth;
}

}

t_symbol* shown_class_name(t_object* x)
{
    if (!is_object(x))
        return sym::empty;
    t_symbol* name = nullptr;
    object_method(x, sym::postname, &name);
    return name && name != sym::empty ? name : object_classname(x);
}

std::string_view cut_text(std::string_view text, size_t most)
{
    return text.size() <= most ? text : text.substr(0, whole_characters(text.data(), most));
}

void object_poststring(void* x, int32_t kind, int32_t level, const char* text) noexcept
{
    if (!text)
        return;
    std::string_view line = text;
    if (line.ends_with('\n'))
        line.remove_suffix(1);
    auto* object = static_cast<t_object*>(x);
    if (ring.add(object, shown_class_name(object), kind, level, cut_text(line, longest_text)))
        hooks.lines_posted();
    mirror(text);
}

bool drain_posts(PostReader& reader)
{
    static RowMaker& rows = *new RowMaker;
    static Line& line = *new Line;
    for (size_t i = 0; i < Ring::capacity; ++i) {
        auto taken = ring.take(line);
        if (taken == Ring::NOTHING) {
            reader.rows_end();
            return false;
        }
        if (taken == Ring::LAST_BEFORE_LOSS)
            object_error_obtrusive(line.source ? line.source->object.load() : nullptr,
                translated_format("Too many lines (more than %ld) were posted to the Kiv Window at once; output truncated."),
                long(Ring::capacity));
        rows.take(line, reader);
    }
    reader.rows_end();
    return true;
}

void forget_posting_object(t_object* x) { ring.forget(x); }

void post(const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    poststring(line.text);
}

void poststring(const char* text) noexcept
{
    object_poststring(nullptr, POST_MESSAGE, own_row, text);
    mirror_again(text);
}

void cpost(const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    write_to_debugger(line.text);
}

void object_post(void* x, const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    object_poststring(x, POST_MESSAGE, own_row, line.text);
}

void object_warn(void* x, const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    object_poststring(x, POST_WARNING, own_row, line.text);
}

void object_bug(void* x, const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    object_poststring(x, POST_BUG, own_row, line.text);
}

void object_error(void* x, const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    post_error(x, line.text);
}

void object_error_obtrusive(void* x, const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    if (!is_object(x) || !hooks.show_error(static_cast<t_object*>(x), line.text))
        post_error(x, line.text);
}

void error(const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    post_error(nullptr, line.text);
    mirror_again(line.text);
}

void post_warn(const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    object_poststring(nullptr, POST_WARNING, own_row, line.text);
}

void post_bug(const char* format, ...) noexcept
{
    FORMATTED(line, 2048, format);
    object_poststring(nullptr, POST_BUG, own_row, line.text);
}

void postatom(const t_atom* a) noexcept
{
    std::string text;
    atom_formattext(text, *a);
    post("%s", text.c_str());
}

void xsetpost() noexcept { post("\n"); }

void post_displayrecent(t_word) noexcept { post_bug("post_displayrecent: deprecated and no longer supported"); }

void post_getpos(int16_t* a, int16_t* b) noexcept { *a = *b = 0; }

int32_t errorcount_get() noexcept { return error_count; }
int32_t errorcount_set(int32_t count) noexcept { return error_count = count; }
