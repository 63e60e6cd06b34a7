// Drawing by messages.
#include "graphics/objects/mgraphics.h"

#include <gtest/gtest.h>
#include <kiv/atomarray.h>

#include "core/atoms/atomarray.h"
#include "core/text/atom_text.h"
#include "graphics/graphics.h"
#include "support/support.h"

namespace {

// Messages are written as in a message box; an answer comes back as text.
class MessageDrawing : public testing::Test {
protected:
    void SetUp() override { start_core(); }

    static t_object* make(const char* name, const char* arguments = "")
    {
        auto atoms = atoms_parsetext(arguments);
        return static_cast<t_object*>(object_new_typed(sym::nobox, gensym(name), int32_t(atoms.size()), atoms.data()));
    }
    static void send(t_object* x, const char* message)
    {
        auto atoms = atoms_parsetext(message);
        object_method_typed(x, nullptr, int32_t(atoms.size()), atoms.data(), nullptr);
    }
    static void send(t_object* x, const char* selector, t_object* argument, const char* numbers = "")
    {
        auto atoms = atoms_parsetext(numbers);
        t_atom first;
        atom_setobj(&first, argument);
        atoms.insert(atoms.begin(), first);
        object_method_typed(x, gensym(selector), int32_t(atoms.size()), atoms.data(), nullptr);
    }
    static t_object* ask_object(t_object* x, const char* message)
    {
        auto atoms = atoms_parsetext(message);
        t_atom answer;
        object_method_typed(x, nullptr, int32_t(atoms.size()), atoms.data(), &answer);
        return atom_getobj(&answer);
    }
    static std::string ask(t_object* x, const char* message)
    {
        auto atoms = atoms_parsetext(message);
        t_atom answer;
        int32_t result = object_method_typed(x, nullptr, int32_t(atoms.size()), atoms.data(), &answer);
        if (answer.type == ATOM_NONE)
            return result == 0 ? "nothing" : "refused";
        if (!atomisatomarray(&answer))
            return message_text({ &answer, 1 });
        auto* array = reinterpret_cast<t_atomarray*>(answer.o);
        auto text = message_text(array->atoms);
        object_free(array);
        return text;
    }
    static t_jsurface* surface_of(t_object* x)
    {
        return reinterpret_cast<t_jsurface*>(object_method(x, gensym("get_surface_private")));
    }
    static std::string pixel(t_object* x, int column, int row)
    {
        return surface_of(x)->image.getPixelAt(column, row).toString().toStdString();
    }
};

}

TEST_F(MessageDrawing, SurfacesAreAsLargeAsAsked)
{
    for (auto [arguments, width, height] : { std::tuple("", 64, 64), std::tuple("200 100", 200, 100), std::tuple("200", 200, 200),
             std::tuple("0 -5", 1, 1), std::tuple("wide 7.9", 1, 7) }) {
        auto* x = make("mgraphics", arguments);
        EXPECT_EQ(jgraphics_image_surface_get_width(surface_of(x)), width) << arguments;
        EXPECT_EQ(jgraphics_image_surface_get_height(surface_of(x)), height) << arguments;
        object_free(x);
    }
    auto* x = make("mgraphics", "100000 100000");
    send(x, "fill");
    EXPECT_EQ(posted(), std::vector<std::string> { "mgraphics: no jgraphics context" });
    object_free(x);
}

TEST_F(MessageDrawing, RelativeCoordinatesGoFromTheCentreUpwards)
{
    auto* x = make("mgraphics", "200 100");
    object_attr_setlong(x, gensym("relative_coords"), 1);
    auto* g = static_cast<Mgraphics*>(x)->context();
    auto device_point = [&] {
        double px, py;
        jgraphics_get_current_point(g, &px, &py);
        return std::pair(px, py);
    };
    send(x, "move_to 0 0");
    EXPECT_EQ(device_point(), std::pair(100.0, 50.0));
    send(x, "rel_move_to 0 1");
    EXPECT_EQ(device_point(), std::pair(100.0, 0.0));
    send(x, "move_to -2 1");
    EXPECT_EQ(device_point(), std::pair(0.0, 0.0));
    EXPECT_EQ(ask(x, "get_current_point"), "-2. 1.");
    EXPECT_EQ(ask(x, "user_to_device 0.5 0.5"), "0.5 0.5");
    send(x, "new_path");
    send(x, "rectangle -1 1 2 2");
    EXPECT_EQ(ask(x, "fill_extents"), "-1. 1. 1. -1.");
    EXPECT_EQ(ask(x, "in_fill 0.9 0"), "1");
    EXPECT_EQ(ask(x, "in_fill 1.1 0"), "0");

    send(x, "translate 0 1");
    EXPECT_EQ(ask(x, "get_matrix"), "1. 0. 0. 1. 0. 1.");
    t_jmatrix m;
    jgraphics_get_matrix(g, &m);
    EXPECT_EQ(m.y0, 50);
    send(x, "set_matrix 2 0 0 2 1 0");
    jgraphics_get_matrix(g, &m);
    EXPECT_EQ(m.x0, 50);
    send(x, "set_line_width 0.1");
    EXPECT_EQ(ask(x, "get_line_width"), "5.");

    object_attr_setlong_array(x, sym::size, 2, std::array<int32_t, 2> {}.data());
    EXPECT_EQ(ask(x, "fill_extents").find("nan"), std::string::npos);
    object_free(x);
}

