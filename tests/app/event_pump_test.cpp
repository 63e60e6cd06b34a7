// The message loop of the main thread, and the service that it takes turns with.
#include <gtest/gtest.h>
#include <juce_events/juce_events.h>
#include <kiv/box.h>
#include <kiv/queue.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "app/lifecycle/device_changes.h"
#include "app/lifecycle/event_pump.h"
#include "graphics/drawing/display.h"
#include "support/own_process.h"
#include "support/support.h"
#include "system/scheduler/systimer.h"

namespace {

t_word ask(const char* message, int32_t value = 0) { return object_method(sym::kivapplication->thing, gensym(message), value); }

TEST(EventPump, RunsInsideACallUntilThatRunIsEnded)
{
    start_core();
    start_event_timer();
    static std::string order;
    auto* element = qelem_new(nullptr, [](void*) {
        order += "quit;";
        ask("quit");
    });
    qelem_set(element);
    ask("run");
    order += "over;";
    qelem_set(element);
    ask("run");
    EXPECT_EQ("quit;over;quit;", order);
    qelem_free(element);
    stop_event_timer();
}

TEST(EventPump, GoesOnAfterALoopThatAHandlerBegan)
{
    start_core();
    display_init();
    static std::vector<int> sources;
    static std::string heard;
    auto add = [](auto handle) {
        sources.push_back(eventfd(1, EFD_NONBLOCK));
        juce::LinuxEventLoop::registerFdCallback(sources.back(), handle);
    };
    auto note = [](int source) {
        eventfd_t value;
        if (eventfd_read(source, &value) == 0)
            heard += std::to_string(std::ranges::find(sources, source) - sources.begin());
    };
    add([=](int source) {
        note(source);
        for (int i = 0; i < 5; ++i)      // more than there were at once before
            add(note);
        juce::MessageManager::getInstance()->runDispatchLoopUntil(20);
        eventfd_write(sources[1], 1);
    });
    add(note);
    add(note);
    dispatch_events(100);
    EXPECT_EQ(heard, "012345671");
    for (int source : sources) {
        juce::LinuxEventLoop::unregisterFdCallback(source);
        close(source);
    }
}

class Watcher : public kiv::Object {
public:
    void hear()
    {
        ++times;
        ask("quit");
    }
    int times = 0;
};

TEST(EventPump, TellsOnceThatDevicesChanged)
{
    start_core();
    start_event_timer();
    kiv::Class<Watcher>("test.watcher", sym::nobox).raw<&Watcher::hear>("devicechangedetected");
    auto *watcher = kiv::make<Watcher>(), *other = kiv::make<Watcher>();
    void* detectors[2];
    for (int i = 0; i < 2; ++i)
        detectors[i] = object_new(sym::nobox, gensym("jdevicechangedetector"), i ? other : watcher, "devices");
    object_free(detectors[1]);
    hear_kernel("add@/devices/usb1");
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    double last = raw_time();
    hear_kernel("remove@/devices/usb1");
    hear_kernel("change@/devices/battery");
    ask("run");
    EXPECT_GE(raw_time() - last, 499);
    EXPECT_EQ(1, watcher->times);
    EXPECT_EQ(0, other->times);
    object_free(detectors[0]);
    stop_event_timer();
}

TEST(EventPump, ServesTheQueueOfTheMainThreadUntilItIsToldToQuit)
{
    if (has_run_in_own_process())      // the loop can't be run again afterwards
        return;
    start_core();
    start_event_timer();
    static std::atomic<int> served = 0;
    auto* element = qelem_new(nullptr, [](void*) {
        if (++served == 1)
            ask("quit", 0);      // outside any nested run this does nothing
        else
            ask("quit", 1);
    });
    std::thread([&] { qelem_set(element); }).join();
    std::thread later([&] {
        while (served == 0)
            std::this_thread::yield();
        qelem_set(element);
    });
    run_event_loop();
    later.join();
    EXPECT_EQ(2, served);
    stop_event_timer();
    qelem_free(element);
}

}
