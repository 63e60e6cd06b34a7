// The context behind t_jgraphics. Points enter its path through the user's matrix, and the path is drawn through the
// device transform (a zoom, or the place of the component that is painted). A surface's own graphics keeps a stack as
// deep as the saved states, so whoever saves one saves the other.
#pragma once

#include <kiv/textlayout.h>

#include "graphics/drawing/pattern.h"

struct t_jfont : Counted {
    juce::Font font;
};

struct DrawingState {
    Ref<t_jsurface> target;
    juce::AffineTransform device;
    juce::AffineTransform user;
    juce::AffineTransform inverse;            // of the user's matrix
    juce::AffineTransform source_matrix;      // the user's matrix when the pattern was set

    // With neither a pattern nor a colour JUCE's last fill is used.
    Ref<t_jpattern> pattern;
    bool has_color = true;
    juce::Colour color = juce::Colours::black;      // also used by the calls that ignore patterns
    t_jrgba color_scale = { 1, 1, 1, 1 };
    t_jrgba color_offset = {};

    int32_t fill_rule = FILL_WINDING;
    int32_t line_cap = CAP_BUTT;
    int32_t line_join = JOIN_MITER;
    double line_width = 1;
    std::vector<float> dashes;
    juce::Font font;

    juce::AffineTransform to_device() const { return user.followedBy(device); }
    void set_user_matrix(const juce::AffineTransform& matrix);
    juce::Colour adjusted(const t_jrgba& color) const;
};

struct t_jgraphics : Counted {
    Ref<t_jsurface> surface;
    DrawingState state;
    std::vector<DrawingState> saved;

    explicit t_jgraphics(Ref<t_jsurface> surface);
    ~t_jgraphics();

    juce::Graphics* graphics() const { return state.target->get_graphics(); }      // null when nothing can be drawn

    // Asking for the path in order to change it counts as a change: only a lone rectangle is drawn the fast way.
    const juce::Path& path() const { return m_path; }
    juce::Path& path_to_change()
    {
        m_is_rectangle = false;
        return m_path;
    }
    void append(const juce::Path& shape);
    void append_rectangle(juce::Rectangle<float> area);

    void fill(float opacity);
    void stroke(float opacity);
    void paint(float opacity);
    // Draws with the source when no colour is given.
    void draw_text(const juce::GlyphArrangement& text, const juce::Font& font, const juce::Colour* color = nullptr);

private:
    // Null when nothing can be drawn. Who knows the area that will be filled gives it, in JUCE's coordinates.
    juce::Graphics* prepare_source(
        float opacity, const juce::Path* shape = nullptr, const juce::AffineTransform& placement = {}) const;
    bool fill_whole_pixels(juce::Graphics& graphics) const;

    juce::Path m_path;
    juce::Rectangle<float> m_rectangle;      // in the path's space
    bool m_is_rectangle = false;
};

// A context for the time of a component's paint call, which it must not outlive.
t_jgraphics* jgraphics_create_forpaint(
    juce::Graphics& graphics, const juce::AffineTransform& transform, double width, double height);

void jgraphics_push_group(t_jgraphics* g);
void jgraphics_pop_group_to_source(t_jgraphics* g);

void jgraphics_fill_with_alpha(t_jgraphics* g, double alpha);
void jgraphics_fill_preserve_with_alpha(t_jgraphics* g, double alpha);
void jgraphics_stroke_with_alpha(t_jgraphics* g, double alpha);
void jgraphics_stroke_preserve_with_alpha(t_jgraphics* g, double alpha);

t_jpath* jgraphics_path_createstroked(const t_jpath* path, double width);      // the outline of a line that wide
void jgraphics_text_path(t_jgraphics* g, const char* text);
