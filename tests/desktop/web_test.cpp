// The jweb box with real pages: files, and a server on the loopback interface.
#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <sstream>
#include <thread>
#include <utility>

#include "desktop/desktop.h"
#include "desktop/harness/file_drag.h"
#include "support/wire.h"

using namespace desktop;

namespace {

constexpr uint32_t red = 0xff0000, green = 0x00ff00, blue = 0x0000ff;
const std::string general_failure = "error -2146697211";

// Serves pages by their paths, a redirection to ADDRESS for "/to/ADDRESS", and 404 for any other path.
class Server {
public:
    explicit Server(std::map<std::string, std::string> pages)
        : m_thread([this, pages = std::move(pages)](std::stop_token stop) {
            while (!stop.stop_requested())
                if (m_listener.is_readable(20))
                    answer(m_listener.accept(), pages);
        })
    {
    }
    std::string address(const std::string& path) const { return "http://127.0.0.1:" + m_listener.port() + path; }

    std::atomic<bool> has_lost_its_pages = false;

private:
    void answer(Wire client, const std::map<std::string, std::string>& pages) const
    {
        std::string method, path;
        std::istringstream(client.receive("\r\n\r\n")) >> method >> path;
        if (path.starts_with("/to/")) {
            client.send("HTTP/1.0 302 Found\r\nLocation: " + path.substr(sizeof "/to/" - 1) + "\r\n\r\n");
            return;
        }
        auto page = has_lost_its_pages ? pages.end() : pages.find(path);
        client.send(page == pages.end() ? "HTTP/1.0 404 Not Found" : "HTTP/1.0 200 OK")
            .send("\r\nContent-Type: text/html\r\nCache-Control: no-store\r\n\r\n")
            .send(page == pages.end() ? "Not found" : page->second);
    }

    Wire m_listener = Wire::listening_at("0");
    std::jthread m_thread;
};

struct Relative {
    pid_t id;
    std::string name;
};

// All processes below one that still run.
std::vector<Relative> descendants(pid_t parent)
{
    std::vector<Relative> found;
    std::error_code error;
    for (auto& entry : std::filesystem::directory_iterator("/proc", error)) {
        static const std::regex form(R"((\d+) \((.*)\) [^ZX] (\d+) )");
        std::string line;
        std::getline(std::ifstream(entry.path() / "stat"), line);
        if (std::smatch match; std::regex_search(line, match, form) && std::stoi(match[3]) == parent) {
            found.push_back({ std::stoi(match[1]), match[2] });
            for (auto& below : descendants(found.back().id))
                found.push_back(below);
        }
    }
    return found;
}

bool is_running(const Relative& process)
{
    std::string line;
    std::getline(std::ifstream("/proc/" + std::to_string(process.id) + "/stat"), line);
    return !line.empty() && line.find(") Z ") == line.npos;
}

// A link that fills a band of the page, 40 pixels high.
std::string band(int index, const std::string& address, const std::string& attributes = "")
{
    return "<a href='" + address + "' " + attributes + " style='position: absolute; left: 0; top: " + std::to_string(40 * index)
        + "px; width: 100%; height: 40px; background: #0f0'></a>";
}

std::string after_loading(const std::string& script)
{
    return "<script>onload = () => setTimeout(() => {" + script + "})</script>";
}

// The patcher "pages" lies in the folder "own". Its box hears "web …", and all that the box sends is printed.
class WebView : public DesktopTest {
protected:
    void start(const std::string& first_page, const std::string& box = "[0, 0, 400, 300]", const std::string& patcher = "")
    {
        std::filesystem::create_directories(program.home.path("own"));
        std::filesystem::copy_file(in_build_folder("test-plugins/floater.kve"), program.home.path("own/floater.kve"));
        program.start({ write("pages.kivpat",
            R"({"patcher": {"defrect": [100, 100, 600, 400], )" + patcher + R"("boxes": [
            {"box": {"kivclass": "jweb", "id": "w", "enablefind": 1, "url": ")"
                + first_page + R"(", "patching_rect": )" + box + R"(}},
            {"box": {"kivclass": "newobj", "id": "r", "text": "r web", "patching_rect": [480, 20, 60, 22]}},
            {"box": {"kivclass": "newobj", "id": "p", "text": "print", "patching_rect": [480, 60, 60, 22]}},
            {"box": {"kivclass": "newobj", "id": "s", "text": "r patcher", "patching_rect": [480, 100, 70, 22]}},
            {"box": {"kivclass": "newobj", "id": "f", "text": "floater", "patching_rect": [480, 180, 70, 22]}},
            {"box": {"kivclass": "newobj", "id": "t", "text": "thispatcher", "patching_rect": [480, 140, 80, 22]}}],
            "lines": [{"patchline": {"source": ["r", 0], "destination": ["w", 0]}},
                {"patchline": {"source": ["w", 0], "destination": ["p", 0]}},
                {"patchline": {"source": ["s", 0], "destination": ["t", 0]}}]}})") });
        patcher_window = program.window("pages");
    }

