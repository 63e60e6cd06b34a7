#include "policy.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <utility>

#include "channel.h"
#include "loading.h"
#include "signals.h"

static std::string real_path(std::string_view name)
{
    std::error_code error;
    return std::filesystem::canonical(name, error).string();      // empty when there is no such file
}

static std::string folder_of(const std::string& file) { return file.substr(0, file.rfind('/')); }

static std::string address_of(WebKitNavigationAction* action)
{
    return webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
}

Policy::Policy(WebKitWebView* view, Loading& loading)
    : m_view(view)
    , m_loading(loading)
{
    connect<&Policy::decide>(view, "decide-policy", this);
    connect<&Policy::open_in_same_view>(view, "create", this);
    connect<&Policy::load_changed>(view, "load-changed", this);
    connect<&Policy::note_input>(view, "event", this);
}

// ---- trust ----------------------------------------------------------------------------------------------------------------

void Policy::set_trusted_folders(std::string_view names)
{
    auto next_name = [&] {
        auto name = names.substr(0, names.find('\0'));
        names.remove_prefix(std::min(name.size() + 1, names.size()));
        return name;
    };
    m_results_folder = real_path(next_name());
    m_folders.clear();
    while (!names.empty()) {
        auto name = next_name();
        if (auto folder = real_path(name); !folder.empty())
            m_folders.push_back(folder + (name.ends_with('/') ? "/" : ""));
    }
}

// The documentation's pages read search results from the file that their address names, and one click on a result opens it.
bool Policy::names_only_own_results(const std::string& page, std::string_view query) const
{
    auto decoded = [](std::string text) {
        std::ranges::replace(text, '+', ' ');
        g_autofree char* plain = g_uri_unescape_string(text.c_str(), nullptr);
        return plain ? std::optional<std::string>(plain) : std::nullopt;
    };
    for (size_t end; !query.empty(); query.remove_prefix(std::min(end + 1, query.size()))) {
        end = std::min(query.find('&'), query.size());
        size_t name_end = std::min(query.find('='), end);
        auto name = decoded(std::string(query.substr(0, name_end)));
        if (name && *name != "search_results")
            continue;
        auto file = name && name_end < end ? decoded(std::string(query.substr(name_end + 1, end - name_end - 1))) : std::nullopt;
        if (!file || file->find("//") != file->npos)
            return false;
        auto results = real_path((std::filesystem::path(page).parent_path() / *file).lexically_normal().native());
        if (results.empty() || folder_of(results) != m_results_folder)
            return false;
    }
    return true;
}

bool Policy::is_trusted_file(const char* address) const
{
    std::string whole = address ? address : "";
    if (!whole.starts_with("file:///"))
        return false;
    whole.resize(std::min(whole.find('#'), whole.size()));
    size_t name_end = std::min(whole.find('?'), whole.size());
    g_autofree char* name = g_filename_from_uri(whole.substr(0, name_end).c_str(), nullptr, nullptr);
    auto file = name ? real_path(name) : "";
    auto holds_file = [&](auto& folder) { return folder.ends_with('/') ? file.starts_with(folder) : folder_of(file) == folder; };
    return !file.empty() && std::ranges::any_of(m_folders, holds_file)
        && names_only_own_results(name, std::string_view(whole).substr(std::min(name_end + 1, whole.size())));
}

// WebKit reads this setting when it makes a document. Without it an XML file can't load its XSLT sheet.
void Policy::allow_file_access(bool is_allowed)
{
    webkit_settings_set_allow_file_access_from_file_urls(webkit_web_view_get_settings(m_view), is_allowed);
}

void Policy::load_changed(WebKitLoadEvent event)
{
    if (event == WEBKIT_LOAD_COMMITTED) {
        m_is_trusted = m_next_is_trusted;
        m_shows_file = g_str_has_prefix(webkit_web_view_get_uri(m_view), "file:");
        m_has_unused_click = false;
        send_event(web::Kind::NEW_PAGE);
    }
    if (event == WEBKIT_LOAD_STARTED || event == WEBKIT_LOAD_COMMITTED)
        m_next_is_trusted = false;
    if (event == WEBKIT_LOAD_STARTED || !m_is_trusted)
        allow_file_access(false);
}

// ---- decisions ------------------------------------------------------------------------------------------------------------

void Policy::follow_link(const std::string& address) { send_event(web::Kind::LINK, m_is_trusted ? web::TRUSTED : 0, address); }

gboolean Policy::note_input(GdkEvent* event)
{
    m_has_unused_click |= event->type == GDK_BUTTON_PRESS || event->type == GDK_KEY_PRESS || event->type == GDK_TOUCH_BEGIN;
    return false;
}

gboolean Policy::decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type)
{
    bool is_allowed = false;
    if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) {
        is_allowed = allows_response(WEBKIT_RESPONSE_POLICY_DECISION(decision));
    } else {
        auto* action = webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
        if (type == WEBKIT_POLICY_DECISION_TYPE_NEW_WINDOW_ACTION)
            open_in_same_view(action);
        else
            is_allowed = allows_navigation(action);
    }
    if (is_allowed)
        webkit_policy_decision_use(decision);
    else
        webkit_policy_decision_ignore(decision);
    return true;
}

bool Policy::allows_navigation(WebKitNavigationAction* action)
{
    auto address = address_of(action);
    if (!web::is_message_link(address))
        return true;
    // A redirection is a server's wish, and comes before any response that would end the trust in the page shown.
    bool is_trusted = m_is_trusted && !webkit_navigation_action_is_redirect(action);
    // WebKit lets a script follow any number of links on one click.
    bool is_clicked = address.starts_with(web::kiv_scheme) && webkit_navigation_action_is_user_gesture(action)
        && std::exchange(m_has_unused_click, false);
    send_event(web::Kind::LINK, (is_trusted ? web::TRUSTED : 0) | (is_clicked ? web::CLICKED : 0), address);
    return false;
}

// Only a response says whether it is for the page or for a frame in it, so trust is settled here and not at the request.
bool Policy::allows_response(WebKitResponsePolicyDecision* decision)
{
    constexpr unsigned first_error_status = 400;
    auto* response = webkit_response_policy_decision_get_response(decision);
    bool is_trusted = is_trusted_file(webkit_uri_response_get_uri(response));
    bool can_be_shown = webkit_response_policy_decision_is_mime_type_supported(decision);
    if (!webkit_response_policy_decision_is_main_frame_main_resource(decision)) {
        if (!is_trusted) {
            m_is_trusted = false;
            allow_file_access(false);
        }
        return can_be_shown;
    }
    if (unsigned status = webkit_uri_response_get_status_code(response); status >= first_error_status) {
        m_loading.fail(int32_t(status));
        return false;
    }
    m_next_is_trusted = is_trusted && can_be_shown;
    allow_file_access(m_next_is_trusted);
    return can_be_shown;
}

// WebKit takes this load for ours and not for the page's, so it would also run a script or show a file for a served page.
GtkWidget* Policy::open_in_same_view(WebKitNavigationAction* action)
{
    auto address = address_of(action);
    bool is_from_file_to_file = address.starts_with("file:") && m_shows_file;
    if (allows_navigation(action) && (is_from_file_to_file || address.starts_with("http:") || address.starts_with("https:")))
        webkit_web_view_load_uri(m_view, address.c_str());
    return nullptr;
}
