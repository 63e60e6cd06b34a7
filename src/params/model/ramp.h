// A value that moves to a target in a straight line, one step whenever it is advanced. It never passes the target.
#pragma once

#include <algorithm>

struct Ramp {
    double value = 0;
    double target = 0;
    double increment = 0;      // for each millisecond; 0 at rest
    double start = 0;          // the time of the last step
    double remaining = 0;      // milliseconds

    bool is_running() const { return increment != 0; }

    void jump(double to)
    {
        value = target = to;
        increment = remaining = 0;
    }

    void begin(double to, double time, double duration)
    {
        target = to;
        start = time;
        remaining = std::max(duration, 0.0);
        increment = remaining > 0 ? (to - value) / remaining : to - value;
    }

    // Returns whether the ramp was running. A step that takes no time moves the value by one increment.
    bool advance(double time)
    {
        if (!is_running())
            return false;
        double used = std::clamp(time - start, 0.0, remaining);
        value += used > 0 ? increment * used : increment;
        remaining -= used;
        start = time;
        if (remaining <= 0 || (increment > 0 ? value >= target : value <= target))
            jump(target);
        return true;
    }
};
