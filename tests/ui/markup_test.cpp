// Markup from its text to tokens on the screen, and the box whose links send messages.
#include "ui/markup/markup.h"

#include <gtest/gtest.h>
#include <kiv/convenience.h>
#include <kiv/dictionary.h>
#include <kiv/scheduler.h>
#include <kiv/string.h>

#include <thread>
#include <utility>

#include "core/atoms/atom.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "graphics/drawing/display.h"
#include "patcherview/canvas/canvas.h"
#include "patcherview/components/box_component.h"
#include "support/boxes.h"
#include "support/support.h"
#include "ui/markup/markup_component.h"
#include "ui/markup/to_markup.h"

namespace {

// The text with each word's style behind it, where that isn't the plain one of 12 points: "abc def{b}".
std::string described(HypertextComponent& hypertext)
{
    juce::String text;
    for (auto& token : hypertext.getTextLayout().tokens()) {
        juce::String style;
        style << (token.font.isBold() ? "b" : "") << (token.font.isItalic() ? "i" : "") << (token.font.isUnderlined() ? "u" : "");
        if (token.font.getHeight() != 12)
            style << int(token.font.getHeight());
        if (token.colour != juce::Colours::black)
            style << "#" << token.colour.toDisplayString(false);
        text << token.text << (style.isEmpty() || token.kind != TokenLayout::Kind::WORD ? "" : "{" + style + "}");
    }
    for (auto& link : hypertext.getLinks())
        text << " [" << link.action << (link.tooltip.isEmpty() ? "" : "|") << link.tooltip << "]";
    return text.toStdString();
}

juce::MouseEvent event_at(juce::Component& c, juce::Point<float> place)
{
    return { juce::Desktop::getInstance().getMainMouseSource(), place, {}, 0, 0, 0, 0, 0, &c, &c, {}, place, {}, 1, false };
}

juce::Point<float> centre_of_link(HypertextComponent& hypertext, size_t link)
{
    return hypertext.getTextLayout().tokens().at(size_t(hypertext.getLinks().at(link).lastToken)).area.getCentre();
}

std::string repeated(const std::string& text, int count)
{
    return juce::String::repeatedString(juce::String::fromUTF8(text.c_str()), count).toStdString();
}

class MarkupText : public testing::Test {
protected:
    MarkupText()
    {
        start_core();
        display_init();
        component = std::make_unique<MarkupComponent>(nullptr, true);
        component->setSize(200, 100);
        elements = hashtab_new(0);
    }
    ~MarkupText() override { object_free(elements); }

    void define(const char* name, const char* format, int link, int bold, int underline, const t_jrgba* color = nullptr)
    {
        auto* element = markup_newrun(color, gensym(name), gensym(format), link, bold, 0, underline);
        hashtab_storeflags(elements, gensym(name), element, OBJPTR_MEMORY);
    }

    HypertextComponent& show(const std::string& text)
    {
        EXPECT_FALSE(markup_layout(component.get(), text, { gensym("Arial"), 12, black, false, true, blue }, elements)) << text;
        return component->getHypertext();
    }

