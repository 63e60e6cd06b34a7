// How windows close and save: the window asks and decides, its owner frees and writes.
#include <kiv/filedialog.h>
#include <kiv/fileformat.h>
#include <kiv/jpatcher.h>
#include <kiv/queue.h>
#include <kiv/translation.h>

#include <cerrno>

#include "app/kiv/kiv_object.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "files/paths/names.h"
#include "system/events/event_context.h"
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

static bool has_windows(const t_jwind* closed, bool counts_floating)
{
    for (auto* x : all_windows())
        if (x != closed && x->window && x->window->isVisible() && (counts_floating || !x->window->features().is_floating))
            return true;
    return false;
}

static void quit_without_windows(const t_jwind* closed, bool counts_floating)
{
    if (window_changes == 0 && !has_windows(closed, counts_floating))
        kiv_requestquit();
}

static void quit_after_last_window(const t_jwind* closed)
{
    if (!object_attr_getlong(sym::kiv->thing, sym::quitting))
        quit_without_windows(closed, false);
}

WindowChange::WindowChange()
    : m_had_windows(has_windows(nullptr, false))
{
    ++window_changes;
}

WindowChange::~WindowChange()
{
    auto look_again = [](void*, t_symbol*, int32_t, t_atom*) { quit_after_last_window(nullptr); };
    --window_changes;
    if (m_had_windows)
        defer_low(nullptr, look_again, nullptr, 0, nullptr);
}

void set_disable_quit_on_last_window_closed(int32_t is_disabled)
{
    if (!is_disabled)
        quit_without_windows(nullptr, true);
}

// ---- closing ------------------------------------------------------------------------------------------------------------------

bool t_jwind::is_held() { return !object_method(owner, sym::refcountoverride) && refcount != 0; }

t_jwind::Closing t_jwind::settle_changes()
{
    juce::ScopedValueSetter asking(m_is_asked_about, true);
    OpenQuestion question_is_open;
    bring_to_front();
    char question[1200];
    std::string name(text_of_owner(owner, { sym::filename, sym::name, sym::title }), 0, 1000);
    sprintf_tr(question, "Save changes to %s before closing?", name.c_str());
    if (zgetfn(owner, sym::okclose)) {
        int16_t answer = 0;
        object_method(owner, sym::okclose, question, &answer);
        constexpr int16_t discard_it = 2, close_it = 3, refuse = 4;
        if (answer == discard_it && is_object(owner))
            object_attr_setchar(owner, sym::dirty, 0);
        if (answer == discard_it || answer == close_it)
            return Closing::ALONE;
        if (answer == refuse)
            return Closing::REFUSED;
        if (!is_object(owner) || !object_attr_getchar(owner, sym::dirty)) {
            m_has_given_up = true;
            return Closing::WITH_WINDOWS_WITHIN;
        }
    }
    constexpr int32_t save_it = 1, discard_it = 2, cancel = 3;
    int32_t answer = wind_advise(this, "%s", question);
    if (answer == cancel || (answer == save_it && window && save() != 0))
        return Closing::REFUSED;
    if (answer == discard_it && is_object(owner)) {
        object_attr_setchar(owner, sym::dirty, 0);
        m_has_given_up = true;
    }
    return Closing::WITH_WINDOWS_WITHIN;
}

// A document stays open after all, with the changes that the user had given up in it and within.
void t_jwind::return_changes()
{
    for (auto* x : all_windows())
        if (is_object(x) && std::exchange(x->m_has_given_up, false) && is_object(x->owner))
            object_attr_setchar(x->owner, sym::dirty, 1);
}

static bool is_within(t_object* patcher, t_object* outer)
{
    while (patcher && patcher != outer)
        patcher = reinterpret_cast<t_object*>(jpatcher_findparentpatcher(reinterpret_cast<t_jpatcher*>(patcher)));
    return patcher != nullptr;
}

// A window that others hold is only hidden, and its patcher goes with the one around it. The changes of a subpatcher are those of
// the document, but an abstraction is a document of its own.
bool t_jwind::close_with_document()
{
    auto* patcher = object_attr_getobj(owner, sym::patcher);
    bool must_ask = is_held() && *object_attr_getsym(patcher, sym::filepath)->name;
    if (must_ask && !window->isVisible() && zgetfn(owner, sym::vis))
        object_method(owner, sym::vis);      // so that the user sees what the question is about
    if (must_ask && (m_is_asked_about || !is_object(owner) || settle_changes() == Closing::REFUSED))
        return false;
    return !is_object(this) || close() == 0;
}