    std::string write(const std::string& name, const std::string& text) { return program.home.write("own/" + name, text); }
    std::string address(const std::string& name) const { return "file://" + program.home.path("own/" + name); }
    Point on_canvas(int x, int y) const { return patcher_window.at(x, y + menu_bar_height); }

    void visit(const std::string& message, const std::string& line)
    {
        program.send("web " + message + ";");
        program.wait_for_line(line);
    }

    void click_band(int index)
    {
        auto point = on_canvas(100, 40 * index + 20);
        wait_for("the link to be drawn", [&] { return pixel(point) == green; });
        click(point);
    }

    // The console's lines that match.
    std::vector<std::string> lines(const std::string& pattern) const
    {
        std::vector<std::string> found;
        std::istringstream console(program.console());
        std::regex wanted(pattern);
        for (std::string line; std::getline(console, line);)
            if (std::regex_search(line, wanted))
                found.push_back(line);
        return found;
    }

    void end_process(const std::string& name)
    {
        for (auto& process : descendants(program.id()))
            if (process.name.starts_with(name))
                kill(process.id, SIGKILL);
    }

    static bool screen_shows(uint32_t color, int pixels)
    {
        return eventually([=] { return picture({ 0, 0, 1280, 1024 }).count(color) == pixels; });
    }

    static constexpr int menu_bar_height = 24;
    Program program;
    Window patcher_window {};
};

}

TEST_F(WebView, ReportsItsVisitsAndKeepsThemThroughFailures)
{
    Server server({ { "/two", "<title>Two</title>" + band(0, "/dead") + band(1, "/three", "target=_blank") },
        { "/three", "<title>Three</title><p id=end>" } });
    auto one = address("one#.html"), two = server.address("/two"), three = server.address("/three");
    write("one#.html", "<title>One</title>");
    write("untitled.html", "");
    start(address("one%23.html"));
    program.wait_for_line("url " + one);
    visit("read " + two.substr(sizeof "http://" - 1), "url " + two);
    click_band(0);
    program.wait_for_line("error 404");
    click_band(1);
    program.wait_for_line("url " + three);
    visit("read " + three + "#end", "url " + three + "#end");
    visit("back", "url " + three);
    server.has_lost_its_pages = true;
    visit("back", "error 404");
    server.has_lost_its_pages = false;
    visit("back", "url " + two);
    visit("back", "url " + one);
    visit("back; web readfile " + program.home.path("own/untitled.html"), "url " + address("untitled.html"));
    visit("forward; web reload", "url " + address("untitled.html"));
    visit("read " + address("missing.html"), general_failure);
    visit("read http://127.0.0.1:1/", general_failure);      // a port that WebKit refuses
    program.wait_for_line("url " + address("untitled.html"));
    visit("read " + two + "; web read " + three, "url " + three);
    visit("back; web back", "url " + one);
    visit("writehistory ../outside.xml; web writehistory _default; web gethistory", "history done");

    auto untitled = "url " + address("untitled.html");
    EXPECT_EQ(lines("^(url|error|title) "),
        (Words { "title One", "url " + one, "title Two", "url " + two, "error 404", "title Three", "url " + three, "title Three",
            "url " + three + "#end", "title Three", "url " + three, "error 404", "title Two", "url " + two, "title One",
            "url " + one, untitled, untitled, general_failure, general_failure, untitled, "title Three", "url " + three,
            "title One", "url " + one }));
    auto history = lines("^history .* -\\d+$");
    for (auto& line : history)
        line.erase(line.rfind(' '));
    EXPECT_EQ(history,
        (Words { "history " + one + " One 3", "history " + three + " Three 3", "history " + address("untitled.html") + "  1",
            "history " + two + " Two 2", "history " + three + "#end Three 1" }));
    auto file = program.home.read("data/Vandrel/jweb_history.xml");
    EXPECT_NE(file.find("<history_entry url=\"" + one + "\" title=\"One\" views=\"3\" last_access=\"-"), file.npos) << file;
    EXPECT_EQ(lines("not a plain file name").size(), 1u);
    EXPECT_EQ(program.home.read("data/outside.xml"), "");
}

