// The attributes and messages of a view: most of them reach its canvas, its window or its patcher.
#include <kiv/jpatcher.h>
#include <kiv/patcherview.h>
#include <kiv/preferences.h>
#include <kiv/refpage.h>
#include <kiv/translation.h>

#include <array>
#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/object/object_range.h"
#include "graphics/graphics.h"
#include "graphics/images/surface.h"
#include "objects/hooks.h"
#include "patcher/hooks.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/companions/box_popup.h"
#include "patcherview/components/box_layer.h"
#include "patcherview/components/bpatcher_component.h"
#include "patcherview/patcherview.h"
#include "patcherview/view/editing_messages.h"
#include "patcherview/view/frame.h"
#include "patcherview/view/frame_messages.h"
#include "patcherview/view/search.h"
#include "patcherview/view/view_commands.h"
#include "ui/input/event_scope.h"

namespace {

using View = t_patcherview;

t_rect rect_of(juce::Rectangle<int> r)
{
    return { double(r.getX()), double(r.getY()), double(r.getWidth()), double(r.getHeight()) };
}
t_rect rect_of(kiv::Atoms a)
{
    return { atom_getfloat(&a[0]), atom_getfloat(&a[1]), atom_getfloat(&a[2]), atom_getfloat(&a[3]) };
}
juce::Rectangle<int> whole_pixels(t_rect r)
{
    return { jgraphics_round(r.x), jgraphics_round(r.y), jgraphics_round(r.width), jgraphics_round(r.height) };
}

// ---- what the owner answers before the view -------------------------------------------------------------------------

// Gets or sets a rectangle by a message to the view's owner: true when the owner has dealt with it.
bool ask_owner(View* v, t_symbol* message, t_rect* r)
{
    return v->owner && zgetfn(v->owner, message) && object_method(v->owner, message, r) != 0;
}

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
    if (!ask_owner(v, sym::getrect, &r)) {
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
    t_rect r = rect_of(atoms);
    if (ask_owner(v, sym::setrect, &r))
        return true;
    if (v->frame) {
        v->frame->finishAnimation();
        r = rect_of(v->frame->frameRectForContent(whole_pixels(r)));
    }
    if (v->window)
        object_method(v->window, sym::setrect, &r);
    return true;
}

// The window is made from this rectangle, so it must be known before there is a window.
t_rect get_window_rect(View* v)
{
    t_rect r {};
    if (!ask_owner(v, sym::getwindowrect, &r)) {
        juce::Component* outer = v->frame ? static_cast<juce::Component*>(v->frame.get()) : v->canvas.get();
        r = rect_of(outer->getScreenBounds());
        if (v->window)
            object_method(v->window, sym::getrect, &r);      // without its menu bar, as "setrect" takes it
    }
    return r;
}

bool set_window_rect(View* v, kiv::Atoms atoms)
{
    if (atoms.size() < 4)
        return false;
    t_rect r = rect_of(atoms);
    if (v->frame)
        v->frame->finishAnimation();
    if (!ask_owner(v, sym::setwindowrect, &r) && v->window)
        object_method(v->window, sym::setrect, &r);
    return true;
}

t_rect get_view_span(View* v) { return v->canvas->wholeArea(); }
t_rect get_visible_rect(View* v) { return v->canvas->visibleArea(); }
bool set_visible_rect(View* v, kiv::Atoms atoms)
{
    if (atoms.size() < 4)
        return false;
    v->canvas->fitInView(rect_of(atoms));
    return true;
}

void set_zoom(View* v, kiv::Atoms atoms)
{
    if (!atoms.empty())
        v->canvas->setZoom(atom_getfloat(&atoms[0]));
}

// ---- the mode -------------------------------------------------------------------------------------------------------

bool is_on(kiv::Atoms atoms) { return !atoms.empty() && atom_getlong(&atoms[0]) != 0; }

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

// The bar's buttons reach only its target, so nobody could close a bar whose target has gone.
int32_t set_find_master(View* v, t_attribute* a, int32_t argc, t_atom* argv)
{
    auto* old = v->findmaster;
    int32_t result = a->kind->set(v, a, argc, argv);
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

t_object* patcher_of(View* v) { return v->patcher; }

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

// ---- messages -------------------------------------------------------------------------------------------------------

int32_t reply_visible_area(View* v, t_rect* r)
{
    if (r)
        *r = v->canvas->visibleArea();
    return r ? 0 : -1;
}
void scroll_to(View* v, t_pt p, int32_t is_animated) { v->canvas->scrollToCanvasPoint(p, is_animated != 0); }
void scroll_to_show(View* v, t_rect* r, int32_t is_animated)
{
    if (r)
        v->canvas->scrollToShowRect(*r, is_animated != 0);
}
void screen_to_canvas(View* v, int32_t x, int32_t y, double* canvas_x, double* canvas_y)
{
    auto& canvas = *v->canvas;
    t_pt p = canvas.componentToCanvasPoint(canvas.getLocalPoint(nullptr, juce::Point(x, y)).toFloat(), canvas);
    *canvas_x = p.x;
    *canvas_y = p.y;
}
void canvas_to_screen(View* v, double x, double y, int32_t* screen_x, int32_t* screen_y)
{
    auto p = v->canvas->localPointToGlobal(v->canvas->canvasToComponentPoint({ x, y }, *v->canvas));
    *screen_x = p.x;
    *screen_y = p.y;
}
void reply_device_scale(View* v, double* scale) { *scale = v->device_scale(); }
void rect_changed(View* v) { object_attr_touch(v, sym::rect); }
void visible_rect_changed(View* v) { object_attr_touch(v, sym::visiblecanvasrect); }

template<class Pointer> int32_t reply_with(Pointer* result, std::type_identity_t<Pointer> value)
{
    *result = value;
    return 0;
}
int32_t reply_canvas(View* v, juce::Component** c) { return reply_with(c, v->canvas.get()); }
int32_t reply_content(View* v, juce::Component** c) { return reply_with(c, &v->canvas->content); }
int32_t reply_frame(View* v, juce::Component** c) { return reply_with(c, v->frame.get()); }
int32_t reply_component(View* v, juce::Component** c)
{
    if (v->owner && zgetfn(v->owner, sym::getcomponent))
        return static_cast<int32_t>(object_method(v->owner, sym::getcomponent, c));
    *c = v->frame ? static_cast<juce::Component*>(v->frame.get()) : v->canvas.get();
    return 0;
}
int32_t reply_box_component(View* v, t_object* b, juce::Component** c)
{
    *c = v->canvas->getComponentForObject(b);
    return *c ? 0 : -1;
}
int32_t reply_contained(View* v, t_object* b, juce::Component** c)
{
    auto* box = v->canvas->getComponentForObject(b);
    *c = box ? box->containedComponent() : nullptr;
    return box ? 0 : -1;
}
int32_t set_contained(View* v, t_object* b, juce::Component* c)
{
    auto* box = v->canvas->getComponentForObject(b);
    if (box)
        box->setContainedComponent(c);
    return box ? 0 : -1;
}
int32_t reply_holder(View* v, t_object** holder) { return reply_with(holder, v->window); }
t_object* itself(View* v) { return v; }
t_object* wind(View* v) { return v->window ? reinterpret_cast<t_object*>(object_method(v->window, sym::getwind)) : v; }
t_word system_window(View* v) { return v->window ? object_method(v->window, sym::getsyswind) : 0; }

// A view within a box or a holder has the native window of what is around it.
t_word native_window(View* v)
{
    t_word own = system_window(v);
    return own ? own : reinterpret_cast<t_word>(v->canvas->getWindowHandle());
}

void record_window_in_peer(View* v)
{
    juce::ComponentPeer* peer = nullptr;
    if (is_object(v->window) && zgetfn(v->window, sym::getcomponentpeer))
        object_method(v->window, sym::getcomponentpeer, &peer);
    if (peer)
        set_event_context_parameter(*peer, v->window);
}

// A picture of the area, or of everything; null when there is nothing to show.
t_jsurface* get_zoomed_image(View* v, t_rect* area, double zoom)
{
    t_rect seen = v->canvas->visibleArea();
    double usual = v->zoom();
    v->canvas->setZoom(zoom);
    auto image = v->canvas->paintToImage(area ? *area : t_rect {});
    v->canvas->setZoom(usual);
    v->canvas->scrollToCanvasPoint({ seen.x, seen.y }, false);
    return jgraphics_surface_from_juceimage(image);
}
t_jsurface* get_image(View* v, t_rect* area) { return get_zoomed_image(v, area, 1); }

// A picture of one box at four times its size, without the margin that its component has for the selection.
t_jsurface* get_box_image(View* v, t_object* box, t_rect* area)
{
    constexpr int zoom = 4, margin = 3 * zoom;
    auto& canvas = *v->canvas;
    auto* c = canvas.getComponentForObject(box);
    if (!c || !area)
        return nullptr;
    t_rect seen = canvas.visibleArea();
    double usual = v->zoom();
    auto selected = canvas.selected_boxes.objects();
    canvas.selected_boxes.deselectAll();
    canvas.setZoom(zoom);
    auto image = c->createComponentSnapshot(whole_pixels({ margin, margin, zoom * area->width, zoom * area->height }));
    canvas.setZoom(usual);
    canvas.selected_boxes.selectAtoms(AtomList(int32_t(selected.size()), selected.data()));
    canvas.scrollToCanvasPoint({ seen.x, seen.y }, false);
    return jgraphics_surface_from_juceimage(image);
}

// While a box is typed in, the first word of its text names the class.
void open_reference(View* v)
{
    auto boxes = v->canvas->selectedBoxes();
    for (auto* b : boxes)
        if (is_object(b))
            object_method_typed(object_of(b), sym::reference, 0, nullptr, nullptr);
    if (!boxes.empty() || !v->canvas->editingBox())
        return;
    if (auto* editor = dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent()))
        classname_openrefpage(editor->getText().trim().upToFirstOccurrenceOf(" ", false, false).toRawUTF8());
}

// Hands a message to the view's owner, if that understands it.
t_word pass_to_owner(View* v, t_symbol* message)
{
    return is_object(v->owner) && zgetfn(v->owner, message) ? object_method(v->owner, message) : 0;
}
t_word owner_draws_resizer(View* v) { return pass_to_owner(v, sym::drawsresizer); }
void update_look(View* v) { pass_to_owner(v, sym::updatelookandfeel); }

t_word pass_extension(View* v, t_word first, t_word second) { return object_method(v->patcher, sym::extension, first, second); }
int32_t closes_despite_references(View* v) { return v->patcher->is_reboxable && v->patcher->vol < 0; }
t_object* subpatcher(View* v, int32_t index) { return index == 0 ? v->patcher : nullptr; }
int32_t forbid_close(View* v) { return v->patcher->view_count() < 2 ? jpatcher_check_debuggeruse(v->patcher) : 0; }

// A window with tabs is closed by its first view.
void close_window(View* v)
{
    if (v->window && object_attr_getobj(v->window, gensym("assoc")) == v)
        object_method_typed(v->window, sym::close, 0, nullptr, nullptr);
}

// Hands a message with two arguments to the view's window, if that understands it.
t_word pass_to_window(View* v, t_symbol* message, t_word first, t_word second)
{
    return v->window && zgetfn(v->window, message) ? object_method(v->window, message, first, second) : 0;
}
void set_full_screen(View* v, t_word sender, t_word flag) { pass_to_window(v, sym::fullscreen, sender, flag); }
void set_topmost(View* v, t_word sender, t_word flag) { pass_to_window(v, sym::topmost, sender, flag); }
void save_window(View* v, t_word text, t_word receiver) { pass_to_window(v, sym::savewindow, text, receiver); }
void move_onto_display(View* v) { pass_to_window(v, sym::moveifoffdisplay, 0, 0); }

// Boxes may have put windows of their own into this one.
void leave_window(View* v) { v->send_to_boxes(sym::recreate_invis); }
void enter_window(View* v) { v->send_to_boxes(sym::recreate_vis); }

t_word forward_to_window(View* v, t_symbol* selector, int32_t argc, t_atom* argv)
{
    if (!v->window)
        return 0;
    EventContext context(EVENTCONTEXT_UI, v, EVENTVARIANT_WINDOW);
    if (v->frame)
        v->frame->finishAnimation();
    // "exec" may make the native window anew, which the patcher shall not take for a closing and an opening.
    bool may_recreate = v->visible && argc > 0 && atom_getsym(argv) == sym::exec;
    juce::ScopedValueSetter recreating(v->is_recreating_window, may_recreate);
    v->skips_activation_notice |= may_recreate;
    return object_method(v->window, selector, selector, argc, argv);
}

}

