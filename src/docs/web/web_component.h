// The page of a jweb box in one view. It starts the page program when there is something to show, passes commands to it, and
// hands its events to the box. Any event may free the box, the view and this component. Main thread only.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <string>

#include "docs/web/protocol.h"

class PageProcess;
class PageWindow;
class t_jweb;

class MyWebComponent : public juce::Component, private juce::Timer {
public:
    explicit MyWebComponent(t_jweb* box);
    ~MyWebComponent() override;

    bool hasPage() const { return m_hasPage; }      // one was asked for, and the program that shows it has not ended

    void prepare();      // starts the program ahead of the first page
    void navigate(const std::string& address);
    void reload();
    void setScrollbars(bool flag);
    void find(const std::string& text, bool isForward);
    void runEditCommand(web::EditCommand command);
    bool canRunEditCommand(web::EditCommand command) const { return m_hasPage && (m_editStates & command); }

    void focusGained(FocusChangeType) override;
    void focusOfChildComponentChanged(FocusChangeType) override;

private:
    void send(web::Kind kind, int32_t value = 0, std::string text = {});
    void handleEvent(const web::Packet& event);
    void embed(unsigned long window);
    void passKeyToMenus(int32_t key);
    void timerCallback() override;
    void followLink(const web::Packet& event);
    void endProcess();

    t_jweb* m_box;
    std::unique_ptr<PageProcess> m_process;
    std::unique_ptr<PageWindow> m_window;
    uint32_t m_visit = 0;
    int32_t m_editStates = 0;
    int m_startError = 0;      // an errno
    bool m_hasPage = false;
    bool m_yieldsInput = false;
    bool m_hasRefusedLink = false;      // of the page shown
};
