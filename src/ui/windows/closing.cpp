// How windows close and save: the window asks and decides, its owner frees and writes.
#include <kiv/filedialog.h>
#include <kiv/fileformat.h>
#include <kiv/jpatcher.h>
#include <kiv/queue.h>
#include <kiv/translation.h>

#include <algorithm>
#include <cerrno>

#include "app/kiv/kiv_object.h"
#include "app/lifecycle/waiting.h"
#include "app/services/to_shown.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/messages/working_for.h"
#include "core/object/object_range.h"
#include "files/paths/names.h"
#include "graphics/drawing/display.h"
#include "patcher/model/unsaved.h"
#include "system/events/event_context.h"
#include "system/events/later.h"
#include "ui/dialogs/dialogs.h"
#include "ui/windows/window_change.h"
#include "ui/windows/window_object.h"

// The first text that isn't empty among these attributes of the owner; never null.
static const char* text_of_owner(t_object* owner, std::initializer_list<t_symbol*> names)
{
    for (auto* name : names)
        if (auto* text = object_attr_getsym(owner, name); text && *text->name)
            return text->name;
    return "";
}

static int window_changes = 0;      // those in progress

static bool has_windows(bool counts_floating)
{
    for (auto* x : all_windows())
        if (x->window && x->window->isVisible() && (counts_floating || !x->window->features().is_floating))
            return true;
    return false;
}

static void quit_without_windows(bool counts_floating)
{
    if (window_changes == 0 && !has_windows(counts_floating))
        kiv_requestquit();
}

// Looks soon: who closes a song may open the next one in the same breath.
static void quit_after_last_window()
{
    later<[] {
        if (!object_attr_getlong(sym::kiv->thing, sym::quitting))
            quit_without_windows(false);
    }>();
}

WindowChange::WindowChange()
    : m_had_windows(has_windows(false))
{
    ++window_changes;
}

WindowChange::~WindowChange()
{
    --window_changes;
    if (m_had_windows)
        quit_after_last_window();
}

void set_disable_quit_on_last_window_closed(int32_t is_disabled)
{
    if (!is_disabled)
        quit_without_windows(true);
}

// ---- asking before closing -----------------------------------------------------------------------------------------------------
// The user is asked about all that would be lost before anything closes, and everything goes on meanwhile.

static uint32_t closing_in_progress = 0;      // the innermost: a clock may close a window while the user is asked about others

bool t_jwind::is_held() { return !to_shown::refcountoverride(owner) && refcount != 0; }

// What the user is typing belongs to the document before anybody looks whether that has changed.
void t_jwind::take_typed_text()
{
    auto* focused = juce::Component::getCurrentlyFocusedComponent();
    if (focused && window->isParentOf(focused))
        if (auto* label = focused->findParentComponentOfClass<juce::Label>())
            label->hideEditor(false);
    if (is_object(owner) && zgetfn(owner, sym::endeditbox))
        object_method_typed(owner, sym::endeditbox, 0, nullptr, nullptr);
}

t_jwind::Closing t_jwind::settle_changes()
{
    juce::ScopedValueSetter asking(m_is_asked_about, true);
    OpenQuestion question_is_open;
    WorkingFor document(owner);      // the question closes with it
    bring_to_front();
    char question[1200];
    std::string name(text_of_owner(owner, { sym::filename, sym::name, sym::title }), 0, 1000);
    sprintf_tr(question, "Save changes to %s before closing?", name.c_str());
    if (to_shown::okclose.is_answered_by(owner)) {
        int16_t answer = 0;
        to_shown::okclose(owner, question, &answer);
        if (has_closed(owner))
            return Closing::ALONE;
        constexpr int16_t discard_it = 2, close_it = 3, refuse = 4;
        if (answer == discard_it)
            return give_up_changes(Closing::ALONE);
        if (answer == close_it)
            return give_up(Closing::ALONE);
        if (answer == refuse)
            return Closing::REFUSED;
        if (!object_attr_getchar(owner, sym::dirty))
            return give_up_changes(Closing::WITH_WINDOWS_WITHIN);
    }
    constexpr int32_t save_it = 1, discard_it = 2, cancel = 3;
    int32_t answer = wind_advise(this, "%s", question);
    if (has_closed(owner))
        return Closing::ALONE;
    if (answer == cancel || (answer == save_it && window && save() != 0))
        return Closing::REFUSED;
    bool is_given_up = answer == discard_it || has_changes();      // not every owner forgets them when it has saved them
    return is_given_up ? give_up_changes(Closing::WITH_WINDOWS_WITHIN) : Closing::WITH_WINDOWS_WITHIN;
}

