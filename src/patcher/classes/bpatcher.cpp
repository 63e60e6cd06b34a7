// A box that shows the patcher in it: one from a file, with arguments, or one that its own document holds.
#include <kiv/post.h>
#include <kiv/uibox.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "patcher/box/box.h"
#include "patcher/hooks.h"

namespace {

class PatcherBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_GROWBOTH;

    void build(t_dictionary* d)
    {
        object = nullptr;
        dictionary_getdefsym(d, sym::name, &name, sym::empty);
        dictionary_getdeflong(d, sym::embed, &embed, 0);
        set_arguments(entry_atoms(d, sym::args));
        auto* made = embed || name == sym::empty ? make_embedded(d) : patcher_hooks.load_abstraction(name, arguments);
        if (!made) {
            bogus = 1;
            object_error(this, "%s: No such object", name->name);
            made = static_cast<t_object*>(object_new_typed(sym::box, sym::jbogus, 0, nullptr));
        }
        jbox_rebind(this, made);
    }
    void closed()
    {
        if (is_object(object))
            object_free(object);
        object = nullptr;
    }

    const std::vector<t_atom>& get_arguments() const { return arguments; }
    void set_arguments(kiv::Atoms atoms)
    {
        arguments.assign(atoms.begin(), atoms.end());
        for (auto& atom : arguments)
            if (atom.type == ATOM_OBJECT)      // a string belongs to the document
                atom = as_atom(atom_getsym(&atom));
    }

    t_symbol* name = sym::empty;
    std::vector<t_atom> arguments;
    int32_t embed = 0;
    float offset[2] {};      // the point of the patcher at the box's top left corner

private:
    t_object* make_embedded(t_dictionary* d)
    {
        auto* contents = dictionary_in(d, sym::patcher);
        t_atom argument = as_atom(static_cast<t_object*>(contents));
        return t_jpatcher::create({ &argument, contents ? size_t(1) : size_t(0) });
    }
};

}

void jbpatcher_initclass()
{
    kiv::BoxClass<PatcherBox>("bpatcher")
        .attribute<&PatcherBox::name>("name")
        .about({ .label = "Patcher File",
            .category = "Patcher",
            .style = "patcher",
            .default_value = "\"\"",
            .marks = "basic save" })
        .attribute<&PatcherBox::get_arguments, &PatcherBox::set_arguments>("args")
        .about({ .marks = "invisible save" })
        .attribute<&PatcherBox::embed>("embed")
        .about({ .label = "Embed Patcher in Parent",
            .category = "Patcher",
            .style = "onoff",
            .default_value = "0",
            .marks = "basic save" })
        .attribute<&PatcherBox::offset>("offset")
        .about({ .label = "Offset", .category = "Patcher", .default_value = "0. 0.", .marks = "basic paint save" });
}
