// thispatcher passes messages on to the patcher that it is in, and has the answers. pcontrol speaks to the subpatchers that
// hang on its outlet, and loads others by name.
#include <kiv/binbuf.h>
#include <kiv/contents.h>
#include <kiv/queue.h>
#include <kiv/refpage.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/audience.h"
#include "core/messages/dispatch.h"
#include "core/messages/outlet.h"
#include "core/object/object_range.h"
#include "objects/common/assistance.h"
#include "objects/objects.h"
#include "patcher/box/to_box.h"
#include "patcher/document/old_format.h"
#include "patcher/hooks.h"
#include "patcher/model/patcher.h"
#include "system/events/later.h"

namespace {

class ThisPatcher : public kiv::Object {
public:
    static constexpr Assistance texts { .inlets = { " Messages (write,dispose,etc.) to Send to Patcher" },
        .outlets = { " Output From window info Messages", " Pathname If patcher Is a File" } };

    static ThisPatcher* create() { return kiv::make<ThisPatcher>(); }
    ThisPatcher()
        : m_patcher(sym::hash_P->thing)
        , m_path_out(outlet_new(this, nullptr))
        , m_window_out(outlet_new(this, nullptr))
    {
        sym::hash_Q->thing = this;
    }
    void closed() { end(); }

    // Passes a message to the patcher. Closing or rebuilding the patcher would free this box, so that waits until the end. The window isn't
    // there yet when a loadbang asks for its size; only the lines of an old text are meant for later.
    void pass_on(t_symbol* selector, kiv::Atoms atoms)
    {
        bool is_loading = sym::hash_Q->thing == this && OldPatcherText::is_being_read();
        bool waits = selector == sym::replace || selector == sym::patcher || selector == sym::wclose
            || (selector == sym::window && !is_loading);
        (waits ? defer_low : call)(this, forward, selector, int32_t(atoms.size()), atoms.data());
    }
    void set_saves_window(int32_t value) { m_saves_window = value != 0; }
    bool saves_window() { return m_saves_window; }
    void end()
    {
        if (sym::hash_Q->thing == this)
            sym::hash_Q->thing = nullptr;
    }

    // For the old text format, whose lines speak to "#Q" until "end".
    void save(t_binbuf* text)
    {
        binbuf_vinsert(text, "ss", sym::hash_N, sym::thispatcher);
        if (m_saves_window) {
            if (is_patcher(m_patcher))
                static_cast<t_jpatcher*>(m_patcher)->save_window(text, sym::hash_Q);
            binbuf_vinsert(text, "ssl", sym::hash_Q, sym::savewindow, 1);
        }
        binbuf_vinsert(text, "ss", sym::hash_Q, sym::end);
    }

private:
    static t_defer_element* call(void* x, t_gimme_function function, t_symbol* s, int32_t argc, const t_atom* argv)
    {
        return defer_medium(x, function, s, argc, const_cast<t_atom*>(argv));
    }
    static void forward(void* x, t_symbol* selector, int32_t argc, t_atom* argv)
    {
        auto* self = static_cast<ThisPatcher*>(static_cast<t_object*>(x));
        if (!is_object(self->m_patcher) || !is_reached(self->m_patcher))
            return;
        // The symbols lead to where the outlets are kept, not to the outlets.
        Binding window(sym::g_thispatcher_out, reinterpret_cast<t_object*>(&self->m_window_out));
        Binding path(sym::g_thispatcher_out2, reinterpret_cast<t_object*>(&self->m_path_out));
        if (auto* entry = find_entry(self->m_patcher, selector, true))      // unknown words are ignored
            typedmess_callmethod(argv, argc, entry, selector, self->m_patcher);
    }

    t_object* m_patcher;
    t_outlet* m_path_out;
    t_outlet* m_window_out;
    kiv::Whole<bool> m_saves_window;
};

class PatcherControl : public kiv::Object {
public:
    static constexpr Assistance texts { .inlets = { " Control Message to Send to Patcher Window" },
        .outlets = { " Connect to Inlet of Patcher to be Controlled" } };

    static PatcherControl* create() { return kiv::make<PatcherControl>(); }
    PatcherControl()
        : m_patcher(sym::hash_P->thing)
        , m_out(outlet_new(this, nullptr))
    {
    }

    void open(t_symbol*, kiv::Atoms) { send_to_subpatchers(sym::dblclick); }
    void close(t_symbol*, kiv::Atoms) { send_to_subpatchers(sym::wclose); }
    void enable(int32_t is_on, kiv::Optional<int32_t> also_inside) { send_to_subpatchers(sym::setrock, is_on, also_inside); }

    void load(t_symbol* how, kiv::Atoms atoms)
    {
        defer_low(
            this,
            [](void*, t_symbol* how, int32_t argc, t_atom* argv) {
                if (argc > 0 && argv->type == ATOM_SYMBOL)
                    patcher_hooks.load_named(argv->s->name, argc - 1, argv + 1, how != sym::shroud, how == sym::loadunique);
            },
            how, int32_t(atoms.size()), atoms.data());
    }
    void help(t_symbol* class_name) { later<&PatcherControl::open_help>(this, class_name); }

private:
    void open_help(t_symbol* class_name) { classname_openhelp(class_name->name); }
    void send_to_subpatchers(t_symbol* message, int32_t a = 0, int32_t b = 0)
    {
        later<&PatcherControl::send_now>(this, message, a, b);
    }
    void send_now(t_symbol* message, int32_t a, int32_t b)
    {
        if (is_object(m_patcher))
            outlet_msg(m_out, object_classname(m_patcher), message, a, b);
    }

    t_object* m_patcher;
    t_outlet* m_out;
};

}

void patchercontrol_initclass()
{
    kiv::Class<ThisPatcher> c("thispatcher");
    c.on<&ThisPatcher::pass_on>("anything")
        .on<&ThisPatcher::set_saves_window>("savewindow")
        .on<&ThisPatcher::end>("end")
        .on<&ThisPatcher::save>(to_box::save)
        .raw<assist<ThisPatcher::texts>>("assist");
    kiv::keep_contents<&ThisPatcher::saves_window, &ThisPatcher::set_saves_window>(c);
    kiv::Class<PatcherControl>("pcontrol")
        .on<&PatcherControl::open>("open")
        .on<&PatcherControl::close>("close")
        .on<&PatcherControl::enable>("enable")
        .on<&PatcherControl::load>("load")
        .on<&PatcherControl::load>("loadunique")
        .on<&PatcherControl::load>("shroud")
        .on<&PatcherControl::help>("help")
        .raw<assist<PatcherControl::texts>>("assist");
}
