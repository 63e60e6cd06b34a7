#include "patcherview/view/search.h"

#include <kiv/jpatcher.h>
#include <kiv/translation.h>

#include <cstdio>
#include <cstring>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/object/object_range.h"
#include "core/text/translation.h"
#include "graphics/drawing/convert.h"
#include "patcherview/canvas/canvas_event.h"
#include "patcherview/view/editing_messages.h"
#include "patcherview/view/frame.h"
#include "ui/menus/popup_menu.h"
#include "ui/widgets/find_bar.h"
#include "ui/widgets/to_find_target.h"

using View = t_patcherview;

PatcherSearch::PatcherSearch(View* view)
    : m_view(view)
    , m_request(view, [](void* x) { as_view(x)->search->run(); })
{
}

PatcherSearch::~PatcherSearch() = default;

// ---- the bar --------------------------------------------------------------------------------------------------------

PatcherFrameComponent* PatcherSearch::frame() const { return m_view->root()->frame.get(); }
FindComponent* PatcherSearch::bar() const { return frame() ? &frame()->findBar() : nullptr; }
t_object* PatcherSearch::target() const { return frame() && frame()->isFindBarVisible() ? bar()->target() : nullptr; }
bool PatcherSearch::can_step() const { return target() && bar()->isNavigationEnabled(); }
bool PatcherSearch::can_show() const { return frame() && (!m_view->is_locked() || is_object(m_view->findmaster)); }

bool PatcherSearch::show_bar(bool takes_keyboard)
{
    if (!can_show())
        return false;
    t_object* searcher = m_view->is_locked() ? m_view->findmaster : m_view;
    int32_t is_allowed = !m_view->is_locked();
    if (!is_allowed)
        to_find_target::showfind(searcher, &is_allowed);
    if (!is_allowed || !frame())
        return false;
    bar()->setTarget(searcher);
    frame()->setFindBarVisible(true, to_find_target::find_enableselectall(searcher));
    if (takes_keyboard && frame())
        bar()->takeFocus();
    return true;
}

void PatcherSearch::find(const juce::String& text)
{
    if (m_view->is_locked() || !show_bar(true))
        return;
    bar()->setSearchText(text);
    schedule();
}

void PatcherSearch::hide_bar()
{
    if (!target())
        return;
    bar()->setTarget(nullptr);
    frame()->setFindBarVisible(false, true);
    if (auto* canvas = m_view->current_tab()->canvas.get(); canvas && canvas->isShowing())
        canvas->grabKeyboardFocus();
}

void PatcherSearch::patcher_changed()
{
    if (target() == m_view)
        schedule();
}

void PatcherSearch::activated()
{
    if (target() && target() != (m_view->is_locked() ? m_view->findmaster : m_view) && show_bar(false))
        schedule();
}

// ---- searching ------------------------------------------------------------------------------------------------------

static t_jpatcher* patcher_named(t_symbol* name)
{
    for (auto* space : { sym::jpatcher, sym::nobox })
        if (void* found = object_findregistered(space, name); is_patcher(found))
            return static_cast<t_jpatcher*>(static_cast<t_object*>(found));
    return nullptr;
}

void PatcherSearch::run()
{
    auto* shown = bar();
    if (m_view->is_locked() || !shown)
        return;
    if (auto text = shown->getSearchText(); std::exchange(m_text, text) != text)
        m_current = -1;
    ReceivedAtoms here, within;
    m_view->patcher->find_boxes(m_text.toRawUTF8(), shown->flags, &here.argc, &here.argv, &within.argc, &within.argv);
    m_matches.assign(here.argv, here.argv + here.argc);
    m_subpatchers.clear();
    for (int32_t i = 0; i < within.argc; ++i)      // the count is one of pairs
        if (auto* p = patcher_named(atom_getsym(&within.argv[2 * i])); p && p != m_view->patcher)
            m_subpatchers.push_back({ p, atom_getlong(&within.argv[2 * i + 1]) });
    if (m_current >= here.argc)
        m_current = -1;
    if (!target() || target() == m_view)
        show_counts(*shown);
}

void PatcherSearch::show_counts(FindComponent& bar) const
{
    char text[256] = "";
    if (m_subpatchers.size() == 1)
        std::snprintf(text, sizeof text, translated_format("(%ld in a subpatcher)"), long(m_subpatchers[0].matches));
    else if (!m_subpatchers.empty())
        std::snprintf(text, sizeof text, translated_format("(%ld subpatchers have matches)"), long(m_subpatchers.size()));
    bar.setSubpatcherResultsText(text_of(text));
    bar.setTopResultsText(juce::String(m_matches.size()) + " " + text_of(str_tr(m_matches.size() == 1 ? "match" : "matches")));
    bar.setNavigationEnabled(!m_matches.empty());
}

// ---- going to what was found ----------------------------------------------------------------------------------------

void PatcherSearch::select(std::vector<t_atom> boxes)
{
    auto& canvas = *m_view->canvas;
    CanvasEvent event(canvas, EVENTVARIANT_COMMAND);
    canvas.selected_boxes.select_atoms(boxes);
    if (canvas.isClosed())
        return;
    canvas.scrollToShowSelection(true);
    if (canvas.isShowing())
        canvas.grabKeyboardFocus();
}

