#define JUCE_GUI_BASICS_INCLUDE_XHEADERS 1
#include "app/keys/input_method.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <langinfo.h>

#include <clocale>
#include <cstdlib>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <X11/Xutil.h>

#include "graphics/drawing/convert.h"

namespace {

constexpr int key_press = 2;      // JUCE takes back the name that Xlib has for it

class InputMethod : juce::FocusChangeListener {
public:
    explicit InputMethod(Display* display)
        : m_display(display)
        , m_client(XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0))
    {
        juce::Desktop::getInstance().addFocusChangeListener(this);
    }

    void pass(XEvent& event);
    int readLetter(char* text, int size);
    bool takesOpeningKey();

private:
    void globalFocusChanged(juce::Component*) override { followKeyboard(); }
    void followKeyboard();
    void noteOpeningKey(XEvent& press);
    void open();
    static void replace(Display*, XPointer self, XPointer);
    void forget();
    void dropUnfinishedLetter();
    bool takesKey(XEvent& key);

    Display* const m_display;
    const Window m_client;      // is never shown
    XIM m_method = nullptr;
    XIC m_context = nullptr;
    bool m_is_desktops = false;              // not Xlib's own
    Window m_window = None;                  // in which text is typed
    juce::String m_letters;                  // still to be typed
    XEvent m_handled {};                     // what JUCE has got last
    std::vector<XEvent> m_opening_keys;      // the last key that was pressed outside of texts
};

// ---- opening ----------------------------------------------------------------------------------------------------------------

// Which letters the dead keys make depends on the user's language, but only a locale with UTF-8 has them all.
void use_letters_of_user()
{
    if (!std::setlocale(LC_CTYPE, "") || std::string_view(nl_langinfo(CODESET)) != "UTF-8")
        std::setlocale(LC_CTYPE, "C.UTF-8");
}

// Until the one that the desktop names runs, Xlib's own serves. It knows the dead keys and the Compose key.
void InputMethod::open()
{
    auto self = reinterpret_cast<XPointer>(this);
    std::string locale = std::setlocale(LC_CTYPE, nullptr);
    use_letters_of_user();
    XSetLocaleModifiers("");
    m_method = XOpenIM(m_display, nullptr, nullptr, nullptr);
    std::string_view wanted = std::getenv("XMODIFIERS") ? std::getenv("XMODIFIERS") : "";
    m_is_desktops = m_method && wanted.find("@im=") != wanted.npos && !wanted.ends_with("=none") && !wanted.ends_with("=local");
    if (!m_method) {
        XRegisterIMInstantiateCallback(m_display, nullptr, nullptr, nullptr, replace, self);
        XSetLocaleModifiers("@im=none");
        m_method = XOpenIM(m_display, nullptr, nullptr, nullptr);
    }
    std::setlocale(LC_CTYPE, locale.c_str());
    if (!m_method)
        return;
    XIMCallback ended { self, [](XIM, XPointer x, XPointer) { reinterpret_cast<InputMethod*>(x)->forget(); } };
    XSetIMValues(m_method, XNDestroyCallback, &ended, nullptr);
    m_context = XCreateIC(m_method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, m_client, nullptr);
}

// The desktop's has begun to run.
void InputMethod::replace(Display*, XPointer x, XPointer)
{
    auto& self = *reinterpret_cast<InputMethod*>(x);
    if (self.m_context)
        XDestroyIC(self.m_context);
    if (self.m_method)
        XCloseIM(self.m_method);
    self.forget();
}

// The next text opens another one.
void InputMethod::forget()
{
    m_method = nullptr;
    m_context = nullptr;
    m_window = None;
}

// ---- who has the keyboard ---------------------------------------------------------------------------------------------------

bool is_typed_into(juce::Component* c)
{
    if (auto* field = dynamic_cast<juce::TextInputTarget*>(c))
        return field->isTextInputActive();
    auto* other = dynamic_cast<TypedComponent*>(c);
    return other && other->isTypedInto();
}

