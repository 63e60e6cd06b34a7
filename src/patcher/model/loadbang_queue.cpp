#include "patcher/model/loadbang_queue.h"

#include <kiv/post.h>

#include <algorithm>
#include <unordered_set>

#include "core/atoms/known_symbols.h"
#include "core/base/debug.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/model/patcher.h"

// The queue is a list linked through its objects, the newest first.
static t_object* newest;
static bool is_dequeuing;
static int32_t suspensions;

static t_object* next_of(t_object* x)
{
    t_object* next = nullptr;
    object_method(x, sym::getnextloadbang, &next);
    return next;
}

void loadbang_queueobject(void* word) noexcept
{
    auto* x = static_cast<t_object*>(word);
    object_method(x, sym::setnextloadbang, newest);
    newest = x;
}

static void take_out(t_object* x, t_object*& newest)
{
    t_object* previous = nullptr;
    auto* each = newest;
    while (each && each != x) {
        previous = each;
        each = next_of(each);
    }
    if (!each)
        return;
    if (previous)
        object_method(previous, sym::setnextloadbang, next_of(x));
    else
        newest = next_of(x);
}

void loadbang_unqueueobject(t_object* x)
{
    take_out(x, newest);
    for (auto* each = LoadsSetAside::s_innermost; each; each = each->m_outer)
        take_out(x, each->m_newest);
}

void loadbang_clearqueue()
{
    if (is_dequeuing)
        return;
    if (is_debugging)
        post("loadbang_clearqueue");
    newest = nullptr;
}

static void send_loadbang(t_object* x)
{
    object_method(x, sym::loadbang);
    if (is_object(x))
        object_method(x, sym::clean);
}

// Empties the queue, the oldest first. Each object is retained until it is served, since a loadbang may free others.
static std::vector<t_object*> take_queue()
{
    std::vector<t_object*> waiting;
    for (auto* x = std::exchange(newest, nullptr); x; x = next_of(x))
        if (object_retain(x) == 0)
            waiting.push_back(x);
    std::reverse(waiting.begin(), waiting.end());
    return waiting;
}

static void serve(const std::vector<t_object*>& waiting)
{
    EventContext context(EVENTCONTEXT_LOADING, nullptr, EVENTVARIANT_LOADBANG);
    bool is_inner = std::exchange(is_dequeuing, true);
    if (is_debugging)
        post("loadbang_dequeue...");
    for (auto* x : waiting)
        send_loadbang(x);
    is_dequeuing = is_inner;
    for (auto* x : waiting)
        object_release(x);
}

void loadbang_dequeue() noexcept { serve(take_queue()); }

int32_t loadbang_sendtopatcher(t_jpatcher* p)
{
    if (!p)
        return 0;
    EventContext context(EVENTCONTEXT_LOADING, p, EVENTVARIANT_LOADBANG);
    auto visit = [](t_jpatcher* inner, void*) -> t_word {
        send_loadbang(inner);
        return 0;
    };
    p->traverse(visit, nullptr);
    if (is_object(p))
        send_loadbang(p);
    return 0;
}

// ---- loads ----------------------------------------------------------------------------------------------------------

void loadbang_suspend() noexcept
{
    if (suspensions++ == 0)
        loadbang_clearqueue();
}

void loadbang_resume() noexcept
{
    if (suspensions > 0 && --suspensions == 0 && !Loading::is_in_progress())
        loadbang_dequeue();
}

Loading::Loading()
    : m_is_outermost(!s_is_in_progress)
{
    if (m_is_outermost && suspensions == 0)
        loadbang_clearqueue();
    s_is_in_progress = true;
}

static bool is_within(t_object* x, t_object* outer)
{
    auto* p = as_patcher(x);
    while (p && p != outer)
        p = p->parent();
    return p != nullptr;
}

static FinishedLoad finish(t_object* made)
{
    FinishedLoad load { is_patcher(made) && object_retain(made) == 0 ? made : nullptr, {} };
    for (auto* x : take_queue()) {
        if (is_within(x, made))
            object_release(x);
        else
            load.others.push_back(x);
    }
    return load;
}

// The loaded patcher gets its loadbang first.
static void start(const FinishedLoad& load)
{
    if (load.made) {
        if (is_object(load.made))
            loadbang_sendtopatcher(static_cast<t_jpatcher*>(load.made));
        object_release(load.made);
    }
    if (!load.others.empty())
        serve(load.others);
    loadbang_clearqueue();
}

Loading::~Loading()
{
    if (!m_is_outermost)
        return;
    s_is_in_progress = false;
    if (suspensions > 0)
        return;
    auto load = finish(m_made);
    if (Edit::s_outermost)
        Edit::s_outermost->m_loads.push_back(std::move(load));
    else
        start(load);
}

Edit::Edit(t_jpatcher* p)
    : m_edited(p)
    , m_is_outermost(!s_outermost)
{
    if (m_is_outermost)
        s_outermost = this;
}

// One that was edited gets its inner ones by loads of their own, and these start with it.
static void leave_out_inner(std::vector<FinishedLoad>& loads)
{
    std::unordered_set<t_object*> made;
    for (auto& load : loads)
        made.insert(load.made);
    for (auto& load : loads) {
        auto* p = is_patcher(load.made) ? static_cast<t_jpatcher*>(load.made)->parent() : nullptr;
        while (p && !made.contains(p))
            p = p->parent();
        if (p)
            object_release(std::exchange(load.made, nullptr));
    }
}

// With a freebang, also in subpatchers.
static bool says_goodbye(t_jpatcher* p)
{
    return std::ranges::any_of(p->boxes(), [](auto* b) {
        auto* x = object_of(b);
        return is_patcher(x) ? says_goodbye(static_cast<t_jpatcher*>(x)) : zgetfn(x, sym::freebang) != nullptr;
    });
}

Edit::~Edit()
{
    if (!m_is_outermost)
        return;
    s_outermost = nullptr;
    if (m_loads.empty())
        return;
    // Within it no memory of a freed box is used again.
    EventContext context(EVENTCONTEXT_LOADING, nullptr, EVENTVARIANT_LOADBANG);
    leave_out_inner(m_loads);
    m_returning.around_start([this] {
        for (auto& load : m_loads) {
            m_returning.may_use_names(is_patcher(load.made) && says_goodbye(static_cast<t_jpatcher*>(load.made)));
            start(load);
        }
    });
}

LoadsSetAside::LoadsSetAside()
    : m_outer(std::exchange(s_innermost, this))
    , m_starting(ReturningBoxes::starting())
    , m_edit(std::exchange(Edit::s_outermost, nullptr))
    , m_copied_from(std::exchange(CopyingBoxes::s_origin, CopyingBoxes::NONE))
    , m_is_loading(std::exchange(Loading::s_is_in_progress, false))
    , m_newest(std::exchange(newest, nullptr))
    , m_suspensions(std::exchange(suspensions, 0))
    , m_is_dequeuing(std::exchange(is_dequeuing, false))
{
    if (m_starting)
        m_starting->restore();
}

LoadsSetAside::~LoadsSetAside()
{
    s_innermost = m_outer;
    Edit::s_outermost = m_edit;
    CopyingBoxes::s_origin = m_copied_from;
    Loading::s_is_in_progress = m_is_loading;
    newest = m_newest;
    suspensions = m_suspensions;
    is_dequeuing = m_is_dequeuing;
    if (m_starting)
        m_starting->remember();
}
