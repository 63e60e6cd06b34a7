// print: every message becomes a line of the console, under a name that the user chose, and the last one also a bubble beside
// the box if the user wants that.
#include <kiv/atomtext.h>
#include <kiv/attrargs.h>
#include <kiv/post.h>
#include <kiv/queue.h>
#include <kiv/translation.h>

#include <algorithm>
#include <mutex>
#include <string>

#include "core/atoms/atom.h"
#include "core/object/extra.h"
#include "core/text/atom_text.h"
#include "objects/common/assistance.h"
#include "objects/common/conversions.h"
#include "objects/hooks.h"
#include "objects/objects.h"

namespace {

class Print : public kiv::Object {
public:
    static Print* create(kiv::Atoms arguments)
    {
        int32_t argc = int32_t(arguments.size());
        bool has_name = attr_args_offset(argc, arguments.data()) > 0;
        auto* x = kiv::make<Print>(has_name ? arguments[0] : as_atom(sym::print));
        if (x)
            attr_args_process(x, argc, arguments.data());
        return x;
    }
    explicit Print(t_atom name)
        : m_name(name.type != ATOM_SYMBOL ? gensym(atom_string(&name))
                : name.s == sym::print    ? sym::empty
                                          : name.s)
    {
    }

    void closed() { m_bubble.reset(); }

    void bang() { print("bang"); }
    void take_int(int32_t value) { print(std::to_string(value)); }
    void take_float(double value) { print(std::to_string(value)); }
    void take_list(t_symbol*, kiv::Atoms atoms) { print(text_of(atoms)); }
    void anything(t_symbol* selector, kiv::Atoms atoms) { print(std::string(selector->name) + ' ' + text_of(atoms)); }

    void set_popup(kiv::Atoms atoms)
    {
        popup = is_on(atoms);
        if (!popup)
            m_show.set();
    }
    void show_console() { object_hooks.show_console(); }
    void get_name(t_symbol** name) { *name = m_name; }
    void assist(void*, int32_t, int32_t, char* text) { sprintf_tr(text, " Anything to be Printed in Kiv Window"); }

    char popup;

private:
    static constexpr size_t longest_line = 2047;

    // The atoms as text. Every atom takes two bytes at least.
    static std::string text_of(kiv::Atoms atoms)
    {
        return atoms_text(atoms.first(std::min(atoms.size(), (longest_line + 1) / 2)), ATOM_TEXT_PLAIN);
    }

    void print(const std::string& text)
    {
        object_post(this, "%s", text.c_str());
        if (!popup)
            return;
        {
            std::lock_guard guard(m_region);
            m_last = text.substr(0, longest_line);
        }
        m_show.set();
    }
    void show_last()
    {
        if (!popup)
            return m_bubble.reset();
        t_object* box = nullptr;
        object_obex_lookup(this, sym::hash_B, &box);
        auto* patcher = patcher_around(this);
        auto* view = patcher ? object_attr_getobj(patcher, sym::firstview) : nullptr;
        if (!box || !view)
            return;
        std::string text;
        {
            std::lock_guard guard(m_region);
            text = m_last;
        }
        if (!text.empty())
            object_hooks.show_bubble(m_bubble, box, view, text.c_str());
    }

    t_symbol* m_name;      // empty: the class's own
    std::shared_ptr<void> m_bubble;
    std::mutex m_region;      // guards m_last
    std::string m_last;
    kiv::QueueElement m_show { this, kiv::method<&Print::show_last> };
};

}

void print_initclass()
{
    kiv::Class<Print>("print")
        .on<&Print::bang>("bang")
        .on<&Print::take_int>("int")
        .on<&Print::take_float>("float")
        .on<&Print::take_list>("list")
        .on<&Print::anything>("anything")
        .raw<&Print::get_name>("postname")
        .raw<&Print::show_console>("dblclick")
        .raw<&Print::assist>("assist")
        .attribute<&Print::popup, &Print::set_popup>("popup")
        .about({ .label = "Popup When Message Received",
            .category = "Behavior",
            .style = "onoff",
            .default_value = "0",
            .marks = "basic" });
}
