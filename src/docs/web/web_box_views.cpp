// A jweb box in its views: when its page is shown and how large, the placeholder, and the Edit menu and the find bar.
#include <kiv/patcherview.h>
#include <kiv/textlayout.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "dataview/model/dataview.h"
#include "docs/web/web_box.h"
#include "docs/web/web_component.h"
#include "patcher/box/to_box.h"
#include "patcher/model/to_view.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/search.h"
#include "patcherview/view/to_web_box.h"
#include "ui/widgets/find_bar.h"
#include "ui/widgets/to_find_target.h"

static bool is_locked(t_object* view) { return object_attr_getchar(object_attr_getobj(view, sym::topview), sym::locked); }

void t_jweb::closed()
{
    while (!m_pages.empty())
        remove_view(m_pages.back().view);
    m_history.clear();
}

// ---- views ----------------------------------------------------------------------------------------------------------------

std::vector<MyWebComponent*> t_jweb::components() const
{
    std::vector<MyWebComponent*> all;
    for (auto& page : m_pages)
        if (page.component)
            all.push_back(page.component);
    return all;
}

t_jweb::ViewedPage* t_jweb::page_in(t_object* view)
{
    auto found = std::ranges::find(m_pages, view, &ViewedPage::view);
    return found != m_pages.end() && found->component ? &*found : nullptr;
}

// The magnifier's lens is a view, too, but a second page in it would send all its messages again.
void t_jweb::add_view(t_object* view)
{
    if (object_classname_compare(object_attr_getobj(view, sym::owner), sym::magnifier))
        return;
    auto component = std::make_unique<MyWebComponent>(this);
    if (to_view::setcontainedcomponent(view, this, component.get()) != 0)
        return;
    m_pages.push_back({ component.release(), view });
    show_in_view(view);
}

void t_jweb::remove_view(t_object* view)
{
    if (auto found = std::ranges::find(m_pages, view, &ViewedPage::view); found != m_pages.end()) {
        watch_top_view(*found, nullptr);
        m_pages.erase(found);
    }
    if (is_object(view) && object_attr_getobj(view, sym::findmaster) == this)
        object_attr_setobj(view, sym::findmaster, nullptr);
    if (m_find_master == view)
        m_find_master = nullptr;
}

// The first page of a view waits for a moment, in which the patcher may still ask for another.
void t_jweb::show_in_view(t_object* view)
{
    constexpr double first_page_delay = 500;
    auto* page = page_in(view);
    if (!page)
        return;
    page->component->setVisible(is_locked(view));
    if (!m_address.empty() && !page->component->hasPage() && !std::exchange(page->awaits_first_page, true)) {
        page->component->prepare();
        m_first_page_clock.delay(first_page_delay);
    }
    if (m_enables_find) {
        object_attr_setobj(view, sym::findmaster, this);
        m_find_master = view;
    }
    update_bounds(view);
}

void t_jweb::hide_in_view(t_object* view)
{
    if (auto* page = page_in(view))
        page->component->setVisible(false);
}

void t_jweb::load_first_pages()
{
    for (auto& page : m_pages)
        if (std::exchange(page.awaits_first_page, false) && page.component && !page.component->hasPage() && !m_address.empty())
            page.component->navigate(m_address);
}

void t_jweb::apply_scrollbars()
{
    for (auto* component : components())
        component->setScrollbars(has_scrollbars());
}

// ---- size -----------------------------------------------------------------------------------------------------------------

// The page's window follows its component by itself. What is left to do here needs the top view, which a view inside a
// bpatcher has only once it is shown.
void t_jweb::update_bounds(t_object* view)
{
    auto* page = page_in(view);
    auto* top_view = page ? object_attr_getobj(view, sym::topview) : nullptr;
    if (!top_view)
        return;
    watch_top_view(*page, top_view);
    if (!object_attr_getchar(top_view, sym::visible))
        return;
    page->component->setVisible(is_locked(view));
    if (m_autosize)
        fit_to_view(view);
}

void t_jweb::watch_top_view(ViewedPage& page, t_object* top_view)
{
    auto count_watchers = [this](t_object* view) { return std::ranges::count(m_pages, view, &ViewedPage::top_view); };
    auto* before = std::exchange(page.top_view, top_view);
    if (before == top_view)
        return;
    if (is_object(before) && count_watchers(before) == 0)
        object_detach_byptr(this, before);
    if (top_view && count_watchers(top_view) == 1)
        object_attach_byptr_register(this, top_view, sym::nobox);
}

int32_t t_jweb::notify(t_symbol* name, t_symbol* message, void* sender, void* data)
{
    auto* attribute = changed_attribute(message, data);
    if (sender != this && (attribute == sym::locked || attribute == sym::visiblecanvasrect || attribute == sym::visible)) {
        for (auto& page : std::vector(m_pages))
            if (page.top_view == sender && (attribute != sym::visiblecanvasrect || is_locked(page.view)))
                update_bounds(page.view);
        if (attribute == sym::locked)
            jbox_redraw(this);
    }
    return jbox_notify(this, name, message, sender, data);
}

static t_rect seen_in(t_object* view)
{
    auto* v = as_view(view);
    return v ? v->canvas->visibleArea() : t_rect {};
}

void t_jweb::record_margins()
{
    m_margins.reset();
    for (auto& page : m_pages) {
        t_rect seen = seen_in(page.view), own {};
        if (m_autosize && jbox_get_rect_for_view(this, page.view, &own) == 0)
            m_margins = t_pt { seen.width - (own.x + own.width), seen.height - (own.y + own.height) };
    }
}

