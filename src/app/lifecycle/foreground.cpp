#include "app/lifecycle/foreground.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/object.h>
#include <kiv/window.h>

#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "core/object/object_range.h"
#include "graphics/drawing/display.h"
#include "system/events/event_context.h"

namespace {

struct Watcher : juce::FocusChangeListener {
    void globalFocusChanged(juce::Component*) override
    {
        bool was_active = std::exchange(is_active, !has_display() || juce::Process::isForegroundProcess());
        if (was_active != is_active)
            notifyWindows();
    }

    void notifyWindows() const
    {
        std::vector<t_object*> windows;
        for (int32_t i = 0; i < jwind_getcount(); ++i)
            windows.push_back(jwind_getat(i));
        for (auto* window : windows) {
            if (!is_object(window))
                continue;
            EventContext context(EVENTCONTEXT_UI, window, EVENTVARIANT_WINDOW);
            to_shown::processactive(to_window::getowner(window), is_active);
        }
    }

    bool is_active = true;
};

}

void watch_foreground()
{
    static Watcher watcher;
    juce::Desktop::getInstance().addFocusChangeListener(&watcher);
}