TEST_F(WebView, RunsScriptsInThePageAndReloadsWhatWasAskedFor)
{
    write("one.html", "<title>One</title><script>count = 0</script>");
    write("two.html", "<title>Two</title>");
    start("one.html");
    program.wait_for_line("url " + address("one.html"));
    std::string scripts;
    for (int i = 0; i < 20; ++i)
        scripts += "web read javascript:void(++count%20+%200); ";
    program.send(scripts + "web read javascript:location='kivmessage:counted/'+count;");
    program.wait_for_line("kivmessage counted 20");
    visit("read " + address("two.html") + "; web reload", "url " + address("two.html"));
    EXPECT_TRUE(lines("has ended").empty());
}

TEST_F(WebView, TakesClicksKeysAndTheMenusCommands)
{
    write("form.html", band(0, "kivmessage:play/1/2.5") + R"(
        <input style="position: absolute; top: 50px; left: 0; width: 300px" onfocus="location = 'kivmessage:focused'"
            oninput="location = 'kivmessage:field/' + this.value">
        <p style="position: absolute; top: 100px"><b id=first>needle</b> hay <b id=second>Needle</b>
        <script>
            alert("No dialog stops the page");
            document.onselectionchange = () => {
                if (String(getSelection()).toLowerCase() == "needle")
                    location = "kivmessage:found/" + getSelection().getRangeAt(0).endContainer.parentNode.id;
            };
        </script>)");
    start("form.html");
    program.wait_for_line("url ");
    click_band(0);
    program.wait_for_line("kivmessage play 1 2.5");
    click(on_canvas(100, 60));
    program.wait_for_line("focused");      // in WebKit a key may overtake a click
    type("abc");
    program.wait_for_line("kivmessage field abc");
    key("ctrl+a");
    key("ctrl+c");
    EXPECT_TRUE(eventually([] { return clipboard() == "abc"; }));

    set_clipboard("pasted");
    click(patcher_window.at(68, 12));      // the Edit menu
    wait_for("the Edit menu", [] { return !popups().empty(); });
    wait_for("Paste to be chosen", [&] {      // a menu takes no click in its first moments
        if (!popups().empty())
            click(patcher_window.at(90, 151));
        return !lines("field pasted").empty();
    });

    click(on_canvas(100, 60));
    key("ctrl+f");
    wait_for("the find bar", [&] { return pixel(on_canvas(100, 10)) != green; });
    type("needle\n");
    program.wait_for_line("found first");
    key("ctrl+g");
    program.wait_for_line("found second");
    key("ctrl+g");
    program.wait_for_line("found first");
    key("ctrl+shift+g");
    program.wait_for_line("found second");
    keep_picture("web-find");
    auto marked = [&] { return picture({ on_canvas(0, 100).x, on_canvas(0, 100).y, 300, 100 }).count(0xffff00); };
    EXPECT_TRUE(eventually([&] { return marked() > 0; }));
    key("ctrl+f");
    key("Escape");
    EXPECT_TRUE(eventually([&] { return marked() == 0; }));

    click(on_canvas(200, 250));
    key("ctrl+w");
    wait_until_gone(patcher_window);
}

