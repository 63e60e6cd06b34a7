#include "patcherview/editing/prototype.h"

#include "core/atoms/known_symbols.h"
#include "patcher/document/old_format.h"
#include "patcher/settings/prototypes.h"

// The first box that an old text makes, in a patcher that nobody sees.
static t_dictionary* read_old_prototype(t_symbol* class_name, t_symbol* name)
{
    t_binbuf* text = nullptr;
    t_dictionary* d = nullptr;
    if (objectprototype_readbinbuf(class_name, name, &text) == 0) {
        auto* p = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        jpatcher_evalbinbuf(p, text, 0);
        if (auto boxes = p->boxes(); !boxes.empty())
            d = dictionary_of(p, { boxes.data(), 1 });
        object_free(p);
    }
    object_free(text);
    return d;
}

int32_t jpatchercontroller_applyprototype(t_jpatchercontroller* c, t_jbox* b, t_symbol* name)
{
    auto* class_name = object_classname(object_of(b));
    t_dictionary* d = nullptr;
    if (objectprototype_readdictionary(name, class_name, &d) != 0 || !d)
        d = read_old_prototype(class_name, name);
    if (!d)
        return -1;
    Transaction transaction(c, transaction_label(sym::applyprototype) + " (" + name->name + ")");
    auto atoms = atoms_of(static_cast<t_object*>(d), static_cast<t_object*>(b));
    auto result = c->replace(sym::replace, atoms);
    object_free(d);
    return int32_t(result);
}
