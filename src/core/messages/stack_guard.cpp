#include "core/messages/stack_guard.h"

#include <kiv/box.h>
#include <kiv/post.h>
#include <pthread.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/hooks.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"

std::atomic<uint32_t> attention;

static std::mutex& marks_lock = *new std::mutex;
static std::vector<t_object*>& marked = *new std::vector<t_object*>;      // top patchers, each counted in `attention`

// ---- the stack -----------------------------------------------------------------------------------------------------------

void find_stack_limit()
{
    constexpr size_t most = 8 << 20;      // the main thread's stack may claim to be endless
    uintptr_t here = stack_pointer();
    void* base = nullptr;
    size_t size = 0;
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
        pthread_attr_getstack(&attributes, &base, &size);
        pthread_attr_destroy(&attributes);
    }
    if (!base) {
        error("Error querying stack base.");
        this_thread.stack_limit = here - 250000;
        return;
    }
    auto lowest = std::max(reinterpret_cast<uintptr_t>(base), here - std::min(most, here));
    auto reserve = std::min<size_t>(512 << 10, std::min(size, most) / 4);
    this_thread.stack_limit = lowest + reserve;
}

void begin_overflow(t_object* owner)
{
    this_thread.overflow_object = owner;
    this_thread.is_overflowing = true;
    this_thread.look_after_sends();
    ++attention;
}

// ---- marked patchers ---------------------------------------------------------------------------------------------------------

t_object* object_gettoppatcher(t_object* x)
{
    auto* patcher = patcher_around(x);
    if (!patcher && object_classname(x) == sym::jpatcher)
        patcher = x;
    return patcher ? hooks.top_patcher(patcher) : nullptr;
}

// An object without a patcher, such as one inside another, is taken to be where its first cord leads.
static t_object* patcher_to_mark(t_object* x)
{
    if (!is_object(x))
        return nullptr;
    if (auto* patcher = object_gettoppatcher(x))
        return patcher;
    auto* receiver = x->outlets ? outlet_first_receiver(x->outlets) : nullptr;
    return receiver ? object_gettoppatcher(owner_of_receiver(receiver)) : nullptr;
}

int32_t object_overflowmarked(void* x) noexcept
{
    {
        std::lock_guard lock(marks_lock);
        if (marked.empty())
            return 0;
    }
    auto* patcher = patcher_to_mark(static_cast<t_object*>(x));
    std::lock_guard lock(marks_lock);
    return patcher && std::count(marked.begin(), marked.end(), patcher);
}

bool is_silenced(t_object* owner) { return this_thread.is_overflowing || object_overflowmarked(owner); }

// ---- the message to the user ---------------------------------------------------------------------------------------

namespace {

// Holds a patcher's mark: the outlets speak again when it goes, because the user has read the message or the patcher was
// closed.
class OverflowListener : public kiv::Object {
public:
    OverflowListener(t_object* patcher, t_object* culprit)
        : m_patcher(patcher)
        , m_culprit(culprit)
    {
        object_attach_byptr_register(this, patcher, sym::nobox);
    }

    void closed() { release_patcher(); }

    void error_dismissed() { object_free(this); }

    void notify(t_symbol*, t_symbol* message, t_object* sender, void*)
    {
        if (message == sym::free && sender == m_patcher) {
            if (!m_is_reported)      // the patcher goes before the main thread came to the report, as when the program quits
                object_error(live_culprit(), "%s", overflow_text);
            release_patcher();
            object_free(this);
        }
    }

    static void report(t_object* x, t_symbol*, t_word, t_atom*) { static_cast<OverflowListener*>(x)->report_now(); }

private:
    t_object* live_culprit() const { return is_object(m_culprit) ? m_culprit : nullptr; }

    void report_now()
    {
        m_is_reported = true;
        auto* culprit = live_culprit();
        if (is_object(m_patcher) && hooks.show_overflow && hooks.show_overflow(m_patcher, culprit, overflow_text, this))
            return;
        object_error(culprit, "%s", overflow_text);
        error_dismissed();
    }

    void release_patcher()
    {
        std::lock_guard lock(marks_lock);
        if (m_patcher && std::erase(marked, m_patcher))
            --attention;
        m_patcher = nullptr;
    }

    t_object* m_patcher;
    t_object* m_culprit;
    bool m_is_reported = false;
};

}

static void mark_patcher_of(t_object* culprit)
{
    auto* patcher = patcher_to_mark(culprit);
    if (!patcher)
        return;
    {
        std::lock_guard lock(marks_lock);
        if (std::count(marked.begin(), marked.end(), patcher))
            return;
        marked.push_back(patcher);
        ++attention;
    }
    if (auto* listener = kiv::make<OverflowListener>(patcher, culprit))
        hooks.call_later(listener, reinterpret_cast<t_method>(OverflowListener::report), nullptr, 0, nullptr);
}

void outlet_stackoverflow(void* x) noexcept { mark_patcher_of(static_cast<t_object*>(x)); }

void outlet_guard_free() noexcept
{
    this_thread.stack_limit = 0;
    this_thread.look_after_sends();
}

void end_overflow()
{
    if (this_thread.depth > 1)
        return;
    mark_patcher_of(this_thread.overflow_object);
    this_thread.is_overflowing = false;
    this_thread.look_after_sends();
    --attention;
}

void set_up_overflow_listener()
{
    kiv::Class<OverflowListener>("outlet_error_listener", sym::nobox)
        .raw<&OverflowListener::error_dismissed>("errordismissed")
        .raw<&OverflowListener::notify>("notify");
}