TEST_F(WebView, ShowsThePageWhereTheBoxIsAndNowhereElse)
{
    // The blue stripe keeps its distance from the page's bottom, and so shows whether the page is cut or laid out anew.
    write("red.html",
        "<body style='background: red'><div style='position: fixed; inset: auto 0 200px; height: 20px; background: blue'>");
    start("red.html", "[0, 0, 400, 800]");
    program.wait_for_line("url ");
    ASSERT_TRUE(screen_shows(red, 400 * 400));
    scroll(on_canvas(440, 200), 60);
    ASSERT_TRUE(screen_shows(blue, 400 * 20));
    EXPECT_NE(pixel(on_canvas(200, -2)), red);
    keep_picture("web-scrolled");

    for (auto* change : { "window flags float; patcher window exec", "window flags nofloat; patcher window exec" }) {
        program.send(std::string("patcher ") + change + ";");
        wait_for("a new window", [&] { return find_window("pages").value_or(patcher_window) != patcher_window; });
        patcher_window = program.window("pages");
        ASSERT_TRUE(screen_shows(blue, 400 * 20)) << change;
    }
    program.send("web hidden 1;");
    ASSERT_TRUE(screen_shows(red, 0));
    program.send("web hidden 0;");
    EXPECT_TRUE(eventually([&] { return pixel(on_canvas(200, 50)) == red; }));
    EXPECT_EQ(lines("^(url|error)").size(), 1u) << "The page has lived through all this";
}

TEST_F(WebView, FollowsTheZoomStaysOnTopAndServesASecondView)
{
    for (std::string color : { "red", "blue" })
        write(color + ".html", "<body style='background: " + color + "'>");
    start("red.html", "[200, 150, 200, 100]");      // in the middle, around which a view zooms
    program.wait_for_line("url ");
    ASSERT_TRUE(screen_shows(red, 200 * 100));
    program.send("floater view zoomfactor 2;");
    ASSERT_TRUE(screen_shows(red, 400 * 200));
    program.send("floater view zoomfactor 1;");
    ASSERT_TRUE(screen_shows(red, 200 * 100));

    for (std::string flag : { "1", "0" }) {
        program.send("floater topmost " + flag + ";");
        wait_for("a new window", [&] { return find_window("pages").value_or(patcher_window) != patcher_window; });
        patcher_window = program.window("pages");
        ASSERT_TRUE(screen_shows(red, 200 * 100)) << flag;
    }
    EXPECT_EQ(lines("^(url|error)").size(), 1u) << "The page has lived through all this";

    program.send("floater addview;");
    wait_for("a second window", [&] { return find_window("pages").value_or(patcher_window) != patcher_window; });
    auto second = program.window("pages");
    second.set_area({ 100, 560, 600, 450 });
    program.wait_for_line("url ");
    ASSERT_TRUE(screen_shows(red, 2 * 200 * 100));
    program.send("web read " + address("blue.html") + ";");
    ASSERT_TRUE(screen_shows(blue, 2 * 200 * 100));
    wait_for("both pages to have loaded", [&] { return lines("^url .*blue").size() == 2; });
    keep_picture("web-two-views");
    program.send("web back;");
    ASSERT_TRUE(screen_shows(red, 2 * 200 * 100));
    second.close();
    ASSERT_TRUE(screen_shows(red, 200 * 100));
    program.send("web forward;");
    EXPECT_TRUE(screen_shows(blue, 200 * 100));
}

TEST_F(WebView, ShowsAndSearchesThePageOfTheChosenTab)
{
    auto tab = [&](const std::string& color) {
        write(color + ".html",
            "<body style='background: " + color + "; color: transparent'>needle<script>document.onselectionchange = () => {"
                + "if (getSelection() == 'needle') location = 'kiv:found_" + color + "'; }</script>");
        return R"({"box": {"kivclass": "newobj", "text": "p )" + color + R"(", "patcher": {"tabbed": 1, "boxes": [
            {"box": {"kivclass": "jweb", "enablefind": 1, "patching_rect": [10, 10, 200, 100], "url": ")"
            + color + R"(.html"}}]}}})";
    };
    program.start({ write("tabs.kivpat",
        R"({"patcher": {"defrect": [100, 100, 600, 400], "boxes": [)" + tab("blue") + ", " + tab("red") + "]}}") });
    patcher_window = program.window("tabs");
    patcher_window.wait_until_drawn();
    auto choose_tab = [&](int x, uint32_t color) {
        click(on_canvas(x, 13));
        wait_for("the tab's page", [&] { return pixel(on_canvas(150, 120)) == color; });
    };
    choose_tab(85, red);
    choose_tab(138, blue);
    EXPECT_TRUE(screen_shows(red, 0));
    click(on_canvas(30, 13));
    EXPECT_TRUE(screen_shows(blue, 0));
    choose_tab(85, red);
    click(on_canvas(150, 120));
    key("ctrl+f");
    wait_for("the find bar", [&] { return pixel(on_canvas(150, 45)) != red; });
    type("needle\n");
    program.wait_for_line("found_red");
    keep_picture("web-tabs");
    EXPECT_TRUE(lines("found_blue").empty());
}

