#include "docs/reference/window_parts.h"

#include <kiv/convenience.h>
#include <kiv/dictionary.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"

t_jbox* add_window_box(
    t_jpatcher* p, const char* attributes, t_rect rect, std::initializer_list<std::pair<t_symbol*, t_symbol*>> values)
{
    auto* box = dictionary_sprintf("%s @patching_rect %.2f %.2f %.2f %.2f", attributes, rect.x, rect.y, rect.width, rect.height);
    for (auto [attribute, value] : values)
        dictionary_appendsym(box, attribute, value);
    auto* d = dictionary_new();
    dictionary_appenddictionary(d, sym::box, box);
    void* made = newobject_fromdictionary(p, d);
    object_free(d);
    return static_cast<t_jbox*>(made);
}

void place_window_box(t_jbox* box, t_object* view, t_rect rect)
{
    rect.width = std::max(rect.width, 1.0);
    rect.height = std::max(rect.height, 1.0);
    if (box)
        jbox_set_rect_for_view(box, view, &rect);
}

t_object* make_owned_view(t_jpatcher* p, t_object* owner, bool has_window)
{
    auto words = atoms_of(reinterpret_cast<t_object*>(p), sym::empty);
    auto* view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, has_window ? 1 : 2, words.data()));
    object_attach_byptr_register(owner, view, sym::nobox);
    object_attr_setobj(view, sym::owner, owner);
    return view;
}

t_symbol* modified_attribute(t_symbol* message, void* data)
{
    return message == sym::attr_modified ? reinterpret_cast<t_symbol*>(object_method(data, sym::getname)) : nullptr;
}