Window window_of_typed_text()
{
    auto* focused = juce::Component::getCurrentlyFocusedComponent();
    auto* peer = is_typed_into(focused) ? focused->getPeer() : nullptr;
    return peer ? reinterpret_cast<Window>(peer->getNativeHandle()) : None;
}

void InputMethod::followKeyboard()
{
    auto window = window_of_typed_text();
    if (window == m_window)
        return;
    if (window != None && !m_method)
        open();
    m_window = window;
    if (!m_context)
        return;
    dropUnfinishedLetter();
    if (window == None)
        return XUnsetICFocus(m_context);
    XSetICValues(m_context, XNFocusWindow, window, nullptr);
    XSetICFocus(m_context);
}

// ---- events -----------------------------------------------------------------------------------------------------------------

void InputMethod::dropUnfinishedLetter()
{
    if (char* unfinished = m_context ? Xutf8ResetIC(m_context) : nullptr)
        XFree(unfinished);
}

// A shortcut makes no letter with the dead key before it. The desktop's input method may have shortcuts of its own.
bool InputMethod::takesKey(XEvent& key)
{
    followKeyboard();
    if (!m_is_desktops && key.type == key_press && key.xkey.state & (ControlMask | Mod1Mask))
        dropUnfinishedLetter();
    return m_context && m_window != None && XFilterEvent(&key, m_window);
}

juce::String text_of_press(XIC context, XKeyEvent& press)
{
    std::string text(64, 0);
    Status status = XLookupNone;
    int length = 0;
    while (
        length = Xutf8LookupString(context, &press, text.data(), int(text.size()), nullptr, &status), status == XBufferOverflow)
        text.resize(size_t(length));
    bool has_text = status == XLookupChars || status == XLookupBoth;
    return text_of({ text.data(), size_t(has_text ? length : 0) });
}

void InputMethod::pass(XEvent& event)
{
    bool is_press = event.type == key_press, is_key = is_press || event.type == KeyRelease;
    bool is_own = is_key && event.xkey.subwindow == m_client;
    if (!is_own && (is_key ? takesKey(event) : XFilterEvent(&event, None)))
        event = {};
    else if (is_press && !is_own && event.xkey.keycode == 0 && m_context)
        m_letters += text_of_press(m_context, event.xkey);
    else if (is_press && m_window == None)
        noteOpeningKey(event);
    m_handled = event;
}

// JUCE reads one letter from a press, so the next one needs another. The release makes it forget the key.
int InputMethod::readLetter(char* text, int size)
{
    auto letter = m_letters.substring(0, 1);
    m_letters = m_letters.substring(1);
    if (m_letters.isEmpty())
        m_handled.type = KeyRelease;
    m_handled.xkey.subwindow = m_client;      // marks it as our own
    XPutBackEvent(m_display, &m_handled);
    return int(letter.copyToUTF8(text, size_t(size))) - 1;
}

// The Compose key opens nothing, but belongs to the key behind it.
void InputMethod::noteOpeningKey(XEvent& press)
{
    constexpr KeySym compose = 0xff20;
    auto symbol_of = [](XEvent& key) { return XLookupKeysym(&key.xkey, 0); };
    if (IsModifierKey(symbol_of(press)))
        return;
    if (!m_opening_keys.empty() && symbol_of(m_opening_keys.back()) != compose)
        m_opening_keys.clear();
    m_opening_keys.push_back(press);
}

bool InputMethod::takesOpeningKey()
{
    bool is_taken = false;
    for (auto& key : std::exchange(m_opening_keys, {}))
        is_taken = takesKey(key);
    return is_taken;
}

InputMethod* input_method;

}

void pass_input_method(_XDisplay* display, _XEvent& event)
{
    if (!input_method)
        input_method = new InputMethod(display);
    input_method->pass(event);
}

int read_composed_letter(char* text, int size) { return input_method->readLetter(text, size); }
bool input_method_takes_opening_key() { return input_method && input_method->takesOpeningKey(); }
