#include "support/changed_boxes.h"

#include <gtest/gtest.h>
#include <kiv/convenience.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "patcher/classes/object_data.h"
#include "patcher/document/saved_attributes.h"

static std::vector<t_atom> values_of(t_object* x, t_symbol* name)
{
    ReceivedAtoms value;
    object_attr_getvalueof(x, name, &value.argc, &value.argv);
    return { value.argv, value.argv + std::max(value.argc, 0) };
}

std::string text_of(t_object* x, t_symbol* name)
{
    auto values = values_of(x, name);
    return atoms_text(values);
}

std::vector<t_symbol*> settable_attributes(t_object* x)
{
    std::vector<t_symbol*> names;
    for (auto& attributes : { shared_attributes_of(x), own_attributes_of(x) })
        for (auto* a : attributes) {
            constexpr int32_t closed = ATTR_FLAG_NOSET | ATTR_FLAG_NOGET | ATTR_FLAG_USER_NOSET;
            if (!(a->flags & closed) && a->type != sym::object && !object_attr_get(a, sym::alias))
                names.push_back(a->name);
        }
    return names;
}

void change(t_object* x, t_symbol* name)
{
    auto before = text_of(x, name);
    for (double step : { 1., -1., 0.25, 7. }) {
        auto values = values_of(x, name);
        if (values.empty())
            values.resize(step == 1 ? 1 : 4, step == 1 ? as_atom(sym::empty) : as_atom(0.5));
        for (auto& value : values) {
            if (value.type == ATOM_LONG)
                value.l += int32_t(step);
            else if (value.type == ATOM_FLOAT)
                value.f += float(step);
            else
                value = as_atom(gensym(("other" + std::to_string(int(step))).c_str()));
        }
        object_attr_setvalueof(x, name, int32_t(values.size()), values.data());
        if (text_of(x, name) != before)
            return;
    }
    EXPECT_EQ(before, "") << object_classname(x)->name << ' ' << name->name;
}

bool is_for_tool_windows(t_symbol* name)
{
    auto categories = entry_atoms(objdata_dictionary(name), sym::category);
    return !categories.empty() && atom_getsym(&categories[0]) == sym::Unlisted;
}

t_jbox* add_box(t_jpatcher* p, t_symbol* class_name)
{
    auto* d = dictionary_new();
    dictionary_appenddictionary(d, sym::box, objdata_boxforname(class_name));
    auto* made = newobject_fromdictionary(p, d);
    object_free(d);
    return static_cast<t_jbox*>(made);
}
