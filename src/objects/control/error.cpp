// error: sends posted errors on as messages, while it listens.
#include <kiv/contents.h>
#include <kiv/errorlistener.h>

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "core/atoms/atom.h"
#include "core/base/number.h"
#include "core/base/post.h"
#include "core/hooks.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "objects/common/assistance.h"
#include "objects/objects.h"
#include "system/events/event_context.h"

// ---- listeners ---------------------------------------------------------------------------------------------------------

namespace {

std::mutex region;                     // guards the listeners
std::vector<t_object*> listeners;      // the newest last

bool is_listening(t_object* x)
{
    std::lock_guard lock(region);
    return std::find(listeners.begin(), listeners.end(), x) != listeners.end();
}

std::vector<t_object*> present_listeners()
{
    std::lock_guard lock(region);
    return { listeners.rbegin(), listeners.rend() };
}

std::vector<t_atom> atoms_of_error(t_object* x, const char* text)
{
    constexpr size_t most = 256;
    auto atoms = atoms_parsetext(text);
    if (x)
        atoms.insert(atoms.begin(), as_atom(gensym((std::string(shown_class_name(x)->name) + ':').c_str())));
    atoms.resize(std::min(atoms.size(), most));
    return atoms;
}

// Sends an error to the listening boxes. An error that they cause while they handle it is not sent to them again.
void notify_listeners(t_object* x, const char* text)
{
    thread_local bool is_notifying = false;
    if (is_notifying)
        return;
    auto present = present_listeners();
    if (present.empty())
        return;
    is_notifying = true;
    auto atoms = atoms_of_error(x, text);
    for (auto* listener : present) {
        EventContext context(EVENTCONTEXT_UNKNOWN, listener);
        if (is_listening(listener) && is_object(listener))
            object_method_typed(listener, sym::error, int32_t(atoms.size()), atoms.data(), nullptr);
    }
    is_notifying = false;
}

}

void error_subscribe(void* x) noexcept
{
    std::lock_guard lock(region);
    listeners.push_back(static_cast<t_object*>(x));
}

void error_unsubscribe(void* x) noexcept
{
    std::lock_guard lock(region);
    if (auto newest = std::find(listeners.rbegin(), listeners.rend(), x); newest != listeners.rend())
        listeners.erase(std::next(newest).base());
}

// ---- the box -------------------------------------------------------------------------------------------------------------

namespace {

class Error : public kiv::Object {
public:
    static Error* create(kiv::Optional<int32_t> is_on) { return kiv::make<Error>(is_on != 0); }
    explicit Error(bool is_on) { listen(is_on); }
    void closed()
    {
        std::lock_guard lock(region);
        std::erase(listeners, this);
        m_is_closed = true;
    }

    bool listens()
    {
        std::lock_guard lock(region);
        return m_is_on;
    }

    void listen(int32_t flag)
    {
        std::lock_guard lock(region);
        bool is_on = flag != 0;
        if (m_is_closed)      // a clock's message may still be on its way
            return;
        if (is_on && !m_is_on)
            listeners.push_back(this);
        else if (!is_on && m_is_on)
            std::erase(listeners, this);
        m_is_on = is_on;
    }
    void listen_as_float(double flag) { listen(to_int(flag)); }
    void hear(t_symbol* selector, kiv::Atoms atoms) { outlet_anything(m_out, selector, int32_t(atoms.size()), atoms.data()); }

private:
    bool m_is_on = false;      // this and the next are guarded as the listeners are
    bool m_is_closed = false;
    t_outlet* m_out = outlet_new(this, nullptr);
};

constexpr Assistance texts {
    .inlets = { " 1 Turns Error Listening On, 0 Turns It Off" },
    .outlets = { " Error Message Output" },
};

}

void error_initclass()
{
    kiv::Class<Error> c("error");
    c.on<&Error::listen>("int").on<&Error::listen_as_float>("float").on<&Error::hear>("error").raw<assist<texts>>("assist");
    kiv::keep_contents<&Error::listens, &Error::listen>(c);
    hooks.hear_error = notify_listeners;
}
