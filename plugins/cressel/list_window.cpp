#include "list_window.h"

#include <kiv/convenience.h>
#include <kiv/patcherview.h>
#include <kiv/util.h>

#include <cstdio>
#include <utility>

#include "list_box.h"

static t_jpatcher* new_window_patcher(const Collection& collection)
{
    auto& r = collection.window_rect;
    auto* attributes = dictionary_sprintf(
        "@defrect %.6f %.6f %.6f %.6f @bgcolor 0.91328 0.91328 0.91328 1. @presentation 0", r.x, r.y, r.width, r.height);
    dictionary_appendsym(attributes, sym::title, gensym((std::string("Cressel~: ") + collection.name()->name).c_str()));
    auto* patcher = new_patcher(attributes);
    object_attr_setlong(patcher, sym::locked, 1);
    object_attr_setlong(patcher, sym::enablehscroll, 0);
    object_attr_setlong(patcher, sym::enablevscroll, 0);
    for (auto* words : { "constrain 300 200 2048 2048", "flags nomenu", "exec" })
        object_method_parse(patcher, sym::window, words, nullptr);
    return patcher;
}

ListWindow::ListWindow(Collection* collection)
    : m_collection(collection)
    , m_patcher(new_window_patcher(*collection))
{
    object_attach_byptr_register(this, m_patcher, sym::nobox);
    make_boxes();
    place_boxes();
    if (m_search_field)
        object_attach_byptr_register(this, m_search_field, sym::nobox);
    object_method(m_patcher, sym::vis);
    m_view = jpatcher_get_firstview(m_patcher);
    if (m_view) {
        object_attach_byptr_register(this, m_view, sym::nobox);
        object_attr_setobj(m_view, sym::owner, this);
    }
}

void ListWindow::closed()
{
    if (m_view) {
        patcherview_get_rect(m_view, &m_collection->window_rect);
        object_attr_setobj(m_view, sym::owner, nullptr);
    }
    clear_rows();
    for (void* heard : std::initializer_list<void*> { m_search_field, m_view, m_patcher })
        if (heard)
            object_detach_byptr(this, heard);
    object_free(std::exchange(m_patcher, nullptr));
}

// From the front to the back.
void ListWindow::make_boxes()
{
    auto make = [this](const char* attributes) { return static_cast<t_jbox*>(newobject_sprintf(m_patcher, "%s", attributes)); };
    constexpr const char* status = "@kivclass comment @textcolor 0.33 0.33 0.33 1. @fontname Arial @fontsize 12 @fontface 0";
    m_drop_area = make("@kivclass textbutton @text \"Drop a Folder / Soundfile\" @fontname Arial @fontsize 24 @fontface 1 "
                       "@ignoreclick 1 @textcolor 0. 0. 0. 0.33 @textovercolor 0. 0. 0. 0.33 @bgcolor 1. 1. 1. 0.75 "
                       "@bordercolor 0. 0. 0. 0. @textoncolor 0. 0. 0. 0. @bgoncolor 0. 0. 0. 0.");
    m_list = static_cast<ListBox*>(make("@kivclass cressel_data @fontname Arial @fontsize 12 @rowheight 18 @ignoreclick 1"));
    m_search_field = make("@kivclass searchentry @has_history_popup 0 @deboss 1 @indent 3 @emptytext Search...");
    m_memory_text = make(status);
    m_count_text = make(status);
    m_bar = make("@kivclass panel @grad1 0.615686 0.615686 0.615686 1. @grad2 0.784314 0.784314 0.784314 1. @mode 1 @rounded 0 "
                 "@angle 90");
    double place[] = { 4, 2, m_collection->window_rect.width - 180, 27 };
    object_attr_setdouble_array(m_count_text, sym::patching_rect, 4, place);
}

void ListWindow::place_boxes()
{
    t_rect window = m_collection->window_rect;
    if (m_view)
        patcherview_get_rect(m_view, &window);
    double w = window.width, h = window.height;
    const struct {
        t_jbox* box;
        double place[4];
    } layout[] = {
        { m_drop_area, { 0, 0, w, h - 27 } },
        { m_list, { 0, 25, w, h - 52 } },
        { m_search_field, { w - 184, 2, 180, 21 } },
        { m_bar, { 0, h - 27, w, 27 } },
        { m_memory_text, { 0, h - 23, w, 27 } },
    };
    for (auto& [box, place] : layout)
        if (box)
            object_attr_setdouble_array(box, sym::patching_rect, 4, place);
}

void ListWindow::bring_to_front() { object_method(m_patcher, sym::vis); }

