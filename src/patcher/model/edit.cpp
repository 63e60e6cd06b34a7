#include "patcher/model/edit.h"

#include <algorithm>
#include <unordered_set>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/document/contents.h"
#include "patcher/model/patcher.h"

// ---- loads ----------------------------------------------------------------------------------------------------------

Loading::Loading()
    : m_is_outermost(!s_is_in_progress)
{
    if (m_is_outermost && !are_loadbangs_suspended())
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
    for (auto* x : take_loadbang_queue()) {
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
        serve_loadbangs(load.others);
    loadbang_clearqueue();
}

Loading::~Loading()
{
    if (!m_is_outermost)
        return;
    s_is_in_progress = false;
    if (are_loadbangs_suspended())
        return;
    auto load = finish(m_made);
    if (Edit::s_outermost)
        Edit::s_outermost->m_loads.push_back(std::move(load));
    else
        start(load);
}

// ---- edits ----------------------------------------------------------------------------------------------------------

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
            auto* p = as_patcher(load.made);
            m_returning.may_use_names(p && (m_returning.are_from_elsewhere || says_goodbye(p) || !has_its_number_back(p)));
            start(load);
        }
    });
}

// ---- waiting for the user -------------------------------------------------------------------------------------------

LoadsSetAside::LoadsSetAside()
    : m_starting(ReturningBoxes::starting())
    , m_edit(std::exchange(Edit::s_outermost, nullptr))
    , m_copied_from(std::exchange(CopyingBoxes::s_origin, CopyingBoxes::NONE))
    , m_is_loading(std::exchange(Loading::s_is_in_progress, false))
{
    if (m_starting)
        m_starting->restore();
}

LoadsSetAside::~LoadsSetAside()
{
    Edit::s_outermost = m_edit;
    CopyingBoxes::s_origin = m_copied_from;
    Loading::s_is_in_progress = m_is_loading;
    if (m_starting)
        m_starting->remember();
}
