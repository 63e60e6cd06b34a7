#include "app/lifecycle/waiting.h"

#include <memory>
#include <optional>
#include <utility>

#include "app/lifecycle/event_pump.h"
#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/base/thread_state.h"
#include "core/messages/working_for.h"
#include "patcher/model/loadbang_queue.h"
#include "system/events/event_context.h"
#include "system/events/event_service.h"
#include "system/events/main_queue.h"
#include "system/scheduler/scheduler.h"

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
    LoadsSetAside m_loads;
    SetAside<bool> m_service { is_in_service };
    SetAside<bool> m_queue { is_in_queue };
    SetAside<bool> m_tick { is_in_tick };
    t_scheduler* m_scheduler = scheduler_set(nullptr);
    GlobalRegionLeft m_clocks_go_on;
};

}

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
    auto result = std::make_shared<std::optional<int>>();
    ask([=](int given) { *result = given; });
    wait_until([&] { return result->has_value(); });
    return result->value_or(0);
}

int wait_for_answer(juce::Component& dialog)
{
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
    return wait_for_result([&](auto take) { menu.showMenuAsync(options, std::move(take)); });
}