t_jwind::Closing t_jwind::give_up_changes(Closing closing)
{
    if (is_object(owner)) {
        auto* patcher = object_attr_getobj(owner, sym::patcher);
        m_given_up_with =
            is_patcher(patcher) ? changed_without_window(static_cast<t_jpatcher*>(patcher)) : std::vector<t_jpatcher*>();
        for (auto* p : m_given_up_with)
            jpatcher_set_dirty(p, 0);
        object_attr_setchar(owner, sym::dirty, 0);
    }
    return give_up(closing);
}

t_jwind::Closing t_jwind::give_up(Closing closing)
{
    m_given_up_for = closing_in_progress;
    return m_given_up = closing;
}

void t_jwind::return_own_changes()
{
    if (std::exchange(m_given_up, Closing::UNASKED) == Closing::UNASKED || !is_object(owner))
        return;
    object_attr_setchar(owner, sym::dirty, 1);
    for (auto* p : std::exchange(m_given_up_with, {}))
        if (is_object(p))
            jpatcher_set_dirty(p, 1);
}

// A document stays open after all, with the changes that the user had given up in it and within.
void t_jwind::return_changes()
{
    for (auto* x : all_windows())
        if (is_object(x))
            x->return_own_changes();
}

static bool is_within(t_object* patcher, t_object* outer)
{
    while (patcher && patcher != outer)
        patcher = reinterpret_cast<t_object*>(jpatcher_findparentpatcher(reinterpret_cast<t_jpatcher*>(patcher)));
    return patcher != nullptr;
}

bool t_jwind::has_changes()
{
    return m_given_up == Closing::UNASKED && is_object(owner) && object_attr_getchar(owner, sym::dirty);
}

// The changes of a subpatcher are those of the document, but an abstraction is a document of its own.
bool t_jwind::may_close_with_document(Windows& closing)
{
    auto* patcher = object_attr_getobj(owner, sym::patcher);
    if (!is_held() || !*object_attr_getsym(patcher, sym::filepath)->name)
        return may_close(closing);
    closing.push_back(this);
    if (!has_changes())
        return true;
    if (!window->isVisible())
        to_shown::vis(owner);      // so that the user sees what the question is about
    return !m_is_asked_about && settle_changes() != Closing::REFUSED;
}

// Changed documents that are seen only in a panel, or were brought back by Undo, get a window for each file, so that the user is asked about
// them.
static void show_changed_documents(t_jpatcher* around)
{
    std::vector<t_jpatcher*> changed;      // one of each file, if possible one with a window
    auto visit = [](t_jpatcher* p, void* data) -> t_word {
        if (!p->dirty || p->filepath == sym::empty)
            return 0;
        auto& changed = *static_cast<std::vector<t_jpatcher*>*>(data);
        auto known = std::ranges::find(changed, p->filepath, &t_jpatcher::filepath);
        if (known == changed.end())
            changed.push_back(p);
        else if (p->window_view_count() > 0)
            *known = p;
        return 0;
    };
    around->traverse(visit, &changed);
    for (auto* p : changed)
        if (t_atom patcher = as_atom(static_cast<t_object*>(p)); is_object(p) && p->window_view_count() == 0)
            object_new_typed(sym::nobox, sym::patcherview, 1, &patcher);
}

bool t_jwind::may_close_windows_within(Windows& closing)
{
    auto* document = object_attr_getobj(owner, sym::patcher);
    if (is_patcher(document) && has_display())
        show_changed_documents(static_cast<t_jpatcher*>(document));
    for (auto* other : all_windows())
        if (document && other != this && is_object(other) && (other->has_changes() || other->m_given_up != Closing::UNASKED)
            && is_object(other->owner) && is_within(object_attr_getobj(other->owner, sym::patcher), document)
            && !other->may_close_with_document(closing))
            return false;
    return true;
}

// Adds the windows that close then, in their order.
bool t_jwind::may_close(Windows& closing)
{
    if (m_is_asked_about)
        return false;
    if (has_closed(owner))
        return true;      // by somebody else
    if (m_given_up_for != closing_in_progress)
        return_own_changes();
    take_typed_text();
    if (is_object(owner) && !is_held()) {      // a window that others hold is only hidden
        if (to_shown::forbidclose(owner))
            return false;
        auto answer = has_changes() ? settle_changes() : m_given_up;
        bool has_windows_within = answer != Closing::ALONE && is_object(owner);
        if (answer == Closing::REFUSED || (has_windows_within && !may_close_windows_within(closing)))
            return false;
    }
    closing.push_back(this);
    return true;
}

