// The documentation window: a browser in a locked patcher, with a toolbar and, unless the pages bring their own, a search field.
// Pages share one window unless a new one is asked for. Each style of window remembers its place.
#include <kiv/convenience.h>
#include <kiv/font.h>
#include <kiv/loader.h>
#include <kiv/patcherview.h>
#include <kiv/popupmenu.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/screen.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "app/menus/command_table.h"
#include "app/services/tool_patcher.h"
#include "core/atoms/known_symbols.h"
#include "core/attributes/access.h"
#include "core/messages/working_for.h"
#include "dataview/model/dataview.h"
#include "dataview/windows/window_boxes.h"
#include "docs/reference/page_address.h"
#include "docs/reference/page_folders.h"
#include "docs/reference/reference.h"
#include "docs/reference/search_page.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/view/frame.h"
#include "patcherview/view/search.h"
#include "patcherview/view/to_web_box.h"
#include "patcherview/view/view.h"
#include "ui/widgets/find_bar.h"
#include "ui/widgets/to_find_target.h"

namespace {

constexpr const char* online_documentation = "https://vandrel.example/docs/kiv6";
constexpr double search_height = 24;

// ---- styles -----------------------------------------------------------------------------------------------------------------

struct t_docstyle {
    std::string_view name;
    const char* preference;
    const char* label;
    double rect[4];
};

t_docstyle styles[] = {
    { "document", "docwindow_docrect", "Document Window Location", { 100, 100, 800, 600 } },
    { "toc", "docwindow_tocrect", "TOC Window Location", { 100, 100, 800, 600 } },
    { "tutorial", "docwindow_tutrect", "Tutorials Window Location", { 600, 100, 800, 600 } },
    { "reference", "docwindow_refrect", "Reference Window Location", { 500, 100, 800, 600 } },
    { "search", "docwindow_searchrect", "Search Window Location", { 100, 100, 800, 600 } },
};
t_docstyle &document_style = styles[0], &search_style = styles[4];

t_docstyle& style_named(t_symbol* name, t_docstyle& for_unknown)
{
    if (!name || name == sym::empty)
        return document_style;
    auto* found = std::ranges::find(styles, name->name, &t_docstyle::name);
    return found == std::end(styles) ? for_unknown : *found;
}

template<size_t Index> void define_place_preference()
{
    auto get = [](int32_t* argc, t_atom** argv) { return kiv::accessor::answer(styles[Index].rect, argc, argv); };
    auto set = [](int32_t argc, t_atom* argv) {
        if (argc < 4 || !(atom_getfloat(&argv[2]) > 0 && atom_getfloat(&argv[3]) > 0))
            return -1;
        std::transform(argv, argv + 4, styles[Index].rect, atom_as<double>);
        return 0;
    };
    preferences_define(styles[Index].preference, "atom", styles[Index].label, "rect", "", 0, get, set, PREFERENCE_INVISIBLE);
    if constexpr (Index + 1 < std::size(styles))
        define_place_preference<Index + 1>();
}

// ---- the window -------------------------------------------------------------------------------------------------------------

class t_docwindow : public kiv::Object {
public:
    static t_docwindow* create(t_symbol* page, t_symbol* style, int32_t is_separate);
    static void set_up();
    void closed();

    std::string_view url() const { return browser ? name_of(object_attr_getsym(browser, sym::url)) : ""; }
    t_object* view() const { return m_window.view(); }
    bool browser_answers(const to_web_box::Question& question) const;
    void choose_related_page() const;
    void open_patcher() const;
    void open_online_page() const;

    t_jbox* browser = nullptr;

private:
    void build(t_symbol* address, t_symbol* style);
    void show(t_symbol* address, t_symbol* style);
    void notify(t_symbol*, t_symbol* message, void* sender, void* data);
    void search(t_symbol* text);
    void lay_out();
    void remember_place();

    static inline t_docwindow* shared = nullptr;

