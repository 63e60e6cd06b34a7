#include "patcherview/view/attributes.h"

#include <kiv/jpatcher.h>
#include <kiv/translation.h>

#include "app/services/to_window.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/object/object_range.h"
#include "graphics/drawing/convert.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/editing_messages.h"
#include "patcherview/view/frame.h"
#include "patcherview/view/search.h"
#include "patcherview/view/to_view_owner.h"

namespace {

using View = t_patcherview;

// ---- what the owner answers before the view -------------------------------------------------------------------------

// The object that holds an attribute of the document: the owner if it has one of this name, else the patcher.
t_object* holder_of_document(View* v, t_symbol* name)
{
    return v->owner && object_attr_get(v->owner, name) ? v->owner : static_cast<t_object*>(v->patcher);
}

int32_t get_of_document(View* v, t_attribute* a, int32_t* argc, t_atom** argv)
{
    return object_attr_getvalueof(holder_of_document(v, a->name), a->name, argc, argv);
}

int32_t set_of_document(View* v, t_attribute* a, int32_t argc, t_atom* argv)
{
    return object_attr_setvalueof(holder_of_document(v, a->name), a->name, argc, argv);
}

// ---- rectangles -----------------------------------------------------------------------------------------------------

t_rect get_rect(View* v)
{
    t_rect r {};
    if (!to_view_owner::getrect(v->owner, &r)) {
        if (v->visible)
            r = rect_of((v->frame ? v->frame->content() : v->canvas.get())->getScreenBounds());
        else
            jpatcher_get_defrect(&r, v->patcher);
    }
    return r;
}

bool set_rect(View* v, kiv::Atoms atoms)
{
    if (atoms.size() < 4)
        return false;
    t_rect r = rect_in(atoms.data());
    if (to_view_owner::setrect(v->owner, &r))
        return true;
    if (v->frame) {
        v->frame->finishAnimation();
        r = rect_of(v->frame->frameRectForContent(rounded(r)));
    }
    to_window::setrect(v->window, &r);
    return true;
}

// The window is made from this rectangle, so it must be known before there is a window.
t_rect get_window_rect(View* v)
{
    t_rect r {};
    if (!to_view_owner::getwindowrect(v->owner, &r)) {
        juce::Component* outer = v->frame ? static_cast<juce::Component*>(v->frame.get()) : v->canvas.get();
        r = rect_of(outer->getScreenBounds());
        to_window::getrect(v->window, &r);      // without its menu bar, as "setrect" takes it
    }
    return r;
}

bool set_window_rect(View* v, kiv::Atoms atoms)
{
    if (atoms.size() < 4)
        return false;
    t_rect r = rect_in(atoms.data());
    if (v->frame)
        v->frame->finishAnimation();
    if (!to_view_owner::setwindowrect(v->owner, &r))
        to_window::setrect(v->window, &r);
    return true;
}

t_rect get_view_span(View* v) { return v->canvas->wholeArea(); }
t_rect get_visible_rect(View* v) { return v->canvas->visibleArea(); }
bool set_visible_rect(View* v, kiv::Atoms atoms)
{
    if (atoms.size() < 4)
        return false;
    v->canvas->fitInView(rect_in(atoms.data()));
    return true;
}

void set_zoom(View* v, kiv::Atoms atoms)
{
    if (!atoms.empty())
        v->canvas->setZoom(atom_getfloat(&atoms[0]));
}

// ---- the mode -------------------------------------------------------------------------------------------------------

void set_visible(View* v, kiv::Atoms atoms)
{
    if (is_on(atoms))
        v->vis();
    else
        v->invis();
}

// A view keeps the lock that it was made with.
void keep_lock(View*, kiv::Atoms) { }

void set_presentation(View* v, kiv::Atoms atoms)
{
    char flag = is_on(atoms);
    if (std::exchange(v->presentation, flag) == flag)
        return;
    v->canvas->updateEditMode(true);
    object_attr_touch(v, sym::title);
}

int32_t set_and_repaint(View* v, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(v, a, argc, argv);
    v->canvas->repaint();
    return result;
}

void set_explorer_target(View* v, kiv::Atoms atoms)
{
    patcherview_setexplorertarget(v, atoms.empty() ? nullptr : atom_getobj(&atoms[0]));
}

// An object that may go before the view, which then hears of it.
int32_t set_watched(View* v, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(v, a, argc, argv);
    if (auto* x = object_attr_getobj(v, a->name); is_object(x))
        object_attach_byptr_register(v, x, sym::nobox);
    return result;
}

// The bar's buttons reach only its target, so nobody could close a bar whose target has gone.
int32_t set_find_master(View* v, t_attribute* a, int32_t argc, t_atom* argv)
{
    auto* old = v->findmaster;
    int32_t result = set_watched(v, a, argc, argv);
    if (old && old != v->findmaster && v->search->target() == old)
        v->search->hide_bar();
    return result;
}

int32_t set_scroll_bar(View* v, t_attribute* a, int32_t argc, t_atom* argv)
{
    if (argc < 1 || argv->type != ATOM_LONG)
        return -1;
    a->kind->set(v, a, argc, argv);
    v->canvas->applyScrollBars();
    return 0;
}

// ---- names ----------------------------------------------------------------------------------------------------------

// A subpatcher's window says by brackets that it stands in a box.
t_symbol* composed_title(View* v)
{
    int32_t has_title = 0;
    auto* shown = jpatcher_get_displaytitle(&has_title, v->patcher);
    if (!has_title && v->patcher->box && !v->patcher->is_reboxable) {
        std::string name = *shown->name ? shown->name : gensym_tr("sub patch")->name;
        return gensym(('[' + name + ']').c_str());
    }
    return v->is_locked() && !v->presentation ? shown : *shown->name ? shown : gensym_tr("sub patch");
}

int32_t get_title(View* v, t_attribute* a, int32_t* argc, t_atom** argv)
{
    if (v->owner && object_attr_get(v->owner, a->name))
        return object_attr_getvalueof(v->owner, a->name, argc, argv);
    t_atom title = as_atom(v->title ? v->title : composed_title(v));
    return atoms_copyout(argc, argv, 1, &title);
}

int32_t overrides_title(View* v)
{
    int32_t has_title = 0;
    jpatcher_get_displaytitle(&has_title, v->patcher);
    return has_title || v->title || (v->owner && object_attr_get(v->owner, sym::title));
}

// ---- other objects --------------------------------------------------------------------------------------------------

t_object* shown_patcher(View* v) { return v->patcher; }

t_object* next_view(View* v)
{
    t_object* next = nullptr;
    for (int32_t i = v->patcher->view_count(); --i >= 0 && v->patcher->nth_view(i) != v;)
        next = v->patcher->nth_view(i);
    return next;
}

View* top_view(View* v)
{
    while (auto* around = v->canvas->findParentComponentOfClass<PatcherComponent>())
        v = around->view;
    return v;
}

int32_t has_own_window(View* v) { return v->owns_window && object_classname_compare(v->window, sym::jwind); }

}