// ---- closing ------------------------------------------------------------------------------------------------------------------

// A held window's patcher goes with the one around it.
void t_jwind::close_unasked()
{
    m_given_up = Closing::UNASKED;
    if (!is_held())
        to_shown::close(owner);
    else if (to_shown::hidewindow.is_answered_by(owner))
        to_shown::hidewindow(owner);
    else
        window->hide();
    if (window_changes == 0)      // else the end of the change looks
        quit_after_last_window();
}

// All of them, or none when the user refuses. While he is asked, other changes may come, about which he is asked as well.
int32_t t_jwind::close_together(Windows (*find_windows)(t_jwind* x), t_jwind* x)
{
    EventContext context(EVENTCONTEXT_UI, x, EVENTVARIANT_WINDOW);      // keeps them readable when they are freed
    static uint32_t closings = 0;
    juce::ScopedValueSetter in_progress(closing_in_progress, ++closings);
    Windows closing;
    uint32_t waits_before;
    do {
        waits_before = times_waited;
        closing.clear();
        for (auto* each : find_windows(x))
            if (is_object(each) && each->window && !each->may_close(closing)) {
                return_changes();
                return -1;
            }
    } while (times_waited != waits_before);
    for (auto* each : closing)
        if (is_object(each) && each->window && is_object(each->owner))
            each->close_unasked();
    return 0;
}

int32_t t_jwind::close()
{
    if (!is_object(owner))
        return object_free(this);      // without an owner nobody else frees the window
    int32_t result = close_together([](t_jwind* x) { return Windows { x }; }, this);
    wind_allowcancel();
    return result;
}

// Those that the user can close come first.
int32_t close_all_windows(void*)
{
    auto in_order = [](t_jwind*) {
        auto windows = all_windows();
        std::ranges::stable_partition(windows, [](t_jwind* x) { return x->window && x->window->features().has_close; });
        return windows;
    };
    return t_jwind::close_together(in_order, nullptr);
}

// ---- saving -------------------------------------------------------------------------------------------------------------------

int32_t t_jwind::save()
{
    EventContext context(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);      // keeps this readable when it is freed
    int32_t is_saved = 0;
    if (int32_t answer = to_shown::rawsave(owner, &is_saved); is_saved)
        return answer;
    const char* target = text_of_owner(owner, { sym::filepath });
    bool is_save_path = !*target;
    if (is_save_path)
        target = text_of_owner(owner, { sym::savefilepath });
    char name[name_size];
    t_pathid path = 0;
    bool has_folder = path_frompathname(target, &path, name) == 0, has_place = *target && has_folder && *name;
    if (has_place)
        if (int32_t answer = to_shown::saveto(owner, name, path, is_save_path); answer == 0 || answer == saving_cancelled)
            return answer;
    if (*target && !has_place)
        tell_saving_failed(target, has_folder ? EISDIR : ENOENT);
    return is_object(this) ? save_as() : -1;
}

static bool has_suffix_of(const char* name, const uint32_t* types, int32_t count)
{
    char suffix[64] = "";
    return fileformat_matchsuffix(name, suffix, types, count) != 0;
}

int32_t t_jwind::save_as()
{
    EventContext context(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);      // keeps this readable when it is freed
    juce::ScopedValueSetter asking(m_is_asked_about, true);
    OpenQuestion question_is_open;
    uint32_t type = 0;
    int32_t count = 0;
    uint32_t* types = nullptr;
    char extension[64] = "";
    to_shown::getdeftype(owner, &type);
    to_shown::gettypelist(owner, &count, &types);
    to_shown::getdefext(owner, extension);

    char name[name_size] = "";
    t_pathid path = 0;
    bool has_place = path_frompathname(text_of_owner(owner, { sym::filepath }), &path, name) == 0;
    if (!has_place || !object_attr_getchar(sym::kiv->thing, sym::savedialogshowsfilelocation))
        path = 0;
    if (!has_place || !*name) {
        char belonging[name_size] = "";
        to_shown::getfolderpath(owner, belonging, &path);
        const char* known = *belonging ? belonging : text_of_owner(owner, { sym::filename, sym::name });
        std::string proposed = *known ? known : "Untitled";
        if (!*known || !has_suffix_of(known, types, count))
            proposed += extension;
        put_name(name, proposed);
    }

    dialog_setkey(kiv::file_type("msav"));
    int32_t answer = -1;
    if (saveasdialog_extended(name, &path, &type, types, count) == 0 && is_object(owner))
        answer = to_shown::saveto(owner, name, path, 0);
    sysmem_freeptr(types);
    return answer;
}