void PatcherSearch::step(int direction)
{
    int count = int(m_matches.size());
    if (count == 0)
        return;
    m_current = m_current + direction < 0 ? count - 1 : (m_current + direction) % count;
    select({ m_matches[size_t(m_current)] });
}

void PatcherSearch::select_all() { select(m_matches); }

void PatcherSearch::tinge_matches()
{
    run();
    auto* view = m_view;
    CanvasEvent event(*view->canvas, EVENTVARIANT_COMMAND);
    for (auto match : std::vector(m_matches))
        if (auto* c = view->canvas ? view->canvas->getComponentForObject(match.o) : nullptr)
            if (view->canvas->getLocalArea(c, c->getLocalBounds()).intersects(view->canvas->getLocalBounds()))
                tinge_boxes(view, 1, &match, nullptr, 0, 1, 0);
}

// "vis" selects the tab of a subpatcher that has one. A subpatcher that its box shows is found there.
void PatcherSearch::choose_subpatcher(double x, double y)
{
    EventContext context(EVENTCONTEXT_UI, m_view, EVENTVARIANT_COMMAND);
    auto results = m_subpatchers;
    auto text = m_text;
    std::erase_if(results, [](auto& result) { return !is_patcher(result.patcher); });
    size_t chosen = 1;
    if (results.size() > 1) {
        t_jpopupmenu menu;
        menu.own_look().menu_font = KivLookAndFeel::systemFont(11.5f, false);
        for (int id = 0; auto& [patcher, matches] : results) {
            char description[512];
            jpatcher_getboxdescription(patcher, description);
            menu.menu.addItem(
                ++id, text_of(description) + " (" + juce::String(matches) + (matches == 1 ? " match)" : " matches)"));
        }
        chosen = size_t(jpopupmenu_popup(&menu, x, y, 0));
    }
    auto* p = chosen - 1 < results.size() ? results[chosen - 1].patcher : nullptr;
    if (is_patcher(p))
        p->vis();
    auto* shown = is_patcher(p) && m_view->canvas ? as_view(p->first_view()) : nullptr;
    auto* c = shown ? m_view->canvas->getComponentForObject(p->box) : nullptr;
    if (c && c->isParentOf(shown->canvas.get()))
        select({ as_atom(static_cast<t_object*>(p->box)) });
    if (auto* view = is_patcher(p) && text.isNotEmpty() ? as_view(p->first_view()) : nullptr)
        view->search->find(text);
}

// ---- the view's messages --------------------------------------------------------------------------------------------

namespace {

void schedule_search(View* v) { v->search->schedule(); }
void find_next(View* v) { v->search->step(1); }
void find_previous(View* v) { v->search->step(-1); }
void select_matches(View* v) { v->search->select_all(); }
void mark_matches(View* v) { v->search->tinge_matches(); }
void choose_result(View* v, double x, double y) { v->search->choose_subpatcher(x, y); }
void end_search(View* v) { v->search->hide_bar(); }

void execute_find(View* v, const char* text) { v->search->find(text_of(text)); }

// The caller frees the text with sysmem_freeptr.
void get_text(View* v, char** text)
{
    auto found = v->search->bar() ? v->search->bar()->getSearchText().toStdString() : std::string();
    if (text && (*text = static_cast<char*>(sysmem_newptr(found.size() + 1))))
        std::memcpy(*text, found.c_str(), found.size() + 1);
}

template<void (FindComponent::*Set)(const juce::String&)> void set_text(View* v, const char* text)
{
    if (auto* bar = v->search->bar())
        (bar->*Set)(text_of(text));
}

void get_flags(View* v, int32_t* flags)
{
    if (flags)
        *flags = v->search->bar() ? v->search->bar()->flags : 0;
}

void set_flags(View* v, int32_t flags)
{
    if (auto* bar = v->search->bar())
        bar->flags = flags;
}

void enable_navigation(View* v, int32_t flag)
{
    if (auto* bar = v->search->bar())
        bar->setNavigationEnabled(flag != 0);
}

}

void PatcherSearch::add_messages(kiv::Class<View>& c)
{
    c.raw<schedule_search>("updatefind")
        .on<schedule_search>(to_find_target::findtextchanged)
        .raw<execute_find>("executefind")
        .on<find_next>(to_find_target::findnextclicked)
        .on<find_previous>(to_find_target::findprevclicked)
        .on<select_matches>(to_find_target::findselectallclicked)
        .on<mark_matches>(to_find_target::findreturnkeypressed)
        .on<choose_result>(to_find_target::findresults2clicked)
        .on<end_search>(to_find_target::finddoneclicked)
        .raw<get_text>("getfindtext")
        .raw<set_text<&FindComponent::setSearchText>>("setfindtext")
        .raw<set_text<&FindComponent::setTopResultsText>>("setfindresult1text")
        .raw<set_text<&FindComponent::setSubpatcherResultsText>>("setfindresult2text")
        .raw<get_flags>("getfindflags")
        .raw<set_flags>("setfindflags")
        .raw<enable_navigation>("setfindenablement")
        .on<method_true>(to_find_target::find_enableselectall);
}
