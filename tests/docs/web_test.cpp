// The parts of the web view that need no page: links, the packets of the page program, and the box without a display.
#include <gtest/gtest.h>
#include <kiv/convenience.h>

#include <string>
#include <thread>
#include <utility>

#include "app/lifecycle/event_pump.h"
#include "docs/web/links.h"
#include "docs/web/protocol.h"
#include "docs/web/web_box.h"
#include "support/events.h"
#include "support/file_tree.h"
#include "support/viewed_patcher.h"
#include "system/events/event_context.h"

namespace {

// Each atom with a letter for its type; "none" for an address that is no message.
std::string atoms_in(const std::string& address)
{
    auto link = read_link(address);
    if (!link)
        return "none";
    std::string text;
    for (auto& atom : link->atoms)
        text += atom.type == ATOM_SYMBOL ? "s(" + std::string(atom.s->name) + ")"
            : atom.type == ATOM_LONG     ? "l(" + std::to_string(atom_getlong(&atom)) + ")"
                                         : "f(" + std::to_string(atom_getfloat(&atom)) + ")";
    return text;
}

}

TEST(WebLinks, BecomeAtoms)
{
    start_core();
    const std::string long_piece(5000, 'x');
    const std::pair<std::string, std::string> cases[] = {
        { "kivmessage:play/1/2.5", "s(play)l(1)f(2.500000)" },
        { "kivmessage:", "" },
        { "kiv:a//b/", "s(a)s()s(b)" },
        { "kiv:/a", "s()s(a)" },
        { "kiv:a%20b/c+d/e%2Bf/g%252Bh", "s(a b)s(c d)s(e f)s(g+h)" },
        { "kiv:a%2Fb/c%252Fd/e%5C/f", "s(a)s(b)s(c/d)s(e\\/f)" },
        { "kiv:100%/%4/%zz", "s(100%)s(%4)s(%zz)" },
        { "kiv:-/./-3/-.5/7./1-2/1.2.3/1e3", "s(-)s(.)l(-3)f(-0.500000)f(7.000000)s(1-2)s(1.2.3)s(1e3)" },
        { "kiv:99999999999/-" + std::string(400, '9'), "l(2147483647)l(-2147483648)" },
        { "kiv:" + long_piece, "s(" + long_piece + ")" },
        { "kiv:a%00b", "none" },
        { "kiv:a%25FF", "none" },
        { "Kiv:quit", "none" },
    };
    for (auto& [address, atoms] : cases)
        EXPECT_EQ(atoms_in(address), atoms) << address;
}

TEST(WebLinks, OfAnUntrustedPageOnlyOpenTheBrowserAfterAClick)
{
    start_core();
    const struct {
        const char* address;
        int32_t flags;
        bool is_allowed;
    } cases[] = {
        { "kivmessage:quit", 0, true },
        { "kiv:quit", web::TRUSTED, true },
        { "kiv:quit", web::CLICKED, false },
        { "kiv:db.refwindowsearch/gate", web::CLICKED, false },
        { "kiv:launchbrowser/https:%252F%252Fa.example", web::CLICKED, true },
        { "kiv:launchbrowser/https:%252F%252Fa.example", 0, false },
        { "kiv:launchbrowser/file:%252F%252F%252Fetc", web::CLICKED, false },
        { "kiv:openweb/https:%252F%252Fa.example", web::CLICKED, false },
        { "kiv:launchbrowser", web::CLICKED, false },
    };
    for (auto& c : cases)
        EXPECT_EQ(is_allowed(read_link(c.address).value(), c.flags), c.is_allowed) << c.address << ' ' << c.flags;
}

TEST(WebLinks, ANameWithoutASchemeIsAFileOrAServer)
{
    start_core();
    FileTree files;
    files.write("a b.html", "");
    EXPECT_EQ(completed_address((files.name + "/a b.html#top").c_str()), "file://" + files.name + "/a%20b.html#top");
    EXPECT_EQ(completed_address("/no such/file"), "file:///no%20such/file");
    EXPECT_EQ(completed_address("a.example/b:c"), "http://a.example/b:c");
    EXPECT_EQ(completed_address("localhost:8000/a"), "http://localhost:8000/a");
    EXPECT_EQ(completed_address("about:blank"), "about:blank");
}

TEST(WebLinks, ASearchReplacesTheOneBeforeAndKeepsItsWholeQuery)
{
    start_core();
    EXPECT_EQ(read_link("kiv:db.refwindowsearch/km%2Fh").value().query, "km/h");
    EXPECT_EQ(read_link("kiv:db.refwindowsearch/%2F").value().query, "/");
    auto query = read_link("kiv:db.refwindowsearch/a%26b%23c").value().query;
    for (std::string rest : { "", "#top", "?search_results=old.json&query=old" }) {
        auto address = search_documentation("file:///docs/page.xml" + rest, query);
        EXPECT_TRUE(address.starts_with("file:///docs/page.xml?search_results=../")) << address;
        EXPECT_TRUE(address.ends_with(".json&query=a%26b%23c")) << address;
    }
    EXPECT_EQ(search_documentation("http://a.example/?file://", query), "");
}

