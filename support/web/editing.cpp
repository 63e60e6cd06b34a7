#include "editing.h"

#include <functional>
#include <utility>

#include "channel.h"
#include "signals.h"

namespace {

bool yields_input = false;

int32_t possible_commands(WebKitEditorState* state)
{
    return (webkit_editor_state_is_cut_available(state) ? web::CUT : 0)
        | (webkit_editor_state_is_copy_available(state) ? web::COPY : 0)
        | (webkit_editor_state_is_paste_available(state) ? web::PASTE : 0) | web::SELECT_ALL;
}

void report_edit_states(WebKitEditorState* state)
{
    static int32_t reported = 0;
    if (int32_t possible = possible_commands(state); std::exchange(reported, possible) != possible)
        send_event(web::Kind::EDIT_STATES, possible);
}

gboolean report_key(GtkWidget*, GdkEventKey* event)
{
    if (!event->is_modifier)
        send_event(web::Kind::KEY,
            (event->hardware_keycode & web::KEY_CODE) | event->group * web::KEY_GROUP
                | (event->state & GDK_SHIFT_MASK ? web::SHIFT : 0) | (event->state & GDK_CONTROL_MASK ? web::CONTROL : 0)
                | (event->state & GDK_MOD1_MASK ? web::ALT : 0));
    return true;
}

// ---- context menus --------------------------------------------------------------------------------------------------------

void add_item(WebKitContextMenu* menu, const char* label, bool is_enabled, std::function<void()> work)
{
    using Work = std::function<void()>;
    static int count = 0;
    g_autoptr(GSimpleAction) action = g_simple_action_new(("item" + std::to_string(++count)).c_str(), nullptr);
    g_simple_action_set_enabled(action, is_enabled);
    auto run = +[](GSimpleAction*, GVariant*, Work* chosen) { (*chosen)(); };
    auto release = [](void* chosen, GClosure*) { delete static_cast<Work*>(chosen); };
    g_signal_connect_data(action, "activate", G_CALLBACK(run), new Work(std::move(work)), release, G_CONNECT_DEFAULT);
    webkit_context_menu_append(menu, webkit_context_menu_item_new_from_gaction(G_ACTION(action), label, nullptr));
}

void show_print_dialog(WebKitWebView* view)
{
    g_autoptr(WebKitPrintOperation) operation = webkit_print_operation_new(view);
    webkit_print_operation_run_dialog(operation, nullptr);
}

void fill_menu_for_text(WebKitWebView* view, WebKitContextMenu* menu)
{
    int32_t possible = possible_commands(webkit_web_view_get_editor_state(view));
    for (auto item : { std::pair("Cu_t", web::CUT), { "_Copy", web::COPY }, { "_Paste", web::PASTE } })
        add_item(menu, item.first, possible & item.second, [=] { run_edit_command(view, item.second); });
}

void fill_menu_for_page(WebKitWebView* view, WebKitContextMenu* menu, const char* link)
{
    add_item(menu, "_Copy Link Location", link != nullptr, [address = std::string(link ? link : "")] {
        gtk_clipboard_set_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), address.c_str(), -1);
    });
    add_item(menu, "_Refresh Page", true, [=] { webkit_web_view_reload_bypass_cache(view); });
    webkit_context_menu_append(menu, webkit_context_menu_item_new_separator());
    for (auto* label : { "Print Pre_view", "_Print Page" })
        add_item(menu, label, true, [=] { show_print_dialog(view); });
}

gboolean fill_menu(WebKitWebView* view, WebKitContextMenu* menu, GdkEvent*, WebKitHitTestResult* hit)
{
    webkit_context_menu_remove_all(menu);
    const char* link = webkit_hit_test_result_get_link_uri(hit);
    if (webkit_hit_test_result_context_is_editable(hit) || (!link && webkit_hit_test_result_context_is_selection(hit)))
        fill_menu_for_text(view, menu);
    else
        fill_menu_for_page(view, menu, link);
    return false;      // WebKit shows the menu
}

}

void set_up_editing(WebKitWebView* view)
{
    auto* state = webkit_web_view_get_editor_state(view);
    connect(state, "changed", report_edit_states);
    report_edit_states(state);
    connect(view, "context-menu", fill_menu);
    connect(view, "key-press-event",
        [](GtkWidget* page, GdkEventKey* event) -> gboolean { return yields_input && report_key(page, event); });
    connect(view, "button-press-event", [](GtkWidget*) -> gboolean {
        send_event(web::Kind::PRESS);
        return yields_input;
    });
    g_signal_connect_after(view, "key-press-event", G_CALLBACK(report_key), nullptr);
}

void yield_input(bool flag) { yields_input = flag; }

void run_edit_command(WebKitWebView* view, int32_t command)
{
    webkit_web_view_execute_editing_command(view,
        command == web::CUT         ? WEBKIT_EDITING_COMMAND_CUT
            : command == web::COPY  ? WEBKIT_EDITING_COMMAND_COPY
            : command == web::PASTE ? WEBKIT_EDITING_COMMAND_PASTE
                                    : WEBKIT_EDITING_COMMAND_SELECT_ALL);
}

// Each search goes on from the selection, which is what the last one found. No text ends it.
void find_text(WebKitWebView* view, const std::string& text, bool is_forward)
{
    auto* controller = webkit_web_view_get_find_controller(view);
    if (text.empty())
        return webkit_find_controller_search_finish(controller);
    webkit_find_controller_search(controller, text.c_str(),
        WEBKIT_FIND_OPTIONS_CASE_INSENSITIVE | WEBKIT_FIND_OPTIONS_WRAP_AROUND | (is_forward ? 0 : WEBKIT_FIND_OPTIONS_BACKWARDS),
        G_MAXUINT);
}
