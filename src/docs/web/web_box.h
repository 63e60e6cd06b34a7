// The box "jweb": a live web page in a patcher. Every view shows the page in a component of its own, and the box runs each
// command on all of them. Messages may come on any thread; they are carried out on the main thread, in their order.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>
#include <kiv/clock.h>
#include <kiv/jdrag.h>
#include <kiv/uibox.h>

#include <optional>
#include <string>
#include <vector>

#include "docs/web/history.h"
#include "docs/web/protocol.h"

class MyWebComponent;
struct MessageLink;

class t_jweb : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_FIRSTIN | JBOX_NOOUTLINE | JBOX_GROWBOTH | JBOX_HILITE;

    static void set_up();
    void build(t_dictionary*) { m_out = outlet_new(this, nullptr); }
    void closed();

    // ---- for the components -----------------------------------------------------------------------------------------
    bool has_scrollbars() const { return m_scrollbars != 0; }
    void title_changed(const std::string& title);
    void page_loaded(const std::string& address, bool has_title);
    void page_failed(int32_t status);
    void report_failure_later() { m_report_failure.set(); }      // never inside the message that asked for the page
    void follow_link(MessageLink& link);

private:
    struct ViewedPage {
        juce::Component::SafePointer<MyWebComponent> component;      // the view owns it
        t_object* view;
        t_object* top_view = nullptr;      // the box is attached to it
        bool awaits_first_page = false;
    };
    struct Page {
        std::string address;      // as the browser takes it
        t_symbol* url = sym::empty;
        t_symbol* title = sym::empty;
    };

    // ---- navigating (web_box.cpp) -----------------------------------------------------------------------------------
    static void add_attributes(kiv::BoxClass<t_jweb>& c);
    void set_url(kiv::Atoms atoms);
    void navigate(t_symbol* name);
    void save(t_object* box, t_dictionary* d);
    void go_to(t_symbol* url, std::string address);
    void open_file(t_symbol* name);
    void open_chosen(const std::string& full_name);
    template<WebHistory::Direction direction> void step();
    template<WebHistory::Direction direction> void can_step(char* answer) { *answer = m_history.can_step(direction); }
    void reload();
    void report_failure() { page_failed(web::general_failure); }
    void send_history();
    WebHistory::Kept history() { return m_history.state(); }
    void set_history(const WebHistory::Kept& kept) { m_history.set_state(kept); }
    void write_history(t_symbol*, kiv::Atoms atoms);
    void show_title_in_window(t_symbol* title);
    bool take_files(t_object* view, t_pt, int32_t count, t_atom* atoms);
    bool accept_drag(t_jdrag* drag, t_object* view);
    void take_drag(t_jdrag* drag, int32_t index, t_object*, void*);

    // ---- views, editing and finding (web_box_views.cpp) -------------------------------------------------------------
    static void add_view_messages(kiv::BoxClass<t_jweb>& c);
    std::vector<MyWebComponent*> components() const;
    ViewedPage* page_in(t_object* view);
    void add_view(t_object* view);
    void remove_view(t_object* view);
    void show_in_view(t_object* view);
    void hide_in_view(t_object* view);
    void update_bounds(t_object* view);
    void watch_top_view(ViewedPage& page, t_object* top_view);
    void load_first_pages();
    void apply_scrollbars();
    void record_margins();
    void fit_to_view(t_object* view);
    int32_t notify(t_symbol* name, t_symbol* message, void* sender, void* data);
    void paint(t_object* view);

    MyWebComponent* edited_component() const;
    template<web::EditCommand command> void edit();
    template<web::EditCommand command> void can_edit(char* answer);
    void allow_find(int32_t* answer);
    void copy_find_text();
    template<bool is_forward> void find();
    void end_find();

    t_outlet* m_out = nullptr;
    std::vector<ViewedPage> m_pages;
    WebHistory m_history;
    std::string m_address;         // what "url" names, as the browser takes it
    std::string m_named_from;      // the readable address that the name began at which was given last; empty for a whole address
    t_symbol* m_title = sym::empty;
    Page m_loaded;      // the last page that loaded, to which a failure returns
    t_object* m_find_master = nullptr;
    std::string m_find_text;
    std::optional<t_pt> m_margins;      // to the right and below, kept by "autosize"; those of the first view that shows the box
    kiv::QueueElement m_report_failure { this, kiv::method<&t_jweb::report_failure> };
    kiv::QueueElement m_load_first_pages { this, kiv::method<&t_jweb::load_first_pages> };
    kiv::Clock m_first_page_clock { this,
        [](void* x) { static_cast<t_jweb*>(static_cast<t_object*>(x))->m_load_first_pages.set(); } };

    t_symbol* m_url = sym::empty;
    t_symbol* m_title_prefix = sym::empty;
    char m_autosize = 0;
    char m_scrollbars = 0;
    char m_titles_patcher = 0;
    char m_reports_resources = 0;      // only stored
    char m_enables_find = 0;
};