TEST_F(WebView, ShowsAPlaceholderInAnUnlockedPatcher)
{
    write("red.html", "<title>Red</title><body style='background: red'>");
    start("red.html", "[0, 0, 400, 300]", R"("locked": 0, )");
    program.wait_for_line("url ");
    EXPECT_TRUE(eventually([&] { return pixel(on_canvas(200, 200)) == 0xdddddd; }));
    EXPECT_TRUE(screen_shows(red, 0));
    keep_picture("web-unlocked");
}

TEST_F(WebView, OpensInAWindowThatItFills)
{
    program.start({ example("hello.kivpat") });
    program.send("kiv openweb " + write("red.html", "<body style='background: red'>") + ";");
    auto page = program.window("Web Page");
    for (auto area : { Area { 100, 100, 400, 300 }, Area { 100, 100, 900, 700 } }) {
        page.set_area(area);
        EXPECT_TRUE(eventually([&] { return page.area().width == area.width && pixel(page.at(-2, area.height - 60)) == red; }));
    }
}

// Each page asks the kiv object to set a mark, and then says by a link that is open to all that it has asked.
TEST_F(WebView, LetsOnlyTrustedPagesSendToKivAndReadFiles)
{
    auto asking = [](const std::string& name) {
        return "location = 'kiv:mark_" + name + "'; setTimeout(() => location = 'kiv:mark_" + name
            + "', 50); setTimeout(() => location = 'kivmessage:asked/" + name + "', 100);";
    };
    auto reading = [&](const std::string& name) {
        return after_loading("let r = new XMLHttpRequest; r.open('GET', 'file://" + program.home.write("secret.txt", "secret")
            + "'); r.onloadend = () => { document.title = 'read-' + r.responseText + '-" + name + "';" + asking(name)
            + "}; r.send();");
    };
    Server server({ { "/served", after_loading(asking("served")) }, { "/frame", after_loading(asking("frame")) } });
    write("own.html", reading("own"));
    write("framing.html", "<iframe src='" + server.address("/frame") + "'></iframe>");
    auto stranger = program.home.write("own-not/page.html", "<iframe src='../own/empty.html'></iframe>" + reading("stranger"));
    write("empty.html", "");
    std::filesystem::create_symlink(program.home.write("outside.html", reading("linked")), program.home.path("own/link.html"));
    write("sheet.xsl", R"(<stylesheet version="1.0" xmlns="http://www.w3.org/1999/XSL/Transform"><output method="html"/>
        <template match="/"><html xmlns=""><head><title>Transformed</title></head></html></template></stylesheet>)");
    write("page.xml", R"(<?xml version="1.0"?><?xml-stylesheet type="text/xsl" href="sheet.xsl"?><page/>)");

    start("own.html");
    program.wait_for_line("asked own");
    visit("read " + server.address("/served"), "asked served");
    visit("read " + address("framing.html"), "asked frame");
    visit("read " + address("page.xml"), "title Transformed");
    visit("read " + stranger, "asked stranger");
    visit("read " + address("link.html"), "asked linked");

    EXPECT_EQ(lines("mark_").size(), lines("doesn't understand \"mark_own\"").size());
    EXPECT_FALSE(lines("mark_own").empty());
    EXPECT_EQ(lines("not trusted").size(), 4u);
    EXPECT_EQ(lines("^title read-"), (Words { "title read-secret-own", "title read--stranger", "title read--linked" }));
}

