// The box "fpic": a picture from a file, in its own size or as large as the box.
#include <kiv/missingfile.h>
#include <kiv/path.h>
#include <kiv/post.h>
#include <kiv/queue.h>

#include <cstring>

#include "look.h"

namespace {

class Picture : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_NOOUTLINE | JBOX_GROWBOTH | JBOX_IGNORECLICK;

    static void set_up()
    {
        kiv::BoxClass<Picture> c("fpic");
        c.raw<&Picture::paint>("paint").about("patching_rect", { .default_value = "0. 0. 100. 100." });
        c.attribute<&Picture::m_name, &Picture::set_file>("pic")
            .about({ .label = "Picture", .category = "Appearance", .style = "file", .marks = "save basic paint" })
            .attribute<&Picture::m_fills_box>("autofit")
            .about({ .label = "Fit Picture to Box",
                .category = "Appearance",
                .style = "onoff",
                .default_value = "0",
                .marks = "save paint" });
    }

    void closed() { jgraphics_surface_destroy(std::exchange(m_surface, nullptr)); }

private:
    void set_file(kiv::Atoms atoms)
    {
        m_name = atoms.empty() ? sym::empty : atom_getsym(&atoms[0]);
        m_load.follow();
    }

    void show_file()      // on the main thread, which draws the surface
    {
        jgraphics_surface_destroy(std::exchange(m_surface, nullptr));
        if (auto* name = m_name; *name->name)
            load(name->name);
        jbox_redraw(this);
    }

    void load(const char* file_name)
    {
        char name[2048];
        std::snprintf(name, sizeof name, "%s", file_name);
        t_pathid path = 0;
        uint32_t type = 0;
        if (locatefile_extended(name, &path, &type, nullptr, 0) != 0)
            object_error(this, "%s: can't find file%s", file_name, kiv::hint_at_quotes(file_name));
        else if (m_surface = jgraphics_image_surface_create_referenced(name, path); !m_surface)
            object_error(this, "%s: can't read picture", file_name);
    }

    // Who edits the patcher must see the box to give it a picture.
    void paint_placeholder(t_jgraphics* g, const t_rect& r)
    {
        look::set_color(g, look::outline);
        jgraphics_set_line_width(g, 1);
        jgraphics_rectangle(g, 0.5, 0.5, r.width - 1, r.height - 1);
        jgraphics_stroke(g);
        auto* font = jfont_create("Arial", 0, 0, 12);
        look::draw_text(g, font, "fpic", { 0, 0, r.width, r.height }, JUSTIFY_CENTERED, look::quiet_text);
        jfont_destroy(font);
    }

    void paint(void* view)
    {
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        if (!m_surface) {
            if (!patcherview_get_locked(view))
                paint_placeholder(patcherview_get_jgraphics(view), r);
            return;
        }
        double width = jgraphics_image_surface_get_width(m_surface), height = jgraphics_image_surface_get_height(m_surface);
        t_rect place = m_fills_box ? t_rect { 0, 0, r.width, r.height } : t_rect { 0, 0, width, height };
        jgraphics_image_surface_draw(patcherview_get_jgraphics(view), m_surface, { 0, 0, width, height }, place);
    }

    t_symbol* m_name = sym::empty;
    t_jsurface* m_surface = nullptr;
    kiv::QueueElement m_load { this, kiv::method<&Picture::show_file> };
    char m_fills_box = 0;
};

}

int kiv_main(void*)
{
    Picture::set_up();
    return 0;
}
