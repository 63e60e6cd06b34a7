// The messages of a view: most of them reach its canvas, its window or its patcher.
#include <kiv/jpatcher.h>
#include <kiv/patcherview.h>
#include <kiv/preferences.h>
#include <kiv/refpage.h>

#include <array>

#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "graphics/graphics.h"
#include "objects/hooks.h"
#include "patcher/box/to_box.h"
#include "patcher/hooks.h"
#include "patcher/model/to_view.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/companions/box_popup.h"
#include "patcherview/components/bpatcher_component.h"
#include "patcherview/patcherview.h"
#include "patcherview/view/attributes.h"
#include "patcherview/view/editing_messages.h"
#include "patcherview/view/frame.h"
#include "patcherview/view/frame_messages.h"
#include "patcherview/view/picture_messages.h"
#include "patcherview/view/to_view_owner.h"
#include "patcherview/view/view_commands.h"
#include "ui/input/event_scope.h"

namespace {

using View = t_patcherview;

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
    if (to_shown::getcomponent.is_answered_by(v->owner))
        return to_shown::getcomponent(v->owner, c);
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
t_object* wind(View* v) { return v->window ? to_shown::getwind(v->window) : v; }
void* system_window(View* v) { return to_window::getsyswind(v->window); }

// A view within a box or a holder has the native window of what is around it.
void* native_window(View* v)
{
    auto* own = system_window(v);
    return own ? own : v->canvas->getWindowHandle();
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

int32_t owner_draws_resizer(View* v) { return to_view_owner::drawsresizer(v->owner); }
void update_look(View* v) { to_view_owner::updatelookandfeel(v->owner); }

t_word pass_extension(View* v, t_word first, t_word second) { return object_method(v->patcher, sym::extension, first, second); }
bool closes_despite_references(View* v) { return v->patcher->is_reboxable && v->patcher->vol < 0; }
t_object* subpatcher(View* v, int32_t index) { return index == 0 ? v->patcher : nullptr; }
bool forbid_close(View* v) { return v->patcher->view_count() < 2 && jpatcher_check_debuggeruse(v->patcher) != 0; }

// A window with tabs is closed by its first view.
void close_window(View* v)
{
    if (v->window && object_attr_getobj(v->window, sym::assoc) == v)
        object_method_typed(v->window, sym::close, 0, nullptr, nullptr);
}

void set_full_screen(View* v, t_object* sender, int32_t is_on) { to_window::fullscreen(v->window, sender, is_on); }
void set_topmost(View* v, t_object* sender, int32_t is_on) { to_window::topmost(v->window, sender, is_on); }
void save_window(View* v, t_binbuf* text, t_symbol* receiver) { to_window::savewindow(v->window, text, receiver); }
void move_onto_display(View* v) { to_window::moveifoffdisplay(v->window); }

// Boxes may have put windows of their own into this one.
void leave_window(View* v) { v->send_to_boxes(to_box::recreate_invis); }
void enter_window(View* v) { v->send_to_boxes(to_box::recreate_vis); }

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
    return to_window::window(v->window, selector, argc, argv);
}

}

void View::record_window_in_peer()
{
    juce::ComponentPeer* peer = nullptr;
    to_window::getcomponentpeer(window, &peer);
    if (peer)
        set_event_context_parameter(*peer, window);
}

void t_patcherview::set_up()
{
    kiv::Class<View> c("patcherview", sym::nobox);
    add_view_attributes(c);
    add_view_commands(c);
    add_editing_messages(c);
    add_frame_messages(c);
    add_picture_messages(c);

    c.on<&View::vis>(to_shown::vis)
        .raw<&View::vis>("makefrontmost")
        .raw<&View::make_visible>("makevisible")
        .raw<&View::invis>("invis")
        .on<&View::close>(to_shown::close)
        .on<&View::hide_window>(to_shown::hidewindow)
        .on<&View::ok_close>(to_shown::okclose)
        .on<&View::activate>(to_shown::activate)
        .raw<&View::notify>("notify")
        .on<&View::patcher_notify>("patchernotify")
        .on<&View::box_notify>("boxnotify")
        .on<&View::line_notify>("linenotify")
        .on<forbid_close>(to_shown::forbidclose)
        .raw<reply_visible_area>("getvisiblecanvasrect")
        .on<scroll_to>(to_shown::scrollto)
        .raw<scroll_to_show>("scrollviewtoshow")
        .raw<screen_to_canvas>("screentocanvas")
        .on<canvas_to_screen>(to_view::canvastoscreen)
        .raw<reply_device_scale>("getdevicescalefactor")
        .raw<rect_changed>("resizenotify")
        .raw<visible_rect_changed>("visiblecanvasrectnotify")
        .on<reply_canvas>(to_shown::patchercomponent)
        .on<reply_content>(to_view::patchercontentcomponent)
        .on<reply_frame>(to_view::getframecomponent)
        .on<reply_component>(to_shown::getcomponent)
        .on<reply_box_component>(to_view::boxcomponent)
        .raw<reply_contained>("getcontainedcomponent")
        .on<set_contained>(to_view::setcontainedcomponent)
        .raw<open_reference>("triggerreference")
        .raw<owner_draws_resizer>("ownerdrawsresizer")
        .raw<update_look>("updatelookandfeel")
        .raw<pass_extension>("extension")
        .on<closes_despite_references>(to_shown::refcountoverride)
        .raw<reply_holder>("getholder")
        .on<itself>(to_window::getassoc)
        .on<wind>(to_shown::getwind)
        .raw<&View::record_window_in_peer>("seteventcontextparam")
        .on<system_window>(to_window::getsyswind)
        .raw<native_window>("nativewindow")
        .raw<subpatcher>("subpatcher")
        .on<forward_to_window>("window")
        .on<close_window>("wclose")
        .on<set_full_screen>(to_window::fullscreen)
        .on<set_topmost>(to_window::topmost)
        .on<save_window>(to_view::savewindow)
        .on<move_onto_display>(to_window::moveifoffdisplay)
        .on<leave_window>(to_shown::recreate_invis)
        .on<enter_window>(to_shown::recreate_vis);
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
    class_attr_describe(object_class(sym::kiv->thing), "objectpalette_rect", { .marks = "invisible" });      // nothing reads it
}
