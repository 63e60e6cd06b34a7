// The box "eventreporter": for any message it reports which kind of event caused it.
#include <kiv/box.h>
#include <kiv/eventcontext.h>
#include <kiv/post.h>

#include <iterator>

#include "core/atoms/known_symbols.h"
#include "core/messages/stack_guard.h"
#include "core/object/object_range.h"
#include "system/system.h"

namespace {

constexpr const char* kinds[] { "class_unknown", "class_startup", "class_ui", "class_queue", "class_scheduler", "class_sysqueue",
    "class_audio", "class_midi", "class_loading" };

const char* name_of_kind(int32_t kind) { return kind >= 0 && kind < int32_t(std::size(kinds)) ? kinds[kind] : "class_other"; }

const char* name_of_variant(int32_t variant)
{
    switch (variant) {
    case EVENTVARIANT_NONE: return "variant_none";
    case EVENTVARIANT_COMMAND: return "variant_command";
    case EVENTVARIANT_MOUSE: return "variant_mouse";
    case EVENTVARIANT_KEYBOARD: return "variant_keyboard";
    case EVENTVARIANT_ENTERTEXT: return "variant_entertext";
    case EVENTVARIANT_PAINT: return "variant_paint";
    case EVENTVARIANT_WINDOW: return "variant_window";
    case EVENTVARIANT_CONSTRUCTION: return "variant_construction";
    case EVENTVARIANT_LOADBANG: return "variant_loadbang";
    default: return "variant_other";
    }
}

t_symbol* name_or(t_object* x, t_symbol* attribute, const char* unnamed)
{
    auto* name = object_attr_getsym(x, attribute);
    return name == sym::empty ? gensym(unnamed) : name;
}

class EventReporter : public kiv::Object {
public:
    static EventReporter* create() { return kiv::make<EventReporter>(); }
    EventReporter()
        : m_out(outlet_new(this, nullptr))
    {
    }

    void report(t_symbol*, kiv::Atoms)
    {
        t_atom atoms[6];
        for (auto& a : atoms)
            atom_setsym(&a, sym::none_mark);
        atom_setlong(&atoms[2], 0);
        if (auto* context = eventcontext_get())
            describe(*context, atoms);
        else
            object_post(this, "no event context");
        outlet_anything(m_out, sym::event, 6, atoms);
    }

private:
    static void describe(const t_eventcontext& context, t_atom* atoms)
    {
        atom_setsym(&atoms[0], gensym(name_of_kind(context.kind)));
        atom_setsym(&atoms[1], gensym(name_of_variant(context.variant)));
        atom_setlong(&atoms[2], context.value);
        if (!is_object(context.object))
            return;
        auto* x = static_cast<t_object*>(context.object);
        atom_setsym(&atoms[3], object_classname(x));
        auto* patcher = object_gettoppatcher(x);
        auto* project = patcher ? object_attr_getobj(patcher, sym::project) : x;
        if (patcher)
            atom_setsym(&atoms[4], name_or(patcher, sym::filename, "patcher_untitled"));
        if (is_object(project) && object_classname(project) == sym::project)
            atom_setsym(&atoms[5], name_or(project, sym::name, "project_untitled"));
    }

    t_outlet* m_out;
};

}

void eventreporter_init()
{
    kiv::Class<EventReporter>("eventreporter")
        .on<&EventReporter::report>("bang")
        .on<&EventReporter::report>("int")
        .on<&EventReporter::report>("float")
        .on<&EventReporter::report>("list")
        .on<&EventReporter::report>("anything");
}