void t_patcherview::set_up()
{
    kiv::Class<View> c("patcherview", sym::nobox);
    c.attribute<&View::zoom, set_zoom>("zoomfactor")
        .attribute<get_rect, set_rect>("rect")
        .attribute<get_window_rect, set_window_rect>("windowrect")
        .attribute<get_view_span>("viewspan")
        .attribute<get_visible_rect, set_visible_rect>("visiblecanvasrect")
        .attribute<patcher_of>("patcher")
        .attribute<next_view>("nextview")
        .attribute<top_view>("topview")
        .attribute<has_own_window>("viewownswindow")
        .attribute<overrides_title>("titleoverride")
        .attribute<get_of_document>("name", 0, sym::symbol)
        .attribute<get_of_document>("filename", 0, sym::symbol)
        .attribute<get_of_document>("filepath", 0, sym::symbol)
        .attribute<get_of_document>("savefilepath", 0, sym::symbol)
        .attribute<get_of_document, set_of_document>("dirty", 0, sym::char_)
        .attribute<get_of_document, set_of_document>("bgcolor", 0, sym::float64);
    add_view_commands(c);
    add_editing_messages(c);
    add_frame_messages(c);
    c.attribute<&View::visible, set_visible>("visible")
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
        .attribute<&View::keydelegate>("keydelegate")
        .attribute<&View::explorertarget, set_explorer_target>("explorertarget")
        .attribute<&View::findmaster, set_find_master>("findmaster")
        .attribute<&View::drawercontroller>("drawercontroller");

    c.raw<&View::vis>("vis")
        .raw<&View::vis>("makefrontmost")
        .raw<&View::make_visible>("makevisible")
        .raw<&View::invis>("invis")
        .raw<&View::close>("close")
        .raw<&View::hide_window>("hidewindow")
        .raw<&View::ok_close>("okclose")
        .raw<&View::activate>("activate")
        .raw<&View::notify>("notify")
        .on<&View::patcher_notify>("patchernotify")
        .on<&View::box_notify>("boxnotify")
        .on<&View::line_notify>("linenotify")
        .raw<forbid_close>("forbidclose")
        .raw<reply_visible_area>("getvisiblecanvasrect")
        .raw<scroll_to>("scrollto")
        .raw<scroll_to_show>("scrollviewtoshow")
        .raw<screen_to_canvas>("screentocanvas")
        .raw<canvas_to_screen>("canvastoscreen")
        .raw<reply_device_scale>("getdevicescalefactor")
        .raw<rect_changed>("resizenotify")
        .raw<visible_rect_changed>("visiblecanvasrectnotify")
        .raw<reply_canvas>("patchercomponent")
        .raw<reply_content>("patchercontentcomponent")
        .raw<reply_frame>("getframecomponent")
        .raw<reply_component>("getcomponent")
        .raw<reply_box_component>("boxcomponent")
        .raw<reply_contained>("getcontainedcomponent")
        .raw<set_contained>("setcontainedcomponent")
        .raw<get_image>("getimage")
        .raw<get_zoomed_image>("getzoomedimage")
        .raw<get_box_image>("getboximage")
        .raw<open_reference>("triggerreference")
        .raw<owner_draws_resizer>("ownerdrawsresizer")
        .raw<update_look>("updatelookandfeel")
        .raw<pass_extension>("extension")
        .raw<closes_despite_references>("refcountoverride")
        .raw<reply_holder>("getholder")
        .raw<itself>("getassoc")
        .raw<wind>("getwind")
        .raw<record_window_in_peer>("seteventcontextparam")
        .raw<system_window>("getsyswind")
        .raw<native_window>("nativewindow")
        .raw<subpatcher>("subpatcher")
        .on<forward_to_window>("window")
        .on<close_window>("wclose")
        .raw<set_full_screen>("fullscreen")
        .raw<set_topmost>("topmost")
        .raw<save_window>("savewindow")
        .raw<move_onto_display>("moveifoffdisplay")
        .raw<leave_window>("recreate_invis")
        .raw<enter_window>("recreate_vis")
        .raw<&View::box_layer>("getboxlayer")
        .raw<&View::invalidate_box_layer>("invalidateboxlayer")
        .raw<&View::invalidate_all_box_layers>("invalidateallboxlayers")
        .raw<&View::remove_box_layer>("removeboxlayer");
    // Menus and the find bar may send these; this edition has nothing to do for them.
    for (auto* message : { "saveboxprototype", "listprototypes", "listboxprototype", "applyboxprototype", "listboxcontextitems",
             "boxcontextitems", "atbclick", "findresults1clicked" })
        c.raw<method_false>(message);
}

