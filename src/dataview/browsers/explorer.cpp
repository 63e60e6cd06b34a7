#include "dataview/browsers/explorer.h"

#include <kiv/convenience.h>
#include <kiv/patcherview.h>
#include <kiv/popupmenu.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/screen.h>
#include <kiv/translation.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "app/kiv/kiv_messages.h"
#include "app/menus/menu_dispatch.h"
#include "app/services/to_shown.h"
#include "app/services/to_window.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/object/object_range.h"
#include "core/object/watching.h"
#include "dataview/browsers/browsers.h"
#include "dataview/browsers/to_browser.h"
#include "dataview/model/dataview.h"
#include "graphics/drawing/display.h"
#include "patcher/classes/object_data.h"
#include "patcher/classes/to_source.h"
#include "patcherview/view/chosen_objects.h"
#include "patcherview/view/frame.h"
#include "patcherview/view/to_view_owner.h"
#include "patcherview/view/view.h"
#include "system/events/event_context.h"
#include "system/events/later.h"
#include "ui/input/keyboard.h"
#include "ui/markup/to_markup.h"

static auto& query_kinds = *new std::vector<t_object*>;

void explorer_addquerykind(t_object* source) { query_kinds.push_back(source); }

static t_object* first_query_kind()
{
    if (query_kinds.empty() && explorer_gather_querykinds)
        explorer_gather_querykinds();
    return query_kinds.empty() ? nullptr : query_kinds.front();
}

static t_symbol* label_of(t_object* source)
{
    auto* label = gensym_tr(ExplorerFilter::labels[ExplorerFilter::PATCHERS]);
    to_source::getlabel(source, &label);
    return label;
}

static t_object* kiv_object() { return sym::kiv->thing; }

Explorer::Explorer()
    : browser(preferences_getlong("explorer_tab") == NAMES ? NAMES : ICONS)
    , m_source(first_query_kind())
{
}

void Explorer::closed() { object_free(release_patcher()); }

// ---- the patcher and its window ---------------------------------------------------------------------------------------------

t_object* Explorer::show(int32_t is_in_sidebar)
{
    auto* active = object_attr_getobj(kiv_object(), sym::activewindow);
    if (!m_window)
        make_patcher(is_in_sidebar);
    if (is_in_sidebar || !m_window.view())
        return m_window.view();
    if (preferences_getlong("explorer_movebelowtarget"))
        move_below_target();
    m_window.show();
    lay_out();
    // After a double click the keys are for the search field, unless it has opened a box for typing.
    bool is_searching = (m_target_point.x != 0 || m_target_point.y != 0) && !preferences_getlong("explorer_createobjectbox");
    if (!is_searching)
        to_window::bringtofront(active);
    return m_window.view();
}

void Explorer::make_patcher(bool is_in_sidebar)
{
    constexpr double usual_rect[4] { 200, 200, 600, 400 };
    constexpr t_jrgba background { 0.9098039, 0.9098039, 0.9098039, 1 };
    double rect[4] {};
    object_attr_getdouble_array(kiv_object(), sym::explorer_rect, 4, rect);
    m_window.open(make_tool_patcher(rect[2] > 0 && rect[3] > 0 ? rect : usual_rect, "Object Explorer", sym::explorerwindow));
    jpatcher_set_bgcolor(m_window, &background);
    object_attr_setsym(m_window, sym::defaultfocusbox, sym::search);

    m_boxes.make(m_window);
    m_boxes.name_source(label_of(m_source));
    object_attr_setobj(m_boxes.details, sym::listener, this);
    object_attr_setsym(m_boxes.details, sym::listenermessage, sym::linkaction);
    for (auto* box : { m_boxes.category_button, m_boxes.search })
        object_attach_byptr_register(this, box, sym::box);
    for (auto* button : m_boxes.kind_buttons)
        object_attach_byptr_register(this, button, sym::box);

    m_window.make_view(is_in_sidebar ? sym::empty : sym::jwind);
    if (!is_in_sidebar)
        for (auto* script : { "flags float", "exec", "constraincontent 300 280 3000 3000" })
            object_method_parse(m_window, sym::window, script, nullptr);
    show_kinds();
    make_browser();
}

t_jpatcher* Explorer::release_patcher()
{
    if (is_object(m_target))
        object_attr_setobj(m_target, sym::explorertarget, nullptr);
    set_target(nullptr, 0, 0);
    m_boxes = {};
    m_filter.text.clear();
    return m_window.release();
}