    ToolPatcher m_window { this };
    t_jbox* m_search_field = nullptr;
    t_symbol* m_style = nullptr;
};

t_docwindow* t_docwindow::create(t_symbol* page, t_symbol* style, int32_t is_separate)
{
    auto* address = address_of_page(name_of(page));
    if (!address) {
        error("docwindow: can't find the page %s", name_of(page));
        return nullptr;
    }
    auto* x = is_separate ? nullptr : shared;
    if (x) {
        x->show(address, style);
    } else {
        x = kiv::make<t_docwindow>();
        x->build(address, style);
    }
    if (!is_separate)
        shared = x;
    x->m_window.show();
    x->lay_out();
    return x;
}

void t_docwindow::build(t_symbol* address, t_symbol* style)
{
    auto& rect = style_named(style, document_style).rect;
    bool has_search_field = !object_attr_getlong(sym::kiv->thing, sym::usedynamicdocs);
    double top = has_search_field ? search_height : 0;
    m_style = style;
    m_window.open(make_tool_patcher(rect, "Documentation", sym::docwindow));
    browser = add_window_box(m_window, "@kivclass jweb @scrollbars 1 @patcher_title 1 @enablefind 1",
        { 0, top, rect[2], rect[3] - top }, { { sym::url, address }, { sym::patcher_title_prefix, gensym_tr("Documentation") } });
    if (has_search_field) {
        m_search_field = add_window_box(m_window, "@kivclass searchentry @fontsize 11.6 @output_on_keypress 0 @repetitious 1",
            { 1, 1, rect[2] - 2, 22 },
            { { sym::emptytext, gensym_tr("Search Documentation") }, { sym::fontname, system_fontname() } });
        object_attach_byptr_register(this, m_search_field, sym::box);
    }
}

void t_docwindow::show(t_symbol* address, t_symbol* style)
{
    remember_place();
    m_style = style;
    object_method(browser, sym::read, address);
}

void t_docwindow::closed()
{
    remember_place();
    if (shared == this)
        shared = nullptr;
    browser = m_search_field = nullptr;
    m_window.close();
}

void t_docwindow::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    auto* attribute = changed_attribute(message, data);
    if (m_window.was_freed(message, sender)) {
        object_free(this);
    } else if (sender == view() && (attribute == sym::rect || attribute == sym::visiblecanvasrect)) {
        remember_place();      // the preferences may be written while the window is still open
        lay_out();
    } else if (message == sym::searchtext && sender == m_search_field) {
        search(static_cast<t_symbol*>(data));
    }
}

void t_docwindow::search(t_symbol* text)
{
    if (auto* address = *name_of(text) ? address_of_file(write_search_page(text->name)) : nullptr)
        object_attr_setsym(browser, sym::url, address);
}

void t_docwindow::lay_out()
{
    if (!view())
        return;
    t_rect all = as_view(view())->canvas->visibleArea();
    double top = m_search_field ? search_height : 0;
    place_window_box(browser, view(), { 0, top, all.width, all.height - top });
    place_window_box(m_search_field, view(), { 0, 0, all.width, search_height });
}

void t_docwindow::remember_place()
{
    auto* shown = as_view(view());
    if (!shown)
        return;
    auto& rect = style_named(m_style, search_style).rect;
    object_attr_getdouble_array(shown, sym::rect, 4, rect);
    if (shown->frame && shown->frame->isFindBarVisible()) {      // the next window begins without the bar
        rect[1] -= FindComponent::height;
        rect[3] += FindComponent::height;
    }
}

// ---- commands ---------------------------------------------------------------------------------------------------------------

bool t_docwindow::browser_answers(const to_web_box::Question& question) const
{
    char answer = 0;
    question(browser, &answer);
    return answer != 0;
}

void send_to_kiv(t_symbol* message, const std::string& text)
{
    t_atom word = as_atom(gensym(text.c_str()));
    object_method_typed(sym::kiv->thing, message, 1, &word, nullptr);
}

