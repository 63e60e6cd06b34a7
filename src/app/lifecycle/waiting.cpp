#include "app/lifecycle/waiting.h"

#include <kiv/attribute.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "app/lifecycle/event_pump.h"
#include "app/loading/loader.h"
#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/messages/working_for.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "files/formats/collective.h"
#include "patcher/box/box.h"
#include "patcher/model/edit.h"
#include "patcher/model/patcher.h"
#include "system/events/event_context.h"
#include "system/events/event_service.h"
#include "system/events/main_queue.h"
#include "system/events/waiting_calls.h"
#include "system/scheduler/scheduler.h"
#include "system/time/transport.h"

// ---- what is kept --------------------------------------------------------------------------------------------------------

// The object in a box, or any other object of a patcher, and all patchers around it.
static std::vector<t_object*> with_patchers(t_object* x)
{
    std::vector<t_object*> all;
    if (!is_object(x))
        return all;
    if (class_of(x)->flags & CLASS_FLAG_BOX && !is_patcher(x))
        all.push_back(is_box(x) ? object_of(as_box(x)) : x);
    auto* p = innermost_patcher(x);
    if (!p && object_attr_get(x, sym::patcher))      // it is in none, but works on one
        p = as_patcher(object_attr_getobj(x, sym::patcher));
    for (; is_object(p); p = p->parent())
        all.push_back(p);
    return all;
}

bool has_closed(t_object* x) { return !is_object(x) || std::ranges::any_of(with_patchers(x), has_ended); }

namespace {

struct KeptWork {
    int32_t depth;      // of the loop that called it
    std::vector<KeptObject> objects;
};

std::vector<KeptWork> returning;      // works that have their answers

// Keeps all that is at work here until the work has returned to the loop that called it.
class WorkKept {
public:
    WorkKept()
    {
        for (auto* x : all_at_work())
            for (auto* each : with_patchers(x))
                m_objects.emplace_back(each);
    }
    ~WorkKept() { returning.push_back({ waits_for_user, std::move(m_objects) }); }
    WorkKept(const WorkKept&) = delete;
    WorkKept& operator=(const WorkKept&) = delete;

private:
    std::vector<KeptObject> m_objects;
};

}

void free_what_was_kept()
{
    while (!returning.empty() && returning.back().depth >= waits_for_user) {
        auto work = std::move(returning.back());      // what is freed may ask something in its turn
        returning.pop_back();
    }
}

// ---- what is set aside ---------------------------------------------------------------------------------------------------

namespace {

// A scope in which a variable is as it is when nothing goes on.
template<class T> class SetAside {
public:
    explicit SetAside(T& place)
        : m_place(place)
        , m_value(std::exchange(place, T {}))
    {
    }
    ~SetAside() { m_place = m_value; }
    SetAside(const SetAside&) = delete;
    SetAside& operator=(const SetAside&) = delete;

private:
    T& m_place;
    T m_value;
};

// A scope in which the main thread does other work. Here stands all that tells the code within some scope what is going on: whose
// message runs, whose files are meant, which edit is the outermost.
class WorkSetAside {
public:
    WorkSetAside()
    {
        ++waits_for_user;
        begin_new_services();
    }
    ~WorkSetAside()
    {
        --waits_for_user;
        scheduler_set(m_scheduler);
    }
    WorkSetAside(const WorkSetAside&) = delete;
    WorkSetAside& operator=(const WorkSetAside&) = delete;

private:
    Busy m_keeps_readable { this_thread.contexts };      // what the waiting work uses, freed or not
    SetAside<t_eventcontext*> m_context { current_eventcontext };
    WorkingFor m_nobody { nullptr };
    SetAside<t_object*> m_patcher_of_new_boxes { sym::hash_P->thing };
    SetAside<t_object*> m_new_box { sym::hash_B->thing };
    SetAside<bool> m_has_no_object_yet { object_box_is_waiting };
    SetAside<t_class*> m_subclass { this_thread.pending_subclass };
    CollectiveLoading m_no_collective { nullptr };
    LoadsSetAside m_loads;
    OthersAtWork m_others;
    CallsWait m_calls;
    SetAside<bool> m_service { is_in_service };
    SetAside<bool> m_queue { is_in_queue };
    SetAside<bool> m_tick { is_in_tick };
    EventPosition m_time_goes_on { nullptr, 0 };
    t_scheduler* m_scheduler = scheduler_set(nullptr);
    GlobalRegionLeft m_clocks_go_on;
};

// JUCE presses the button that has the keyboard with Enter only.
struct SpacePressesButton : juce::KeyListener {
    bool keyPressed(const juce::KeyPress& key, juce::Component*) override
    {
        auto* button = dynamic_cast<juce::Button*>(juce::Component::getCurrentlyFocusedComponent());
        if (!button || key != juce::KeyPress(juce::KeyPress::spaceKey))
            return false;
        button->triggerClick();
        return true;
    }
};

}

// ---- waiting -------------------------------------------------------------------------------------------------------------

bool can_ask_user()
{
    constexpr int32_t most = 8;
    return waits_for_user < most && !juce::MessageManager::getInstance()->hasStopMessageBeenSent();
}

bool wait_until(const std::function<bool()>& is_answered)
{
    constexpr int longest_wait = 10;
    auto* loop = juce::MessageManager::getInstance();
    ++times_waited;
    list_this_thread();
    WorkKept kept;
    WorkSetAside work;
    while (!is_answered() && !loop->hasStopMessageBeenSent()) {
        dispatch_events(longest_wait);
        juce::Timer::callPendingTimersSynchronously();
    }
    return !loop->hasStopMessageBeenSent();
}

// The answer may still come after the end of the program's loop, when nobody waits for it any more.
template<class Ask> static int wait_for_result(Ask ask)
{
    if (!can_ask_user())
        return 0;
    auto at_work = all_at_work();
    auto* asker = at_work.empty() ? nullptr : at_work.front();
    auto result = std::make_shared<std::optional<int>>();
    ask([=](int given) { *result = given; });
    juce::Component::SafePointer<juce::Component> question(juce::Component::getCurrentlyModalComponent());
    wait_until([&] { return result->has_value() || (asker && has_closed(asker)); });
    if (!result->has_value() && question)
        question->exitModalState(0);
    return result->value_or(0);
}

int wait_for_answer(juce::Component& dialog)
{
    static SpacePressesButton space;
    dialog.addKeyListener(&space);
    juce::WeakReference<juce::Component> focused = juce::Component::getCurrentlyFocusedComponent();
    int answer =
        wait_for_result([&](auto take) { dialog.enterModalState(true, juce::ModalCallbackFunction::create(std::move(take))); });
    if (focused && focused->isShowing() && !focused->isCurrentlyBlockedByAnotherModalComponent())
        focused->grabKeyboardFocus();
    return answer;
}

int wait_for_choice(juce::PopupMenu menu, const juce::PopupMenu::Options& options)
{
    if (menu.getNumItems() == 0)
        return 0;
    // JUCE moves the menu up or down so that a certain item lies under the pointer. In another column that would be another item.
    auto shown = options.getItemThatMustBeVisible() ? options.withMaximumNumColumns(1) : options;
    return wait_for_result([&](auto take) { menu.showMenuAsync(shown, std::move(take)); });
}
