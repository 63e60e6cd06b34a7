// Work for the main thread. A queue element calls its function there once, however often it was set before; a deferred
// call takes a function and a copy of its arguments. Any thread may set, unset and defer. What belongs to an object is
// dropped when that is freed.
#pragma once

#include <kiv/object.h>
#include <kiv/thread.h>

typedef struct t_qelem t_qelem;      // no object: only these functions take it
typedef struct t_defer_element t_defer_element;

typedef void (*t_gimme_function)(void* x, t_symbol* selector, int32_t argc, t_atom* argv);

KIV_BEGIN

// A new element has no owner.
t_qelem* qelem_new(void* x, void (*function)(void* x)) noexcept;
void qelem_setowner(t_qelem* q, void* owner) noexcept;      // also the thing of the symbol "qelem_setowner"
void qelem_set(t_qelem* q) noexcept;                        // keeps its place when it is waiting already
void qelem_front(t_qelem* q) noexcept;
void qelem_unset(t_qelem* q) noexcept;
void qelem_free(t_qelem* q) noexcept;

// The qelem_idle… functions do the same as the four above: there is only one queue.
void qelem_idleset(t_qelem* q) noexcept;
void qelem_idlefront(t_qelem* q) noexcept;
void qelem_idleunset(t_qelem* q) noexcept;
void qelem_idlefree(t_qelem* q) noexcept;

// The next two functions call at once, and answer null, on the main thread; on any other they act as defer_low.
t_defer_element* defer(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;
t_defer_element* defer_medium(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;

// As defer, for a message that changes what x holds, such as "read": what x is sent on other threads waits behind it until the function
// has returned, or asks the user something.
t_defer_element* defer_inorder(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;

// For a call that asks the user something. Such calls come one after another, in their order, and outside of clocks' calls; one that
// waits already isn't queued again. On the main thread, while nobody is asked, it comes at once.
t_defer_element* defer_question(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, t_atom* argv) noexcept;

// The next three always queue the call: at the back, at the front, or in the queue for redraws, which runs every 33 ms.
// With the selector "idlepriority" the call has no owner.
t_defer_element* defer_low(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;
t_defer_element* defer_front(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;
t_defer_element* defer_sys_low(void* x, t_gimme_function function, t_symbol* selector, int32_t argc, const t_atom* argv) noexcept;

// An element of the queue for redraws is an object of the class "sysqelem" in "nobox", made with x and a function
// (void* x, void* element). It answers "set" and "unset".

int32_t sched_idledequeue(void) noexcept;      // runs nothing; 1 when the next pass will empty the queue

KIV_END

#ifdef __cplusplus
namespace kiv {

// A method without arguments as the plain function that clocks and queue elements take.
template<auto Method> struct Callback;
template<class T, class R, R (T::*Method)()> struct Callback<Method> {
    static void call(void* x) { (static_cast<T*>(static_cast<t_object*>(x))->*Method)(); }
};
template<auto Method> inline constexpr void (*method)(void* x) = Callback<Method>::call;

// A member of a class of objects that calls a method on the main thread, and goes with its object:
//     kiv::QueueElement m_redraw { this, kiv::method<&Scope::redraw> };
class QueueElement {
public:
    QueueElement(t_object* x, void (*function)(void* x))
        : m_object(x)
        , m_function(function)
        , m_element(qelem_new(x, function))
    {
        qelem_setowner(m_element, x);
    }
    ~QueueElement() { qelem_free(m_element); }
    QueueElement(const QueueElement&) = delete;
    QueueElement& operator=(const QueueElement&) = delete;

    void set() { qelem_set(m_element); }
    void unset() { qelem_unset(m_element); }

    // For what follows from a value that any thread may set, such as the picture of a file's name: on the main thread the method
    // is called at once, from another soon. It reads the value as it then is.
    void follow() { systhread_ismainthread() ? m_function(m_object) : set(); }

private:
    t_object* m_object;
    void (*m_function)(void* x);
    t_qelem* m_element;
};

}
#endif
