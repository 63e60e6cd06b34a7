#include "buffer_window.h"

#include <kiv/patcherview.h>
#include <kiv/uibox.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

class Picture : public kiv::Box {
public:
    static constexpr int32_t box_flags = JBOX_NOOUTLINE | JBOX_GROWBOTH | JBOX_IGNORECLICK;

    void paint(void* view)
    {
        auto* g = patcherview_get_jgraphics(view);
        t_rect r;
        jbox_get_rect_for_view(this, view, &r);
        for (int32_t channel = 0; sound && channel < std::min(sound->channels, most_lanes); ++channel) {
            double height = r.height / std::min(sound->channels, most_lanes), middle = std::round(height * (channel + 0.5));
            jgraphics_set_source_rgba(g, 0.66, 0.7, 0.76, 1);
            jgraphics_rectangle(g, 0, middle, r.width, 1);
            jgraphics_fill(g);
            paint_lane(g, channel, int32_t(r.width), middle, height * 0.46);
        }
    }

    SharedSound sound;

private:
    static constexpr int32_t most_lanes = 32;

    // Each column of pixels spans the lowest and the highest of its samples.
    void paint_lane(t_jgraphics* g, int32_t channel, int32_t width, double middle, double reach) const
    {
        int64_t frames = sound->frames();
        for (int32_t x = 0; x < width && frames > 0; ++x) {
            int64_t first = frames * x / width, end = std::max(first + 1, frames * (x + 1) / width);
            float low = 0, high = 0;
            for (int64_t frame = first; frame < end; ++frame) {
                float sample = sound->samples[size_t(frame * sound->channels + channel)];
                low = std::min(low, sample);
                high = std::max(high, sample);
            }
            double top = middle - reach * std::min(high, 1.0f), bottom = middle - reach * std::max(low, -1.0f);
            jgraphics_rectangle(g, x, top, 1, bottom - top + 1);
        }
        jgraphics_set_source_rgba(g, 0.25, 0.3, 0.38, 1);
        jgraphics_fill(g);
    }
};

}

void BufferWindow::set_up()
{
    kiv::BoxClass<Picture>("buffer_picture").raw<&Picture::paint>("paint");
    kiv::Class<BufferWindow>("buffer_window", sym::nobox).raw<&BufferWindow::notify>("notify");
}

BufferWindow::BufferWindow(t_symbol* name, const SharedSound& sound, BufferWindow** slot)
    : m_slot(slot)
{
    auto* attributes = dictionary_fromtext("@defrect 240. 240. 560. 240. @bgcolor 1. 1. 1. 1. @enablehscroll 0 @enablevscroll 0");
    dictionary_appendsym(attributes, sym::title, name);
    dictionary_appendsym(attributes, sym::toolbarid, sym::empty);
    t_atom argument { .type = ATOM_OBJECT, .o = reinterpret_cast<t_object*>(attributes) };
    m_patcher = static_cast<t_jpatcher*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &argument));
    object_free(attributes);
    object_attr_setlong(m_patcher, sym::locked, 1);
    m_picture = static_cast<t_jbox*>(newobject_sprintf(m_patcher, "@kivclass buffer_picture"));
    show_sound(sound);
    object_attach_byptr_register(this, m_patcher, sym::nobox);
    show();
    m_view = jpatcher_get_firstview(m_patcher);
    if (m_view)
        object_attach_byptr_register(this, m_view, sym::nobox);
    fit_picture();
}

void BufferWindow::closed()
{
    *m_slot = nullptr;
    if (m_view)
        object_detach_byptr(this, m_view);
    if (auto* patcher = std::exchange(m_patcher, nullptr)) {
        object_detach_byptr(this, patcher);
        object_free(patcher);
    }
}

void BufferWindow::show_sound(const SharedSound& sound)
{
    static_cast<Picture*>(m_picture)->sound = sound;
    jbox_redraw(m_picture);
}

void BufferWindow::fit_picture()
{
    t_rect r;
    if (!m_view || patcherview_get_rect(m_view, &r) != 0)
        return;
    double place[] = { 0, 0, r.width, r.height };
    object_attr_setdouble_array(m_picture, sym::patching_rect, 4, place);
}

void BufferWindow::notify(t_symbol*, t_symbol* message, void* sender, void*)
{
    if (sender == m_view && message == sym::attr_modified) {
        fit_picture();
    } else if (sender == m_view && message == sym::free) {
        m_view = nullptr;
    } else if (sender == m_patcher && message == sym::free) {
        m_patcher = nullptr;
        object_free(this);
    }
}
