#include "core/messages/message_stack.h"

#include <kiv/post.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <thread>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/thread_state.h"
#include "core/hooks.h"
#include "core/messages/stack_guard.h"
#include "core/messages/to_application.h"
#include "core/messages/to_patcher.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"

namespace {

struct Debugger {
    std::atomic<bool> is_tracing;
    std::atomic<bool> is_stepping;      // halts before every delivery
    std::atomic<bool> is_paused;        // halted now
    std::atomic<bool> is_aborting;      // sends nothing until the present message has ended
    std::atomic<bool> is_resuming;      // passes breakpoints until then
} debugger;

bool is_followed() { return debugger.is_tracing && (on_main_thread() || !hooks.is_multithreaded()); }

}

// The object in one of x's attributes, or null when x has no such attribute.
static t_object* object_in(t_object* x, t_symbol* attribute)
{
    return object_attr_get(x, attribute) ? object_attr_getobj(x, attribute) : nullptr;
}

static t_object* patcher_around_or_in(t_object* x)
{
    auto* patcher = patcher_around(x);
    return patcher ? patcher : object_in(x, sym::patcher);
}

// ---- the stack -------------------------------------------------------------------------------------------------------------

int32_t MessageNode::size() const
{
    int32_t size = 0;
    for (auto* node = this; node; node = node->next)
        ++size;
    return size;
}

MessageNode* MessageNode::at(int32_t steps)
{
    auto* node = this;
    while (node && steps-- > 0)
        node = node->next;
    return node;
}

MessageNode* t_msg_stack::push(t_outlet* o, t_symbol* selector, int32_t argc, const t_atom* argv)
{
    constexpr int32_t most = 256;
    auto* node = kiv::make<MessageNode>();
    if (!node)
        return nullptr;
    node->selector = selector;
    node->atoms.assign(argv, argv + std::clamp(argc, 0, most));
    node->source = o->owner;
    node->outlet = outlet_index(o);
    if (clients > 0)
        object_register(sym::stack, symbol_unique(), node);
    Locked locked(lock);
    node->previous = top;
    (top ? top->next : base) = node;
    return top = node;
}

void t_msg_stack::drop_top()
{
    MessageNode* ended;
    {
        Locked locked(lock);
        ended = top;
        if (!ended)
            return;
        top = ended->previous;
        (top ? top->next : base) = nullptr;
    }
    object_free(ended);
}

void t_msg_stack::pop()
{
    drop_top();
    notify_clients();
    if (top)
        return;
    debugger.is_stepping = debugger.is_aborting = false;
    if (debugger.is_resuming.exchange(false) && debugger.is_tracing) {
        trace_messages(false);
        hooks.tracing_ended();
    }
}

void t_msg_stack::notify_clients()
{
    if (clients > 0)
        object_notify(this, sym::modified, nullptr);
}

t_msg_stack* msg_stack_get() noexcept
{
    static auto& lock = *new std::mutex;
    static auto& stacks = *new std::map<std::thread::id, t_msg_stack*>;
    std::lock_guard guard(lock);
    auto& stack = stacks[std::this_thread::get_id()];
    if (!stack) {
        stack = kiv::make<t_msg_stack>();
        object_register(sym::stack, symbol_unique(), stack);
    }
    return stack;
}

int32_t msg_stack_isactive() noexcept { return debugger.is_tracing && msg_stack_get()->base; }

int32_t msg_stack_contains(void* x) noexcept
{
    auto* node = msg_stack_get()->base;
    if (node && node->source == x)
        return true;
    while (node && node->destination != x)
        node = node->next;
    return node != nullptr;
}

// ---- halting ---------------------------------------------------------------------------------------------------------------

// The cord that the message is about to pass.
static t_object* find_cord(MessageNode* node)
{
    auto* cord = to_patcher::linefromobjects(
        patcher_around_or_in(node->destination), node->source, node->destination, node->outlet, node->inlet);
    if (auto* wiretap = cord ? object_in(cord, sym::wiretap) : nullptr)
        node->watchpoint = object_attr_getlong(wiretap, sym::id);
    return cord;
}

static void show_debugger()
{
    auto atoms = atoms_of(0, 1);
    if (auto* kiv = sym::kiv->thing)
        typedmess(kiv, sym::showdebugger, atoms.size(), atoms.data());
    else
        object_warn(nullptr, "method %s called on invalid object", sym::showdebugger->name);
}

void t_msg_stack::halt()
{
    show_debugger();
    debugger.is_stepping = debugger.is_paused = true;
    notify_clients();
    auto* cord = top ? find_cord(top) : nullptr;
    if (cord)
        hooks.reveal_sender(top->source);
    to_cord::pulsate(cord, 1);
    if (!hooks.wait_for_user()) {
        debugger.is_stepping = false;
        debugger.is_aborting = true;
    }
    debugger.is_paused = false;
    to_cord::pulsate(cord, 0);
}

bool is_message_halted() { return debugger.is_tracing && debugger.is_paused; }

void trace_messages(bool is_on)
{
    if (debugger.is_tracing.exchange(is_on) != is_on)
        attention += is_on ? 1 : -1;
}

bool is_tracing_messages() { return debugger.is_tracing; }
bool is_message_held() { return debugger.is_paused; }

