// The text of boxes: their text fields, and the sizes that follow from it.
#include <gtest/gtest.h>
#include <kiv/font.h>
#include <kiv/jgraphics.h>
#include <kiv/surface.h>
#include <kiv/textfield.h>
#include <kiv/textlayout.h>
#include <kiv/uibox.h>

#include <cmath>
#include <string>

#include "core/atoms/atom.h"
#include "patcher/box/box.h"
#include "patcher/hooks.h"
#include "support/support.h"

namespace {

std::string heard;
std::string take_heard() { return std::exchange(heard, {}); }

struct Label : kiv::Box {
    static constexpr int32_t box_flags = JBOX_TEXTFIELD;
    void text_changed() { heard += "own "; }
};

struct LabelView : kiv::Object {
    void box_notify(t_symbol*, kiv::Atoms atoms) { heard += std::string(atom_getsym(&atoms[0])->name) + ' '; }
    char visible = 1;
    char locked = 1;
};

class TextFields : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        start_core();
        kiv::BoxClass<Label>("testlabel", JBOXCLASS_TEXT | JBOXCLASS_FIXWIDTH).raw<&Label::text_changed>("textchanged");
        kiv::Class<LabelView>("labelview", sym::nobox)
            .on<&LabelView::box_notify>("boxnotify")
            .attribute<&LabelView::visible>("visible")
            .attribute<&LabelView::locked>("locked");
    }
    void SetUp() override
    {
        patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
        box = static_cast<t_jbox*>(newobject_sprintf(patcher, "@kivclass testlabel @text first @patching_rect 10 10 200 20"));
        ASSERT_TRUE(box);
        field = jbox_get_textfield(box);
        ASSERT_TRUE(field);
        take_heard();
        posted();
    }
    void TearDown() override { object_free(patcher); }

    std::string text() const { return reinterpret_cast<const char*>(object_method(field, sym::getptr)); }
    int32_t capacity() const
    {
        char* words;
        int32_t size = 0;
        object_method(field, gensym("gettextptr"), &words, &size);
        return size;
    }
    struct Layout {
        double width, height, line_width, line_height;
        int32_t lines;
    };
    Layout layout(double width) const
    {
        Layout l { .width = width };
        object_method(field, sym::getlayoutinfo, 1, &l.width, &l.height, &l.lines, &l.line_width, &l.line_height);
        return l;
    }

    t_jpatcher* patcher;
    t_jbox* box;
    t_object* field;
};

TEST_F(TextFields, KeepTheirText)
{
    auto* view = kiv::make<LabelView>();
    patcher->add_view(view);
    EXPECT_EQ(text(), "first");
    EXPECT_EQ(capacity(), 31);
    auto change = [&](const char* message, const char* words) { return object_method(field, gensym(message), words); };
    EXPECT_EQ(change("settext", "cd"), 0);
    EXPECT_EQ(take_heard(), "textchanged own ");
    EXPECT_EQ(change("settext", "cd"), 0);
    EXPECT_EQ(take_heard(), "");
    change("prependtext", "ab");
    change("appendtext", "ef");
    EXPECT_EQ(text(), "abcdef");
    change("appendtext", text().c_str());
    object_method(field, gensym("appendtext"), object_method(field, sym::getptr));      // itself
    EXPECT_EQ(text(), "abcdefabcdefabcdefabcdef");

    std::string longer(100, 'x');
    change("settext", longer.c_str());
    EXPECT_EQ(text(), longer);
    EXPECT_EQ(capacity(), 100);
    change("settext", "short");
    EXPECT_EQ(capacity(), 100);
    object_method(field, gensym("resizetextbuffer"), 3);
    EXPECT_EQ(text(), "sho");
    EXPECT_EQ(static_cast<int32_t>(object_method(field, gensym("resizetextbuffer"), -2)), -1);
    EXPECT_EQ(static_cast<int32_t>(object_method(field, sym::settext, nullptr)), -1);
    EXPECT_EQ(text(), "sho");

    EXPECT_FALSE(object_new_typed(sym::nobox, sym::textfield, 0, nullptr));
    EXPECT_EQ(posted(), std::vector<std::string> { "textfield_new: first parameter needs to be the owner." });
    patcher->remove_view(view);
    object_free(view);
}

TEST_F(TextFields, TellOfTheirSettings)
{
    auto* view = kiv::make<LabelView>();
    patcher->add_view(view);
    t_jrgba red { 1, 0, 0, 1 }, color;
    EXPECT_EQ(textfield_set_textcolor(field, &red), 0);
    textfield_set_wordwrap(field, 0);
    textfield_set_selectallonedit(field, 0);
    EXPECT_EQ(take_heard(), "textcolor wordwrap ");
    EXPECT_EQ(object_attr_getjrgba(box, sym::textcolor, &color), 0);
    EXPECT_EQ(color.red, 1);
    EXPECT_EQ(textfield_get_selectallonedit(field), 0);
    EXPECT_NE(textfield_set_bgcolor(field, &red), 0);
    EXPECT_EQ(textfield_set_textcolor(nullptr, &red), -1);
    EXPECT_EQ(textfield_get_owner(field), box);
    patcher->remove_view(view);
    object_free(view);
}

