// One running page program (support/web/), as KivRT sees it. Nothing here waits for it: commands that it doesn't take at once are
// kept, and its events are read from the event loop, a few at a time. It ends when this object goes. Main thread only.
#pragma once

#include <juce_events/juce_events.h>

#include <functional>
#include <memory>
#include <string>

#include "docs/web/protocol.h"

std::string page_program_file();

class PageProcess : private juce::Timer {
public:
    // The listener may delete the process. When the program has ended, or talks nonsense, its last event is CRASHED.
    using Listener = std::function<void(const web::Packet&)>;

    static std::unique_ptr<PageProcess> start(Listener listener);      // null when it can't be started, with errno set
    ~PageProcess() override;

    void send(const web::Packet& command);

private:
    PageProcess(int channel, Listener listener);

    void listen();
    void readEvents();
    void writeCommands();
    void timerCallback() override { writeCommands(); }

    int m_channel;
    Listener m_listener;
    web::PacketReader m_reader;
    std::string m_unsent;

    JUCE_DECLARE_WEAK_REFERENCEABLE(PageProcess)
};
