#include "loading.h"

#include <utility>

#include "channel.h"

static constexpr std::string_view empty_page = "about:blank";

static std::string current_address(WebKitWebView* view)
{
    const char* address = webkit_web_view_get_uri(view);
    return address ? address : "";
}

Loading::Loading(WebKitWebView* view)
    : m_view(view)
{
    connect<&Loading::load_changed>(view, "load-changed", this);
    connect<&Loading::load_failed>(view, "load-failed", this);
    connect<&Loading::process_ended>(view, "web-process-terminated", this);
    connect<&Loading::state_changed>(view, "notify::is-loading", this);
    connect<&Loading::state_changed>(view, "notify::uri", this);
    connect<&Loading::title_changed>(view, "notify::title", this);
}

// A "%" that begins no code stays.
static std::string percent_decoded(const std::string& text)
{
    std::string decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        bool is_code = text[i] == '%' && i + 2 < text.size() && g_ascii_isxdigit(text[i + 1]) && g_ascii_isxdigit(text[i + 2]);
        decoded += is_code ? char(g_ascii_xdigit_value(text[i + 1]) * 16 + g_ascii_xdigit_value(text[i + 2])) : text[i];
        i += is_code ? 2 : 0;
    }
    return decoded;
}

// ---- beginning ------------------------------------------------------------------------------------------------------------

void Loading::navigate(const std::string& address)
{
    constexpr std::string_view script_scheme = "javascript:";
    m_is_awaited = true;
    m_successor_wait.stop();
    m_failure = 0;
    m_replaced.clear();
    m_title.clear();
    m_title_wait.stop();
    if (g_ascii_strncasecmp(address.c_str(), script_scheme.data(), script_scheme.size()) == 0) {
        run_script(percent_decoded(address.substr(script_scheme.size())));
    } else {
        m_asked = address;
        m_is_on_its_way = true;
        webkit_web_view_load_uri(m_view, address.c_str());
        m_owes_report |= m_has_document && current_address(m_view) == m_shown && m_shown.find('#') != m_shown.npos;
        expect_start();
    }
    state_changed(nullptr);
}

// In the page shown. WebKit's process crashes when several scripts are loaded as addresses, one soon after the other.
void Loading::run_script(const std::string& script)
{
    g_autofree char* text = g_utf8_make_valid(script.data(), gssize(script.size()));
    webkit_web_view_evaluate_javascript(m_view, text, -1, nullptr, nullptr, nullptr, nullptr, nullptr);
    m_owes_report |= m_has_document;
}

// A page that was asked for and has not come yet is meant, and not the one that it replaces.
void Loading::reload()
{
    if (m_has_document && !m_is_on_its_way) {
        m_asked = current_address(m_view);
        webkit_web_view_reload_bypass_cache(m_view);
        expect_start();
    } else if (!m_asked.empty()) {
        navigate(std::string(m_asked));
    }
}

// A page that loops for ever, or cancels every load with one of its own, never lets the next one begin.
void Loading::expect_start()
{
    constexpr unsigned longest_wait = 3000;
    if (m_has_document && !m_start_wait.is_running())
        m_start_wait.start<&Loading::replace_stuck_page>(longest_wait, this);
}

void Loading::replace_stuck_page()
{
    webkit_web_view_terminate_web_process(m_view);
    m_has_document = false;
    navigate(std::string(m_asked));
}

void Loading::apply_scrollbars()
{
    if (std::exchange(m_has_scrollbars, m_wants_scrollbars) == m_wants_scrollbars)
        return;
    auto* content = webkit_web_view_get_user_content_manager(m_view);
    webkit_user_content_manager_remove_all_style_sheets(content);
    if (m_has_scrollbars)
        return;
    auto* sheet = webkit_user_style_sheet_new("html { overflow: hidden !important }", WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
        WEBKIT_USER_STYLE_LEVEL_USER, nullptr, nullptr);
    webkit_user_content_manager_add_style_sheet(content, sheet);
    webkit_user_style_sheet_unref(sheet);
}

// ---- on the way -----------------------------------------------------------------------------------------------------------

void Loading::load_changed(WebKitLoadEvent event)
{
    if (event == WEBKIT_LOAD_STARTED) {
        m_begun = current_address(m_view);
        m_failure = 0;
        m_start_wait.stop();
        m_successor_wait.stop();
        m_title_wait.stop();
        apply_scrollbars();
    } else if (event == WEBKIT_LOAD_COMMITTED) {
        m_has_document = true;
        m_is_on_its_way = false;
        m_owes_report = true;
        m_title.clear();
        if (current_address(m_view) == empty_page && m_begun != empty_page)
            note_refusal();
    }
    state_changed(nullptr);
}

