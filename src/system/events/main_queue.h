// The queues of the main thread: the usual one, served in each pass of the event service, the one for redraws, served thirty times a
// second, and the one for calls that ask the user something, served while nobody is asked. An element waits in one of them at most,
// and leaves it before its function is called, so the function may set it again: it is called in the next pass then.
#pragma once

#include <kiv/queue.h>

#include <atomic>
#include <functional>

#include "system/events/owned.h"

struct ElementQueue;

struct t_qelem {
    void* argument;
    void (*function)(void* argument);
    void (*drop)(void* argument);      // for a one-shot element: called when its call will never come
    bool is_for_object;                // the argument was an object when the element was made
    bool is_silent;                    // its owner was freed: it can't be set any more

    ElementQueue* queue;      // the queue that the element waits in
    t_qelem* next;
    t_qelem* previous;
    Owned<t_qelem> owned;
};

inline std::atomic<int32_t> redraw_throttle = 1000;
inline std::atomic<double> redraw_interval = 33.333333;
inline std::atomic<bool> is_stopping_disabled = false;      // Ctrl and the period don't stop the scheduler

inline bool is_in_queue = false;        // an element of the usual one is being called
inline int32_t waits_for_user = 0;      // how many questions are open, one above the other
bool is_asking();                       // a message that was deferred with defer_question runs, and doesn't wait for the answer

void sched_servicequeue();
void sysqelem_service();
void sysqelem_set(t_object* element);      // of the class "sysqelem"; from any thread

// What follows from a change of x is the main thread's: cords, the order of boxes, text fields, pictures, views. There it is done at
// once. From another thread it waits for the queue for redraws, and is done once, however often x has changed by then: the function
// must go by what x is when it is called.
void follow(t_object* x, t_gimme_function function, t_symbol* what);

template<auto Function, class T> void follow(T* x, t_symbol* what = nullptr)
{
    auto call = [](void* x, t_symbol* what, int32_t, t_atom*) {
        std::invoke(Function, static_cast<T*>(static_cast<t_object*>(x)), what);
    };
    follow(x, call, what);
}

// For calls in progress that wait for the user: the messages that they hold (defer_inorder) go on meanwhile.
void let_messages_pass_while_waiting(void* argument, void (*function)(void* argument));

void unset_queue_elements(t_object* owner);
void set_up_queues();
