#include "patcherview/view/view.h"

#include <kiv/convenience.h>
#include <kiv/dialogs.h>
#include <kiv/patcherview.h>
#include <kiv/preferences.h>
#include <kiv/services.h>
#include <kiv/thread.h>
#include <kiv/translation.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/base/thread_rules.h"
#include "core/object/extra.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"
#include "graphics/images/surface.h"
#include "patcher/box/to_box.h"
#include "patcher/cords/patchline.h"
#include "patcher/model/unsaved.h"
#include "patcherview/bars/tabs.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/companions/companions.h"
#include "patcherview/view/frame.h"
#include "patcherview/view/frame_messages.h"
#include "patcherview/view/mouse_listener.h"
#include "patcherview/view/patcher_text.h"
#include "patcherview/view/search.h"
#include "patcherview/view/to_view_owner.h"
#include "patcherview/view/typing_messages.h"
#include "system/events/event_context.h"
#include "ui/windows/window_change.h"

t_patcherview* as_view(const void* word)
{
    return word && object_class(word) == kiv::class_of<t_patcherview>
        ? static_cast<t_patcherview*>(static_cast<t_object*>(const_cast<void*>(word)))
        : nullptr;
}

// ---- making ---------------------------------------------------------------------------------------------------------

static void count_views(int32_t change)
{
    static int32_t count = 0;
    kivdebug_setvalue(sym::patcherview_instances, "l", count += change);
}

// A setting of the patcher that may be left to the user's preference.
static char chosen(char wish, const char* preference)
{
    enum { AS_THE_USER_LIKES, OFF };
    return wish == AS_THE_USER_LIKES ? preferences_getlong(preference) != 0 : wish != OFF;
}

t_patcherview::t_patcherview(t_jpatcher* p)
    : patcher(p)
    , locked(p->locked)
    , presentation(p->presentation)
    , enablehscroll(p->enablehscroll)
    , enablevscroll(p->enablevscroll)
    , grid(chosen(p->gridonopen, "gridshowdefault"))
    , gridsnap(chosen(p->gridsnaponopen, "gridsnapdefault"))
    , snaptoobjects(preferences_getlong("snaptoobjectsdefault") != 0)
    , bookmarksbarvisible(p->bookmarksbarvisible)
    , statusbarvisible(p->statusbarvisible != 2 ? p->statusbarvisible : p->toolbarid != sym::empty && p->toolbarvisible)
    , toolbarvisible(p->toolbarvisible)
    , toolbarid(p->toolbarid)
{
    assert_main_thread();
    set_extra_flags(this, Extra::ATTACHED_TO_ITSELF);
    count_views(1);
}

t_patcherview::~t_patcherview() = default;

t_patcherview* t_patcherview::create(kiv::Atoms atoms)
{
    auto* p = atoms.empty() ? nullptr : atom_getobj(&atoms[0]);
    if (!is_patcher(p))
        return nullptr;
    display_init();      // patchers of the folder "extensions" are shown before anything else
    auto* v = kiv::make<t_patcherview>(static_cast<t_jpatcher*>(p));
    if (!v)
        return nullptr;
    EventContext context(EVENTCONTEXT_UI, v, EVENTVARIANT_WINDOW);
    if (auto* around = atoms.size() > 2 ? as_view(atom_getobj(&atoms[2])) : nullptr; around && around->is_locked())
        v->locked = 1;      // a view in a box of a patcher that is used, not edited
    auto* window_class = sym::jwind;
    if (atoms.size() > 1 && atoms[1].type == ATOM_OBJECT)
        v->owner = atoms[1].o;
    else if (atoms.size() > 1)
        window_class = atom_getsym(&atoms[1]);
    object_obex_storeflags(v, sym::hash_P, p, OBJPTR_KEEP);
    object_attach_byptr_register(v, p, sym::nobox);
    v->canvas = std::make_unique<PatcherComponent>(v);
    v->search = std::make_unique<PatcherSearch>(v);
    v->place_canvas();
    v->patcher->add_view(v);
    v->open_window(window_class, atoms.size() > 2 ? atoms.subspan(2) : kiv::Atoms());
    v->fill_canvas();
    if (v->frame)
        v->frame->updateTabs();
    if (v->frame)
        v->frame->updateMessageBar();
    return is_object(v) ? v : nullptr;
}

void t_patcherview::place_canvas()
{
    constexpr double help_place = 100;
    t_rect r {};
    jpatcher_get_defrect(&r, patcher);
    if (patcher->ishelpfile)
        r.x = r.y = help_place;
    constexpr int longest_side = 16384;      // a damaged document may ask for any size
    auto bounds = rounded(r);
    canvas->setBounds(bounds.withSize(std::min(bounds.getWidth(), longest_side), std::min(bounds.getHeight(), longest_side)));
}

