// Serves the user interface's timers and messages until something has come about, or ten seconds have passed: a busy machine
// is slow, and a test that waits for a fixed time fails on it.
#pragma once

#include <juce_events/juce_events.h>

template<class Condition> bool comes_about(Condition condition)
{
    for (int i = 0; i < 1000 && !condition(); ++i)
        juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
    return condition();
}
