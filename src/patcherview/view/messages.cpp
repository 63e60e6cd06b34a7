// The attributes and messages of a view: most of them reach its canvas, its window or its patcher.
#include <kiv/jpatcher.h>
#include <kiv/patcherview.h>
#include <kiv/preferences.h>
#include <kiv/refpage.h>
#include <kiv/translation.h>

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
using Getter = int32_t (*)(View* v, t_attribute* a, int32_t* argc, t_atom** argv);
using Setter = int32_t (*)(View* v, t_attribute* a, int32_t argc, t_atom* argv);

template<class... Values> int32_t answer(int32_t* argc, t_atom** argv, Values... values)
{
    auto atoms = atoms_of(values...);
    return atoms_copyout(argc, argv, int32_t(atoms.size()), atoms.data());
}

int32_t answer_rect(int32_t* argc, t_atom** argv, t_rect r) { return answer(argc, argv, r.x, r.y, r.width, r.height); }
t_rect rect_of(juce::Rectangle<int> r)
{
    return { double(r.getX()), double(r.getY()), double(r.getWidth()), double(r.getHeight()) };
}
t_rect rect_of(const t_atom* argv)
{
    return { atom_getfloat(argv), atom_getfloat(argv + 1), atom_getfloat(argv + 2), atom_getfloat(argv + 3) };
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

int32_t get_rect(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    t_rect r {};
    if (!ask_owner(v, sym::getrect, &r)) {
        if (v->visible)
            r = rect_of((v->frame ? v->frame->content() : v->canvas.get())->getScreenBounds());
        else
            jpatcher_get_defrect(&r, v->patcher);
    }
    return answer_rect(argc, argv, r);
}

int32_t set_rect(View* v, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < 4)
        return -1;
    t_rect r = rect_of(argv);
    if (ask_owner(v, sym::setrect, &r))
        return 0;
    if (v->frame) {
        v->frame->finishAnimation();
        r = rect_of(v->frame->frameRectForContent(whole_pixels(r)));
    }
    if (v->window)
        object_method(v->window, sym::setrect, &r);
    return 0;
}

// The window is made from this rectangle, so it must be known before there is a window.
int32_t get_window_rect(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    t_rect r {};
    if (!ask_owner(v, sym::getwindowrect, &r)) {
        juce::Component* outer = v->frame ? static_cast<juce::Component*>(v->frame.get()) : v->canvas.get();
        r = rect_of(outer->getScreenBounds());
        if (v->window)
            object_method(v->window, sym::getrect, &r);      // without its menu bar, as "setrect" takes it
    }
    return answer_rect(argc, argv, r);
}

int32_t set_window_rect(View* v, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < 4)
        return -1;
    t_rect r = rect_of(argv);
    if (v->frame)
        v->frame->finishAnimation();
    if (!ask_owner(v, sym::setwindowrect, &r) && v->window)
        object_method(v->window, sym::setrect, &r);
    return 0;
}

int32_t get_view_span(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    return answer_rect(argc, argv, v->canvas->wholeArea());
}
int32_t get_visible_rect(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    return answer_rect(argc, argv, v->canvas->visibleArea());
}
int32_t set_visible_rect(View* v, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc < 4)
        return -1;
    v->canvas->fitInView(rect_of(argv));
    return 0;
}

int32_t get_zoom(View* v, t_attribute*, int32_t* argc, t_atom** argv) { return answer(argc, argv, v->zoom()); }
int32_t set_zoom(View* v, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc > 0)
        v->canvas->setZoom(atom_getfloat(argv));
    return 0;
}

// ---- the mode -------------------------------------------------------------------------------------------------------

int32_t set_visible(View* v, t_attribute*, int32_t argc, t_atom* argv)
{
    if (argc > 0 && atom_getlong(argv))
        v->vis();
    else
        v->invis();
    return 0;
}

// A view keeps the lock that it was made with.
int32_t keep_lock(View*, t_attribute*, int32_t, t_atom*) { return 0; }