// An existing window (for a tab) is used, not owned. A class that isn't there leaves the view without a window.
void t_patcherview::open_window(t_symbol* class_name, kiv::Atoms arguments)
{
    if (class_name == sym::jwind && !arguments.empty() && arguments[0].type == ATOM_OBJECT) {
        window = arguments[0].o;
        return;
    }
    if (!class_name || class_name == sym::empty || !class_findbyname(sym::nobox, class_name))
        return;
    if (class_name == sym::jwind || class_name == sym::ostrinwind)
        make_frame(this);
    AtomList words;
    words.append(as_atom(static_cast<t_object*>(this)));
    for (auto& a : arguments)
        words.append(a);
    window =
        static_cast<t_object*>(class_name == sym::jwind ? object_new(sym::nobox, class_name, this)
                                                        : object_new_typed(sym::nobox, class_name, words.size(), words.data()));
    owns_window = window != nullptr;
    if (!window)
        return;
    if (patcher->parent())
        to_window::retain(window);
    object_obex_storeflags(window, sym::hash_P, patcher, OBJPTR_KEEP);
    record_window_in_peer();
}

void t_patcherview::fill_canvas()
{
    for (auto* b : patcher->boxes())
        if (is_object(b))
            canvas->addBox(b);
    for (auto* l : patcher->lines())
        if (is_object(l))
            canvas->addCord(l);
    canvas->updateLayout();
}

// ---- freeing --------------------------------------------------------------------------------------------------------

void t_patcherview::closed()
{
    assert_main_thread();
    EventContext context(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);
    std::optional<WindowChange> change;      // the program ends with its last window, also when that is only freed
    if (owns_window && has_display())
        change.emplace();
    m_is_closing = true;
    invis();
    if (frame)
        frame->removeTabs();
    if (auto* target = search->target(); target && (target == this || target == findmaster))
        search->hide_bar();
    auto* first = root();
    if (window && is_object(window) && object_attr_getobj(window, sym::commandtarget) == this)
        object_attr_setobj(window, sym::commandtarget, first == this ? nullptr : first->current_tab());
    if (is_object(drawercontroller))
        object_free(std::exchange(drawercontroller, nullptr));
    remove_mouse_listeners(this);
    PatcherComponent::close(canvas);
    frame.reset();
    patcher->remove_view(this);
    if (owns_window && is_object(window))
        object_free(std::exchange(window, nullptr));
    count_views(-1);
}

// ---- showing and hiding ---------------------------------------------------------------------------------------------

void t_patcherview::send_to_boxes(const kiv::Message<void(t_object* view)>& message)
{
    for (auto* b : patcher->boxes())
        message(b, this);
}

static juce::Component* default_focus_of(t_object* window)
{
    juce::Component* wanted = nullptr;
    to_window::getdefaultfocuscomponent(window, &wanted);
    return wanted;
}

void t_patcherview::show(bool in_front)
{
    EventContext context(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);
    visible = 1;
    canvas->repaint();
    show_window(in_front);
    send_to_boxes(to_box::patcherview_vis);
    if (!is_object(this))
        return;
    canvas->updateLayout();
    if (auto* wanted = in_front ? default_focus_of(window) : nullptr) {
        if (wanted->isShowing())
            wanted->grabKeyboardFocus();
    } else if (in_front && to_window::focusonvis(window)) {
        current_tab()->focus_first_box();
    }
    if (in_front && patcher->is_abstraction && !patcher->is_reboxable && patcher->vol < 1
        && patcher->toolbarid != patcher->readonlytoolbarid) {
        patcher->savetoolbarid = patcher->toolbarid;
        object_attr_setsym(patcher, sym::toolbarid, patcher->readonlytoolbarid);
    }
    object_attr_touch(this, sym::visible);
}

// A view that shares its window brings that to the front only when it is asked to come to the front itself, with its tab.
void t_patcherview::show_window(bool in_front)
{
    if (auto* first = root(); first != this) {
        if (auto* tabs = in_front && first->frame ? first->frame->tabs() : nullptr; tabs && tabs->indexOf(this) >= 0)
            tabs->setCurrentTabIndex(tabs->indexOf(this));
        if (in_front && is_object(first))
            first->show(true);
        return;
    }
    to_window::vis(window, in_front);
    if (owns_window && is_object(this))      // a native window is made when it is first shown
        record_window_in_peer();
    if (auto* icon = owns_window ? to_view_owner::geticon(owner) : nullptr; icon && frame && frame->getPeer())
        frame->getPeer()->setIcon(icon->image);
}