void Explorer::lay_out()
{
    if (m_window.view())
        m_boxes.lay_out(m_window.view(), shows_details);
}

void Explorer::toggle_details()
{
    shows_details = !shows_details;
    lay_out();
}

// Only a window has a place of its own.
void Explorer::remember_place(t_object* view)
{
    t_rect r {};
    if (m_owner_view || !has_display() || patcherview_get_rect(view, &r) != 0)
        return;
    auto place = atoms_of(to_int(r.x), to_int(r.y), to_int(r.width), to_int(r.height));
    object_attr_setvalueof(kiv_object(), sym::explorer_rect, 4, place.data());
}

// Or above it, where there is more room.
void Explorer::move_below_target()
{
    constexpr double margin = 10, distance = 40, title_height = 30;
    if (!m_target || m_owner_view || (m_target_point.x == 0 && m_target_point.y == 0))
        return;
    int32_t x = 0, y = 0;
    t_rect r {}, screen {};
    patcherview_canvas_to_screen(m_target, m_target_point.x, m_target_point.y, &x, &y);
    patcherview_get_rect(m_window.view(), &r);      // without the window's bars
    jmonitor_getdisplayrect_forpoint(1, { double(x), double(y) }, &screen);
    auto& frame = static_cast<t_patcherview*>(m_window.view())->frame;
    double bars = frame ? frame->frameRectForContent({}).getHeight() : 0;
    double start_below = y + distance, below = screen.y + screen.height - bars - margin - start_below;
    double end_above = y - distance - margin - bars, above = end_above - (screen.y + title_height);
    bool is_below = r.height <= below || below >= above;
    r.x = std::max(std::min(x - r.width / 2, screen.x + screen.width - r.width - margin), screen.x + margin);
    r.height = std::min(r.height, is_below ? below : above);
    r.y = is_below ? start_below : end_above - r.height;
    double place[4] { r.x, r.y, r.width, r.height };
    object_attr_setdouble_array(m_window.view(), sym::rect, 4, place);
}

// ---- the browser ------------------------------------------------------------------------------------------------------------

void Explorer::make_browser()
{
    object_free(std::exchange(m_boxes.browser, nullptr));
    m_boxes.make_browser(m_window, browser == ICONS);
    object_attach_byptr_register(this, m_boxes.browser, sym::box);
    grow_icons(0);
    lay_out();
    m_boxes.describe(sym::empty);
    refilter();
}

void Explorer::show_browser(Browser wanted)
{
    object_attr_setlong(kiv_object(), sym::explorer_tab, wanted);
    if (std::exchange(browser, wanted) != wanted && m_window)
        make_browser();
}

void Explorer::grow_icons(int32_t step)
{
    if (browser != ICONS || !m_boxes.browser)
        return;
    for (auto [preference, side] : { std::pair("explorer_iconwidth", sym::xsize), { "explorer_iconheight", sym::ysize } }) {
        int32_t size = std::clamp(preferences_getlong(preference) + step, smallest_icon, largest_icon);
        if (step != 0)
            object_attr_setlong(kiv_object(), gensym(preference), size);
        object_attr_setlong(m_boxes.browser, side, size);
    }
}

void Explorer::refilter()
{
    if (!m_boxes.browser)
        return;
    int32_t flags = m_filter.kinds[ExplorerFilter::PATCHERS] ? OBJDATA_QUERIED : 0;
    to_browser::performfilter(m_boxes.browser, ExplorerFilter::accepts, &m_filter, flags, 1, &m_source);
    m_boxes.show_count();
}

t_symbol* Explorer::selected_name() const
{
    return m_boxes.browser ? object_attr_getsym(m_boxes.browser, sym::selectedname) : sym::empty;
}

// ---- making the object ------------------------------------------------------------------------------------------------------

void Explorer::set_target(t_object* view, double x, double y)
{
    watch(this, m_target, view && is_object(view) ? view : nullptr);
    m_target_point = { x, y };
    if (m_target && (x != 0 || y != 0) && !preferences_getlong("explorer_createobjectbox"))
        m_search_focus.set();
}

void Explorer::focus_search()
{
    if (m_boxes.search)
        jbox_grabfocus(m_boxes.search);
}

