// Loads pages, and reports each load once, when WebKit has come to rest: as LOADED, after its title, or as FAILED. A jump to an
// anchor is a load. One that a newer load has replaced is not reported.
#pragma once

#include <webkit2/webkit2.h>

#include <cstdint>
#include <string>

#include "signals.h"

class Loading {
public:
    explicit Loading(WebKitWebView* view);

    void navigate(const std::string& address);
    void reload();
    void fail(int32_t status);                                          // the load under way; the first status counts
    void show_scrollbars(bool flag) { m_wants_scrollbars = flag; }      // from the next page on

private:
    void load_changed(WebKitLoadEvent event);
    gboolean load_failed(WebKitLoadEvent, char*, GError* error);
    void note_refusal();
    void fail_if_abandoned();
    void process_ended(WebKitWebProcessTerminationReason reason);
    void run_script(const std::string& script);
    void expect_start();
    void replace_stuck_page();
    void apply_scrollbars();

    void state_changed(GParamSpec*);
    void check_outcome();
    void ask_for_title();
    void report_page();
    void title_changed(GParamSpec*);
    void report_title(const char* title);

    WebKitWebView* m_view;
    std::string m_asked;         // the address of the last navigate() or reload()
    std::string m_begun;         // the address of the load that began last
    std::string m_shown;         // the address last reported
    std::string m_replaced;      // the one before an empty page that nobody asked for
    std::string m_title;         // as reported since then, or since the page began
    int32_t m_failure = 0;
    bool m_has_document = false;
    bool m_is_awaited = false;         // KivRT has asked for a page and has had no report since
    bool m_is_on_its_way = false;      // the page asked for; it has neither come nor failed
    bool m_owes_report = false;        // also when the address is still the same
    bool m_wants_scrollbars = false;
    bool m_has_scrollbars = true;
    Timeout m_check, m_title_wait, m_start_wait, m_successor_wait;
};
