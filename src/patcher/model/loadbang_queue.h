// Patchers that wait for their "loadbang". They get it when everything that belongs to a load is there (patcher/model/edit.h).
#pragma once

#include <kiv/loader.h>

#include <vector>

inline char is_loadbang_always_sent = 0;      // whatever keys are down

void loadbang_unqueueobject(t_object* x);
void loadbang_clearqueue();
int32_t loadbang_sendtopatcher(t_jpatcher* p);      // subpatchers first
bool are_loadbangs_suspended();

// Empties the queue, the oldest first. Each object is retained until it is served, since a loadbang may free others.
std::vector<t_object*> take_loadbang_queue();
void serve_loadbangs(const std::vector<t_object*>& waiting);

// A scope with an empty queue. The present one waits until its end.
class OwnLoadbangQueue {
public:
    OwnLoadbangQueue();
    ~OwnLoadbangQueue();
    OwnLoadbangQueue(const OwnLoadbangQueue&) = delete;
    OwnLoadbangQueue& operator=(const OwnLoadbangQueue&) = delete;

private:
    friend void loadbang_unqueueobject(t_object* x);
    OwnLoadbangQueue* m_outer;
    t_object* m_newest;
    int32_t m_suspensions;
    bool m_is_dequeuing;
    static inline OwnLoadbangQueue* s_innermost = nullptr;
};
