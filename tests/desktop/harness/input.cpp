#include "desktop/harness/input.h"

#include <X11/XKBlib.h>
#include <X11/extensions/XTest.h>
#include <X11/keysym.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <thread>
#include <utility>
#include <vector>

#include "desktop/harness/process.h"
#include "desktop/harness/waiting.h"
#include "desktop/harness/x11.h"

namespace desktop {

namespace {

using namespace std::chrono_literals;

Point pointer()
{
    ::Window window;
    Point point;
    int inside;
    unsigned state;
    XQueryPointer(connection(), DefaultRootWindow(connection()), &window, &window, &point.x, &point.y, &inside, &inside, &state);
    return point;
}

void send_button(unsigned button, bool is_down) { XTestFakeButtonEvent(connection(), button, is_down, CurrentTime); }

// Two presses near each other in place and time are a double click, so the second one waits until that time is over.
void press_apart_from_last(const std::function<void()>& send_presses)
{
    static Point last_place;
    static std::chrono::steady_clock::time_point last_time;
    auto place = pointer();
    if (std::abs(place.x - last_place.x) < 10 && std::abs(place.y - last_place.y) < 10)
        std::this_thread::sleep_until(last_time + 600ms);
    send_presses();
    XSync(connection(), False);      // the time that counts is the server's
    last_place = place;
    last_time = std::chrono::steady_clock::now();
}

// Answers when the server made the press and the release, by its own clock.
std::pair<Time, Time> send_click(Button button)
{
    auto* display = connection();
    auto clock = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XSelectInput(display, clock, PropertyChangeMask);
    auto send = [=](bool is_down) {
        XTestFakeButtonEvent(display, unsigned(button), is_down, 3);      // the server waits these milliseconds
        XStoreName(display, clock, "");
    };
    auto next_moment = [=] {
        XEvent event;
        XWindowEvent(display, clock, PropertyChangeMask, &event);
        return event.xproperty.time;
    };
    send(true);
    send(false);
    std::pair moments { next_moment(), next_moment() };
    XSelectInput(display, clock, NoEventMask);
    XDestroyWindow(display, clock);
    return moments;
}

// False when the machine was so busy that JUCE takes them for two single clicks.
bool send_double_click(Button button)
{
    constexpr Time longest_pause = 400, longest_press = 300;
    auto first_press = send_click(button).first;
    // The window manager holds the first click for a moment. If it lets go while the button is down again, the server drops the
    // release and the press between.
    wait_for_manager();
    auto [press, release] = send_click(button);
    return press - first_press < longest_pause && release - press <= longest_press;
}

void click_with(Button button, bool is_double, Point at, const std::string& held)
{
    Held keys(held);
    move(at);
    if (!popups().empty())
        std::this_thread::sleep_for(300ms);      // a menu takes no click in its first quarter of a second
    wait_for("a double click that is quick enough", [&] {
        bool is_made = true;
        press_apart_from_last([&] {
            if (is_double)
                is_made = send_double_click(button);
            else
                send_click(button);
        });
        settle();
        return is_made;
    });
}

struct Keymap {
    int first, width;
    std::vector<KeySym> symbols;      // `width` of them for each key
    const KeySym* of(int code) const { return &symbols[size_t((code - first) * width)]; }
    int end() const { return first + int(symbols.size()) / width; }
};

Keymap read_keymap()
{
    int first, last, width;
    XDisplayKeycodes(connection(), &first, &last);
    auto* map = XGetKeyboardMapping(connection(), KeyCode(first), last - first + 1, &width);
    Keymap result { first, width, { map, map + (last - first + 1) * width } };
    XFree(map);
    return result;
}

std::optional<Keymap> map_of_names;      // while a Layout lives

// A key that gives the symbol. For a symbol that the keyboard lacks, an unused key gets it and keeps it.
KeyCode code_of(KeySym symbol)
{
    auto map = map_of_names ? *map_of_names : read_keymap();
    int unused = 0;
    for (int code = map.first; code < map.end(); ++code) {
        auto* symbols = map.of(code);
        if (symbols[0] == symbol || symbols[1] == symbol)
            return KeyCode(code);
        if (std::count(symbols, symbols + map.width, NoSymbol) == map.width)
            unused = code;
    }
    if (!unused || map_of_names)
        throw std::length_error("The keyboard has no key for this letter");
    KeySym symbols[] = { symbol, symbol };
    XChangeKeyboardMapping(connection(), unused, 2, symbols, 1);
    settle();
    return KeyCode(unused);
}

bool needs_shift(KeyCode code, KeySym symbol) { return (map_of_names ? *map_of_names : read_keymap()).of(code)[0] != symbol; }

std::vector<KeyCode> codes_of(const std::string& keys)
{
    std::vector<KeyCode> codes;
    std::istringstream names(keys);
    for (std::string name; std::getline(names, name, '+');) {
        KeySym symbol = name == "ctrl" ? XK_Control_L
            : name == "shift"          ? XK_Shift_L
            : name == "alt"            ? XK_Alt_L
                                       : XStringToKeysym(name.c_str());
        if (symbol == NoSymbol)
            throw std::invalid_argument("No key is called " + name);
        codes.push_back(code_of(symbol));
    }
    return codes;
}

void send_keys(std::vector<KeyCode> codes, bool are_down)
{
    if (!are_down)
        std::ranges::reverse(codes);
    for (auto code : codes)
        XTestFakeKeyEvent(connection(), code, are_down, 1);      // JUCE takes a release and a press at one time for a repeat
}

std::vector<KeySym> symbols_of(const std::string& text)
{
    std::vector<KeySym> symbols;
    for (unsigned char byte : text) {
        if (int ones = std::countl_one(byte); ones == 1)
            symbols.back() = symbols.back() << 6 | (byte & 0x3f);
        else
            symbols.push_back(byte & 0x7f >> ones);
    }
    for (auto& symbol : symbols)
        symbol = symbol == '\n' ? XK_Return : symbol == '\t' ? XK_Tab : symbol < 0x100 ? symbol : 0x1000000 | symbol;
    return symbols;
}

}

void move(Point to)
{
    XTestFakeMotionEvent(connection(), 0, to.x, to.y, CurrentTime);
    settle();
    std::this_thread::sleep_for(30ms);      // no hand presses in the instant in which it arrives
}

void press(Button button)
{
    press_apart_from_last([=] { send_button(unsigned(button), true); });
    settle();
}

void release(Button button)
{
    send_button(unsigned(button), false);
    settle();
}

void drag_to(Point to)
{
    constexpr int steps = 5;
    auto from = pointer();
    for (int step = 1; step <= steps; ++step)
        move({ from.x + (to.x - from.x) * step / steps, from.y + (to.y - from.y) * step / steps });
}

void click(Point at, const std::string& held) { click_with(Button::LEFT, false, at, held); }
void right_click(Point at, const std::string& held) { click_with(Button::RIGHT, false, at, held); }
void double_click(Point at, const std::string& held) { click_with(Button::LEFT, true, at, held); }

void drag(Point from, Point to, const std::string& held)
{
    Held keys(held);
    move(from);
    press();
    drag_to(to);
    release();
}

void scroll(Point at, int notches, const std::string& held)
{
    Held keys(held);
    move(at);
    unsigned wheel = notches > 0 ? Button5 : Button4;
    for (int i = 0; i < std::abs(notches); ++i) {
        send_button(wheel, true);
        send_button(wheel, false);
    }
    settle();
}

void key(const std::string& keys)
{
    {
        Held held(keys);
    }
    settle();
}

void type(const std::string& text)
{
    std::vector<std::vector<KeyCode>> strokes;
    for (auto symbol : symbols_of(text)) {
        auto code = code_of(symbol);
        strokes.push_back(needs_shift(code, symbol) ? std::vector { code_of(XK_Shift_L), code } : std::vector { code });
    }
    for (auto& codes : strokes) {
        send_keys(codes, true);
        send_keys(codes, false);
    }
    settle();
}

Layout::Layout(const std::string& names, int in_use)
{
    map_of_names = read_keymap();
    if (Process({ "setxkbmap", names }).wait() != 0)
        throw std::runtime_error("setxkbmap can't set " + names);
    XkbLockGroup(connection(), XkbUseCoreKbd, unsigned(in_use));
    settle();
}

Layout::~Layout()
{
    Process({ "setxkbmap", "us" }).wait();
    map_of_names.reset();
}

Held::Held(std::string keys)
    : m_keys(std::move(keys))
{
    if (m_keys.empty())
        return;
    send_keys(codes_of(m_keys), true);
    settle();
}

Held::~Held()
{
    send_keys(codes_of(m_keys), false);
    XSync(connection(), False);
}

}
