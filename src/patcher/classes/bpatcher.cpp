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
        auto* made = embed || name == sym::empty ? make_embedded(d) : load_file(d);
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

    t_symbol* name = sym::empty;
    int32_t embed = 0;
    float offset[2] {};      // the point of the patcher at the box's top left corner

private:
    t_object* make_embedded(t_dictionary* d)
    {
        t_dictionary* contents = nullptr;
        dictionary_getdictionary(d, sym::patcher, &contents);
        t_atom argument = as_atom(static_cast<t_object*>(contents));
        return t_jpatcher::create({ &argument, contents ? size_t(1) : size_t(0) });
    }
    t_object* load_file(t_dictionary* d)
    {
        auto arguments = entry_atoms(d, sym::args);
        AtomList words(static_cast<int32_t>(arguments.size()), arguments.data());
        return patcher_hooks.load_abstraction(name, words);
    }
};

}

void jbpatcher_initclass()
{
    kiv::BoxClass<PatcherBox>("bpatcher")
        .attribute<&PatcherBox::name>("name")
        .about({ .label = "Patcher File", .category = "Patcher", .style = "patcher", .marks = "basic" })
        .attribute<&PatcherBox::embed>("embed")
        .about({ .label = "Embed Patcher in Parent", .category = "Patcher", .style = "onoff", .marks = "basic" })
        .attribute<&PatcherBox::offset>("offset")
        .about({ .label = "Offset", .category = "Patcher", .marks = "basic paint" });
}
