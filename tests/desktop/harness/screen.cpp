#include "desktop/harness/screen.h"

#include <gtest/gtest.h>
#include <png.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <set>
#include <stdexcept>
#include <utility>

#include "desktop/harness/process.h"
#include "desktop/harness/waiting.h"
#include "desktop/harness/x11.h"
#include "support/folders.h"

#include <X11/Xutil.h>

namespace desktop {

namespace {

constexpr Area whole_screen { 0, 0, 1280, 1024 };

struct Session {
    Folder folder;
    std::optional<Process> server, manager, clipboard_owner;
    Display* display = nullptr;
    ::Window own_window = 0;      // never shown
    long pings = 0;
    pid_t stopped = 0;      // answers no ping
    bool has_picture_of_failure = false;
};
std::optional<Session> session;

::Window root() { return DefaultRootWindow(connection()); }
Atom atom(const char* name) { return XInternAtom(connection(), name, False); }

template<class Item> std::vector<Item> property(::Window window, const char* name)
{
    Atom type;
    int format;
    unsigned long count = 0, rest;
    unsigned char* data = nullptr;
    XGetWindowProperty(connection(), window, atom(name), 0, 4096, False, AnyPropertyType, &type, &format, &count, &rest, &data);
    if (!data)
        return {};
    std::vector<Item> items(reinterpret_cast<Item*>(data), reinterpret_cast<Item*>(data) + count);
    XFree(data);
    return items;
}

std::vector<unsigned long> numbers(::Window window, const char* name) { return property<unsigned long>(window, name); }

void send_message(::Window receiver, ::Window about, const char* type, std::array<long, 5> data)
{
    XEvent event { .xclient = { .type = ClientMessage, .window = about, .message_type = atom(type), .format = 32 } };
    std::ranges::copy(data, event.xclient.data.l);
    XSendEvent(connection(), receiver, False, receiver == root() ? SubstructureRedirectMask : NoEventMask, &event);
    XFlush(connection());
}

void ask_for_frame(::Window window) { send_message(root(), window, "_NET_REQUEST_FRAME_EXTENTS", {}); }
bool has_frame(::Window window) { return !numbers(window, "_NET_FRAME_EXTENTS").empty(); }
::Window new_hidden_window() { return XCreateSimpleWindow(connection(), root(), 0, 0, 1, 1, 0, 0, 0); }

// JUCE doesn't take part in _NET_WM_PING. But it refuses a request for a selection that it doesn't have, and only when it has taken
// all events before it.
void ping(Window window)
{
    auto number = Time(++session->pings);
    XEvent request { .xselectionrequest = { .type = SelectionRequest,
                         .owner = window.id,
                         .requestor = session->own_window,
                         .selection = atom("KIV_PING"),
                         .target = atom("KIV_PING"),
                         .time = number } };
    XSendEvent(connection(), window.id, False, NoEventMask, &request);
    wait_for("the program of \"" + window.title() + "\" to take its events", [&] {
        while (XPending(connection())) {
            XEvent event;
            XNextEvent(connection(), &event);
            if (event.type == SelectionNotify && event.xselection.time == number)
                return true;
        }
        return !window.is_shown();
    });
}

// Left to itself Xvfb would take the lowest free number, which may be 0, where stray programs look for a display.
std::string start_server()
{
    for (int attempt = 0; attempt < 20; ++attempt) {
        auto number = std::to_string(1000 + (getpid() + attempt * 997) % 50000);
        auto& server = session->server.emplace(Words { "Xvfb", ":" + number, "-displayfd", "1", "-screen", "0", "1280x1024x24",
                                                   "-nolisten", "tcp", "-noreset", "-maxclients", "128" },
            Words {}, session->folder.write("server.log", ""));
        wait_for("Xvfb", [&] { return server.status() || session->folder.read("server.log").ends_with(number + "\n"); });
        if (!server.status())
            return ":" + number;
    }
    throw std::runtime_error("Xvfb doesn't start: " + session->folder.read("server.log"));
}

}

std::ostream& operator<<(std::ostream& out, const Area& area)
{
    return out << area.width << " x " << area.height << " at " << area.x << ", " << area.y;
}

Display* connection() { return session->display; }

void open_screen()
{
    session.emplace();
    setenv("DISPLAY", start_server().c_str(), 1);
    session->display = XOpenDisplay(nullptr);
    if (!connection())
        throw std::runtime_error("The display can't be opened");
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });      // a window may go while it is asked something
    XAutoRepeatOff(connection());                                    // a busy machine would type a letter many times
    session->own_window = new_hidden_window();
    XWarpPointer(connection(), None, root(), 0, 0, 0, 0, whole_screen.width - 1, whole_screen.height - 1);
    auto home = session->folder.path();
    session->manager.emplace(
        Words { "openbox", "--sm-disable", "--config-file", in_source_folder("tests/desktop/harness/openbox.xml") },
        Words { "HOME=" + home, "XDG_CONFIG_HOME=" + home, "XDG_CACHE_HOME=" + home, "XDG_DATA_HOME=" + home });
    wait_for("Openbox to start", [window = new_hidden_window()] {
        ask_for_frame(window);      // again and again, since it misses what comes before it listens
        return has_frame(window);
    });
}