int32_t set_presentation(View* v, t_attribute*, int32_t argc, t_atom* argv)
{
    char flag = argc > 0 && atom_getlong(argv);
    if (std::exchange(v->presentation, flag) == flag)
        return 0;
    v->canvas->updateEditMode(true);
    object_attr_touch(v, sym::title);
    return 0;
}

int32_t set_and_repaint(View* v, t_attribute* a, int32_t argc, t_atom* argv)
{
    int32_t result = a->kind->set(v, a, argc, argv);
    v->canvas->repaint();
    return result;
}

int32_t set_explorer_target(View* v, t_attribute*, int32_t argc, t_atom* argv)
{
    patcherview_setexplorertarget(v, argc > 0 && argv->type == ATOM_OBJECT ? argv->o : nullptr);
    return 0;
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
    return answer(argc, argv, v->title ? v->title : composed_title(v));
}

int32_t get_title_override(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    int32_t has_title = 0;
    jpatcher_get_displaytitle(&has_title, v->patcher);
    return answer(argc, argv, int32_t(has_title || v->title || (v->owner && object_attr_get(v->owner, sym::title))));
}

// ---- other objects --------------------------------------------------------------------------------------------------

int32_t get_patcher(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    return answer(argc, argv, static_cast<t_object*>(v->patcher));
}

int32_t get_next_view(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    t_object* next = nullptr;
    for (int32_t i = v->patcher->view_count(); --i >= 0 && v->patcher->nth_view(i) != v;)
        next = v->patcher->nth_view(i);
    return answer(argc, argv, next);
}

View* top_view(View* v)
{
    while (auto* around = v->canvas->findParentComponentOfClass<PatcherComponent>())
        v = around->view;
    return v;
}

int32_t get_top_view(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    return answer(argc, argv, static_cast<t_object*>(top_view(v)));
}

int32_t get_owns_window(View* v, t_attribute*, int32_t* argc, t_atom** argv)
{
    return answer(argc, argv, int32_t(v->owns_window && object_classname_compare(v->window, sym::jwind)));
}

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

template<class Function> t_method method(Function function) { return reinterpret_cast<t_method>(function); }

constexpr int32_t read_only = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;

void add_computed(t_class* c)
{
    struct Computed {
        const char* name;
        t_symbol* type;
        Getter get;
        Setter set;
    };
    const Computed computed[] = {
        { "zoomfactor", sym::float64, get_zoom, set_zoom },
        { "rect", sym::float64, get_rect, set_rect },
        { "windowrect", sym::float64, get_window_rect, set_window_rect },
        { "viewspan", sym::float64, get_view_span, nullptr },
        { "visiblecanvasrect", sym::float64, get_visible_rect, set_visible_rect },
        { "patcher", sym::object, get_patcher, nullptr },
        { "nextview", sym::object, get_next_view, nullptr },
        { "topview", sym::object, get_top_view, nullptr },
        { "viewownswindow", sym::long_, get_owns_window, nullptr },
        { "titleoverride", sym::long_, get_title_override, nullptr },
        { "name", sym::symbol, get_of_document, nullptr },
        { "filename", sym::symbol, get_of_document, nullptr },
        { "filepath", sym::symbol, get_of_document, nullptr },
        { "savefilepath", sym::symbol, get_of_document, nullptr },
        { "dirty", sym::char_, get_of_document, set_of_document },
        { "bgcolor", sym::float64, get_of_document, set_of_document },
    };
    for (auto& a : computed)
        class_addattr(c, attribute_new(a.name, a.type, a.set ? 0 : read_only, method(a.get), a.set ? method(a.set) : nullptr));
}

}