double t_patcherview::zoom() const { return canvas->transform.zoom(); }

double t_patcherview::device_scale() const
{
    auto* peer = canvas->getPeer();
    return peer ? peer->getPlatformScaleFactor() : 1;
}

// ---- layers ---------------------------------------------------------------------------------------------------------

t_boxlayer* t_patcherview::box_layer(t_jbox* b, t_symbol* name)
{
    auto* c = canvas->getComponentForObject(b);
    return c ? c->layer(name, true) : nullptr;
}

int32_t t_patcherview::invalidate_box_layer(t_jbox* b, t_symbol* name)
{
    auto* c = canvas->getComponentForObject(b);
    auto* l = c ? c->layer(name, false) : nullptr;
    if (l)
        l->invalidate();
    return l ? 0 : -1;
}

int32_t t_patcherview::invalidate_all_box_layers(t_jbox* b)
{
    auto* c = canvas->getComponentForObject(b);
    if (c)
        c->invalidateLayers();
    return c ? 0 : -1;
}

int32_t t_patcherview::remove_box_layer(t_jbox* b, t_symbol* name)
{
    auto* c = canvas->getComponentForObject(b);
    return c && c->removeLayer(name) ? 0 : -1;
}

// ---- the interface's functions --------------------------------------------------------------------------------------