TEST_F(TextFields, MeasureWhatTheyShow)
{
    object_method(field, sym::settext, "some words that need more than a line");
    auto wide = layout(1000), narrow = layout(80);
    EXPECT_EQ(wide.lines, 1);
    EXPECT_EQ(wide.height, wide.line_height);
    EXPECT_GT(narrow.lines, 2);
    EXPECT_LE(narrow.width, 80);
    EXPECT_NEAR(narrow.height - 6, narrow.lines * (narrow.line_height - 6), narrow.lines);

    textfield_set_textmargins(field, 14, 3, 4, 23);
    EXPECT_EQ(layout(1000).width, wide.width + 10);
    EXPECT_EQ(layout(1000).height, wide.height + 20);
    textfield_set_textmargins(field, 4, 3, 4, 3);
    textfield_set_wordwrap(field, 0);
    EXPECT_EQ(layout(80).lines, 1);
    EXPECT_EQ(layout(80).width, wide.width);
    object_attr_setfloat(box, sym::fontsize, 24);
    EXPECT_NEAR(layout(80).width - 8, 2 * (wide.width - 8), 4);
    textfield_set_wordwrap(field, 1);
    object_attr_setfloat(box, sym::fontsize, 12);

    // The buffer may be changed in place.
    auto* buffer = reinterpret_cast<char*>(object_method(field, sym::getptr));
    buffer[4] = 0;
    EXPECT_LT(layout(1000).width, wide.width / 2);

    // The empty last line counts while it is typed into.
    object_method(field, sym::settext, "one\n");
    auto closed = layout(200);
    EXPECT_EQ(object_method(field, gensym("seteditview"), patcher), 1);
    EXPECT_EQ(layout(200).lines, closed.lines + 1);
    EXPECT_GT(layout(200).height, closed.height);
    EXPECT_EQ(object_method(field, gensym("seteditview"), nullptr), 0);
    EXPECT_EQ(layout(200).lines, closed.lines);
}

TEST_F(TextFields, GiveBoxesTheirSize)
{
    box->boxstate = BOX_READY;
    object_method(box, sym::settext, "some words that need more than a line");
    typedmess(box, sym::bfixwidth, 0, nullptr);
    double width = box->patching_rect.width;
    EXPECT_EQ(width, layout(1000).width + 2);
    double size[] { 60, 20 };
    object_attr_setdouble_array(box, sym::patching_size, 2, size);
    EXPECT_EQ(box->patching_rect.width, 60);
    EXPECT_EQ(box->patching_rect.height, layout(60).height);      // high enough for all its lines
    object_method(box, gensym("reline"), sym::patching_rect, 2);
    EXPECT_EQ(layout(box->patching_rect.width).lines, 2);
    EXPECT_LT(box->patching_rect.width, width);
}

// How much of the drawing is dark, how much red.
TEST_F(TextFields, AreDrawnInTheirColor)
{
    auto* surface = jgraphics_image_surface_create(SURFACE_ARGB, 200, 20);
    static t_jgraphics* g;
    g = jgraphics_create(surface);
    auto usual = std::exchange(patcher_hooks.graphics_of, [](void*) { return g; });
    auto* view = kiv::make<LabelView>();
    auto drawn = [&] {
        jgraphics_set_source_rgba(g, 1, 1, 1, 1);
        jgraphics_rectangle(g, 0, 0, 200, 20);
        jgraphics_fill(g);
        object_method(field, sym::paint, view);
        t_jrgba darkest { 1, 1, 1, 1 };
        for (int x = 0; x < 200; ++x)
            for (int y = 0; y < 20; ++y) {
                t_jrgba pixel;
                jgraphics_image_surface_get_pixel(surface, x, y, &pixel);
                if (pixel.green < darkest.green)
                    darkest = pixel;
            }
        return darkest;
    };
    t_jrgba red { 1, 0, 0, 1 };
    textfield_set_textcolor(field, &red);
    object_method(field, sym::settext, "HHHH");
    EXPECT_LT(drawn().green, 0.2);
    EXPECT_GT(drawn().red, 0.9);
    object_method(field, sym::settext, "");
    EXPECT_EQ(drawn().green, 1);
    textfield_set_emptytext(field, gensym("HHHH"));
    EXPECT_NEAR(drawn().green, 0.5, 0.1);
    EXPECT_NEAR(drawn().red, 0.5, 0.1);
    object_method(field, gensym("seteditview"), view);      // the editor shows it now
    EXPECT_EQ(drawn().green, 1);
    patcher_hooks.graphics_of = usual;
    object_free(view);
    jgraphics_destroy(g);
    jgraphics_surface_destroy(surface);
}

}