void close_screen()
{
    if (testing::Test::HasFailure())
        keep_picture_of_failure();
    XCloseDisplay(connection());
    // Asked to end, Xvfb removes its socket. It misses a signal that comes just before it sleeps, so it is asked until it has ended.
    EXPECT_TRUE(eventually([] {
        session->server->signal(SIGTERM);
        return session->server->status().has_value();
    }));
    session.reset();
    unsetenv("DISPLAY");
}

// The window manager takes requests in their order, so its answer to this one shows that it has passed on all before it.
void wait_for_manager()
{
    XDeleteProperty(connection(), session->own_window, atom("_NET_FRAME_EXTENTS"));
    ask_for_frame(session->own_window);
    wait_for("the window manager", [] { return has_frame(session->own_window); });
}

void settle()
{
    for (int round = 0; round < 2; ++round) {      // a program may answer with a wish of its own, such as for the keyboard
        wait_for_manager();
        std::set<pid_t> asked { session->stopped };
        for (auto window : windows())
            if (window.text_property("WM_CLASS").starts_with("kivrt") && asked.insert(window.process()).second)
                ping(window);
    }
}

void while_display_is_full(const std::function<void()>& actions)
{
    std::vector<Display*> connections;
    while (auto* another = XOpenDisplay(nullptr))
        connections.push_back(another);
    actions();
    for (auto* each : connections)
        XCloseDisplay(each);
}

void while_stopped(pid_t process, const std::function<void()>& actions)
{
    kill(session->stopped = process, SIGSTOP);
    actions();
    kill(std::exchange(session->stopped, 0), SIGCONT);
    settle();
}

// ---- windows -------------------------------------------------------------------------------------------------------------------

std::string Window::title() const
{
    auto name = text_property("_NET_WM_NAME");
    return name.empty() ? text_property("WM_NAME") : name;
}

pid_t Window::process() const
{
    auto found = numbers(id, "_NET_WM_PID");
    return found.empty() ? 0 : pid_t(found[0]);
}

bool Window::is_shown() const
{
    XWindowAttributes attributes;
    return XGetWindowAttributes(connection(), id, &attributes) && attributes.map_state == IsViewable;
}

Area Window::area() const
{
    XWindowAttributes attributes {};
    XGetWindowAttributes(connection(), id, &attributes);
    Area area { 0, 0, attributes.width, attributes.height };
    ::Window child;
    XTranslateCoordinates(connection(), id, root(), 0, 0, &area.x, &area.y, &child);
    return area;
}

Point Window::at(int x, int y) const
{
    auto whole = area();
    return { whole.x + x + (x < 0 ? whole.width : 0), whole.y + y + (y < 0 ? whole.height : 0) };
}

