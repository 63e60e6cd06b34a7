// Counts how deep the values are nested that this thread is just reading, copying or writing. Deeper nesting is refused.
#pragma once

constexpr int deepest_nesting = 512;

class Nesting {
public:
    Nesting() { ++s_depth; }
    ~Nesting() { --s_depth; }
    Nesting(const Nesting&) = delete;
    Nesting& operator=(const Nesting&) = delete;

    static int depth() { return s_depth; }
    static bool is_too_deep() { return s_depth > deepest_nesting; }

private:
    static inline constinit thread_local int s_depth = 0;
};
