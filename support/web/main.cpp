// The page program: it shows one web page with WebKitGTK, in a window that KivRT embeds in a patcher. KivRT starts one for each
// view of a jweb box, so that it needs no GTK itself and never waits for a page. src/docs/web/protocol.h lists what they exchange.
#include <fcntl.h>
#include <gtk/gtkx.h>
#include <unistd.h>
#include <webkit2/webkit2.h>

#include <cstdio>

#include "channel.h"
#include "editing.h"
#include "loading.h"
#include "policy.h"
#include "signals.h"
#include "system/os/process.h"

namespace {

// WebKit's sandbox aborts the program where it may not make namespaces, as in many containers.
bool can_use_sandbox()
{
    int status = -1;
    return g_spawn_command_line_sync("bwrap --unshare-all --ro-bind / / true", nullptr, nullptr, &status, nullptr) && status == 0;
}

// A page gets no dialog, download or permission.
void refuse_requests(WebKitWebView* view)
{
    connect(webkit_web_view_get_context(view), "download-started",
        [](WebKitWebContext*, WebKitDownload* download) { webkit_download_cancel(download); });
    connect(view, "script-dialog", [](WebKitWebView*, WebKitScriptDialog* dialog) -> gboolean {
        if (webkit_script_dialog_get_dialog_type(dialog) == WEBKIT_SCRIPT_DIALOG_BEFORE_UNLOAD_CONFIRM)
            webkit_script_dialog_confirm_set_confirmed(dialog, true);
        return true;
    });
    connect(view, "permission-request", [](WebKitWebView*, WebKitPermissionRequest* request) -> gboolean {
        webkit_permission_request_deny(request);
        return true;
    });
    connect(view, "authenticate", [](WebKitWebView*, WebKitAuthenticationRequest* request) -> gboolean {
        webkit_authentication_request_authenticate(request, nullptr);      // without a password, so that the server says 401
        return true;
    });
    connect(view, "run-file-chooser", [](WebKitWebView*, WebKitFileChooserRequest* request) -> gboolean {
        webkit_file_chooser_request_cancel(request);
        return true;
    });
    connect(view, "print", [](WebKitWebView*) -> gboolean { return true; });
}

WebKitWebView* make_view()
{
    auto* context = webkit_web_context_new_ephemeral();
    webkit_web_context_set_sandbox_enabled(context, can_use_sandbox());
    auto* view = WEBKIT_WEB_VIEW(webkit_web_view_new_with_context(context));
    auto* settings = webkit_web_view_get_settings(view);
    webkit_settings_set_enable_page_cache(settings, false);      // a page that comes from it has no response to be judged by
    webkit_settings_set_enable_fullscreen(settings, false);
    // With OpenGL a view that was embedded after WebKit's start could stay blank for good.
    webkit_settings_set_hardware_acceleration_policy(settings, WEBKIT_HARDWARE_ACCELERATION_POLICY_NEVER);
    refuse_requests(view);
    return view;
}

// The window is only as large as what can be seen of the box. The page keeps the box's whole size, and the window cuts it.
void place_page(GtkWidget* page, const std::string& place)
{
    int x, y, width, height, scale = gtk_widget_get_scale_factor(page);
    if (std::sscanf(place.c_str(), "%d %d %d %d", &x, &y, &width, &height) != 4)
        return;
    gtk_layout_move(GTK_LAYOUT(gtk_widget_get_parent(page)), page, x / scale, y / scale);
    gtk_widget_set_size_request(page, width / scale, height / scale);
}

void open_window(GtkWidget* page)
{
    auto* plug = gtk_plug_new(0);
    auto* layout = gtk_layout_new(nullptr, nullptr);
    gtk_layout_put(GTK_LAYOUT(layout), page, 0, 0);
    gtk_container_add(GTK_CONTAINER(plug), layout);
    connect(plug, "delete-event", [](GtkWidget*) -> gboolean { return true; });      // only the channel ends the program
    gtk_widget_show_all(plug);
    auto window = gtk_plug_get_id(GTK_PLUG(plug));
    gdk_display_sync(gdk_display_get_default());
    send_event(web::Kind::WINDOW, int32_t(window));
}

void obey(const web::Packet& command, WebKitWebView* view, Loading& loading, Policy& policy)
{
    switch (command.kind) {
    case web::Kind::TRUST: return policy.set_trusted_folders(command.text);
    case web::Kind::SCROLLBARS: return loading.show_scrollbars(command.value != 0);
    case web::Kind::PLACE: return place_page(GTK_WIDGET(view), command.text);
    case web::Kind::NAVIGATE:
        return web::is_message_link(command.text) ? policy.follow_link(command.text) : loading.navigate(command.text);
    case web::Kind::RELOAD: return loading.reload();
    case web::Kind::EDIT: return run_edit_command(view, command.value);
    case web::Kind::FIND: return find_text(view, command.text, command.value != 0);
    case web::Kind::YIELD_INPUT: return yield_input(command.value != 0);
    default: return;
    }
}

}

int main()
{
    if (fcntl(process_channel, F_SETFD, FD_CLOEXEC) != 0) {
        std::fputs("This program shows the pages of KivRT's jweb boxes, and only KivRT starts it.\n", stderr);
        return 2;
    }
    setpgid(0, 0);
    gdk_set_allowed_backends("x11");
    g_unsetenv("GDK_BACKEND");                // KivRT's windows are X windows on every desktop
    g_setenv("GDK_GL", "disable", true);      // no page is drawn with OpenGL, and starting it costs time and many threads
    if (!gtk_init_check(nullptr, nullptr))
        return 1;
    auto* view = make_view();
    Loading loading(view);
    Policy policy(view, loading);
    set_up_editing(view);
    open_window(GTK_WIDGET(view));
    // A script makes WebKit start its web process now, while KivRT has not yet named a page.
    webkit_web_view_evaluate_javascript(view, "", -1, nullptr, nullptr, nullptr, nullptr, nullptr);
    listen_to_commands([&](const web::Packet& command) { obey(command, view, loading, policy); });
    gtk_main();
}