// Spoils one pixel, has the server report it as exposed, and waits until the program has mended it.
void Window::wait_until_drawn() const
{
    constexpr uint32_t spoilt = 0xfe01fd;
    auto whole = area();
    XGCValues values { .foreground = 0xff000000 | spoilt };
    auto context = XCreateGC(connection(), id, GCForeground, &values);
    XDrawPoint(connection(), id, context, whole.width / 2, whole.height / 2);
    XFreeGC(connection(), context);
    XClearArea(connection(), id, whole.width / 2, whole.height / 2, 1, 1, True);
    wait_for("\"" + title() + "\" to be drawn", [&] {
        auto* image = XGetImage(connection(), id, whole.width / 2, whole.height / 2, 1, 1, AllPlanes, ZPixmap);
        bool is_spoilt = image && (XGetPixel(image, 0, 0) & 0xffffff) == spoilt;
        if (image)
            XDestroyImage(image);
        return !is_spoilt;
    });
}

std::string Window::text_property(const char* name) const
{
    auto letters = property<char>(id, name);
    return { letters.begin(), letters.end() };
}

int Window::icon_width() const
{
    auto icon = property<long>(id, "_NET_WM_ICON");      // width, height and pixels
    return icon.empty() ? 0 : int(icon[0]);
}

std::optional<Window> Window::transient_for() const
{
    ::Window parent = 0;
    return XGetTransientForHint(connection(), id, &parent) ? std::optional(Window { parent }) : std::nullopt;
}

void set_desktop_settings(const std::vector<std::pair<std::string, int32_t>>& settings)
{
    std::string bytes;
    auto add = [&](auto number) { bytes.append(reinterpret_cast<const char*>(&number), sizeof number); };
    add(int32_t(LSBFirst));
    add(int32_t(1));      // how often they have changed
    add(int32_t(settings.size()));
    for (auto& [name, value] : settings) {
        add(int16_t(0));      // an integer
        add(int16_t(name.size()));
        bytes += name;
        bytes.resize((bytes.size() + 3) / 4 * 4);
        add(int32_t(1));
        add(value);
    }
    XChangeProperty(connection(), session->own_window, atom("_XSETTINGS_SETTINGS"), atom("_XSETTINGS_SETTINGS"), 8,
        PropModeReplace, reinterpret_cast<const unsigned char*>(bytes.data()), int(bytes.size()));
    XSetSelectionOwner(connection(), atom("_XSETTINGS_S0"), session->own_window, CurrentTime);
    XSync(connection(), False);
}

void set_resources(const std::string& text)
{
    XChangeProperty(connection(), root(), atom("RESOURCE_MANAGER"), atom("STRING"), 8, PropModeReplace,
        reinterpret_cast<const unsigned char*>(text.data()), int(text.size()));
    XSync(connection(), False);
}

constexpr long from_the_user = 2;

void Window::activate() const
{
    send_message(root(), id, "_NET_ACTIVE_WINDOW", { from_the_user });
    wait_for("\"" + title() + "\" to become active", [&] { return active_window() == *this; });
    settle();
}

void Window::set_area(Area wanted) const
{
    constexpr long all_four = 0xf << 8;
    send_message(root(), id, "_NET_MOVERESIZE_WINDOW",
        { StaticGravity | all_four | from_the_user << 12, wanted.x, wanted.y, wanted.width, wanted.height });
    settle();
}

void Window::set_maximized(bool is_on) const
{
    send_message(root(), id, "_NET_WM_STATE",
        { is_on, long(atom("_NET_WM_STATE_MAXIMIZED_HORZ")), long(atom("_NET_WM_STATE_MAXIMIZED_VERT")), from_the_user });
    settle();
}

void Window::minimize() const
{
    XIconifyWindow(connection(), id, DefaultScreen(connection()));
    wait_for("\"" + title() + "\" to be minimized", [&] { return !is_shown(); });
    settle();
}

void Window::close() const
{
    send_message(root(), id, "_NET_CLOSE_WINDOW", { CurrentTime, from_the_user });
    settle();
}

std::vector<Window> windows()
{
    std::vector<Window> shown;
    for (auto id : numbers(root(), "_NET_CLIENT_LIST_STACKING"))
        if (Window { id }.is_shown())
            shown.push_back({ id });
    return shown;
}

std::vector<Window> popups()
{
    ::Window ignored, *children = nullptr;
    unsigned count = 0;
    XQueryTree(connection(), root(), &ignored, &ignored, &children, &count);
    std::vector<Window> shown;
    for (unsigned i = 0; i < count; ++i)
        if (Window child { children[i] }; child.process() != 0 && child.process() != session->manager->id() && child.is_shown())
            shown.push_back(child);
    XFree(children);
    return shown;
}

