#include "app/services/tool_patcher.h"

#include <kiv/attribute.h>
#include <kiv/dictionary.h>
#include <kiv/screen.h>
#include <kiv/translation.h>

#include <algorithm>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/watching.h"
#include "files/paths/places.h"
#include "graphics/drawing/display.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"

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
    auto* made = static_cast<t_jpatcher*>(p);
    jpatcher_setproject(made, nullptr);      // its files are the program's, whoever asks for the window
    made->vol = path_application();
    made->is_tool = true;
    return made;
}

int32_t get_window_rect(t_object* view, const double (&kept)[4], int32_t* argc, t_atom** argv)
{
    double rect[4];
    std::copy_n(kept, 4, rect);
    if (view)
        object_attr_getdouble_array(view, sym::rect, 4, rect);
    return atoms_copyout(argc, argv, 4, atoms_of(rect[0], rect[1], rect[2], rect[3]).data());
}

t_object* make_tool_view(t_jpatcher* p, t_object* owner, t_symbol* window_class, t_dictionary* settings)
{
    auto words = atoms_of(static_cast<t_object*>(p), window_class, reinterpret_cast<t_object*>(settings));
    auto* view = static_cast<t_object*>(object_new_typed(sym::nobox, sym::patcherview, settings ? 3 : 2, words.data()));
    object_attr_setobj(view, sym::owner, owner);
    return view;
}

void ToolPatcher::open(t_jpatcher* made)
{
    close();      // the view of an older patcher may still be on its way out
    watch(m_owner, m_patcher, made);
}

t_object* ToolPatcher::make_view(t_symbol* window_class, t_dictionary* settings)
{
    object_free(std::exchange(m_view, nullptr));
    watch(m_owner, m_view, make_tool_view(m_patcher, m_owner, window_class, settings));
    return m_view;
}

void ToolPatcher::show()
{
    if (!m_view)
        make_view();
    m_patcher->vis();
}

bool ToolPatcher::was_freed(t_symbol* message, void* sender)
{
    forget_freed(message, sender, m_view);
    return forget_freed(message, sender, m_patcher);
}

void ToolPatcher::keep_rect(double (&rect)[4]) const
{
    if (m_view)
        object_attr_getdouble_array(m_view, sym::rect, 4, rect);
}

// The view may outlive its owner for a moment, and must not ask it any more.
t_jpatcher* ToolPatcher::release()
{
    if (auto* view = std::exchange(m_view, nullptr)) {
        object_attr_setobj(view, sym::owner, nullptr);
        object_detach_byptr(m_owner, view);
    }
    if (m_patcher)
        object_detach_byptr(m_owner, m_patcher);
    return std::exchange(m_patcher, nullptr);
}
