#include "graphics/text/typeface.h"

#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include <kiv/fontinfo.h>
#include <kiv/symbol.h>

#include <mutex>
#include <set>

#include "core/base/sanitizers.h"
#include "graphics/drawing/convert.h"

namespace juce {
extern Typeface::Ptr (*juce_getTypefaceForFont)(const Font&);
}

namespace {

using Pattern = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;

// Guards everything below: FreeType, Fontconfig and the glyphs that the typefaces have loaded.
std::mutex fonts_mutex;

// Must have been called before the machine's fonts are asked for. Some of what is made here is never freed.
void read_font_lists()
{
    static bool is_done = false;
    if (std::exchange(is_done, true))
        return;
    watch_for_leaks(false);
    FcInit();
    watch_for_leaks(true);
}

int integer(FcPattern* pattern, const char* property, int otherwise)
{
    int value = otherwise;
    FcPatternGetInteger(pattern, property, 0, &value);
    return value;
}

std::string text(FcPattern* pattern, const char* property)
{
    FcChar8* value = nullptr;
    return FcPatternGetString(pattern, property, 0, &value) == FcResultMatch ? reinterpret_cast<const char*>(value) : "";
}

bool flag(FcPattern* pattern, const char* property)
{
    FcBool value = FcFalse;
    return FcPatternGetBool(pattern, property, 0, &value) == FcResultMatch && value;
}

Pattern describe(const std::string& name, bool bold, bool italic)
{
    Pattern wanted(FcPatternCreate(), FcPatternDestroy);
    FcPatternAddString(wanted.get(), FC_FAMILY, reinterpret_cast<const FcChar8*>(name.c_str()));
    FcPatternAddInteger(wanted.get(), FC_WEIGHT, bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
    FcPatternAddInteger(wanted.get(), FC_SLANT, italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
    FcPatternAddBool(wanted.get(), FC_OUTLINE, FcTrue);
    FcConfigSubstitute(nullptr, wanted.get(), FcMatchPattern);
    FcDefaultSubstitute(wanted.get());
    return wanted;
}

bool names(FcPattern* pattern, const char* family)
{
    FcChar8* name = nullptr;
    for (int i = 0; FcPatternGetString(pattern, FC_FAMILY, i, &name) == FcResultMatch; ++i)
        if (!std::strcmp(reinterpret_cast<const char*>(name), family))
            return true;
    return false;
}

// A machine with few fonts may offer a typewriter's letters for any name that it doesn't know.
Pattern match_font(const std::string& name, bool bold, bool italic)
{
    FcResult result;
    auto wanted = describe(name, bold, italic);
    Pattern match(FcFontMatch(nullptr, wanted.get(), &result), FcPatternDestroy);
    bool is_stopgap = match && integer(match.get(), FC_SPACING, FC_PROPORTIONAL) == FC_MONO && !names(wanted.get(), "monospace")
        && !names(wanted.get(), text(match.get(), FC_FAMILY).c_str());
    if (is_stopgap)
        match.reset(FcFontMatch(nullptr, describe("Arial", bold, italic).get(), &result));
    return match;
}

std::string name_for_matching(const juce::String& name)
{
    if (name == juce::Font::getDefaultSansSerifFontName())
        return "sans-serif";
    if (name == juce::Font::getDefaultSerifFontName())
        return "serif";
    if (name == juce::Font::getDefaultMonospacedFontName())
        return "monospace";
    return name.toStdString();
}

}

// A file's outlines, in units of the letters' size, and where to look for characters that it lacks.
class TypefaceFile {
public:
    // Null when the file can't be read. Bold and slanted letters are made when the family has none.
    static TypefaceFile* open(FcPattern* match, bool bold, bool italic)
    {
        static auto& known = *new std::map<std::tuple<std::string, int, bool, bool>, std::unique_ptr<TypefaceFile>>;
        static FT_Library library = nullptr;
        if (!library && FT_Init_FreeType(&library) != 0)
            return nullptr;

        auto path = text(match, FC_FILE);
        int index = integer(match, FC_INDEX, 0);
        bool embolden = bold && integer(match, FC_WEIGHT, FC_WEIGHT_REGULAR) < FC_WEIGHT_DEMIBOLD;
        bool slant = italic && integer(match, FC_SLANT, FC_SLANT_ROMAN) == FC_SLANT_ROMAN;
        auto [entry, is_new] = known.try_emplace({ path, index, embolden, slant });
        FT_Face face;
        if (is_new && !path.empty() && FT_New_Face(library, path.c_str(), index, &face) == 0)
            entry->second.reset(new TypefaceFile(face, embolden, slant));
        return entry->second.get();
    }

    FT_Face face() const { return m_face; }
    float em() const { return m_face->units_per_EM; }
    unsigned index(juce::juce_wchar character) const { return FT_Get_Char_Index(m_face, character); }

    float advance(unsigned glyph) { return load(glyph) ? m_face->glyph->metrics.horiAdvance / em() : 0.0f; }

    float kerning(unsigned left, unsigned right) const
    {
        FT_Vector by = {};
        if (FT_HAS_KERNING(m_face))
            FT_Get_Kerning(m_face, left, right, FT_KERNING_UNSCALED, &by);
        return by.x / em();
    }

    juce::Path outline(unsigned glyph, float scale)
    {
        Pen pen { {}, scale / em() };
        if (!load(glyph) || m_face->glyph->format != FT_GLYPH_FORMAT_OUTLINE)
            return {};
        auto& shape = m_face->glyph->outline;
        if (m_emboldens)
            FT_Outline_Embolden(&shape, m_face->units_per_EM / 24);
        if (m_slants) {
            FT_Matrix slant = { 0x10000, 0x3800, 0, 0x10000 };
            FT_Outline_Transform(&shape, &slant);
        }
        FT_Outline_Decompose(&shape, &Pen::functions, &pen);
        if (!pen.path.isEmpty())
            pen.path.closeSubPath();
        return pen.path;
    }

private:
    struct Pen {
        juce::Path path;
        float scale;

        float x(const FT_Vector* p) const { return p->x * scale; }
        float y(const FT_Vector* p) const { return -p->y * scale; }

        static Pen& of(void* pen) { return *static_cast<Pen*>(pen); }
        static int move(const FT_Vector* to, void* pen)
        {
            auto& p = of(pen);
            if (!p.path.isEmpty())
                p.path.closeSubPath();
            p.path.startNewSubPath(p.x(to), p.y(to));
            return 0;
        }
        static int line(const FT_Vector* to, void* pen)
        {
            auto& p = of(pen);
            p.path.lineTo(p.x(to), p.y(to));
            return 0;
        }
        static int conic(const FT_Vector* a, const FT_Vector* to, void* pen)
        {
            auto& p = of(pen);
            p.path.quadraticTo(p.x(a), p.y(a), p.x(to), p.y(to));
            return 0;
        }
        static int cubic(const FT_Vector* a, const FT_Vector* b, const FT_Vector* to, void* pen)
        {
            auto& p = of(pen);
            p.path.cubicTo(p.x(a), p.y(a), p.x(b), p.y(b), p.x(to), p.y(to));
            return 0;
        }
        static constexpr FT_Outline_Funcs functions = { move, line, conic, cubic, 0, 0 };
    };

    TypefaceFile(FT_Face face, bool emboldens, bool slants)
        : m_face(face)
        , m_emboldens(emboldens)
        , m_slants(slants)
    {
        if (!face->charmap && face->num_charmaps > 0)
            FT_Set_Charmap(face, face->charmaps[0]);      // symbols, which have no place among the letters
    }

    bool load(unsigned glyph)
    {
        return FT_Load_Glyph(m_face, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_BITMAP | FT_LOAD_NO_HINTING) == 0;
    }

    FT_Face m_face;
    bool m_emboldens;
    bool m_slants;
};

namespace {

// Where the characters are found that most typefaces lack: for each, the first file in the machine's order that has it.
TypefaceFile* file_with(juce::juce_wchar character)
{
    static FcFontSet* fonts = [] {
        FcResult result;
        return FcFontSort(nullptr, describe("sans-serif", false, false).get(), FcTrue, nullptr, &result);
    }();
    for (int i = 0; fonts && i < fonts->nfont; i++) {
        FcCharSet* characters = nullptr;
        if (flag(fonts->fonts[i], FC_OUTLINE) && FcPatternGetCharSet(fonts->fonts[i], FC_CHARSET, 0, &characters) == FcResultMatch
            && FcCharSetHasChar(characters, character))
            return TypefaceFile::open(fonts->fonts[i], false, false);
    }
    return nullptr;
}

}

// The names that JUCE's default fonts go by.
static const char* style_name(bool bold, bool italic)
{
    if (bold)
        return italic ? "Bold Italic" : "Bold";
    return italic ? "Italic" : "Regular";
}

KivTypeface::KivTypeface(const std::string& family, bool bold, bool italic, TypefaceFile* file)
    : Typeface(text_of(family), style_name(bold, italic))
    , m_file(file)
{
    if (!file)
        return;      // a machine without fonts: text has a size, but nothing is seen of it
    auto* face = file->face();
    float height = std::max(1, face->ascender - face->descender);
    m_em = file->em() / height;
    m_ascent = face->ascender / height;
    m_line_height = face->height / double(file->em());
    m_is_fixed_width = FT_IS_FIXED_WIDTH(face);
}

KivTypeface::Glyph& KivTypeface::glyph(juce::juce_wchar character)
{
    bool is_latin = static_cast<size_t>(character) < std::size(m_latin);
    if (is_latin && m_latin[character])
        return *m_latin[character];

    auto [entry, is_new] = m_glyphs.try_emplace(character);
    if (is_new)
        entry->second = loadGlyph(character == '\t' ? ' ' : character);
    if (is_latin)
        m_latin[character] = &entry->second;
    return entry->second;
}

KivTypeface::Glyph KivTypeface::loadGlyph(juce::juce_wchar character) const
{
    if (character < ' ')
        return { nullptr, 0, 0.0f, true, {} };      // the ends of lines
    auto* file = m_file;
    unsigned index = file ? file->index(character) : 0;
    if (!index && character > 0xa0)
        if (auto* other = file_with(character)) {
            file = other;
            index = other->index(character);
        }
    return { file, index, (file ? file->advance(index) : 0.5f) * m_em, false, {} };
}

float KivTypeface::advance(juce::juce_wchar character, juce::juce_wchar next)
{
    auto& left = glyph(character);
    if (next == 0 || left.file != m_file || !m_file)
        return left.advance;
    return left.advance + m_file->kerning(left.index, glyph(next).index) * m_em;
}

float KivTypeface::getStringWidth(const juce::String& text)
{
    std::lock_guard lock(fonts_mutex);
    float width = 0.0f;
    for (auto t = text.getCharPointer(); !t.isEmpty();) {
        auto character = t.getAndAdvance();
        width += advance(character, *t);
    }
    return width;
}

void KivTypeface::getGlyphPositions(const juce::String& text, juce::Array<int>& glyphs, juce::Array<float>& positions)
{
    std::lock_guard lock(fonts_mutex);
    float x = 0.0f;
    positions.add(x);
    for (auto t = text.getCharPointer(); !t.isEmpty();) {
        auto character = t.getAndAdvance();
        x += advance(character, *t);
        glyphs.add(static_cast<int>(character));
        positions.add(x);
    }
}

bool KivTypeface::getOutlineForGlyph(int number, juce::Path& outline)
{
    std::lock_guard lock(fonts_mutex);
    auto& found = glyph(static_cast<juce::juce_wchar>(number));
    if (!found.has_outline) {
        if (found.file)
            found.outline = found.file->outline(found.index, m_em);
        found.has_outline = true;
    }
    outline = found.outline;
    return true;
}

KivTypeface* find_typeface(const juce::String& name, bool bold, bool italic)
{
    static auto& by_name = *new std::map<std::tuple<juce::String, t_symbol*, bool, bool>, KivTypeface*>;
    static auto& by_file = *new std::map<std::tuple<TypefaceFile*, bool, bool>, juce::ReferenceCountedObjectPtr<KivTypeface>>;

    char is_mapped = 0;
    auto* stand_in = fontmap_getmapping(gensym(name.toRawUTF8()), &is_mapped);
    std::lock_guard lock(fonts_mutex);
    auto& found = by_name[{ name, stand_in, bold, italic }];
    if (found)
        return found;

    read_font_lists();
    auto match = match_font(name_for_matching(name), bold, italic);
    if (is_mapped && !(match && names(match.get(), name.toRawUTF8())))
        match = match_font(stand_in->name, bold, italic);
    auto* file = match ? TypefaceFile::open(match.get(), bold, italic) : nullptr;
    auto& typeface = by_file[{ file, bold, italic }];
    if (!typeface)
        typeface = new KivTypeface(file ? text(match.get(), FC_FAMILY) : "none", bold, italic, file);
    return found = typeface.get();
}

juce::Font make_font(const juce::String& name, bool bold, bool italic, float height)
{
    juce::Font font(juce::Typeface::Ptr(find_typeface(name, bold, italic)));
    font.setHeight(height);
    return font;
}

std::vector<std::string> installed_typefaces()
{
    std::lock_guard lock(fonts_mutex);
    read_font_lists();
    Pattern any(FcPatternCreate(), FcPatternDestroy);
    FcPatternAddBool(any.get(), FC_OUTLINE, FcTrue);
    std::unique_ptr<FcObjectSet, decltype(&FcObjectSetDestroy)> asked(FcObjectSetBuild(FC_FAMILY, nullptr), FcObjectSetDestroy);
    std::unique_ptr<FcFontSet, decltype(&FcFontSetDestroy)> fonts(FcFontList(nullptr, any.get(), asked.get()), FcFontSetDestroy);
    std::set<std::string> names;
    for (int i = 0; fonts && i < fonts->nfont; i++)
        names.insert(text(fonts->fonts[i], FC_FAMILY));
    return { names.begin(), names.end() };
}

void install_typefaces()
{
    juce::juce_getTypefaceForFont = [](const juce::Font& font) -> juce::Typeface::Ptr {
        return find_typeface(font.getTypefaceName(), font.isBold(), font.isItalic());
    };
    juce::Typeface::clearTypefaceCache();      // makes JUCE's caches, which two threads must not do at once
}