// A box that is being typed in keeps the keyboard, unless the patcher names another.
void t_patcherview::focus_first_box()
{
    auto* name = patcher->defaultfocusbox;
    auto* b = name == sym::empty ? nullptr : patcher->box_by_name(name);
    auto* c = canvas->getComponentForObject(b);
    if (c && c->hasKeyboardFocus(true))
        return;      // or it would take the keyboard from its own editor
    juce::Component* candidate = c && c->containedComponent() ? c->containedComponent() : c;
    if (auto* edited = candidate ? nullptr : edited_box(this))
        insert_box_text(this, edited, nullptr);
    else if (!candidate)
        candidate = canvas.get();
    if (candidate && candidate->isShowing())
        candidate->grabKeyboardFocus();
}

// The window's place belongs to the document.
void t_patcherview::remember_rect()
{
    if (double r[4]; window && patcher->window_view_count() == 1 && !patcher->is_being_freed
        && object_attr_getdouble_array(this, sym::rect, 4, r) == 4)
        object_attr_setdouble_array(patcher, sym::defrect, 4, r);
}

void t_patcherview::invis()
{
    if (!visible)
        return;
    remember_rect();
    to_view_owner::patcherview_invis(owner, this);
    // A host hides its devices without closing them, and the lens only looks away.
    if (!is_recreating_window && !object_classname_compare(window, sym::ostrinwind)
        && !object_classname_compare(owner, sym::magnifier))
        patcher->closebang();
    visible = 0;
    if (owns_window)
        to_window::invis(window, m_is_closing);
    send_to_boxes(to_box::patcherview_invis);
    temporary_windows.clear();
    object_attr_touch(this, sym::visible);
}

// A patcher that stands by itself goes with its last view.
void t_patcherview::close()
{
    EventContext context(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);
    m_is_closing = true;
    invis();
    if (!is_object(this))
        return;
    bool is_by_itself = patcher->view_count() == 1 && !patcher->box && !patcher->owner;
    object_free(is_by_itself ? static_cast<t_object*>(patcher) : this);
}

void t_patcherview::hide_window()
{
    if (patcher->view_count() < 2)
        invis();
    else
        object_free(this);
}

// Patchers can't be saved, but their text can. After "Close" there are no changes for which the window could offer it.
bool t_patcherview::gives_up_changes()
{
    EventContext keeps_readable(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);
    std::string name = object_attr_getsym(this, sym::filename)->name;
    if (name.empty())
        name = object_attr_getsym(this, sym::title)->name;
    char question[1200];
    name.resize(std::min<size_t>(name.size(), 1000));
    if (auto others = changed_without_window(patcher); others.empty())
        sprintf_tr(question, "Close %s and lose its changes?", name.c_str());
    else
        sprintf_tr(question, "Close %s and lose the changes in %d boxes?", name.c_str(), int32_t(others.size() + 1));
    std::string explanation = str_tr("Patchers can't be saved, but their text can. \"Show Text\" opens it in a window: save it "
                                     "there, under a name that ends in "
                                     ".kivpat.");
    if (has_changed_file(patcher))
        explanation += std::string("\n\n")
            + str_tr("Its file has changed since it was opened here: save the text under another name, or that change is lost.");
    constexpr int32_t show_text = 1, close_it = 2;
    int32_t answer = advise_explain(question, explanation.c_str(), str_tr("Show Text"), str_tr("Close"),
        has_display() ? str_tr("Cancel") : nullptr);      // where nobody can choose, it closes
    if (answer == show_text && is_object(this)) {
        remember_rect();
        show_patcher_text(patcher);
    }
    if (answer == close_it && is_object(this))
        object_attr_setchar(this, sym::dirty, 0);
    return answer == close_it;
}

// 0: what there is to save is the window's affair; 3: nothing needs saving; 4: the view stays open.
int32_t t_patcherview::ok_close(const char* prompt, int16_t* answer)
{
    if (int32_t result = to_shown::okclose(owner, prompt, answer))
        return result;
    if (!answer)
        return 0;
    bool asks_itself = object_attr_getchar(this, sym::dirty) && !to_shown::okclose.is_answered_by(owner)
        && !to_shown::rawsave.is_answered_by(owner) && !to_shown::saveto.is_answered_by(owner);
    *answer = patcher->window_view_count() > 1 ? 3 : asks_itself && !gives_up_changes() ? 4 : 0;
    return 0;
}

// ---- activation -----------------------------------------------------------------------------------------------------

