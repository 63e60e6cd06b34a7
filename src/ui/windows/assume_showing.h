// JUCE asks the X server whether the window is minimised each time that a component is moved, resized or removed, and waits for
// the answer. While this scope lasts the answer is "no" without the question: at worst a minimised window is repainted. For the
// main thread, around changes of many components; no event loop may run in it.
#pragma once

class AssumeShowing {
public:
    AssumeShowing();
    ~AssumeShowing();
    AssumeShowing(const AssumeShowing&) = delete;
    AssumeShowing& operator=(const AssumeShowing&) = delete;
};