static t_object* current_tab_of(t_object* view)
{
    auto* tab = is_object(view) ? object_attr_getobj(view, sym::currenttabpatcherview) : nullptr;
    return tab ? tab : view;
}

// An explorer in a sidebar serves the window that it is in.
t_object* Explorer::view_in_use() const
{
    auto* view = m_owner_view ? m_owner_view : owner_of(object_attr_getobj(kiv_object(), sym::activenonfloatingwindow));
    view = current_tab_of(view ? view : m_target);
    return is_object(view) && object_classname(view) == sym::patcherview
            && jpatcher_is_boxnamespace(reinterpret_cast<t_jpatcher*>(object_attr_getobj(view, sym::patcher)))
        ? view
        : nullptr;
}

t_object* Explorer::view_for_insertion() const
{
    auto* view = view_in_use();
    return view && !patcherview_get_locked(view) ? view : nullptr;
}

void Explorer::tell_that_view_is_locked()
{
    if (!view_in_use())
        return;
    auto* text = str_tr("The patcher is locked, so no object can be put into it.");
    shows_details ? m_boxes.tell(selected_name(), text) : error("%s", text);
}

// The point serves once, or the next box would cover this one.
void Explorer::make_selected()
{
    auto* view = view_for_insertion();
    if (selected_name() == sym::empty)
        return;
    if (!view)
        return tell_that_view_is_locked();
    bool is_target = view == current_tab_of(m_target);
    t_pt point = is_target ? std::exchange(m_target_point, {}) : t_pt {};
    auto words = atoms_of(selected_name(), 1, point.x, point.y);
    object_method_typed(view, sym::insertincenter, is_target ? 4 : 2, words.data(), nullptr);
    close_after_creation();
}

void Explorer::close_after_creation()
{
    if (m_window.view() && !m_owner_view && preferences_getlong("explorer_hideaftercreate"))
        later<[](t_object* view) { to_shown::close(view); }>(m_window.view());
}

// ---- what the boxes say -----------------------------------------------------------------------------------------------------

void Explorer::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    if (message == sym::free && sender == m_window.view()) {      // nobody can see the patcher any more
        later<object_free>(release_patcher());
    } else if (m_window.was_freed(message, sender)) {
        release_patcher();
    } else if (forget_freed(message, sender, m_target)) {
        set_target(nullptr, 0, 0);
    } else if (!m_window) {
        return;
    } else if (message == sym::attr_modified) {
        attribute_changed(sender, changed_attribute(message, data));
    } else if (message == sym::searchtext) {
        m_filter.text = name_of(static_cast<t_symbol*>(data));
        refilter();
    } else if (message == sym::mousedown) {
        button_pressed(sender);
    } else if (message == sym::mouseup) {
        button_released(sender);
    } else if (message == sym::action && data == sym::makeone) {
        make_selected();
    } else if (message == sym::fakedrag) {
        if (auto* view = as_view(view_for_insertion()))
            patcherview_dragincenter(view, static_cast<t_jdrag*>(data));
    } else if (message == sym::dragobjectcreated) {
        close_after_creation();
    } else if (message == sym::countchanged) {
        m_boxes.show_count();
    }
}

void Explorer::attribute_changed(void* sender, t_symbol* name)
{
    if (sender == m_window.view() && name == sym::rect)
        lay_out();
    if (sender == m_boxes.browser && name == sym::selectedname)
        m_boxes.describe(selected_name());
}

void Explorer::button_pressed(void* button)
{
    constexpr double hold_time = 400;
    if (button == m_boxes.category_button)
        return choose_category();
    m_is_holding = button == m_boxes.kind_buttons.back();
    if (m_is_holding)
        m_hold_clock.delay(hold_time);
}

void Explorer::button_released(void* button)
{
    auto found = std::ranges::find(m_boxes.kind_buttons, button);
    if (found == m_boxes.kind_buttons.end())
        return;
    m_kind_update.set();      // the button has switched itself
    if (m_is_in_menu)
        return;
    m_is_holding = false;
    m_filter.choose(
        ExplorerFilter::Kind(found - m_boxes.kind_buttons.begin()), jkeyboard_getmodifiers_realtime() & MODIFIER_SHIFT);
    refilter();
}

void Explorer::show_kinds()
{
    if (m_window)
        m_boxes.show_kinds(m_filter);
}