Window popup(int least_height)
{
    std::optional<Window> found;
    wait_for("a pop-up window", [&] {
        for (auto window : popups())
            if (window.area().height >= least_height)
                found = window;
        return found.has_value();
    });
    return *found;
}

std::optional<Window> active_window()
{
    auto found = numbers(root(), "_NET_ACTIVE_WINDOW");
    return found.empty() || !found[0] ? std::nullopt : std::optional(Window { found[0] });
}

std::optional<Window> find_window(const std::string& title, pid_t process)
{
    std::optional<Window> frontmost;
    for (auto window : windows())
        if (window.title().find(title) != std::string::npos && (process == 0 || window.process() == process))
            frontmost = window;
    return frontmost;
}

Window window(const std::string& title, pid_t process)
{
    std::optional<Window> found;
    wait_for("a window \"" + title + "\"", [&] {
        if (!find_window(title, process))
            return false;
        settle();
        found = find_window(title, process);
        return found.has_value();
    });
    found->wait_until_drawn();
    settle();
    return *found;
}

void wait_until_gone(Window window)
{
    wait_for("the window \"" + window.title() + "\" to go", [&] { return !window.is_shown(); });
    settle();
}

// ---- pixels --------------------------------------------------------------------------------------------------------------------

int Picture::count(uint32_t color, int tolerance) const
{
    return int(std::ranges::count_if(pixels, [&](uint32_t other) {
        auto is_close = [&](int shift) { return std::abs(int(color >> shift & 0xff) - int(other >> shift & 0xff)) <= tolerance; };
        return is_close(0) && is_close(8) && is_close(16);
    }));
}

Picture picture(Area area)
{
    auto* image = XGetImage(connection(), root(), area.x, area.y, area.width, area.height, AllPlanes, ZPixmap);
    if (!image)
        throw std::out_of_range("Not on the screen: " + testing::PrintToString(area));
    Picture result { area.width, area.height };
    for (int y = 0; y < area.height; ++y)
        for (int x = 0; x < area.width; ++x)
            result.pixels.push_back(XGetPixel(image, x, y) & 0xffffff);
    XDestroyImage(image);
    return result;
}

uint32_t pixel(Point point) { return picture({ point.x, point.y, 1, 1 }).at(0, 0); }

void keep_picture(const std::string& name)
{
    auto screen = picture(whole_screen);
    for (auto& color : screen.pixels)
        color |= 0xff000000;
    std::filesystem::path file = in_build_folder("desktop-results/" + name + ".png");
    std::filesystem::create_directories(file.parent_path());
    png_image image { .version = PNG_IMAGE_VERSION,
        .width = uint32_t(screen.width),
        .height = uint32_t(screen.height),
        .format = PNG_FORMAT_BGRA };
    EXPECT_TRUE(png_image_write_to_file(&image, file.c_str(), 0, screen.pixels.data(), 0, nullptr)) << image.message;
    std::cout << "picture: " << file.string() << '\n';
}

void keep_picture_of_failure()
{
    if (std::exchange(session->has_picture_of_failure, true))
        return;
    auto* test = testing::UnitTest::GetInstance()->current_test_info();
    keep_picture(std::string(test->test_suite_name()) + "." + test->name());
    for (auto window : windows())
        std::cout << "window: \"" << window.title() << "\", " << window.area() << '\n';
}

// ---- the clipboard -------------------------------------------------------------------------------------------------------------

std::string clipboard()
{
    Process reader({ "xclip", "-selection", "clipboard", "-out" }, {}, session->folder.write("pasted", ""));
    return reader.wait() == 0 ? session->folder.read("pasted") : "";
}

void set_clipboard(const std::string& text)
{
    session->clipboard_owner.reset();
    session->clipboard_owner.emplace(
        Words { "xclip", "-selection", "clipboard", "-quiet", "-in", session->folder.write("copied", text) });
    wait_for("xclip to hold the clipboard", [&] { return clipboard() == text; });
}

}
