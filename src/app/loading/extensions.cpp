#include "app/loading/extensions.h"

#include <kiv/box.h>
#include <kiv/classic.h>
#include <kiv/path.h>
#include <kiv/post.h>

#include "core/atoms/known_symbols.h"
#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "files/formats/file_types.h"
#include "files/paths/names.h"

namespace {

t_symbol* matrix_class;      // any of the extension's classes would do

bool is_extension_found()
{
    constexpr uint32_t plug_in[] = { plugin_type };
    char name[name_size];
    put_name(name, matrix_class->name);
    t_pathid path = 0;
    uint32_t type;
    return kiv::locate_file(name, &path, &type, plug_in) == 0;
}

class Placeholder : public kiv::Object {
public:
    static t_object* create() { return sym::prastle->thing ? sym::prastle->thing : kiv::make<Placeholder>(); }

    void send_on(t_symbol* selector, kiv::Atoms atoms)
    {
        if (m_is_loaded)
            hand_over(selector, atoms);
        else if (is_extension_found())
            load_extension(selector, atoms);
    }

private:
    t_object* extension() const
    {
        auto* thing = sym::prastle->thing;
        return is_object(thing) && thing != this ? thing : nullptr;
    }

    void hand_over(t_symbol* selector, kiv::Atoms atoms)
    {
        if (auto* receiver = extension())
            if (auto* entry = find_entry(receiver, selector, false))
                typedmess_callmethod(atoms.data(), int32_t(atoms.size()), entry, selector, receiver);
    }

    void load_extension(t_symbol* selector, kiv::Atoms atoms)
    {
        auto* made = make_extension_object(matrix_class);
        if (made && extension()) {
            typedmess(extension(), selector, int32_t(atoms.size()), atoms.data());
            m_is_loaded = true;
        } else {
            post("prastledummy: could not initialize Prastle");
        }
        if (made)
            object_free(made);
    }

    int32_t m_is_loaded;
};

}

t_object* make_extension_object(t_symbol* class_name)
{
    if (class_findbyname(sym::box, class_name))
        return static_cast<t_object*>(object_new_typed(sym::box, class_name, 0, nullptr));
    return maker_entry_of(class_name) ? static_cast<t_object*>(newinstance(class_name, 0, nullptr)) : nullptr;
}

void prastledummy_initclass()
{
    matrix_class = gensym("prastle.matrix");
    kiv::Class<Placeholder>("prastledummy", sym::nobox).on<&Placeholder::send_on>("anything");
    if (!sym::prastle->thing)
        sym::prastle->thing = kiv::make<Placeholder>();
}
