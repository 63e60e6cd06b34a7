// For code that closes or frees windows, and may open others. While one of these lives, closing the last window doesn't end the
// program. If it had windows before and has none behind what has been deferred so far, it ends then.
#pragma once

class WindowChange {
public:
    WindowChange();
    ~WindowChange();
    WindowChange(const WindowChange&) = delete;
    WindowChange& operator=(const WindowChange&) = delete;

private:
    bool m_had_windows;
};