t_jgraphics* patcherview_get_jgraphics(void* view) noexcept
{
    auto* v = as_view(view);
    return v ? v->jgraphics : nullptr;
}

int32_t patcherview_set_jgraphics(void* view, t_jgraphics* g) noexcept
{
    auto* v = as_view(view);
    if (v)
        v->jgraphics = g;
    return v ? 0 : -1;
}

t_object* patcherview_findpatcherview(int32_t x, int32_t y) noexcept
{
    auto* c = juce::Desktop::getInstance().findComponentAt({ x, y });
    auto* canvas = dynamic_cast<PatcherComponent*>(c);
    if (c && !canvas)
        canvas = c->findParentComponentOfClass<PatcherComponent>();
    return canvas ? canvas->view : nullptr;
}

// ---- start-up -------------------------------------------------------------------------------------------------------

static double palette_rect[4];

static int32_t get_palette_rect(int32_t* argc, t_atom** argv)
{
    return atoms_copyout(argc, argv, 4, AtomList(4, palette_rect).data());
}

static int32_t set_palette_rect(int32_t argc, t_atom* argv)
{
    for (int32_t i = 0; i < 4 && argc >= 4; ++i)
        palette_rect[i] = atom_getfloat(argv + i);
    return argc >= 4 ? 0 : -1;
}

void patcherview_initclass()
{
    object_hooks.show_bubble = popupcomponent_showforobject;
    patcher_hooks.graphics_of = patcherview_get_jgraphics;
    graphics_hooks.redraw_box = [](t_object* x) {
        if (is_box(x))
            jbox_redraw(as_box(x));
    };
    t_patcherview::set_up();
    bpatcherholder_initclass();
    preferences_define(
        "objectpalette_rect", "atom", "Object Palette Size", "rect", "Clue", 0, get_palette_rect, set_palette_rect, 0);
}
