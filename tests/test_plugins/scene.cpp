// A box that uses sketches, images and the picture import as a plug-in would, and posts what it sees.
#include <kiv/bitwrap.h>
#include <kiv/box.h>
#include <kiv/clock.h>
#include <kiv/convenience.h>
#include <kiv/imageimport.h>
#include <kiv/post.h>
#include <kiv/queue.h>
#include <kiv/surface.h>
#include <kiv/thread.h>

#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>

namespace {

constexpr const char* scene[] = {
    "default3d",
    "glcolor 1 0 0",
    "moveto -1 0.3",
    "sphere 0.5",
    "gldisable lighting",
    "glcolor 1 1 1",
    "glbindtexture",
    "moveto 0.2 0.4",
    "plane 0.4",
    "gldisable texture",
    "beginstroke basic2d",
    "strokeparam closed",
    "strokeparam scale 0.1",
    "strokeparam color 0 0 1",
    "strokeparam outcolor 0 0 0",
    "strokepoint 0.9 0",
    "strokepoint 1.7 0",
    "strokepoint 1.7 0.8",
    "strokepoint 0.9 0.8",
    "endstroke",
    "glcolor 0 1 1",
    "glbegin triangles",
    "glvertex -1.8 -0.8",
    "glvertex -1.2 -0.8",
    "glvertex -1.5 -0.3",
    "glend",
    "glcolor 0 0 0",
    "fontsize 40",
    "textalign center",
    "moveto 0 -0.9",
    "text IIIII",
};

void* make(const char* name, const char* arguments) { return object_new_parse(sym::nobox, gensym(name), arguments); }

void* image_of(void* source)
{
    t_atom atom;
    atom_setobj(&atom, source);
    return object_new_typed(sym::nobox, gensym("sketch_image"), 1, &atom);
}

void send(void* x, const std::string& message)
{
    if (message == "glbindtexture") {
        void* image = make("sketch_image", "quarters.bmp");
        object_method_obj(x, gensym("glbindtexture"), static_cast<t_object*>(image), nullptr);
        object_free(image);
        return;
    }
    auto blank = message.find(' ');
    object_method_parse(x, gensym(message.substr(0, blank).c_str()), blank == message.npos ? "" : &message[blank], nullptr);
}

t_sketch_bitmap& bitmap_of(void* x) { return *reinterpret_cast<t_sketch_bitmap*>(object_method(x, gensym("getnative"))); }

std::string pixels_of(void* x)
{
    auto& bitmap = bitmap_of(x);
    std::string pixels;
    for (int32_t y = 0; y < bitmap.height; y++)
        pixels.append(static_cast<char*>(bitmap.pixels) + y * bitmap.rowbytes, size_t(bitmap.width) * 4);
    return pixels;
}

class Scene : public kiv::Object {
public:
    static Scene* create() { return kiv::make<Scene>(); }

    static void set_up()
    {
        kiv::Class<Scene>("scene")
            .on<&Scene::post_libraries>("libraries")
            .on<&Scene::draw>("draw")
            .on<&Scene::alternate>("alternate")
            .on<&Scene::take_turns>("threads")
            .on<&Scene::import_frame>("frame")
            .on<&Scene::use_matrix>("matrix");
    }

private:
    static void* new_sketch() { return make("sketch", "240 120"); }

    void post_libraries()
    {
        std::stringstream maps;
        maps << std::ifstream("/proc/self/maps").rdbuf();
        auto has = [&](const char* name) { return maps.str().find(name) != std::string::npos ? "yes" : "no"; };
        object_post(this, "GL driver: %s, gdk-pixbuf: %s", has("libEGL_mesa"), has("libgdk_pixbuf"));
    }

    // Into "scene.png" in the home folder; the pixels that are posted come from that file, with channels from 0 to 4.
    void draw()
    {
        void* sketch = new_sketch();
        for (auto* message : scene)
            send(sketch, message);
        void* image = image_of(sketch);
        auto file = std::string(std::getenv("HOME")) + "/scene.png";
        auto* surface = reinterpret_cast<t_jsurface*>(object_method(image, gensym("get_image_surface")));
        jgraphics_image_surface_writepng(surface, file.c_str(), 0, 0);
        m_picture = pixels_of(sketch);
        object_free(image);
        object_free(sketch);

        constexpr struct {
            const char* what;
            int32_t x, y;
        } places[] = { { "background", 2, 2 }, { "sphere's front", 45, 37 }, { "sphere's side", 87, 48 },
            { "texture's top left", 120, 24 }, { "texture's top right", 144, 24 }, { "texture's bottom left", 120, 48 },
            { "ribbon's left", 174, 36 }, { "ribbon's right", 222, 36 }, { "inside the ribbon", 198, 36 },
            { "triangle", 30, 100 }, { "label", 120, 92 }, { "below the label", 120, 110 } };
        auto* picture = jgraphics_image_surface_create_from_file(file.c_str(), 0);
        for (auto [what, x, y] : places) {
            t_jrgba c;
            jgraphics_image_surface_get_pixel(picture, x, y, &c);
            object_post(this, "%s: %.0f %.0f %.0f", what, c.red * 4, c.green * 4, c.blue * 4);
        }
        jgraphics_surface_destroy(picture);
    }