void add_view_attributes(kiv::Class<t_patcherview>& c)
{
    c.attribute<&View::zoom, set_zoom>("zoomfactor")
        .attribute<get_rect, set_rect>("rect")
        .attribute<get_window_rect, set_window_rect>("windowrect")
        .attribute<get_view_span>("viewspan")
        .attribute<get_visible_rect, set_visible_rect>("visiblecanvasrect")
        .attribute<shown_patcher>("patcher")
        .attribute<next_view>("nextview")
        .attribute<top_view>("topview")
        .attribute<has_own_window>("viewownswindow")
        .attribute<overrides_title>("titleoverride")
        .attribute<get_of_document>("name", 0, sym::symbol)
        .attribute<get_of_document>("filename", 0, sym::symbol)
        .attribute<get_of_document>("filepath", 0, sym::symbol)
        .attribute<get_of_document>("savefilepath", 0, sym::symbol)
        .attribute<get_of_document, set_of_document>("dirty", 0, sym::char_)
        .attribute<get_of_document, set_of_document>("bgcolor", 0, sym::float64)
        .attribute<&View::visible, set_visible>("visible")
        .attribute<&View::locked, keep_lock>("locked")
        .attribute<&View::unlockedinteraction>("unlockedinteraction")
        .attribute<&View::presentation, set_presentation>("presentation")
        .attribute<&View::minimumviewspan>("minimumviewspan")
        .attribute<&View::owner>("owner")
        .attribute<&View::listwindow>("listwindow")
        .attribute<&View::enablehscroll, set_scroll_bar>("enablehscroll")
        .attribute<&View::enablehscroll, set_scroll_bar>("hashorizscroll")
        .attribute<&View::enablevscroll, set_scroll_bar>("enablevscroll")
        .attribute<&View::enablevscroll, set_scroll_bar>("hasvertscroll")
        .attribute<&View::title, get_title>("title")
        .attribute<&View::active>("active")
        .attribute<&View::grid, set_and_repaint>("grid")
        .attribute<&View::gridsnap>("gridsnap")
        .attribute<&View::snaptoobjects>("snaptoobjects")
        .attribute<&View::keydelegate, set_watched>("keydelegate")
        .attribute<&View::explorertarget, set_explorer_target>("explorertarget")
        .attribute<&View::findmaster, set_find_master>("findmaster")
        .attribute<&View::drawercontroller>("drawercontroller");
}
