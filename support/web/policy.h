// Decides where a page may go and what it may do. A trusted page may read files and send to the kiv object. Trust belongs to
// the page that was committed last, if it is a file in one of the trusted folders, and ends when it loads a frame that isn't.
#pragma once

#include <webkit2/webkit2.h>

#include <string>
#include <string_view>
#include <vector>

class Loading;

class Policy {
public:
    Policy(WebKitWebView* view, Loading& loading);

    void set_trusted_folders(std::string_view names);      // as web::Kind::TRUST has them
    void follow_link(const std::string& address);          // a message link from KivRT, which counts as one of the page shown

private:
    bool is_trusted_file(const char* address) const;
    bool names_only_own_results(const std::string& page, std::string_view query) const;
    void allow_file_access(bool is_allowed);

    gboolean decide(WebKitPolicyDecision* decision, WebKitPolicyDecisionType type);
    bool allows_navigation(WebKitNavigationAction* action);
    bool allows_response(WebKitResponsePolicyDecision* decision);
    GtkWidget* open_in_same_view(WebKitNavigationAction* action);
    void load_changed(WebKitLoadEvent event);
    gboolean note_input(GdkEvent* event);

    WebKitWebView* m_view;
    Loading& m_loading;
    std::string m_results_folder;
    std::vector<std::string> m_folders;      // real paths, with "/" at the end of those whose subfolders are trusted
    bool m_shows_file = false;
    bool m_has_unused_click = false;
    bool m_is_trusted = false;
    bool m_next_is_trusted = false;      // the page whose response has come, until it is committed
};