// WebKit refuses the ports of some services, such as mail. It says nothing then, but replaces the page shown by an empty one. So the
// page is loaded again when the failure has been reported.
void Loading::note_refusal()
{
    m_failure = web::general_failure;
    m_has_document = false;
    if (m_shown != empty_page)
        m_replaced = m_shown;
}

void Loading::fail(int32_t status)
{
    if (m_failure == 0)
        m_failure = status;
    state_changed(nullptr);
}

gboolean Loading::load_failed(WebKitLoadEvent, char*, GError* error)
{
    constexpr unsigned longest_wait = 3000;
    if (g_error_matches(error, WEBKIT_NETWORK_ERROR, WEBKIT_NETWORK_ERROR_CANCELLED))
        m_successor_wait.start<&Loading::fail_if_abandoned>(longest_wait, this);
    else if (!g_error_matches(error, WEBKIT_PLUGIN_ERROR, WEBKIT_PLUGIN_ERROR_WILL_HANDLE_LOAD))      // a sound or a film
        fail(web::general_failure);
    return true;      // WebKit shows no error page
}

// WebKit also cancels a load that no newer one follows: when the page shown stops it, or a server redirects it to a file.
void Loading::fail_if_abandoned()
{
    if (m_is_awaited && !m_owes_report && !webkit_web_view_is_loading(m_view))
        fail(web::general_failure);
}

void Loading::process_ended(WebKitWebProcessTerminationReason reason)
{
    if (reason != WEBKIT_WEB_PROCESS_TERMINATED_BY_API)
        send_event(web::Kind::CRASHED);
}

// ---- the outcome ----------------------------------------------------------------------------------------------------------

// WebKit sends several signals for one change, so the outcome is read when all have come.
void Loading::state_changed(GParamSpec*)
{
    if (!m_check.is_running())
        m_check.start<&Loading::check_outcome>(0, this);
}

void Loading::check_outcome()
{
    if (webkit_web_view_is_loading(m_view) || m_title_wait.is_running())
        return;
    auto address = current_address(m_view);
    if (m_failure != 0) {
        m_start_wait.stop();
        m_owes_report = m_is_awaited = m_is_on_its_way = false;
        m_shown = address;
        send_event(web::Kind::FAILED, std::exchange(m_failure, 0));
        if (auto replaced = std::exchange(m_replaced, {}); !replaced.empty())
            navigate(replaced);
    } else if (m_has_document && (m_owes_report || address != m_shown)) {
        m_start_wait.stop();
        report_title(webkit_web_view_get_title(m_view));
        if (m_title.empty())
            ask_for_title();
        else
            report_page();
    }
}

// WebKit often learns the title only after the load, and never learns that there is none. A page that is busy doesn't answer.
void Loading::ask_for_title()
{
    constexpr unsigned longest_wait = 3000;
    m_title_wait.start<&Loading::report_page>(longest_wait, this);
    auto take_answer = [](GObject*, GAsyncResult* result, void* data) {
        auto* loading = static_cast<Loading*>(data);
        g_autoptr(JSCValue) value = webkit_web_view_evaluate_javascript_finish(loading->m_view, result, nullptr);
        if (!loading->m_title_wait.is_running())
            return;
        g_autofree char* title = value && jsc_value_is_string(value) ? jsc_value_to_string(value) : nullptr;
        loading->report_title(title);
        loading->report_page();
    };
    webkit_web_view_evaluate_javascript(
        m_view, "document.title.slice(0, 1000)", -1, "kivrt", nullptr, nullptr, take_answer, this);
}

void Loading::report_page()
{
    m_title_wait.stop();
    if (webkit_web_view_is_loading(m_view))
        return;
    m_owes_report = m_is_awaited = m_is_on_its_way = false;
    m_shown = current_address(m_view);
    send_event(web::Kind::LOADED, !m_title.empty(), m_shown);
}

void Loading::title_changed(GParamSpec*)
{
    report_title(webkit_web_view_get_title(m_view));
    if (m_title_wait.is_running() && !m_title.empty())
        report_page();
}

void Loading::report_title(const char* title)
{
    if (title && *title && std::exchange(m_title, title) != title)
        send_event(web::Kind::TITLE, 0, title);
}
