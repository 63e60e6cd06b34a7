// Whom the messages of a thread reach. That is everybody, but while boxes that came back by Undo start: these speak among themselves
// (patcher/model/returning_boxes.h). What is sent through outlets asks by itself. Whoever found a receiver by a name asks `is_reached`.
#pragma once

#include <kiv/object.h>

class Audience {
public:
    virtual bool includes(t_object* receiver, t_object* sender) const = 0;      // null when the receiver was found by a name

    static Audience* present() { return s_present; }      // null for everybody

protected:
    ~Audience() = default;

private:
    friend class SpeakingTo;
    static constinit inline thread_local Audience* s_present = nullptr;
};

// As long as this lives, the thread speaks to these alone; for null to everybody.
class SpeakingTo {
public:
    explicit SpeakingTo(Audience* audience);
    ~SpeakingTo();
    SpeakingTo(const SpeakingTo&) = delete;
    SpeakingTo& operator=(const SpeakingTo&) = delete;

private:
    Audience* m_outer;
};

inline bool is_reached(t_object* receiver, t_object* sender = nullptr)
{
    return !Audience::present() || Audience::present()->includes(receiver, sender);
}