void ListWindow::notify(t_symbol*, t_symbol* message, void* sender, void* data)
{
    if (message == sym::searchtext && sender == m_search_field) {
        object_method_sym(m_collection, message, static_cast<t_symbol*>(data), nullptr);
    } else if (message == sym::attr_modified && sender == m_view) {
        patcherview_get_rect(m_view, &m_collection->window_rect);
        if (object_method(data, sym::getname) == reinterpret_cast<t_word>(sym::rect))
            place_boxes();
    } else if (message == sym::free && sender == m_search_field) {
        m_search_field = nullptr;
    } else if (message == sym::free && sender == m_view) {
        m_view = nullptr;
    } else if (message == sym::free && sender == m_patcher) {
        m_patcher = nullptr;
        object_free(this);
    }
}

// ---- what it shows -----------------------------------------------------------------------------------------------------

void ListWindow::clear_rows()
{
    if (object_class(m_list))
        jdataview_clear(m_list->table());
}

void ListWindow::show_rows_from(size_t first)
{
    std::vector<void*> rows;
    auto& items = m_collection->items();
    for (size_t i = first; i < items.size(); ++i)
        if (!items[i]->is_hidden)
            rows.push_back(items[i]);
    if (m_list)
        jdataview_addrows(m_list->table(), int32_t(rows.size()), rows.data());
}

void ListWindow::show_all_rows()
{
    clear_rows();
    show_rows_from(0);
}

static void set_text(t_jbox* comment, const char* text)
{
    t_atom line { .type = ATOM_SYMBOL, .s = gensym(text) };
    if (comment)
        object_method_typed(comment, sym::set, *text ? 1 : 0, &line, nullptr);
}

// An empty collection shows only the place to drop files on.
void ListWindow::show_counts(int32_t shown, int32_t total)
{
    char text[64] = "";
    if (total > 0 && shown == total)
        std::snprintf(text, sizeof text, "%d Items", total);
    else if (total > 0)
        std::snprintf(text, sizeof text, "%d of %d items", shown, total);
    set_text(m_count_text, text);
    if (m_drop_area)
        jbox_set_hidden(m_drop_area, total > 0);
    if (m_search_field)
        jbox_set_ignoreclick(m_search_field, total == 0);
    if (m_list) {
        jbox_set_ignoreclick(m_list, total == 0);
        jdataview_redrawrow(m_list->table(), nullptr);
    }
}

void ListWindow::show_size(int64_t bytes)
{
    char text[64] = "";
    auto amount = double(bytes);
    if (bytes >= 1'000'000'000)
        std::snprintf(text, sizeof text, "Memory Usage: %.2f GB", amount / 1e9);
    else if (bytes >= 1'000'000)
        std::snprintf(text, sizeof text, "Memory Usage: %.1f MB", amount / 1e6);
    else if (bytes >= 1000)
        std::snprintf(text, sizeof text, "Memory Usage: %d KB", int32_t(amount / 1000 + 0.5));
    else if (bytes >= 0)
        std::snprintf(text, sizeof text, "Memory Usage: %d Bytes", int32_t(bytes));
    set_text(m_memory_text, text);
}

// ---- messages ----------------------------------------------------------------------------------------------------------

void ListWindow::take_counts(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.size() == 2)
        show_counts(atom_getlong(&atoms[0]), atom_getlong(&atoms[1]));
}

// Loading may end with this window closed, or its collection freed.
void ListWindow::take_files(t_object*, double, double, int32_t count, t_atom* files)
{
    auto* collection = m_collection;
    object_retain(collection);
    for (auto& file : kiv::Atoms(files, size_t(std::max(count, 0)))) {
        auto* name = atom_getsym(&file);
        if (name != sym::empty)
            object_method_sym(collection, path_isfolder(0, name->name) ? names->readfolder : sym::append, name, nullptr);
    }
    object_release(collection);
}

void ListWindow::get_list_box(t_object** box) { *box = m_list; }

int32_t ListWindow::update_command(t_symbol* command, int32_t* is_handled)
{
    *is_handled = 1;
    return object_commandenabled(this, command);
}

// A folder is read in one step, so the window has no display of progress.
static void ignore_progress(t_object*, double, double) { }
static void ignore_animation(t_object*, int32_t) { }

void ListWindow::set_up()
{
    kiv::Class<ListWindow>("cressel_win", sym::nobox)
        .raw<&ListWindow::notify>("notify")
        .raw<&ListWindow::get_list_box>("getviewer")
        .raw<&ListWindow::view>("getpatcherview")
        .raw<&ListWindow::update_command>("updatecommand")
        .on<&ListWindow::show_all_rows>("updatedataview")
        .on<&ListWindow::clear_rows>("cleardataview")
        .raw<&ListWindow::take_files>("dropfiles")
        .on<ignore_progress>("progress")
        .on<ignore_animation>("animate")
        .on<&ListWindow::show_size, int32_t>("size")
        .on<&ListWindow::take_counts>("update_items");
}