    const t_jrgba black { 0, 0, 0, 1 }, blue { 0, 0, 1, 1 }, red { 1, 0, 0, 1 };
    std::unique_ptr<MarkupComponent> component;
    t_hashtab* elements;
};

TEST_F(MarkupText, BecomesStyledRunsAndLinks)
{
    define("def", "see %s %n%s", 1, 1, 0);
    define("warn", "", 0, 0, 1, &red);
    const std::pair<std::string, std::string> cases[] = {
        { "", "" },
        { " abc \n\t <B>def</B>ghi", "abc def{b} ghi" },
        { "<i>Hello</i> , <u>you two</u>", "Hello{i}, you two{u}" },
        { "a<br/> b<br/><br/>c", "a\rb\r\rc" },
        { "<font size='20' color='#ff0000'>big <font color='a0A0a0'>grey</font></font>small",
            "big{20#FF0000} grey{20#A0A0A0} small" },
        { "<font color='red' size='-1'>x</font> <what>y</what>", "x y" },
        { "<b><a HREF='foo 1 2' title='tip'>one </a></b> <a>two</a>", "one{u#0000FF} two{u#0000FF} [foo 1 2|tip] [foo 1 2]" },
        { "<link id='3' name='a b'>x</link>", "x{u#0000FF} [link id 3 name \"a b\" ]" },
        { "<DEF>metro</DEF> x", "metro{b#0000FF} x [see metro %n%s]" },
        { "<warn>hot  </warn>!", "hot{u#FF0000}!" },
        { "<def>lost<warn>in</warn></def> x", "in{bu#FF0000} x{b}" },
        { markup_escape("a & <b>"), "a & <b>" },
        { repeated("x", 3000), repeated("x", 2047) },
        { repeated("я", 1500), repeated("я", 1023) },
    };
    for (auto& [text, shown] : cases)
        EXPECT_EQ(shown, described(show(text))) << text;
}

TEST_F(MarkupText, WrapsJustifiesAndGrowsWithItsLines)
{
    int line = show("one").getHeight() - 4;
    EXPECT_EQ(12, line);
    EXPECT_EQ(3 * line + 4, show("one<br/>two<br/>three").getHeight());
    for (auto* word : { "word ", "語" }) {
        auto& hypertext = show(repeated(word, 400));
        EXPECT_GT(hypertext.getHeight(), component->getHeight());
        for (auto& token : hypertext.getTextLayout().tokens())
            ASSERT_TRUE(token.kind != TokenLayout::Kind::WORD || token.area.getRight() <= 196) << word;
    }
    markup_setjustification(*component, 2);
    EXPECT_NEAR(196, show("one ").getTextLayout().tokens()[0].area.getRight(), 0.01);
    markup_setjustification(*component, 1);
    EXPECT_NEAR(98, show("one").getTextLayout().tokens()[0].area.getCentreX(), 0.01);
}

// "small BIG" on one line and "BIG" on the next are taller than "small" above "BIG BIG".
TEST_F(MarkupText, EndsItsLayoutWhereOnlyTheWiderTextNeedsAScrollBar)
{
    auto& hypertext = show("small small <font size='40'>I I I</font>");
    for (int width = 40; width < 200; ++width) {
        for (int height = 20; height < 160; height += 3) {
            component->setSize(width, height);
            ASSERT_LE(hypertext.getWidth(), width);
        }
    }
}

TEST_F(MarkupText, IsLaidOutByMessages)
{
    define("o", "object %s", 1, 0, 1);
    for (auto [text, is_well_formed] : { std::pair("<o>gate</o>", 1), { "<o>gate</o> & more", 0 } }) {
        void* layout = object_new(sym::nobox, gensym("layout"));
        object_method(layout, gensym("setcomponent"), component.get());
        object_method(layout, gensym("setinitialfont"), gensym("Arial"), 11, &black);
        object_method(layout, gensym("setlinkstyle"), 0, 1, &blue);
        object_method(layout, gensym("initparsing"), text, elements);
        EXPECT_EQ(is_well_formed, object_method(layout, gensym("parse")));
        object_free(layout);
        EXPECT_EQ("gate{u11#0000FF} [object gate]", described(component->getHypertext()));
    }
}

// ---- the box --------------------------------------------------------------------------------------------------------------

// Notes what it is sent, and frees the doomed object.
struct Receiver : kiv::Object {
    void anything(t_symbol* s, kiv::Atoms atoms)
    {
        heard = std::string(s->name) + ' ' + atoms_text(atoms);
        object_free(std::exchange(doomed, nullptr));
    }
    void clicked(int32_t argc, t_atom* argv) { heard = "clicked " + atoms_text({ argv, size_t(argc) }); }
    std::string heard;
    t_object* doomed = nullptr;
};

class MarkupBox : public testing::Test {
protected:
    MarkupBox()
    {
        start_core();
        display_init();
        if (!kiv::class_of<Receiver>)
            kiv::Class<Receiver>("testmarkupreceiver", sym::nobox)
                .on<&Receiver::anything>("anything")
                .on<&Receiver::clicked>(to_markup_listener::linkaction, "clicked");
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        x = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass markup @fontsize 12 @linkunderline 0 @linkcolor 0 0 0 1"));
        view = open_view();
    }
    ~MarkupBox() override
    {
        object_free(patcher);
        EXPECT_EQ(std::vector<std::string> {}, posted());
    }