    void compare(const char* what, void* sketch)
    {
        object_post(this, "%s: %s picture", what, pixels_of(sketch) == m_picture ? "the same" : "another");
        object_free(sketch);
    }

    void alternate()
    {
        void* sketches[] = { new_sketch(), new_sketch() };
        for (auto* message : scene)
            for (void* sketch : sketches)
                send(sketch, message);
        for (void* sketch : sketches)
            compare("alternating", sketch);
    }

    // One message from the scheduler's thread, the next from the main thread. Bangs at the end.
    void take_turns()
    {
        m_sketch = new_sketch();
        m_clock.delay(0);
    }

    void on_scheduler()
    {
        m_turns_off_main_thread += !systhread_ismainthread();
        send(m_sketch, scene[m_step++]);
        m_queue.set();
    }

    void on_main_thread()
    {
        if (m_step < std::size(scene))
            send(m_sketch, scene[m_step++]);
        if (m_step < std::size(scene)) {
            m_clock.delay(0);
            return;
        }
        compare(m_turns_off_main_thread > 0 ? "two threads" : "one thread", m_sketch);
        outlet_bang(m_out);
    }

    void import_frame(t_symbol* file, double time)
    {
        Rect bounds = { 0, 0, 20, 30 };
        t_qti_offscreen* offscreen = nullptr;
        qti_offscreen_new(&offscreen, QTI_ARGB, &bounds);
        auto* extra = qti_extra_new();
        qti_extra_scalemode_set(extra, QTI_SCALE_OFFSCREEN);
        qti_extra_time_set(extra, time);
        int32_t result = qtimage_open(file->name, path_getdefault(), &offscreen, extra);
        int32_t rowbytes = 0;
        auto* last = qti_offscreen_pixels(offscreen, &rowbytes) + 29 * 4;
        last += 19 * rowbytes;
        object_post(this, "frame at %g ms: result %d, last pixel %d %d %d %d", time, result, last[0], last[1], last[2], last[3]);
        qti_extra_free(extra);
        qti_offscreen_free(offscreen);
    }

    // There and back again.
    void use_matrix(t_symbol* name)
    {
        void* image = make("sketch_image", "quarters.bmp");
        void* copy = make("sketch_image", "5");
        send(image, "setpixel 0 0 0.2 0.4 0.6 0.8");
        t_atom atom;
        atom_setsym(&atom, name);
        auto to = int32_t(typedmess(image, gensym("tonamedmatrix"), 1, &atom));
        auto from = int32_t(typedmess(copy, gensym("fromnamedmatrix"), 1, &atom));
        object_post(this, "matrix %s: results %d %d, %d by %d, %s pixels", name->name, to, from, bitmap_of(copy).width,
            bitmap_of(copy).height, pixels_of(image).starts_with(pixels_of(copy)) ? "the image's" : "other");
        if (void* matrix = object_findregistered(gensym("prastle"), name)) {
            uint8_t* cell = nullptr;
            auto was_locked = int32_t(object_method(matrix, gensym("lock"), 1));
            object_method(matrix, gensym("getdata"), &cell);
            object_post(this, "left locked: %d, first cell %d %d %d %d", was_locked, cell[0], cell[1], cell[2], cell[3]);
        }
        object_free(copy);
        object_free(image);
    }

    t_outlet* m_out = outlet_new(this, "bang");
    kiv::Clock m_clock { this, kiv::method<&Scene::on_scheduler> };
    kiv::QueueElement m_queue { this, kiv::method<&Scene::on_main_thread> };
    std::string m_picture;
    void* m_sketch = nullptr;
    size_t m_step = 0;
    int32_t m_turns_off_main_thread = 0;
};

}

int kiv_main(void*)
{
    Scene::set_up();
    return 0;
}
