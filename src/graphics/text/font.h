// What fonts and contexts have in common: measuring text with JUCE's fonts. Measures are kept, since boxes ask for
// the same texts again and again.
#pragma once

#include "graphics/drawing/context.h"
#include "graphics/text/typeface.h"

void measure_text(const juce::Font& font, const char* text, double* width, double* height);
void measure_wrapped_text(
    const juce::Font& font, const char* text, double wrap_width, bool with_spaces, double* width, double* height, int32_t* lines);
t_jfont_extents font_extents(const juce::Font& font);

// Lines no longer than `width`. A word that is longer goes on in the next line, but where not even its letters fit it stays whole.
void add_wrapped_text(juce::GlyphArrangement& glyphs, const juce::Font& font, const char* text, float x, float baseline,
    float width, juce::Justification justification);

int count_lines(const juce::GlyphArrangement& glyphs);

juce::String jfont_default_fixedwidth_name();
bool jfont_name_isfixedwidth(const char* name);
bool jfont_isarial(const char* name);

// The name of JUCE's default typeface, as it was when the look of the program was installed.
inline char default_font_name[128];
void jfont_cachedefaultfontname();