void t_patcherview::notify_active_objects(int32_t flag)
{
    for (auto* b : patcher->boxes())
        if (is_object(b) && object_classname(object_of(b)) == sym::active)
            object_method_long(object_of(b), sym::int_, flag, nullptr);
}

void t_patcherview::activate(int32_t flag)
{
    EventContext context(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);
    char now = flag != 0;
    if (active == now)
        return;
    if (auto* other = now && window ? as_view(object_attr_getobj(window, sym::commandtarget)) : nullptr; other && other != this)
        other->activate(0);
    if (now && window)
        object_attr_setobj(window, sym::commandtarget, this);
    active = now;
    for (auto* c : canvas->selected_boxes)
        c->repaint();
    canvas->repaint();
    if (now)
        search->activated();
    else
        canvas->companions->remove_box_companions();
    if (!std::exchange(skips_activation_notice, false) && !m_is_closing)
        notify_active_objects(now);
}

// ---- notifications from the patcher ---------------------------------------------------------------------------------

void t_patcherview::patcher_notify(t_symbol*, kiv::Atoms atoms)
{
    assert_main_thread();
    if (!canvas)
        return;      // the view is on its way out, and the last keys released may still move the patcher
    auto* what = atoms.empty() ? nullptr : atom_getsym(&atoms[0]);
    auto is = [=](auto*... names) { return ((what == names) || ...); };
    if (is(sym::redraw, sym::bgcolor, sym::snaptogrid)) {
        canvas->repaint();
    } else if (is(sym::title)) {
        object_attr_touch(this, sym::title);
        if (frame && frame->tabs())
            frame->updateTabs();
    } else if (is(sym::tabschanged)) {
        if (frame && !m_is_closing)
            frame->updateTabs();
    } else if (is(sym::obtrusiveerror)) {
        if (frame)
            frame->updateMessageBar();
    } else if (is(sym::free)) {
        object_free(this);
    } else if (is(sym::vis)) {
        show(true);
    } else if (is(sym::invis)) {
        invis();
    } else if (is(sym::bglocked)) {
        canvas->updateBackgroundLock();
    } else if (is(sym::imbed)) {
        to_window::imbed(window);
        object_attr_touch(this, sym::title);
    } else if (is(sym::toolbarvisible, sym::enablehscroll, sym::enablevscroll)) {
        object_attr_setchar(this, what, object_attr_getchar(patcher, what));
    } else if (is(sym::toolbarid)) {
        object_attr_setsym(this, what, patcher->toolbarid);
    }
}

static t_object* object_in(kiv::Atoms atoms)
{
    return atoms.size() > 1 && atoms[0].type == ATOM_SYMBOL && atoms[1].type == ATOM_OBJECT ? atoms[1].o : nullptr;
}

void t_patcherview::box_notify(t_symbol*, kiv::Atoms atoms)
{
    assert_main_thread();
    auto* b = as_box(object_in(atoms));
    if (!b || !canvas)
        return;
    auto* what = atoms[0].s;
    if (what == sym::newobject) {
        canvas->addBox(b);
        search->patcher_changed();
        object_notify(this, sym::boxnotify_newobject, b);
    } else if (what == sym::free) {
        if (explorertarget == b)
            explorertarget = nullptr;
        canvas->removeBox(b);
        search->patcher_changed();
        object_notify(this, sym::boxnotify_freeobject, b);
    } else {
        canvas->boxChanged(what, b);
        if (what == sym::zorder)
            object_notify(this, sym::boxnotify_zorder, b);
    }
}

void t_patcherview::line_notify(t_symbol*, kiv::Atoms atoms)
{
    assert_main_thread();
    auto* cord = object_in(atoms);
    if (!cord || !canvas)
        return;
    if (atoms[0].s == sym::newobject)
        canvas->addCord(cord);
    else if (atoms[0].s == sym::free)
        canvas->removeCord(cord);
    else
        canvas->cordChanged(atoms[0].s, cord);
}

void t_patcherview::notify(t_symbol*, t_symbol* message, void* sender, t_object* data)
{
    if (message == sym::free)
        remove_mouse_listener(this, static_cast<t_object*>(sender));
    forget_freed(message, sender, explorertarget, keydelegate);
    if (message == sym::free && sender && sender == findmaster)
        object_attr_setobj(this, sym::findmaster, nullptr);
    if (message == sym::endtransaction && canvas && systhread_ismainthread())
        refresh_toolbar();
    // The window shows by its title whether there is something to save.
    if (sender == patcher && changed_attribute(message, data) == sym::dirty)
        object_attr_touch(this, sym::dirty);
}
