// What happens to the links of a sound server's ports, and which of them are wanted after that.
#include <gtest/gtest.h>

#include "devices/port_links.h"

using namespace std::chrono_literals;
using devices::PortLinks;
using Names = PortLinks::Names;

namespace {

struct Change {
    char what;      // '+' a link, '-' a link, 'p' its other port goes, 's' the server goes, 'b' the program's ports are made anew
    const char *port = "", *other = "";
    std::chrono::milliseconds later {};
};

struct Case {
    const char* title;
    std::vector<Change> changes;
    Names wanted;
    bool wants_none;
};

TEST(PortLinks, AreGivenUpOnlyByWhoTakesThemOff)
{
    const Change left { '+', "out_1", "sink:l" }, right { '+', "out_2", "sink:r" };
    const Case cases[] {
        { "nothing has been linked", { { 'b' } }, {}, false },
        { "taken off", { left, right, { '-', "out_1", "sink:l" }, { 'b' } }, {}, true },
        { "taken off long before the port went", { left, { '-', "out_1", "sink:l" }, { 'p', "", "sink:l", 5s }, { 'b' } }, {},
            true },
        { "gone with the port",
            { left, right, { '-', "out_1", "sink:l" }, { '-', "out_2", "sink:r" }, { 'p', "", "sink:l", 1ms } }, { "sink:l" },
            false },
        { "the port is told first", { left, { 'p', "", "sink:l" }, { '-', "out_1", "sink:l" }, { 'b' } }, { "sink:l" }, false },
        { "the server went", { left, { 's' }, { 'b' } }, { "sink:l" }, false },
        { "taken off before the server went", { left, { '-', "out_1", "sink:l" }, { 's' }, { 'b' } }, {}, false },
        { "moved elsewhere", { left, { '+', "out_1", "tape:l" }, { '-', "out_1", "sink:l" }, { 'b' } }, { "tape:l" }, false },
        { "another device", { left, { 'b', "tape" } }, {}, false },
    };
    for (auto& [title, changes, wanted, wants_none] : cases) {
        SCOPED_TRACE(title);
        PortLinks links;
        links.begin("");
        PortLinks::Time now;
        for (auto& [what, port, other, later] : changes) {
            now += later;
            if (what == '+')
                links.made(port, other);
            else if (what == '-')
                links.gone(port, other, now);
            else if (what == 'p')
                links.port_gone(other, now);
            else if (what == 's')
                links.server_gone();
            else
                links.begin(port);
        }
        EXPECT_EQ(links.wanted("out_1"), wanted);
        EXPECT_EQ(links.wants_none("out_1"), wants_none);
    }
}

TEST(PortLinks, AreMissingUntilTheirPortIsLinkedAgain)
{
    PortLinks links;
    links.begin("");
    links.made("out_1", "speaker:l");
    links.gone("out_1", "speaker:l", {});
    links.made("out_1", "sink:l");
    EXPECT_FALSE(links.port_gone("tape:l", {}));
    EXPECT_TRUE(links.port_gone("sink:l", {}));
    links.made("out_1", "speaker:l", true);
    links.made("out_1", "speaker:l");      // as the server tells, too
    EXPECT_EQ(links.ports_that_miss("sink:l"), Names { "out_1" });
    EXPECT_EQ(links.missing().size(), 1u);
    EXPECT_EQ(links.wanted("out_1"), Names { "sink:l" });
    EXPECT_EQ(links.stand_ins("out_1"), Names { "speaker:l" });

    links.made("out_2", "sink:l");      // whoever has the port links it otherwise now
    EXPECT_TRUE(links.missing().empty());
}

}