void t_docwindow::choose_related_page() const
{
    auto* folder = folder_of_page(url());
    if (!folder)
        return;
    auto* menu = jpopupmenu_create();
    auto* font = jfont_create(system_fontname()->name, 0, 0, 11.5);
    jpopupmenu_setfont(menu, font);
    int32_t id = 0, x = 0, y = 0;
    for (auto& page : folder->pages)
        jpopupmenu_additem(menu, ++id, page.title ? page.title->name : page.name.c_str(), nullptr, 0, 0, nullptr);
    jmouse_getposition_global(&x, &y);
    int32_t chosen = jpopupmenu_popup(menu, x, y, 0);
    jfont_destroy(font);
    jpopupmenu_destroy(menu);
    if (chosen > 0)
        send_to_kiv(sym::showdoc, folder->pages[size_t(chosen - 1)].name + std::string(folder->suffix));
}

void t_docwindow::open_patcher() const
{
    t_atom arguments[10];
    auto count = int32_t(crosshatch(arguments) - arguments);
    WorkingFor page(browser);
    nameload_unique(patcher_of_page(url()).c_str(), count, arguments, 1, 1);
}

void t_docwindow::open_online_page() const
{
    if (auto start = url().find("docs/dynamic"); start != url().npos)
        send_to_kiv(sym::launchbrowser, online_documentation + std::string(url().substr(url().find('/', start))));
}

using Window = t_docwindow;

// A command that is a message to the browser, which is asked whether it can be carried out. Users may send it, too.
struct BrowserMessage {
    const char *command, *message;
    const to_web_box::Question& question;
};
constexpr BrowserMessage browser_messages[] = {
    { "browser_fwd", "forward", to_web_box::canforward },
    { "browser_back", "back", to_web_box::canback },
    { "cut", "bcut", to_web_box::cancut },
    { "copy", "bcopy", to_web_box::cancopy },
    { "paste", "bpaste", to_web_box::canpaste },
    { "selectall", "selectall", to_web_box::canselectall },
};

template<size_t Index> constexpr Command<Window> for_browser {
    browser_messages[Index].command,
    [](Window& x) { object_method(x.browser, gensym(browser_messages[Index].message)); },
    [](Window& x) { return x.browser_answers(browser_messages[Index].question); },
};

// The find bar belongs to the view.
template<bool is_forward> constexpr Command<Window> for_find_bar {
    is_forward ? "findnext" : "findprev",
    [](Window& x) {
        auto& message = is_forward ? to_find_target::findnextclicked : to_find_target::findprevclicked;
        message(as_view(x.view())->search->target());
    },
    [](Window& x) { return x.view() && as_view(x.view())->search->can_step(); },
};

constexpr Command<Window> commands[] = {
    for_browser<0>,
    for_browser<1>,
    for_browser<2>,
    for_browser<3>,
    for_browser<4>,
    for_browser<5>,
    { "find", [](Window& x) { object_method_typed(x.view(), sym::rawfind, 0, nullptr, nullptr); },
        [](Window& x) { return x.view() != nullptr; } },
    for_find_bar<true>,
    for_find_bar<false>,
    { "browser_home", [](Window&) { object_method_typed(sym::kiv->thing, sym::docintro, 0, nullptr, nullptr); },
        [](Window& x) { return x.browser != nullptr; } },
    { "browser_related", [](Window& x) { x.choose_related_page(); },
        [](Window& x) { return folder_of_page(x.url()) != nullptr; } },
    { "browser_patch", [](Window& x) { x.open_patcher(); }, [](Window& x) { return !patcher_of_page(x.url()).empty(); } },
    { "browser_web", [](Window& x) { x.open_online_page(); }, [](Window& x) { return x.url().starts_with("file://"); } },
};

void t_docwindow::set_up()
{
    kiv::Class<Window> c("docwindow", sym::nobox);
    c.raw<&Window::notify>("notify").attribute<&Window::view>("view");
    add_commands<commands>(c);
}

}

void docwindow_initclass()
{
    t_docwindow::set_up();
    define_place_preference<0>();
}