void Explorer::follow_link(int32_t argc, t_atom* argv)
{
    if (argc < 1 || atom_getsym(argv) != sym::link)
        return;
    auto* reference = class_findbyname(sym::nobox, sym::refbarwindow);
    if (auto show_page = reference ? class_method(reference, sym::showdoc) : nullptr)
        kiv::call(show_page, nullptr, t_word(argc - 1), argv + 1);
}

// ---- menus ------------------------------------------------------------------------------------------------------------------

// The index of the chosen label, or -1.
static int32_t choose_under(t_jbox* button, t_object* view, const std::vector<t_symbol*>& labels, int32_t checked)
{
    auto* menu = jpopupmenu_create();
    auto* font = jfont_create(system_fontname()->name, 0, 0, 11.6);
    jpopupmenu_setfont(menu, font);
    for (int32_t i = 0; i < int32_t(labels.size()); ++i)
        jpopupmenu_additem(menu, i + 1, symbol_tr(labels[size_t(i)])->name, nullptr, i == checked, 0, nullptr);
    int32_t chosen = jpopupmenu_popup_nearbox(menu, button, view, 0);
    jfont_destroy(font);
    jpopupmenu_destroy(menu);
    return chosen - 1;
}

void Explorer::choose_category()
{
    int32_t count = 0;
    t_symbol** names = nullptr;
    to_browser::getcategories(m_boxes.browser, &count, &names);
    std::vector labels { sym::Show_All };
    labels.insert(labels.end(), names, names + count);
    sysmem_freeptr(names);
    int32_t chosen = choose_under(m_boxes.category_button, m_window.view(), labels, -1);
    if (chosen >= 0 && is_object(this) && m_boxes.browser)
        to_browser::disclosecategory(m_boxes.browser, chosen == 0 ? sym::empty : labels[size_t(chosen)]);
}

void Explorer::choose_source()
{
    auto sources = query_kinds;
    if (!std::exchange(m_is_holding, false) || !m_window || sources.empty())
        return;
    std::vector<t_symbol*> labels;
    std::ranges::transform(sources, std::back_inserter(labels), label_of);
    EventContext context(EVENTCONTEXT_UI, this);
    m_is_in_menu = true;
    auto current = int32_t(std::ranges::find(sources, m_source) - sources.begin());
    int32_t chosen = choose_under(m_boxes.kind_buttons.back(), m_window.view(), labels, current);
    m_is_in_menu = false;
    if (chosen < 0 || !is_object(this) || !m_window)
        return;
    m_source = sources[size_t(chosen)];
    m_filter.choose(ExplorerFilter::PATCHERS, false);
    m_boxes.name_source(labels[size_t(chosen)]);
    lay_out();
    show_kinds();
    refilter();
}

// ---- the class --------------------------------------------------------------------------------------------------------------

Explorer* new_explorer()
{
    return kiv::class_of<Explorer> ? as_explorer(static_cast<t_object*>(object_new(sym::box, sym::explorer))) : nullptr;
}

Explorer* as_explorer(const t_object* x)
{
    return is_object(x) && object_class(x) == kiv::class_of<Explorer> ? static_cast<Explorer*>(const_cast<t_object*>(x))
                                                                      : nullptr;
}

// There is one, which outlives every window.
void show_floating_explorer(t_object* view, double x, double y)
{
    auto*& explorer = sym::explorer_binding->thing;
    if (!is_object(explorer))
        explorer = new_explorer();
    if (auto* shown = as_explorer(explorer)) {
        shown->set_target(view, x, y);
        shown->show(false);
    }
}

void Explorer::set_up()
{
    kiv::Class<Explorer> c("explorer");
    c.raw<&Explorer::notify>("notify")
        .raw<&Explorer::show>("show")
        .raw<&Explorer::set_target>("settarget")
        .on<&Explorer::remember_place>(to_view_owner::patcherview_invis)
        .on<&Explorer::follow_link>(to_markup_listener::linkaction, "linkaction")
        .attribute<&Explorer::m_owner_view>("ownerpatcherview", ATTR_FLAG_USER_NOSET);
    add_explorer_commands(c);
}

void explorer_initclass()
{
    static constexpr KivMessage messages[] = {
        on_main_thread<objdata_addobjecttocategory>("addobjecttocategory"),
        on_main_thread<objdata_setcategorybadge>("setbadgeforcategory"),
    };
    kiv_addmessages(messages);
    define_explorer_preferences();
    Explorer::set_up();
}
