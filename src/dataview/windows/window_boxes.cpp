#include "dataview/windows/window_boxes.h"

#include <kiv/attribute.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>

#include <algorithm>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"

t_jbox* add_window_box(t_jpatcher* p, t_dictionary* attributes)
{
    auto* d = dictionary_new();
    dictionary_appenddictionary(d, sym::box, attributes);
    void* made = newobject_fromdictionary(p, d);
    object_free(d);
    return static_cast<t_jbox*>(made);
}

t_jbox* add_window_box(
    t_jpatcher* p, const char* attributes, t_rect rect, std::initializer_list<std::pair<t_symbol*, t_symbol*>> values)
{
    auto* d = dictionary_sprintf("%s @patching_rect %.2f %.2f %.2f %.2f", attributes, rect.x, rect.y, rect.width, rect.height);
    for (auto [attribute, value] : values)
        dictionary_appendsym(d, attribute, value);
    return add_window_box(p, d);
}

t_jbox* fill_with_box(t_jpatcher* p, const char* attributes, t_symbol* fontname, double fontsize)
{
    t_rect whole {};
    object_attr_get_rect(p, sym::rect, &whole);
    auto* d = dictionary_fromtext(attributes);
    auto place = atoms_of(0.0, 0.0, whole.width, whole.height);
    dictionary_appendatoms(d, sym::patching_rect, 4, place.data());
    dictionary_appendsym(d, sym::fontname, fontname);
    dictionary_appendfloat(d, sym::fontsize, fontsize);
    return add_window_box(p, d);
}

void place_window_box(t_jbox* box, t_object* view, t_rect rect)
{
    rect.width = std::max(rect.width, 1.0);
    rect.height = std::max(rect.height, 1.0);
    if (box)
        jbox_set_rect_for_view(box, view, &rect);
}
