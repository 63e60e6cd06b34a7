// print: every message becomes a line of the console, under a name that the user chose.
#include <kiv/atomtext.h>
#include <kiv/attrargs.h>
#include <kiv/post.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>

#include "core/atomtext.h"
#include "objects/assistance.h"
#include "objects/conversions.h"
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
        : m_name(name.type != ATOM_SYMBOL ? gensym(atom_string(&name)) : name.s == sym::print ? sym::empty : name.s)
    {
    }

    void bang() { object_post(this, "bang"); }
    void take_int(int32_t value) { object_post(this, "%d", value); }
    void take_float(double value) { object_post(this, "%f", value); }
    void take_list(t_symbol*, kiv::Atoms atoms) { object_post(this, "%s", text_of(atoms).c_str()); }
    void anything(t_symbol* selector, kiv::Atoms atoms) { object_post(this, "%s %s", selector->name, text_of(atoms).c_str()); }

    void get_name(t_symbol** name) { *name = m_name; }
    void assist(void*, int32_t, int32_t, char* text) { sprintf_tr(text, " Anything to be Printed in Kiv Window"); }

private:
    // A line holds 2047 bytes, and never more atoms than this.
    static std::string text_of(kiv::Atoms atoms)
    {
        return atoms_text(atoms.first(std::min<size_t>(atoms.size(), 1024)), ATOM_TEXT_PLAIN);
    }

    t_symbol* m_name;      // empty: the class's own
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
        .raw<&Print::assist>("assist");
}