TEST_F(MessageDrawing, ShapesAreFilledAtOnceWhenAsked)
{
    auto* x = make("mgraphics", "40");
    object_attr_setlong(x, gensym("autofill"), 1);
    send(x, "set_source_rgb 1 0 0 0.5");
    send(x, "rectangle 0 0 10 10 99 99");
    EXPECT_EQ(pixel(x, 5, 5), "ffff0000");
    EXPECT_EQ(pixel(x, 15, 15), "0");
    EXPECT_EQ(ask(x, "in_fill 5 5"), "0");      // the path is gone
    send(x, "clear_surface");
    EXPECT_EQ(pixel(x, 5, 5), "0");
    object_free(x);
}

TEST_F(MessageDrawing, SaysWhatIsWrong)
{
    auto* x = make("mgraphics");
    for (auto [message, complaint] : { std::pair("arc 1 2", "mgraphics: not enough arguments for arc"),
             std::pair("move_to foo 3", "foo: bad number"), std::pair("in_fill 1", "mgraphics: in_fill needs x and y args") }) {
        ask(x, message);
        EXPECT_EQ(posted(), std::vector<std::string> { complaint });
    }
    EXPECT_EQ(ask(x, "get_current_point"), "0. 3.");
    object_method(x, gensym("fill"), gensym("flood"), 0, nullptr);
    EXPECT_EQ(posted(), std::vector<std::string> { "mgraphics: flood is an unrecognized method" });
    object_free(x);
}

TEST_F(MessageDrawing, ABoxLendsItsContext)
{
    static t_object* redrawn;
    graphics_hooks.redraw_box = [](t_object* box) { redrawn = box; };
    auto* box = make("mgraphics_path");      // any object
    t_atom argument;
    atom_setobj(&argument, box);
    auto* x = static_cast<t_object*>(object_new_typed(sym::nobox, gensym("mgraphics"), 1, &argument));
    for (auto [question, answer] :
        { std::pair("copy_path", "nothing"), std::pair("get_line_width", "refused"), std::pair("font_extents", "refused"),
            std::pair("get_line_cap", "butt"), std::pair("in_fill 1 1", "refused"), std::pair("fill_extents", "0. 0. 0. 0.") })
        EXPECT_EQ(ask(x, question), answer) << question;
    send(x, "fill");
    EXPECT_EQ(posted(), std::vector<std::string> { "mgraphics: no jgraphics context" });

    auto* g = jgraphics_create(nullptr);
    object_attr_setobj(x, gensym("jgraphics"), g);
    send(x, "set_line_width 3");
    EXPECT_EQ(jgraphics_get_line_width(g), 3);
    send(x, "redraw");
    EXPECT_EQ(redrawn, box);
    redrawn = nullptr;
    object_free(box);
    send(x, "redraw");
    EXPECT_EQ(redrawn, nullptr);
    object_free(x);
    EXPECT_EQ(g->references, 1);
    jgraphics_destroy(g);
    EXPECT_TRUE(posted().empty());
}

TEST_F(MessageDrawing, PatternsAreObjects)
{
    auto* x = make("mgraphics", "100 1");
    auto* empty = make("mgraphics_pattern");
    EXPECT_EQ(ask(empty, "get_type"), "solid");
    EXPECT_EQ(ask(empty, "get_extend"), "none");
    EXPECT_EQ(ask(empty, "get_matrix"), "0. 0. 0. 0. 0. 0.");
    send(x, "set_source", empty);

    auto* gradient = ask_object(x, "pattern_create_linear 0 0 100 0");
    EXPECT_EQ(ask(gradient, "get_type"), "linear");
    EXPECT_EQ(ask(gradient, "get_extend"), "pad");
    send(gradient, "set_extend repeat");
    EXPECT_EQ(ask(gradient, "get_extend"), "repeat");
    send(gradient, "set_extend mirror");
    EXPECT_EQ(ask(gradient, "get_extend"), "none");
    send(gradient, "add_color_stop_rgba 0.5 0 0 1");
    send(gradient, "translate 10 20");
    send(gradient, "scale 2");
    EXPECT_EQ(ask(gradient, "get_matrix"), "2. 0. 0. 1. 20. 20.");
    send(gradient, "identity_matrix");

    send(x, "set_source", gradient);
    object_free(gradient);      // the context keeps the pattern
    send(x, "paint");
    EXPECT_EQ(pixel(x, 50, 0), "ff0000ff");
    object_free(empty);
    object_free(x);
}

