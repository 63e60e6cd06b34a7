#include "docs/web/web_component.h"

#include <kiv/post.h>
#include <kiv/window.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "app/keys/latin_keys.h"
#include "app/menus/menubar.h"
#include "core/object/object_range.h"
#include "docs/web/links.h"
#include "docs/web/page_process.h"
#include "docs/web/page_window.h"
#include "docs/web/web_box.h"
#include "graphics/drawing/display.h"
#include "ui/input/event_scope.h"

using web::Kind;

MyWebComponent::MyWebComponent(t_jweb* box)
    : m_box(box)
{
    setWantsKeyboardFocus(true);
}

MyWebComponent::~MyWebComponent() = default;

// ---- commands -------------------------------------------------------------------------------------------------------------

void MyWebComponent::send(Kind kind, int32_t value, std::string text)
{
    if (m_process && text.size() <= web::longest_text)
        m_process->send({ kind, value, std::move(text), m_visit });
}

void MyWebComponent::prepare()
{
    if (m_process || !has_display())
        return;
    m_process = PageProcess::start([this](auto& event) { handleEvent(event); });
    m_startError = m_process ? 0 : errno;
    setScrollbars(m_box->has_scrollbars());
}

void MyWebComponent::navigate(const std::string& address)
{
    if (!has_display())
        return;
    prepare();
    if (!m_process)
        object_error(m_box, "can't start %s: %s", page_program_file().c_str(), std::strerror(m_startError));
    if (!m_process || address.size() > web::longest_text)
        return m_box->report_failure_later();
    if (!web::is_message_link(address)) {
        m_hasPage = true;
        ++m_visit;
    }
    send(Kind::TRUST, 0, trusted_folders(jbox_get_patcher(m_box)));
    send(Kind::NAVIGATE, 0, address);
}

void MyWebComponent::reload() { send(Kind::RELOAD); }
void MyWebComponent::setScrollbars(bool flag) { send(Kind::SCROLLBARS, flag); }
void MyWebComponent::find(const std::string& text, bool isForward) { send(Kind::FIND, isForward, text); }
void MyWebComponent::runEditCommand(web::EditCommand command) { send(Kind::EDIT, command); }

void MyWebComponent::focusGained(FocusChangeType)
{
    if (m_window)
        m_window->takeKeyboard();
}

// ---- events ---------------------------------------------------------------------------------------------------------------

void MyWebComponent::handleEvent(const web::Packet& event)
{
    EventScope scope(EventScope::WINDOW, *this);
    if (!is_object(m_box))
        return;
    bool isCurrent = event.visit == m_visit;      // else the box has asked for another page meanwhile
    if (event.kind == Kind::WINDOW) {
        embed(uint32_t(event.value));
    } else if (event.kind == Kind::NEW_PAGE) {
        m_hasRefusedLink = false;
    } else if (event.kind == Kind::TITLE && isCurrent) {
        m_box->title_changed(event.text);
    } else if (event.kind == Kind::LOADED && isCurrent) {
        m_box->page_loaded(event.text, event.value != 0);
    } else if (event.kind == Kind::FAILED && isCurrent) {
        m_box->page_failed(event.value);
    } else if (event.kind == Kind::LINK) {
        followLink(event);
    } else if (event.kind == Kind::EDIT_STATES) {
        m_editStates = event.value;
    } else if (event.kind == Kind::KEY) {
        passKeyToMenus(event.value);
    } else if (event.kind == Kind::PRESS && isCurrentlyBlockedByAnotherModalComponent()) {
        getCurrentlyModalComponent()->inputAttemptWhenModal();      // which closes a menu
    } else if (event.kind == Kind::CRASHED) {
        endProcess();
        object_error(m_box, "the process that shows the page has ended");
        m_box->page_failed(web::general_failure);
    }
}

void MyWebComponent::embed(unsigned long window)
{
    if (m_window)
        return;
    m_window =
        std::make_unique<PageWindow>(*this, window, [this](auto place) { send(Kind::PLACE, 0, place.toString().toStdString()); });
    if (hasKeyboardFocus(false))
        m_window->takeKeyboard();
}

void MyWebComponent::endProcess()
{
    m_window.reset();
    m_process.reset();
    m_hasPage = false;
    m_editStates = 0;
    m_yieldsInput = false;
}

void MyWebComponent::followLink(const web::Packet& event)
{
    auto link = read_link(event.text);
    if (!link)
        return;
    if (is_allowed(*link, event.value))
        m_box->follow_link(*link);
    else if (!std::exchange(m_hasRefusedLink, true))
        object_error(m_box, "this page is not trusted, so its messages to kiv are ignored");
}

// JUCE's code of a key from its X key symbol; 0 for a key that no menu knows.
static int key_code(int symbol)
{
    using Key = juce::KeyPress;
    constexpr int x_f1 = 0xffbe, x_f35 = 0xffe0, last_latin_1 = 0xff;
    const std::pair<int, int> named[] = { { 0xff08, Key::backspaceKey }, { 0xff09, Key::tabKey }, { 0xfe20, Key::tabKey },
        { 0xff0d, Key::returnKey }, { 0xff1b, Key::escapeKey }, { 0xff51, Key::leftKey }, { 0xff52, Key::upKey },
        { 0xff53, Key::rightKey }, { 0xff54, Key::downKey }, { 0xffff, Key::deleteKey } };
    for (auto [x_symbol, code] : named)
        if (x_symbol == symbol)
            return code;
    if (symbol >= x_f1 && symbol <= x_f35)
        return Key::F1Key + symbol - x_f1;
    return symbol <= last_latin_1 ? symbol : 0;
}

// While the page has the keyboard, the X server sends no key to our own window.
void MyWebComponent::passKeyToMenus(int32_t key)
{
    using Keys = juce::ModifierKeys;
    KeyPlace place { unsigned(key & web::KEY_CODE), key / web::KEY_GROUP, (key & web::SHIFT) != 0 };
    juce::KeyPress press(key_code(latin_symbol(place)),
        (key & web::SHIFT ? Keys::shiftModifier : 0) | (key & web::CONTROL ? Keys::ctrlModifier : 0)
            | (key & web::ALT ? Keys::altModifier : 0),
        0);
    if (!press.isValid() || !hasKeyboardFocus(true))
        return;
    if (getCurrentlyModalComponent())
        getPeer()->handleKeyPress(press);      // to the menu that is open
    else if (auto* window = jwind_getactive())
        choose_by_key(window, press);
}

// An open menu takes the keys without taking the keyboard, and JUCE announces it to nobody. So the page that has the keyboard
// looks out for one.
void MyWebComponent::focusOfChildComponentChanged(FocusChangeType)
{
    constexpr int interval = 25;
    if (hasKeyboardFocus(true))
        startTimer(interval);
}

void MyWebComponent::timerCallback()
{
    bool isMenuOpen = hasKeyboardFocus(true) && isCurrentlyBlockedByAnotherModalComponent();
    if (std::exchange(m_yieldsInput, isMenuOpen) != isMenuOpen)
        send(Kind::YIELD_INPUT, isMenuOpen);
    if (!hasKeyboardFocus(true))
        stopTimer();
}
