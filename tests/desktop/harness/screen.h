// The X display of a test: its windows, its pixels and its clipboard. The screen has 1280 x 1024 pixels.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

namespace desktop {

struct Point {
    int x, y;
    Point operator+(Point other) const { return { x + other.x, y + other.y }; }
    bool operator==(const Point&) const = default;
};

struct Area {
    int x, y, width, height;
    Point middle() const { return { x + width / 2, y + height / 2 }; }
    bool operator==(const Area&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Area& area);

void open_screen();      // starts Xvfb and Openbox, and sets DISPLAY
void close_screen();
// As a settings daemon tells them, such as {{"Xft/DPI", 147456}}.
void set_desktop_settings(const std::vector<std::pair<std::string, int32_t>>& settings);
void set_resources(const std::string& text);      // as xrdb does, such as "Xft.dpi: 192\n"
// Returns when the window manager and the programs have acted on all events so far. Timers and redraws may still be to come.
void settle();
void while_display_is_full(const std::function<void()>& actions);      // nobody can connect to it meanwhile
// Keeps a program from running during the actions, as a busy machine may. Returns when it has taken their events, all at once.
void while_stopped(pid_t process, const std::function<void()>& actions);

// ---- windows -------------------------------------------------------------------------------------------------------------------

struct Window {
    std::string title() const;
    pid_t process() const;
    bool is_shown() const;
    Area area() const;                 // on the screen, without the window manager's frame
    Point at(int x, int y) const;      // from the upper left corner; negative values count from the right and the bottom
    std::string text_property(const char* name) const;      // empty when the window has none
    int icon_width() const;                                 // Openbox gives a window that has no icon its own, 48 wide
    std::optional<Window> transient_for() const;
    void wait_until_drawn() const;      // until the program has drawn all that it wanted to draw so far

    // These ask the window manager, as the user does through the frame.
    void activate() const;
    void set_area(Area area) const;
    void set_maximized(bool is_on) const;
    void minimize() const;      // activate() shows it again
    void close() const;

    bool operator==(const Window&) const = default;
    unsigned long id;
};

std::vector<Window> windows();      // those that the window manager shows, from back to front
std::vector<Window> popups();       // those that bypass it: menus, bubbles and tooltips
std::optional<Window> active_window();
std::optional<Window> find_window(const std::string& title, pid_t process = 0);      // the frontmost whose title holds the text
Window window(const std::string& title, pid_t process = 0);                          // waits for it
Window popup(int least_height = 0);      // waits for one; a bubble may come and go meanwhile
void wait_until_gone(Window window);

// ---- pixels --------------------------------------------------------------------------------------------------------------------

// The pixels of a part of the screen, as 0xRRGGBB.
struct Picture {
    uint32_t at(int x, int y) const { return pixels.at(size_t(y * width + x)); }
    int count(uint32_t color, int tolerance = 0) const;      // the pixels whose channels are all that close to the colour's
    bool operator==(const Picture&) const = default;

    int width, height;
    std::vector<uint32_t> pixels;
};

Picture picture(Area area);      // the area must lie on the screen
uint32_t pixel(Point point);
void keep_picture(const std::string& name);      // of the whole screen, as desktop-results/NAME.png in the build folder
void keep_picture_of_failure();                  // once for each test, under its name

// ---- the clipboard -------------------------------------------------------------------------------------------------------------

std::string clipboard();      // as another program reads it
void set_clipboard(const std::string& text);

}