void step_through_messages() { debugger.is_stepping = true; }

void debugger_resume() noexcept
{
    if (!debugger.is_stepping || !debugger.is_paused)
        return;
    debugger.is_stepping = false;
    debugger.is_resuming = true;
    to_application::quit(sym::kivapplication->thing, 0);      // only the nested run
}

// ---- sends -----------------------------------------------------------------------------------------------------------------

TracedMessage::TracedMessage(t_outlet* o, t_symbol* selector, int32_t argc, const t_atom* argv)
{
    if (!is_followed() || is_silenced(o->owner))
        return;
    m_is_dropped = debugger.is_paused || debugger.is_aborting;
    if (m_is_dropped)
        return;
    auto* stack = msg_stack_get();
    if (stack->push(o, selector, argc, argv))
        m_stack = stack;
}

TracedMessage::~TracedMessage()
{
    if (m_stack)
        m_stack->pop();
}

static int32_t inlet_index(t_object* receiver)
{
    if (!is_inlet(receiver))
        return 0;
    int32_t index = 1;      // an object is its own leftmost inlet
    for (auto* each = static_cast<t_inlet*>(receiver)->owner->inlets; each && each != receiver; each = each->next)
        ++index;
    return index;
}

void t_msg_stack::deliver(const Connection& connection)
{
    if (!top)
        return;
    top->destination = owner_of_receiver(connection.receiver);
    top->inlet = inlet_index(connection.receiver);
    notify_clients();
    bool has_breakpoint = connection.flags & 2;
    if (debugger.is_stepping || (has_breakpoint && !debugger.is_resuming)) {
        halt();
        notify_clients();
    }
}

bool TracedMessage::may_reach(const Connection& connection)
{
    if (!m_stack)
        return true;
    m_stack->deliver(connection);
    return !debugger.is_aborting && is_object(connection.receiver);
}

// ---- step by step ------------------------------------------------------------------------------------------------------------

void msg_stack_push(const t_atom* argv, int32_t argc, t_msg_stack* stack, t_outlet* o, t_symbol* selector) noexcept
{
    if (stack && is_outlet(o))
        stack->push(o, selector, argc, argv);
}

void msg_stack_deliver(t_msg_stack* stack, const void* connection) noexcept
{
    if (stack && connection)
        stack->deliver(*static_cast<const Connection*>(connection));
}

void msg_stack_pop(t_msg_stack* stack) noexcept
{
    if (stack && stack->top)
        stack->pop();
}

void msg_stack_popall(t_msg_stack* stack) noexcept
{
    while (stack && stack->top)
        stack->drop_top();
}

void msg_stack_break(t_msg_stack* stack) noexcept
{
    if (stack)
        stack->halt();
}

void debugger_idletimeout() noexcept { }

// ---- classes ---------------------------------------------------------------------------------------------------------------

namespace {

t_symbol* class_name_of(t_object* x, t_symbol* otherwise) { return is_object(x) ? object_classname(x) : otherwise; }
t_symbol* get_class(MessageNode* node) { return class_name_of(node->destination, sym::none_mark); }
t_symbol* get_sender_class(MessageNode* node) { return class_name_of(node->source, sym::empty); }
t_atom get_watchpoint(MessageNode* node) { return node->watchpoint ? as_atom(node->watchpoint) : as_atom(sym::empty); }
const std::vector<t_atom>& get_arguments(MessageNode* node) { return node->atoms; }

t_symbol* get_patcher(MessageNode* node)
{
    auto* patcher = patcher_around_or_in(node->destination);
    return patcher ? object_attr_getsym(patcher, sym::name) : sym::none_mark;
}

// A debugger may make one of these to hang its figures on. It has no messages of its own.
struct StackStatistics : kiv::Object {
    static StackStatistics* create() { return kiv::make<StackStatistics>(); }
};

}

void msg_stack_init()
{
    kiv::Class<t_msg_stack>("msg_stack", sym::nobox)
        .raw<&t_msg_stack::get_base>("getstackbase")
        .raw<&t_msg_stack::get_top>("getstacktop")
        .raw<&t_msg_stack::add_client>("addclient")
        .raw<&t_msg_stack::remove_client>("removeclient");
    kiv::Class<MessageNode>("msg_stack_node", sym::nobox)
        .raw<&MessageNode::size>("getsize")
        .raw<&MessageNode::at>("getindex")
        .raw<&MessageNode::get_source>("getsrc")
        .raw<&MessageNode::get_destination>("getdst")
        .attribute<get_class>("classsym")
        .about({ .label = "Target Class" })
        .attribute<&MessageNode::selector>("messagesym", ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET)
        .about({ .label = "Message Name" })
        .attribute<get_arguments>("arguments", 0, sym::symbol)
        .about({ .label = "Message Arguments" })
        .attribute<get_patcher>("patchersym")
        .about({ .label = "Patcher Name" })
        .attribute<get_watchpoint>("breakpoint", 0, sym::symbol)
        .about({ .label = "Watchpoint Number" })
        .attribute<get_sender_class>("senderclasssym")
        .about({ .label = "Sender Class" });
    kiv::Class<StackStatistics>("msg_stack_stats", sym::nobox);
    gensym("msg_stack_current")->thing = reinterpret_cast<t_object*>(msg_stack_get);
}
