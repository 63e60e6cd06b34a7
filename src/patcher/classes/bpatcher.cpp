// A box that shows the patcher in it: one from a file, with arguments, or one that its own document holds.
#include <kiv/convenience.h>
#include <kiv/post.h>
#include <kiv/uibox.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/classes/class.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "patcher/box/box.h"
#include "patcher/document/contents.h"
#include "patcher/hooks.h"
#include "patcher/model/edit.h"
#include "system/events/main_queue.h"

namespace {

class PatcherBox : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_GROWBOTH;

    void build(t_dictionary* d)
    {
        object = nullptr;
        take_typed_words(d);
        dictionary_getdefsym(d, sym::name, &name, sym::empty);
        dictionary_getdeflong(d, sym::embed, &embed, 0);
        set_arguments(entry_atoms(d, sym::args));
        auto* made = embed || name == sym::empty ? make_embedded(d) : load();
        bogus = !made;
        jbox_rebind(this, made ? made : static_cast<t_object*>(object_new_typed(sym::box, sym::jbogus, 0, nullptr)));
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

    // Another file takes the place of what is shown. A panel that is embedded from now on keeps it, with all changes.
    void set_name(kiv::Atoms atoms)
    {
        auto* file = atoms.empty() ? sym::empty : atom_getsym(&atoms[0]);
        if (auto* former = std::exchange(name, file); former != file)
            follow<&PatcherBox::name_changed>(this, former);
    }
    void set_embed(kiv::Atoms atoms)
    {
        int32_t is_embedded = is_on(atoms);
        if (std::exchange(embed, is_embedded) != is_embedded)
            is_embedded ? follow<&PatcherBox::start_embedding>(this) : follow<&PatcherBox::stop_embedding>(this);
    }

    t_symbol* name = sym::empty;
    std::vector<t_atom> arguments;
    int32_t embed = 0;
    float offset[2] {};      // the point of the patcher at the box's top left corner

private:
    // "bpatcher knob.kivpat 5" was typed into an object box.
    static void take_typed_words(t_dictionary* d)
    {
        const char* text = nullptr;
        auto words = dictionary_getstring(d, sym::text, &text) == 0 && text ? atoms_parsetext(text) : std::vector<t_atom>();
        if (words.empty())
            return;
        dictionary_appendsym(d, sym::name, atom_getsym(&words[0]));
        put_atoms(d, sym::args, kiv::Atoms(words).subspan(1));
    }

    t_object* load()
    {
        auto* made = patcher_hooks.load_abstraction(name, arguments);
        if (!made)
            object_error(this, "%s: No such object", name->name);
        return made;
    }

    // When there is no such file, all stays as it was.
    void name_changed(t_symbol* former)
    {
        if (name == sym::empty || !load_again())
            name = former;
    }
    // What is changed in it from now on is a change of this document.
    void start_embedding(t_symbol*)
    {
        if (is_patcher(object))
            object_attr_setsym(object, sym::filepath, sym::empty);
    }
    void stop_embedding(t_symbol*)
    {
        if (name != sym::empty && !load_again())
            embed = 1;
    }
    bool load_again()
    {
        Edit edit(patcher);
        Binding around(sym::hash_P, patcher);
        auto* made = load();
        if (!made)
            return false;
        if (is_patcher(made)) {      // the same file by another name keeps what was edited here
            object_obex_storeflags(made, sym::hash_P, patcher, OBJPTR_KEEP);
            auto* former = contents_of(this);
            bring_back_edits(static_cast<t_jpatcher*>(made), former);
            object_free(former);
        }
        bogus = 0;
        patcher->replace_object(this, made);
        return true;
    }

    // One that came from a file has arguments, as there.
    t_object* make_embedded(t_dictionary* d)
    {
        auto* contents = dictionary_in(d, sym::patcher);
        if (!contents)
            return t_jpatcher::create({});
        PatcherToCome coming;
        if (name != sym::empty) {
            auto own = ContentsToCome::arguments(arguments);
            put_atoms(contents, sym::arguments, own);
        }
        t_atom document = as_atom(static_cast<t_object*>(contents));
        return t_jpatcher::create({ &document, 1 });
    }
};

}

void jbpatcher_initclass()
{
    kiv::BoxClass<PatcherBox> c("bpatcher");
    c.attribute<&PatcherBox::name, &PatcherBox::set_name>("name")
        .about({ .label = "Patcher File",
            .category = "Patcher",
            .style = "patcher",
            .default_value = "\"\"",
            .marks = "basic save contents" })
        .attribute<&PatcherBox::get_arguments, &PatcherBox::set_arguments>("args")
        .about({ .marks = "invisible save" })
        .attribute<&PatcherBox::embed, &PatcherBox::set_embed>("embed")
        .about({ .label = "Embed Patcher in Parent",
            .category = "Patcher",
            .style = "onoff",
            .default_value = "0",
            .marks = "basic save contents" })
        .attribute<&PatcherBox::offset>("offset")
        .about({ .label = "Offset", .category = "Patcher", .default_value = "0. 0.", .marks = "basic paint save" });
    class_attr_addattr_parse(c.get(), sym::patching_rect, "default", sym::float64, 0, "0. 0. 128. 128.");
}
