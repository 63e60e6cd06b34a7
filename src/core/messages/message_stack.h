// What the message debugger sees. While tracing is on, every send of a followed thread puts a node on its thread's stack of
// messages. A cord with a breakpoint, or every delivery while stepping, halts the program in a loop of its own until the
// user steps on, resumes or quits.
#pragma once

#include <kiv/box.h>
#include <kiv/lowlevel.h>

#include "core/base/critical.h"
#include "core/messages/outlet.h"

struct MessageNode : kiv::Object {
    int32_t size() const;      // counts this node and all further in
    MessageNode* at(int32_t steps);
    t_object* get_source() const { return source; }
    t_object* get_destination() const { return destination; }

    MessageNode* previous;      // further out
    MessageNode* next;
    t_symbol* selector;
    std::vector<t_atom> atoms;      // the first 256
    t_object* source;
    t_object* destination;
    int32_t outlet;
    int32_t inlet;
    int32_t watchpoint;
};

// A thread's stack of messages. Other threads read it: a viewer adds itself as a client, attaches and hears "modified".
struct t_msg_stack : kiv::Object {
    MessageNode* push(t_outlet* o, t_symbol* selector, int32_t argc, const t_atom* argv);
    void pop();
    void drop_top();      // without what the end of a message brings about
    void deliver(const Connection& connection);
    void halt();
    void notify_clients();

    MessageNode* get_base() const { return base; }
    MessageNode* get_top() const { return top; }
    int32_t add_client()
    {
        ++clients;
        return 0;
    }
    int32_t remove_client()
    {
        --clients;
        return 0;
    }

    CriticalRegion lock;
    MessageNode* base;
    MessageNode* top;
    std::atomic<int32_t> clients;
};

void msg_stack_init();

void trace_messages(bool is_on);
bool is_tracing_messages();
void step_through_messages();      // halts at the next delivery

// While the debugger holds a message, boxes are not called from outside until the user lets it go on. It stays held when tracing is switched
// off meanwhile, but the commands for stepping are for a halted one: held, with tracing on.
bool is_message_held();
bool is_message_halted();

// A message that is being sent, for as long as it lives.
class TracedMessage {
public:
    TracedMessage(t_outlet* o, t_symbol* selector, int32_t argc, const t_atom* argv);
    ~TracedMessage();
    TracedMessage(const TracedMessage&) = delete;
    TracedMessage& operator=(const TracedMessage&) = delete;

    bool is_dropped() const { return m_is_dropped; }      // nothing is sent while the program is halted
    bool may_reach(const Connection& connection);         // returns after the user has let it go on

private:
    t_msg_stack* m_stack = nullptr;
    bool m_is_dropped = false;
};
