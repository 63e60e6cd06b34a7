#include "graphics/images/file_icons.h"

#include <map>
#include <string>

#include "core/atoms/known_symbols.h"
#include "files/formats/file_formats.h"
#include "graphics/images/svg.h"

static juce::Drawable* own_drawing(t_symbol* kind)
{
    return jsvg_getcached(gensym(("filekind_" + std::string(kind->name) + ".svg").c_str()));
}

static juce::Drawable* find_drawing(t_symbol* kind)
{
    for (int i = 0; kind && i < most_kind_generations; ++i) {
        if (auto* drawing = own_drawing(kind))
            return drawing;
        auto* defined = find_kind(kind);
        kind = defined ? defined->parent : nullptr;
    }
    return own_drawing(sym::file);
}

static juce::Image draw_icon(t_symbol* kind, int size)
{
    constexpr float drawn_size = 16;
    auto* drawing = find_drawing(kind);
    if (!drawing)
        return {};
    juce::Image icon(juce::Image::ARGB, size, size, true);
    juce::Graphics g(icon);
    drawing->draw(g, 1, juce::AffineTransform::scale(float(size) / drawn_size));
    return icon;
}

juce::Image filekind_nametoicon(t_symbol* kind, int size)
{
    static auto& icons = *new std::map<std::pair<t_symbol*, int>, juce::Image>;
    if (!kind || kind == sym::empty || size < 1)
        return {};
    auto& icon = icons[{ kind, size }];
    if (!icon.isValid())      // a miss isn't kept: the start-up window asks before any file can be found
        icon = draw_icon(kind, size);
    return icon;
}
