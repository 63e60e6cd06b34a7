// What becomes of posted lines. They wait in one ring, whether or not anybody shows them yet; the main thread turns them
// into the rows of the console. Posting never waits for a window: it copies the text under a short lock.
#pragma once

#include <kiv/post.h>

#include <atomic>
#include <memory>
#include <string>
#include <string_view>

void post_warn(const char* format, ...) noexcept KIV_FORMAT(1, 2);
void post_bug(const char* format, ...) noexcept KIV_FORMAT(1, 2);

t_symbol* shown_class_name(t_object* x);      // the name shown beside an object's lines; empty without an object

// Who posted: one record for all the lines of an object, which forgets the object when that is freed.
struct PostSource {
    std::atomic<t_object*> object;
};

// Called when an object is freed, after its magic was cleared.
void forget_posting_object(t_object* x);

struct PostRow {
    std::shared_ptr<const PostSource> source;      // null when no object posted it
    t_symbol* class_name;
    std::string text;
    int32_t kind;
};

class PostReader {
public:
    virtual void add_row(PostRow row) = 0;
    virtual bool add_to_last_row(const std::string& text) = 0;      // false when that row has been removed
    virtual void rows_end() { }                                     // called after the last row of a batch

protected:
    ~PostReader() = default;
};

constexpr size_t most_waiting_lines = 10000;

// Hands over what waits, but not more than that at a time; true when it stopped there. Once it has answered false,
// the next line posted is announced through hooks.lines_posted. On the main thread only.
bool drain_posts(PostReader& reader);

// As much of the text as fits into so many bytes without cutting a character.
std::string_view cut_text(std::string_view text, size_t most);

// Standard error takes the part of a debugger: cpost writes there, and every posted text while it is mirrored.
inline std::atomic<bool> has_debugger_output = true;
inline std::atomic<bool> is_console_mirrored = false;      // also when there is no debugger output otherwise
inline std::atomic<bool> is_mirror_doubled = false;        // whoever asks for the mirror is used to get some lines twice
