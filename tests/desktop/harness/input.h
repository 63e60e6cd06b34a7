// The real pointer and keys. Each function returns when the program has taken the events (see settle() in screen.h).
// Keys have X11's names ("a", "Return", "Escape", "Delete", "Left", "F1"), and "ctrl", "shift" and "alt"; "+" joins them.
#pragma once

#include <string>

#include "desktop/harness/screen.h"

namespace desktop {

enum class Button { LEFT = 1, MIDDLE, RIGHT };

// To let the pointer rest, move it and wait for what resting brings.
void move(Point to);
void press(Button button = Button::LEFT);      // never makes a double click with the press before
void release(Button button = Button::LEFT);
void drag_to(Point to);      // moves there in several steps, with whatever buttons are down

// `held` names keys that are down meanwhile, as in click(point, "ctrl+shift").
void click(Point at, const std::string& held = "");
void right_click(Point at, const std::string& held = "");
void double_click(Point at, const std::string& held = "");
void drag(Point from, Point to, const std::string& held = "");
void scroll(Point at, int notches, const std::string& held = "");      // downwards when positive

void key(const std::string& keys);       // as in key("ctrl+shift+z")
void type(const std::string& text);      // any UTF-8, without pauses; "\n" is Return and "\t" is Tab

// Another keyboard while it lives, by the names of its layouts ("us,ru") and the one in use. Keys are named as on a US keyboard.
class Layout {
public:
    explicit Layout(const std::string& names, int in_use = 0);
    ~Layout();
    Layout(const Layout&) = delete;
    Layout& operator=(const Layout&) = delete;
};

// Keeps keys down while it lives.
class Held {
public:
    explicit Held(std::string keys);
    ~Held();
    Held(const Held&) = delete;
    Held& operator=(const Held&) = delete;

private:
    std::string m_keys;
};

}
