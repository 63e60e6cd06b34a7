// Patchers that wait for their "loadbang": they get it when everything that belongs to a load is there. A load may begin
// others; only the outermost one ends the waiting.
#pragma once

#include <kiv/loader.h>

inline char is_loadbang_always_sent = 0;      // whatever keys are down

void loadbang_unqueueobject(t_object* x);
void loadbang_clearqueue();
int32_t loadbang_sendtopatcher(t_jpatcher* p);      // subpatchers first

// A scope around the loading of a document.
class Loading {
public:
    Loading();
    ~Loading();
    Loading(const Loading&) = delete;
    Loading& operator=(const Loading&) = delete;

    static bool is_in_progress() { return s_is_in_progress; }
    void has_made(t_object* x) { m_made = x; }

private:
    bool m_is_outermost;
    t_object* m_made = nullptr;
    static inline bool s_is_in_progress = false;
};