void t_jweb::fit_to_view(t_object* view)
{
    constexpr double least_width = 80, least_height = 60, unseen_difference = 0.01;
    t_rect seen = seen_in(view), own {};
    jbox_get_rect_for_view(this, view, &own);
    if (!m_margins)
        m_margins = t_pt { seen.width - (own.x - seen.x + own.width), seen.height - (own.y - seen.y + own.height) };
    t_rect fitted { own.x, own.y, std::max(least_width, seen.width - (own.x - seen.x) - m_margins->x),
        std::max(least_height, seen.height - (own.y - seen.y) - m_margins->y) };
    if (std::abs(fitted.width - own.width) + std::abs(fitted.height - own.height) > unseen_difference)
        jbox_set_rect_for_view(this, view, &fitted);
}

// ---- the placeholder ------------------------------------------------------------------------------------------------------

void t_jweb::paint(t_object* view)
{
    constexpr t_jrgba grey { 0.8667, 0.8667, 0.8667, 1 }, black { 0, 0, 0, 1 };
    if (is_locked(view))
        return;
    auto* g = patcherview_get_jgraphics(view);
    t_rect r {};
    jbox_get_rect_for_view(this, view, &r);
    jgraphics_set_source_jrgba(g, &grey);
    jgraphics_rectangle(g, 1, 1, r.width - 2, r.height - 2);
    jgraphics_fill(g);
    auto* font = jfont_create(system_fontname()->name, 0, 0, 12);
    auto* layout = jtextlayout_create();
    auto draw_line = [&](const char* text, double top, double bottom) {
        jtextlayout_set(
            layout, text, font, 1, top, r.width - 2, bottom - top, JUSTIFY_CENTERED | JUSTIFY_MIDDLE, LAYOUT_ONE_LINE_ELLIPSIS);
        jtextlayout_settextcolor(layout, &black);
        jtextlayout_draw(layout, g);
    };
    draw_line(m_url == sym::empty ? "jweb" : m_url->name, 10, 30);
    draw_line(m_title->name, 20, 50);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

static void get_draw_params(t_jweb*, t_object*, jbox_drawparams* params)
{
    *params = { .inlet_height = 3, .outlet_height = 3, .unused = params->unused };
}

// ---- editing and finding --------------------------------------------------------------------------------------------------

// The page that has the keyboard, or else the first.
MyWebComponent* t_jweb::edited_component() const
{
    auto all = components();
    auto focused = std::ranges::find_if(all, [](auto* component) { return component->hasKeyboardFocus(true); });
    return focused != all.end() ? *focused : all.empty() ? nullptr : all.front();
}

template<web::EditCommand command> void t_jweb::edit()
{
    if (auto* component = edited_component())
        component->runEditCommand(command);
}

template<web::EditCommand command> void t_jweb::can_edit(char* answer)
{
    auto* component = edited_component();
    *answer = component && component->canRunEditCommand(command);
}

void t_jweb::allow_find(int32_t* answer)
{
    *answer = m_enables_find;
    m_find_text.clear();
}

void t_jweb::copy_find_text()
{
    auto* view = as_view(m_find_master);
    if (!view)
        return;
    auto* bar = view->search->bar();
    m_find_text = bar ? bar->getSearchText().toStdString() : "";
    if (bar)
        bar->setNavigationEnabled(!m_find_text.empty());
}

template<bool is_forward> void t_jweb::find()
{
    if (m_find_text.empty())
        copy_find_text();      // a bar that is shown again still holds its text
    if (m_find_text.empty())
        return;
    for (auto* component : components())
        component->find(m_find_text, is_forward);
}

void t_jweb::end_find()
{
    for (auto* component : components())
        component->find("", true);
    if (m_find_master)
        to_find_target::finddoneclicked(m_find_master);
}

void t_jweb::add_view_messages(kiv::BoxClass<t_jweb>& c)
{
    c.on<&t_jweb::add_view>(to_box::newpatcherview)
        .on<&t_jweb::remove_view>(to_box::freepatcherview)
        .on<&t_jweb::show_in_view>(to_box::patcherview_vis)
        .on<&t_jweb::hide_in_view>(to_box::patcherview_invis)
        .on<&t_jweb::hide_in_view>(to_box::recreate_invis)
        .on<&t_jweb::update_bounds>(to_box::recreate_vis)
        .raw<&t_jweb::notify>("notify")
        .raw<&t_jweb::paint>("paint")
        .on<get_draw_params>(to_box::getdrawparams)
        .on<&t_jweb::can_edit<web::CUT>>(to_web_box::cancut)
        .on<&t_jweb::can_edit<web::COPY>>(to_web_box::cancopy)
        .on<&t_jweb::can_edit<web::PASTE>>(to_web_box::canpaste)
        .on<&t_jweb::can_edit<web::SELECT_ALL>>(to_web_box::canselectall)
        .on<&t_jweb::edit<web::CUT>>(to_web_box::bcut)
        .on<&t_jweb::edit<web::COPY>>(to_web_box::bcopy)
        .on<&t_jweb::edit<web::PASTE>>(to_web_box::bpaste)
        .on<&t_jweb::edit<web::SELECT_ALL>>(to_web_box::selectall)
        .on<&t_jweb::allow_find>(to_find_target::showfind)
        .on<&t_jweb::copy_find_text>(to_find_target::findtextchanged)
        .on<&t_jweb::find<true>>(to_find_target::findnextclicked)
        .on<&t_jweb::find<true>>(to_find_target::findreturnkeypressed)
        .on<&t_jweb::find<false>>(to_find_target::findprevclicked)
        .on<&t_jweb::end_find>(to_find_target::finddoneclicked)
        .on<method_false>(to_find_target::find_enableselectall);
}
