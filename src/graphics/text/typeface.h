// Typefaces: the one way from a font's name to outlines. Patchers name fonts that this machine may lack, so a name
// always finds something: the typeface itself, the one that its maker's lists put in its place, or the usual one. A
// typeface is never freed, and any thread may use it.
#pragma once

#include <juce_graphics/juce_graphics.h>

class TypefaceFile;

class KivTypeface : public juce::Typeface {
public:
    KivTypeface(const std::string& family, bool bold, bool italic, TypefaceFile* file);

    float getAscent() const override { return m_ascent; }
    float getDescent() const override { return 1.0f - m_ascent; }
    float getHeightToPointsFactor() const override { return m_em; }
    float getStringWidth(const juce::String& text) override;
    void getGlyphPositions(const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& positions) override;
    bool getOutlineForGlyph(int glyph, juce::Path& outline) override;

    // What a line needs in relation to the size of the letters.
    double lineHeightRatio() const { return m_line_height; }
    bool isFixedWidth() const { return m_is_fixed_width; }

private:
    struct Glyph {
        TypefaceFile* file;      // another typeface's where this one lacks the character
        unsigned index;
        float advance;
        bool has_outline;
        juce::Path outline;
    };

    Glyph& glyph(juce::juce_wchar character);
    Glyph loadGlyph(juce::juce_wchar character) const;
    float advance(juce::juce_wchar character, juce::juce_wchar next);

    TypefaceFile* m_file;
    float m_em = 0.8f;      // the size of the letters in a font of height 1
    float m_ascent = 0.8f;
    double m_line_height = 1.0;
    bool m_is_fixed_width = false;
    std::unordered_map<juce::juce_wchar, Glyph> m_glyphs;
    Glyph* m_latin[128] = {};
};

// The same name gives the same typeface, each time. Never null.
KivTypeface* find_typeface(const juce::String& name, bool bold, bool italic);

juce::Font make_font(const juce::String& name, bool bold, bool italic, float height);

std::vector<std::string> installed_typefaces();      // in the order of the alphabet

// Makes JUCE find its typefaces here too. Any look and feel puts itself in this place when it is made, so
// ours must answer with find_typeface.
void install_typefaces();
