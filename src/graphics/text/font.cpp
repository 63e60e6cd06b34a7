#include "graphics/text/font.h"

#include <kiv/attribute.h>
#include <kiv/memory.h>
#include <kiv/preferences.h>

#include "system/desktop/font_info.h"

namespace {

constexpr double font_scale = 1.0;      // of every size that is asked for

t_jfont* new_font(const juce::Font& font)
{
    auto* f = new t_jfont;
    f->font = font;
    return f;
}

float scaled(double size) { return std::isnan(size) ? 0.0f : static_cast<float>(size * font_scale); }

}

t_jfont* jfont_create(const char* name, int32_t slant, int32_t weight, double size) noexcept
{
    return new_font(make_font(text_of(name), weight, slant, scaled(size)));
}

t_jfont* jfont_create_from_kivfont(int32_t number, int32_t size) noexcept
{
    auto* name = fontinfo_find(static_cast<int16_t>(number));
    return jfont_create(name ? name->name : "Courier", 0, 0, static_cast<int16_t>(size));
}

t_jfont* jfont_reference(t_jfont* f) noexcept { return reference(f); }
void jfont_destroy(t_jfont* f) noexcept { release(f); }

void jfont_set_font_size(t_jfont* f, double size) noexcept
{
    if (f)
        f->font.setHeight(scaled(size));
}

void jfont_set_underline(t_jfont* f, int32_t flag) noexcept
{
    if (f)
        f->font.setUnderline(flag);
}

t_jfont_extents font_extents(const juce::Font& font) { return { font.getAscent(), font.getDescent(), font.getHeight(), 0, 0 }; }

void jfont_extents(const t_jfont* f, t_jfont_extents* extents) noexcept
{
    if (f)
        *extents = font_extents(f->font);
}

double jfont_get_heighttocharheightratio(const t_jfont* f) noexcept
{
    auto* typeface = f ? dynamic_cast<KivTypeface*>(f->font.getTypefacePtr().get()) : nullptr;
    return typeface ? typeface->lineHeightRatio() : 1.0;
}

void jfont_text_measure(const t_jfont* f, const char* text, double* width, double* height) noexcept
{
    if (f)
        measure_text(f->font, text, width, height);
}

void jfont_text_measuretext_wrapped(const t_jfont* f, const char* text, double wrapwidth, int32_t includewhitespace,
    double* width, double* height, int32_t* numlines) noexcept
{
    if (f)
        measure_wrapped_text(f->font, text, wrapwidth, includewhitespace, width, height, numlines);
}

int32_t jfont_getfontlist(int32_t* count, t_symbol*** list) noexcept
{
    auto names = installed_typefaces();
    *count = static_cast<int32_t>(names.size());
    *list = static_cast<t_symbol**>(sysmem_newptr(names.size() * sizeof(t_symbol*)));
    std::transform(names.begin(), names.end(), *list, [](auto& name) { return gensym(name.c_str()); });
    return 0;
}

double jgraphics_getfontscale() noexcept { return font_scale; }

int32_t jgraphics_system_canantialiastexttotransparentbg() noexcept { return preferences_getlong("nativetextrendering") == 0; }

juce::String jfont_default_fixedwidth_name()
{
    return find_typeface(juce::Font::getDefaultMonospacedFontName(), false, false)->getName();
}

bool jfont_name_isfixedwidth(const char* name) { return find_typeface(text_of(name), false, false)->isFixedWidth(); }
bool jfont_isarial(const char* name) { return std::string_view(name) == "Arial"; }

void jfont_cachedefaultfontname()
{
    juce::Font::getDefaultSansSerifFontName().copyToUTF8(default_font_name, sizeof default_font_name);
}

// ---- the fonts of boxes ------------------------------------------------------------------------------------------

void jbox_fontface_to_weight_slant(void* box, int32_t* weight, int32_t* slant) noexcept
{
    int face = object_attr_getchar(box, sym::fontface);
    *weight = face == 1 || face == 3;
    *slant = face == 2 || face == 3;
}

int32_t jbox_get_font_weight(void* box) noexcept
{
    int32_t weight, slant;
    jbox_fontface_to_weight_slant(box, &weight, &slant);
    return weight;
}

int32_t jbox_get_font_slant(void* box) noexcept
{
    int32_t weight, slant;
    jbox_fontface_to_weight_slant(box, &weight, &slant);
    return slant;
}

t_jfont* jbox_createfont(void* box) noexcept
{
    if (!box)
        return nullptr;
    auto* name = object_attr_getsym(box, sym::fontname);
    return jfont_create(
        name ? name->name : "", jbox_get_font_slant(box), jbox_get_font_weight(box), object_attr_getfloat(box, sym::fontsize));
}

// ---- the font of a context ---------------------------------------------------------------------------------------

void jgraphics_select_font_face(t_jgraphics* g, const char* name, int32_t slant, int32_t weight) noexcept
{
    if (g)
        g->state.font = make_font(text_of(name), weight, slant, g->state.font.getHeight());
}

void jgraphics_select_jfont(t_jgraphics* g, const t_jfont* f) noexcept
{
    if (g && f)
        g->state.font = f->font;
}

void jgraphics_set_font_size(t_jgraphics* g, double size) noexcept
{
    if (g)
        g->state.font.setHeight(scaled(size));
}

void jgraphics_set_underline(t_jgraphics* g, int32_t flag) noexcept
{
    if (g)
        g->state.font.setUnderline(flag);
}

void jgraphics_font_extents(const t_jgraphics* g, t_jfont_extents* extents) noexcept
{
    if (g)
        *extents = font_extents(g->state.font);
}

void jgraphics_text_measure(const t_jgraphics* g, const char* text, double* width, double* height) noexcept
{
    if (g)
        measure_text(g->state.font, text, width, height);
}

void jgraphics_text_measuretext_wrapped(const t_jgraphics* g, const char* text, double wrapwidth, int32_t includewhitespace,
    double* width, double* height, int32_t* numlines) noexcept
{
    if (g)
        measure_wrapped_text(g->state.font, text, wrapwidth, includewhitespace, width, height, numlines);
}