bool t_jwind::close_windows_within()
{
    auto* document = object_attr_getobj(owner, sym::patcher);
    for (auto* other : all_windows())
        if (document && other != this && is_object(other) && is_object(other->owner)
            && object_attr_getchar(other->owner, sym::dirty)
            && is_within(object_attr_getobj(other->owner, sym::patcher), document) && !other->close_with_document())
            return false;
    return true;
}

int32_t t_jwind::close()
{
    EventContext context(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);      // keeps this readable when it is freed
    struct AtEnd {
        ~AtEnd() { wind_allowcancel(); }
    } at_end;

    if (m_is_asked_about)
        return -1;
    if (!is_object(owner))
        return object_free(this);      // without an owner nobody else frees the window
    if (is_held()) {
        if (window && zgetfn(owner, sym::hidewindow))
            object_method(owner, sym::hidewindow);
        else if (window)
            hide();
    } else {
        if (object_method(owner, sym::forbidclose))
            return -1;
        auto closing = object_attr_getchar(owner, sym::dirty) ? settle_changes() : Closing::WITH_WINDOWS_WITHIN;
        auto is_gone = [this] { return !window || !is_object(owner); };      // questions let others close it
        if (closing == Closing::REFUSED)
            return -1;
        if (closing == Closing::WITH_WINDOWS_WITHIN && !is_gone() && !close_windows_within()) {
            return_changes();
            return -1;
        }
        if (is_gone())
            return 0;
        object_method(owner, sym::close);
    }
    quit_after_last_window(this);
    return 0;
}

// Closes the windows that the user can close first, then the others.
int32_t close_all_windows(void*)
{
    for (bool has_close : { true, false })
        for (auto* x : all_windows())
            if (is_object(x) && x->window && (!has_close || x->window->features().has_close) && x->close() != 0)
                return -1;
    return 0;
}

// ---- saving -------------------------------------------------------------------------------------------------------------------

int32_t t_jwind::save()
{
    EventContext context(EVENTCONTEXT_UI, this, EVENTVARIANT_WINDOW);      // keeps this readable when it is freed
    if (zgetfn(owner, sym::rawsave)) {
        int32_t is_saved = 0;
        t_word answer = object_method(owner, sym::rawsave, &is_saved);
        if (is_saved)
            return int32_t(answer);
    }
    const char* target = text_of_owner(owner, { sym::filepath });
    bool is_save_path = !*target;
    if (is_save_path)
        target = text_of_owner(owner, { sym::savefilepath });
    char name[name_size];
    t_pathid path = 0;
    bool has_folder = path_frompathname(target, &path, name) == 0, has_place = *target && has_folder && *name;
    if (has_place)
        if (auto answer = int32_t(object_method(owner, sym::saveto, name, path, is_save_path));
            answer == 0 || answer == saving_cancelled)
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
    object_method(owner, sym::getdeftype, &type);
    object_method(owner, sym::gettypelist, &count, &types);
    object_method(owner, sym::getdefext, extension);

    char name[name_size] = "";
    t_pathid path = 0;
    bool has_place = path_frompathname(text_of_owner(owner, { sym::filepath }), &path, name) == 0;
    if (!has_place || !object_attr_getchar(sym::kiv->thing, sym::savedialogshowsfilelocation))
        path = 0;
    if (!has_place || !*name) {
        const char* known = text_of_owner(owner, { sym::filename, sym::name });
        std::string proposed = *known ? known : "Untitled";
        if (!*known || !has_suffix_of(known, types, count))
            proposed += extension;
        put_name(name, proposed);
    }

    dialog_setkey(kiv::file_type("msav"));
    int32_t answer = -1;
    if (saveasdialog_extended(name, &path, &type, types, count) == 0 && is_object(owner))
        answer = int32_t(object_method(owner, sym::saveto, name, path, 0));
    sysmem_freeptr(types);
    return answer;
}