    t_patcherview* open_view()
    {
        auto arguments = atoms_of(static_cast<t_object*>(patcher), sym::empty);
        return static_cast<t_patcherview*>(object_new_typed(sym::nobox, sym::patcherview, 2, arguments.data()));
    }
    HypertextComponent& hypertext(t_patcherview* in)
    {
        return dynamic_cast<MarkupComponent&>(*in->canvas->getComponentForObject(x)->containedComponent()).getHypertext();
    }
    void send(const char* selector, const char* words) { object_method_parse(x, gensym(selector), words, nullptr); }
    void set_text(const char* text) { object_attr_setsym(x, gensym("text"), gensym(text)); }

    void click(size_t pressed, size_t released)
    {
        auto& text = hypertext(view);
        text.mouseDown(event_at(text, centre_of_link(text, pressed)));
        text.mouseUp(event_at(text, centre_of_link(text, released)));
    }

    t_jpatcher* patcher;
    t_jbox* x;
    t_patcherview* view;
};

TEST_F(MarkupBox, EveryLivingViewFollowsItsText)
{
    send("set", "two");
    auto *second = open_view(), *third = open_view();
    object_free(third);
    send("append", "<i>three</i>");
    send("prepend", "one");
    send("fontsize", "14");
    for (auto* in : { view, second })
        EXPECT_EQ("one{14} two{14} three{i14}", described(hypertext(in)));

    auto* saved = dictionary_new();
    object_method(x, gensym("appendtodictionary"), saved);
    const char* text = "";
    dictionary_getstring(saved, gensym("text"), &text);
    EXPECT_STREQ("one two <i>three</i>", text);
    object_free(saved);

    send("set", "");
    EXPECT_EQ("", described(hypertext(view)));
}

TEST_F(MarkupBox, PostsWhatIsWrongOnce)
{
    open_view();
    set_text("<b>a</b> & b");
    send("define_element", "def see 1 1");
    auto lines = posted();
    ASSERT_EQ(3u, lines.size());
    EXPECT_TRUE(lines[0].ends_with("parsing error at line 1: not well-formed (invalid token)")) << lines[0];
    EXPECT_EQ("text: <foo><b>a</b> & b</foo>", lines[1]);
    EXPECT_TRUE(lines[2].ends_with("not enough arguments for define_element")) << lines[2];
    EXPECT_EQ("a{b}", described(hypertext(view)));
}

TEST_F(MarkupBox, ShowsMessagesOfOtherThreadsLaterAndInTheirOrder)
{
    std::thread([this] {
        send("define_element", "def \"see %s\" 1 1 0");
        send("set", "<def>a</def> <late>b</late>");
        send("define_element", "late x 0 0 1 0 #ff0000");
    }).join();
    EXPECT_EQ("", described(hypertext(view)));
    for (int i = 0; i < 100 && hypertext(view).getLinks().empty(); ++i)
        milf_idle();
    EXPECT_EQ("a{b} b [see a]", described(hypertext(view)));
    send("undefine_element", "def");
    send("append", "c");
    EXPECT_EQ("a b{i#FF0000} c", described(hypertext(view)));
}

TEST_F(MarkupBox, LinksGoToTheOutletAListenerOrAReceiver)
{
    Box box(x);
    set_text("<a href='foo  1 2' title='tip'>one</a> and <a href='; markuptest set 60'>two</a>");
    auto& text = hypertext(view);
    text.mouseMove(event_at(text, centre_of_link(text, 0)));
    EXPECT_EQ("tip", text.getTooltip());
    click(0, 1);
    EXPECT_EQ("", box.heard());
    click(0, 0);
    EXPECT_EQ("[0] foo 1 2", box.heard());
    box.send("preservehref 1");
    click(0, 0);
    EXPECT_EQ("[0] foo  1 2", box.heard());
    box.send("preservehref 0");

    auto* listener = kiv::make<Receiver>();
    object_attr_setobj(x, gensym("listener"), listener);
    box.send("listenermessage clicked");
    click(0, 0);
    EXPECT_EQ("clicked foo 1 2", listener->heard);
    EXPECT_EQ("", box.heard());
    object_free(listener);
    EXPECT_EQ(nullptr, object_attr_getobj(x, gensym("listener")));

    auto* receiver = kiv::make<Receiver>();
    receiver->doomed = std::exchange(box.x, nullptr);
    gensym("markuptest")->thing = receiver;
    click(1, 1);
    EXPECT_EQ("set 60", receiver->heard);
    EXPECT_FALSE(is_object(x));
    object_free(std::exchange(gensym("markuptest")->thing, nullptr));
}

}