void t_patcherview::set_up()
{
    kiv::Class<View> c("patcherview", sym::nobox);
    add_computed(c.get());
    add_view_commands(c.get());
    add_editing_messages(c);
    add_frame_messages(c);
    c.attribute<&View::visible>("visible", 0, nullptr, method(set_visible))
        .attribute<&View::locked>("locked", 0, nullptr, method(keep_lock))
        .attribute<&View::unlockedinteraction>("unlockedinteraction")
        .attribute<&View::presentation>("presentation", 0, nullptr, method(set_presentation))
        .attribute<&View::minimumviewspan>("minimumviewspan")
        .attribute<&View::owner>("owner")
        .attribute<&View::listwindow>("listwindow")
        .attribute<&View::enablehscroll>("enablehscroll", 0, nullptr, method(set_scroll_bar))
        .attribute<&View::enablehscroll>("hashorizscroll", 0, nullptr, method(set_scroll_bar))
        .attribute<&View::enablevscroll>("enablevscroll", 0, nullptr, method(set_scroll_bar))
        .attribute<&View::enablevscroll>("hasvertscroll", 0, nullptr, method(set_scroll_bar))
        .attribute<&View::title>("title", 0, method(get_title))
        .attribute<&View::active>("active")
        .attribute<&View::grid>("grid", 0, nullptr, method(set_and_repaint))
        .attribute<&View::gridsnap>("gridsnap")
        .attribute<&View::snaptoobjects>("snaptoobjects")
        .attribute<&View::keydelegate>("keydelegate")
        .attribute<&View::explorertarget>("explorertarget", 0, nullptr, method(set_explorer_target))
        .attribute<&View::findmaster>("findmaster", 0, nullptr, method(set_find_master))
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
        .raw("forbidclose", forbid_close)
        .raw("getvisiblecanvasrect", reply_visible_area)
        .raw("scrollto", scroll_to)
        .raw("scrollviewtoshow", scroll_to_show)
        .raw("screentocanvas", screen_to_canvas)
        .raw("canvastoscreen", canvas_to_screen)
        .raw("getdevicescalefactor", reply_device_scale)
        .raw("resizenotify", rect_changed)
        .raw("visiblecanvasrectnotify", visible_rect_changed)
        .raw("patchercomponent", reply_canvas)
        .raw("patchercontentcomponent", reply_content)
        .raw("getframecomponent", reply_frame)
        .raw("getcomponent", reply_component)
        .raw("boxcomponent", reply_box_component)
        .raw("getcontainedcomponent", reply_contained)
        .raw("setcontainedcomponent", set_contained)
        .raw("getimage", get_image)
        .raw("getzoomedimage", get_zoomed_image)
        .raw("getboximage", get_box_image)
        .raw("triggerreference", open_reference)
        .raw("ownerdrawsresizer", owner_draws_resizer)
        .raw("updatelookandfeel", update_look)
        .raw("extension", pass_extension)
        .raw("refcountoverride", closes_despite_references)
        .raw("getholder", reply_holder)
        .raw("getassoc", itself)
        .raw("getwind", wind)
        .raw("seteventcontextparam", record_window_in_peer)
        .raw("getsyswind", system_window)
        .raw("nativewindow", native_window)
        .raw("subpatcher", subpatcher)
        .on<forward_to_window>("window")
        .on<close_window>("wclose")
        .raw("fullscreen", set_full_screen)
        .raw("topmost", set_topmost)
        .raw("savewindow", save_window)
        .raw("moveifoffdisplay", move_onto_display)
        .raw("recreate_invis", leave_window)
        .raw("recreate_vis", enter_window)
        .raw<&View::box_layer>("getboxlayer")
        .raw<&View::invalidate_box_layer>("invalidateboxlayer")
        .raw<&View::invalidate_all_box_layers>("invalidateallboxlayers")
        .raw<&View::remove_box_layer>("removeboxlayer");
    // Menus and the find bar may send these; this edition has nothing to do for them.
    for (auto* message : { "saveboxprototype", "listprototypes", "listboxprototype", "applyboxprototype", "listboxcontextitems",
             "boxcontextitems", "atbclick", "findresults1clicked" })
        c.raw(message, method_false);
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
    return answer(argc, argv, palette_rect[0], palette_rect[1], palette_rect[2], palette_rect[3]);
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