TEST(WebPackets, ArriveInAnyPiecesAndAreBounded)
{
    auto bytes =
        web::bytes_of({ web::Kind::FAILED, web::general_failure, "", 7 }) + web::bytes_of({ web::Kind::TITLE, 0, "One" });
    web::PacketReader reader;
    std::string seen;
    for (char& byte : bytes) {
        reader.add({ &byte, 1 });
        if (auto packet = reader.take())
            seen += std::to_string(packet->visit) + ' ' + std::to_string(packet->value) + ' ' + packet->text + ';';
    }
    EXPECT_EQ(seen, "7 -2146697211 ;0 0 One;");

    for (auto bad : { web::Packet { web::Kind::COUNT }, { web::Kind::LINK, 0, std::string(web::longest_text + 1, 'x') } }) {
        web::PacketReader refusing;
        refusing.add(web::bytes_of(bad).substr(0, 13));
        EXPECT_FALSE(refusing.take());
        EXPECT_TRUE(refusing.is_broken());
    }
}

class WebBox : public ViewedPatcher {
protected:
    WebBox() { patcher->locked = 1; }
    std::string url() const { return object_attr_getsym(box, sym::url)->name; }
    void send(const char* selector, const char* text = "") { object_method_parse(box, gensym(selector), text, nullptr); }

    t_jweb* box = static_cast<t_jweb*>(add_box("@kivclass jweb @patching_rect 10 20 100 100"));
};

TEST_F(WebBox, TakesEveryMessageWithoutADisplay)
{
    add_view();
    patcher->vis();
    send("read", "http://a.example/");
    for (auto* message : { "readfile", "back", "forward", "reload", "gethistory", "writehistory" })
        send(message);
    for (auto* question : { "canback", "canforward", "cancut", "cancopy", "canpaste", "canselectall" }) {
        char answer = 1;
        object_method(box, gensym(question), &answer);
        EXPECT_EQ(answer, 0) << question;
    }
    dispatch_events(0);
    EXPECT_EQ(url(), "http://a.example/");
    EXPECT_EQ(posted(), std::vector<std::string>());
}

TEST_F(WebBox, AFailureReturnsToThePageLastLoaded)
{
    send("read", "http://a.example/first");
    box->page_failed(404);
    EXPECT_EQ(url(), "http://a.example/first") << "there is none, and copies of the box need the address";
    box->page_loaded("http://a.example/one", false);
    box->page_loaded("http://a.example/by%20a%20link", false);
    send("read", "http://a.example/dead");
    send("read", "http://a.example/dead/too");
    box->page_failed(404);
    EXPECT_EQ(url(), "http://a.example/by a link");
}

TEST_F(WebBox, MessagesOfAnotherThreadWaitInTheirOrder)
{
    for (auto* address : { "http://a.example/1", "http://a.example/2", "http://a.example/3" })
        box->page_loaded(address, false);
    std::thread([this] {
        EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
        for (auto* message : { "back", "back", "forward" })
            send(message);
    }).join();
    EXPECT_EQ(url(), "http://a.example/3");
    start_event_timer();
    EXPECT_TRUE(comes_about([this] { return url() == "http://a.example/2"; })) << url();
    stop_event_timer();
}

TEST_F(WebBox, AutosizeKeepsItsDistanceFromTheViewsEdges)
{
    auto* view = add_view();
    patcher->vis();
    auto resize = [&](double width, double height) {
        const double rect[] = { 50, 50, width, height };
        object_attr_setdouble_array(view, sym::rect, 4, rect);
        return std::pair(box->patching_rect.width, box->patching_rect.height);
    };
    resize(400, 300);
    object_attr_setchar(box, gensym("autosize"), 1);
    EXPECT_EQ(resize(500, 450), std::pair(200.0, 250.0));
    EXPECT_EQ(resize(200, 150), std::pair(80.0, 60.0));
}

// A document says how large it is, and so does the history.
TEST_F(WebBox, AutosizeBeginsWithTheSizeThatTheBoxHas)
{
    object_free(box);
    auto* view = add_view();
    const double rect[] = { 50, 50, 500, 400 };
    object_attr_setdouble_array(view, sym::rect, 4, rect);
    patcher->vis();
    box = static_cast<t_jweb*>(add_box("@kivclass jweb @autosize 1 @patching_rect 20 20 200 150"));
    dispatch_events(0);
    EXPECT_EQ(box->patching_rect.width, 200);
    EXPECT_EQ(box->patching_rect.height, 150);
}

TEST_F(WebBox, TheFirstAddressCanBeUndone)
{
    object_attr_setsym(box, sym::url, gensym("http://a.example/"));
    EXPECT_EQ(url(), "http://a.example/");
    object_attr_setsym(box, sym::url, sym::empty);
    EXPECT_EQ(url(), "");
}