TEST_F(MessageDrawing, PathsAndPicturesPassFromOneObjectToAnother)
{
    auto* from = make("mgraphics", "20");
    auto* to = make("mgraphics", "40");
    send(from, "rectangle 2 2 10 10");
    auto* path = ask_object(from, "copy_path");
    send(to, "append_path", path);
    send(to, "append_path", to);
    EXPECT_EQ(ask(to, "fill_extents"), "2. 2. 12. 12.");
    send(to, "new_path");
    object_free(path);

    struct Picture : kiv::Object {
        static Picture* create(kiv::Atoms atoms) { return kiv::make<Picture>(surface_of(atom_getobj(&atoms[0]))); }
        explicit Picture(t_jsurface* surface)
            : surface(surface)
        {
        }
        t_jsurface* get() { return surface; }
        t_jsurface* surface;
    };
    kiv::Class<Picture>("test.picture", sym::nobox).raw<&Picture::get>("get_image_surface");
    t_atom source;
    atom_setobj(&source, from);
    auto* picture = Picture::create({ &source, 1 });
    send(from, "fill");
    send(to, "image_surface_draw", picture);
    EXPECT_EQ(pixel(to, 11, 11), "ff000000");
    EXPECT_EQ(pixel(to, 1, 1), "0");
    send(to, "image_surface_draw", picture, "2 2 10 10 20 20 20 20");
    EXPECT_EQ(pixel(to, 30, 30), "ff000000");
    object_register(gensym("prastle"), gensym("frame"), picture);
    send(to, "clear_surface");
    send(to, "set_source_surface prastle_matrix frame 10 0");
    send(to, "paint");
    EXPECT_EQ(pixel(to, 13, 3), "ff000000");
    EXPECT_EQ(pixel(to, 3, 3), "0");
    auto* pattern = ask_object(to, "pattern_create_for_surface frame");
    EXPECT_EQ(surface_of(pattern), surface_of(from));
    EXPECT_EQ(ask(to, "pattern_create_for_surface"), "nothing");
    for (auto* x : { pattern, static_cast<t_object*>(picture), from, to })
        object_free(x);
}

TEST_F(MessageDrawing, SvgTextIsADrawing)
{
    auto* x = make("mgraphics", "40");
    t_atom text;
    atom_setsym(&text, gensym("<svg xmlns='http://www.w3.org/2000/svg'><rect x='10' y='10' width='20' height='10'/></svg>"));
    auto* svg = static_cast<t_object*>(object_new_typed(sym::nobox, gensym("mgraphics_svg"), 1, &text));
    EXPECT_EQ(object_attr_getlong(svg, gensym("loaded")), 1);
    float size[2];
    object_attr_getfloat_array(svg, sym::size, 2, size);
    EXPECT_EQ(size[0], 30);
    EXPECT_EQ(size[1], 20);
    send(x, "svg_render", svg);
    EXPECT_EQ(pixel(x, 25, 15), "ff000000");
    object_free(svg);

    send(x, "clear_surface");
    object_method_typed(x, gensym("svg_render"), 1, &text, nullptr);
    EXPECT_EQ(pixel(x, 25, 15), "ff000000");

    atom_setsym(&text, gensym("</g>"));
    svg = static_cast<t_object*>(object_new_typed(sym::nobox, gensym("mgraphics_svg"), 1, &text));
    EXPECT_EQ(object_attr_getlong(svg, gensym("loaded")), 0);
    EXPECT_EQ(posted(), std::vector<std::string> { "could not create svg object from XML string" });
    object_free(svg);
    send(x, "svg_render missing.svg");
    EXPECT_EQ(posted(), std::vector<std::string> { "could not locate svg file: missing.svg" });
    object_free(x);
}

TEST_F(MessageDrawing, TextIsMeasuredAndSet)
{
    auto* x = make("mgraphics", "100");
    send(x, "select_font_face Arial bold");
    send(x, "set_font_size 20");
    EXPECT_TRUE(static_cast<Mgraphics*>(x)->context()->state.font.isBold());
    auto measure = ask(x, "text_measure abc");
    EXPECT_TRUE(measure.ends_with(" 20.")) << measure;
    EXPECT_TRUE(ask(x, "font_extents").ends_with(" 20."));
    send(x, "move_to 0 20");
    send(x, "text_path abc");
    EXPECT_NE(ask(x, "fill_extents"), "0. 0. 0. 0.");
    EXPECT_NE(ask(x, "getfontlist"), "");
    object_free(x);
}
