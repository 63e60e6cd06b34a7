#include "dataview/windows/tool_patcher.h"

#include <kiv/attribute.h>
#include <kiv/dictionary.h>
#include <kiv/screen.h>
#include <kiv/translation.h>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "graphics/drawing/display.h"
#include <algorithm>

// The first place of a tool is meant for a large screen, and the one that was kept may be on a screen that has gone.
t_rect moved_onto_screen(t_rect r, t_symbol* toolbar)
{
    constexpr double title_and_menus = 44, toolbar_and_status = 46;
    if (!has_display())
        return r;
    t_rect screen {};
    jmonitor_getdisplayrect_forpoint(1, { r.x + r.width / 2, r.y + r.height / 2 }, &screen);
    double bottom = screen.y + screen.height - (toolbar == sym::empty ? 0 : toolbar_and_status);
    if (r.y + r.height > bottom) {
        r.height = std::min(r.height, bottom - screen.y - title_and_menus);
        r.y = bottom - r.height;
    }
    r.width = std::min(r.width, screen.width);
    r.x = std::max(screen.x, std::min(r.x, screen.x + screen.width - r.width));
    r.y = std::max(screen.y, r.y);
    return r;
}

t_jpatcher* make_tool_patcher(const double (&rect)[4], const char* title, t_symbol* toolbar)
{
    display_init();
    auto r = moved_onto_screen({ rect[0], rect[1], rect[2], rect[3] }, toolbar);
    auto* d =
        dictionary_sprintf("@defrect %.6f %.6f %.6f %.6f @bgcolor 1. 1. 1. 1. @presentation 0", r.x, r.y, r.width, r.height);
    dictionary_appendsym(d, sym::title, gensym_tr(title));
    dictionary_appendsym(d, sym::toolbarid, toolbar);
    t_atom attributes = as_atom(reinterpret_cast<t_object*>(d));
    void* p = object_new_typed(sym::nobox, sym::jpatcher, 1, &attributes);
    object_free(d);
    object_attr_setlong(p, sym::locked, 1);
    object_attr_setlong(p, sym::enablehscroll, 0);
    object_attr_setlong(p, sym::enablevscroll, 0);
    return static_cast<t_jpatcher*>(p);
}

int32_t get_window_rect(t_object* view, const double (&kept)[4], int32_t* argc, t_atom** argv)
{
    double rect[4];
    std::copy_n(kept, 4, rect);
    if (view)
        object_attr_getdouble_array(view, sym::rect, 4, rect);
    return atoms_copyout(argc, argv, 4, atoms_of(rect[0], rect[1], rect[2], rect[3]).data());
}

t_jbox* fill_with_box(t_jpatcher* p, const char* attributes, t_symbol* fontname, double fontsize)
{
    double rect[4] {};
    object_attr_getdouble_array(p, sym::rect, 4, rect);
    rect[0] = rect[1] = 0;
    auto* box = dictionary_fromtext(attributes);
    auto place = atoms_of(rect[0], rect[1], rect[2], rect[3]);
    dictionary_appendatoms(box, sym::patching_rect, 4, place.data());
    dictionary_appendsym(box, sym::fontname, fontname);
    dictionary_appendfloat(box, sym::fontsize, fontsize);
    auto* d = dictionary_new();
    dictionary_appenddictionary(d, sym::box, box);
    void* made = newobject_fromdictionary(p, d);
    object_free(d);
    return static_cast<t_jbox*>(made);
}