// A patcher that lies in the home folder must not lend its trust to what was downloaded there.
TEST_F(WebView, TrustsPagesBesideThePatcherAndInItsProjectButNoneFurtherDown)
{
    auto asking = [](const std::string& name) {
        return after_loading(
            "location = 'kiv:mark_" + name + "'; setTimeout(() => location = 'kivmessage:asked/" + name + "', 100);");
    };
    write("downloads/below.html", asking("below"));
    write("own.html", asking("own"));
    write("Slides.kivproj",      // which nobody opened
        R"({"name": "Slides", "contents": {"patchers": {"pages.kivpat": {"local": 1, "toplevel": 1}}}})");
    start("own.html");
    program.wait_for_line("doesn't understand \"mark_own\"");
    program.wait_for_line("asked own");      // the page's next step would end the visit to another
    visit("read " + address("downloads/below.html"), "asked below");
    EXPECT_EQ(lines("mark_below"), Words {});

    write("Song/data/page.html", asking("project"));
    write("Song/patchers/song.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "jweb", "url": "page.html"}}]}})");
    program.open(write(
        "Song/Song.kivproj", R"({"name": "Song", "contents": {"patchers": {"song.kivpat": {"local": 1, "toplevel": 1}}}})"));
    program.wait_for_line("doesn't understand \"mark_project\"");

    write("Tune/data/page.html", asking("closed"));
    write("Tune/Tune.kivproj", R"({"name": "Tune", "contents": {"patchers": {"tune.kivpat": {"local": 1, "toplevel": 1}}}})");
    program.open(
        write("Tune/patchers/tune.kivpat", R"({"patcher": {"boxes": [{"box": {"kivclass": "jweb", "url": "page.html"}}]}})"));
    program.wait_for_line("doesn't understand \"mark_closed\"");
}

// Its pages offer whatever the file with the results lists, and a click opens that. Without trust a page can't even read its sheet.
TEST_F(WebView, TheDocumentationTrustsOnlyTheProgramsSearchResults)
{
    auto folder = in_build_folder("docs/vignettes/intro"), page = "file://" + folder + "/docintro.kivvig.xml";
    auto results = std::filesystem::path(write("results.json", R"({"results": {}})")).lexically_relative(folder).string();
    write("notes.html", "<script>location = '" + page + "?query=gate&search%5Fresults=" + results + "'</script>");
    start("notes.html");
    program.wait_for_line("search_results=");
    EXPECT_EQ(lines("^title "), Words {});
    visit("read " + page, "title ");
    visit("read kiv:db.refwindowsearch/gate", "title Search Results");

    write("hello.kivpat", R"({"patcher": {"boxes": []}})");      // a stranger's, beside the patcher that shows the page
    visit("read kiv:openfilefront/hello.kivpat/hello.kivpat", "Hello world");
}

TEST_F(WebView, LendsNoTrustToAServerThatRedirects)
{
    Server server({});
    auto own = write("own.html", "");
    write("framing.html", "<iframe src='" + server.address("/to/kiv:mark_frame") + "'></iframe>");
    start("own.html");
    program.wait_for_line("url ");
    visit("read " + server.address("/to/kiv:mark_page"), "not trusted");
    program.wait_for_line(general_failure);
    visit("read " + server.address("/to/file://" + own), general_failure);
    visit("read " + address("framing.html"), "not trusted");
    EXPECT_EQ(lines("mark_"), Words {});
}

TEST_F(WebView, LetsAStrangerOpenOneBrowserForOneClick)
{
    auto opener = program.home.write("bin/xdg-open", "#!/bin/sh\necho \"opened $1\" >> \"$HOME/opened\"\n");
    std::filesystem::permissions(opener, std::filesystem::perms::owner_all);
    program.environment = { "PATH=" + program.home.path("bin") + ":" + std::getenv("PATH") };
    Server server(
        { { "/", band(0, "#", "onclick='launch(`first`); launch(`second`); send(`kivmessage:asked`); return false'") + R"(
        <script>
            let send = link => document.body.appendChild(Object.assign(document.createElement("iframe"), { src: link, hidden: true }));
            let launch = name => send("kiv:launchbrowser/http:%252F%252F" + name);
            launch("unasked");
        </script>)" } });
    start(server.address("/"));
    program.wait_for_line("not trusted");
    click_band(0);
    program.wait_for_line("kivmessage asked");
    program.send("kiv launchbrowser http://last;");
    wait_for("the browsers", [&] {
        auto opened = program.home.read("opened");
        return opened.find("first") != opened.npos && opened.find("last") != opened.npos;
    });
    EXPECT_EQ(std::ranges::count(program.home.read("opened"), '\n'), 2) << program.home.read("opened");
}

TEST_F(WebView, OutlivesItsProcessesAndLeavesNoneBehind)
{
    write("calm.html", "<title>Calm</title>");
    write("loop.html", after_loading("location = 'kivmessage:looping'; setTimeout(() => { for (;;); }, 100);"));
    start("calm.html");
    program.wait_for_line("url ");
    for (auto* name : { "kivrt-web", "WebKitWebProc" }) {
        end_process(name);
        program.wait_for_line("the process that shows the page has ended");
        program.wait_for_line(general_failure);
        visit("reload", "url " + address("calm.html"));
    }

    auto hang = [&] {
        visit("read " + address("loop.html"), "kivmessage looping");
        auto busy = [&] {
            return std::ranges::any_of(descendants(program.id()), [](auto& process) {
                std::string line;
                std::getline(std::ifstream("/proc/" + std::to_string(process.id) + "/stat"), line);
                return process.name.starts_with("WebKitWebProc") && line.find(") R ") != line.npos;
            });
        };
        wait_for("the page to loop", [&, times = 0]() mutable { return (times = busy() ? times + 1 : 0) == 10; });
    };
    hang();
    visit("read " + address("calm.html"), "url " + address("calm.html"));
    hang();
    EXPECT_EQ(lines("^error").size(), 2u);
    auto all = descendants(program.id());
    kill(program.id(), SIGKILL);
    program.wait_for_end();
    EXPECT_TRUE(eventually([&] { return std::ranges::none_of(all, is_running); }));
}

TEST_F(WebView, ALinkMayCloseItsOwnPatcher)
{
    program.start({ example("hello.kivpat"),
        write("closing.kivpat",
            R"({"patcher": {"defrect": [300, 400, 500, 300], "boxes": [
        {"box": {"kivclass": "jweb", "id": "w", "url": ")"
                + write("close.html", band(0, "kivmessage:dispose")) + R"("}},
        {"box": {"kivclass": "newobj", "id": "r", "text": "route kivmessage", "patching_rect": [380, 20, 100, 22]}},
        {"box": {"kivclass": "newobj", "id": "t", "text": "thispatcher", "patching_rect": [380, 60, 80, 22]}}],
        "lines": [{"patchline": {"source": ["w", 0], "destination": ["r", 0]}},
            {"patchline": {"source": ["r", 0], "destination": ["t", 0]}}]}})") });
    patcher_window = program.window("closing");
    click_band(0);
    wait_until_gone(patcher_window);
    EXPECT_TRUE(eventually([&] { return descendants(program.id()).empty(); }));
    EXPECT_EQ(program.quit(), 0);
}

TEST_F(WebView, AWindowThatIsOpenedAgainShowsTheFileDroppedOnIt)
{
    write("red.html", "<body style='background: red'>");
    program.start({ write("outer.kivpat", R"({"patcher": {"defrect": [700, 100, 300, 200], "boxes": [
        {"box": {"kivclass": "newobj", "text": "p inner", "patching_rect": [20, 20, 80, 22],
            "patcher": {"defrect": [100, 100, 500, 300], "boxes": [{"box": {"kivclass": "jweb", "url": "red.html"}}]}}}]}})") });
    auto outer = program.window("outer");
    auto open_inner = [&](uint32_t color) {
        outer.wait_until_drawn();
        double_click(outer.at(60, 30 + menu_bar_height));
        patcher_window = program.window("inner");
        wait_for("the page", [&] { return pixel(on_canvas(100, 100)) == color; });
    };
    open_inner(red);
    drop_files(patcher_window, on_canvas(100, 100), { write("blue.html", "<body style='background: blue'>") });
    wait_for("the dropped page", [&] { return pixel(on_canvas(100, 100)) == blue; });
    patcher_window.close();
    wait_until_gone(patcher_window);
    open_inner(blue);
    outer.close();
    dialog_of(outer);      // about the page that was dropped
}
