#include "ui/markup/markup.h"

#include <kiv/memory.h>
#include <kiv/util.h>

#include <expat.h>

#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/text/formatted_text.h"
#include "core/text/lower_case.h"
#include "graphics/drawing/convert.h"
#include "graphics/text/typeface.h"
#include "ui/markup/markup_component.h"

namespace {

// A text that keeps its first 2047 bytes, less the part of a character that they end in.
class BoundedText {
public:
    BoundedText(std::string_view text = {}) { append(text); }

    void append(std::string_view text) { m_bytes += text.substr(0, most_bytes - m_bytes.size()); }
    bool empty() const { return m_bytes.empty(); }
    bool ends_with_space() const { return m_bytes.ends_with(' '); }
    std::string_view view() const { return { m_bytes.data(), whole_characters(m_bytes.data(), m_bytes.size()) }; }
    juce::String string() const { return text_of(view()); }

private:
    static constexpr size_t most_bytes = 2047;
    std::string m_bytes;
};

bool is_set(const t_jrgba& c) { return c.red != 0 || c.green != 0 || c.blue != 0 || c.alpha != 0; }

std::string lower_case_name(std::string_view name)
{
    constexpr size_t longest = 511;
    return in_lower_case(name.substr(0, longest));
}

// Turns the elements and characters that Expat reports into the runs and links of a hypertext.
class RunWriter {
public:
    RunWriter(HypertextComponent& hypertext, const MarkupStyle& style, t_hashtab* elements)
        : m_hypertext(hypertext)
        , m_style(style)
        , m_elements(elements)
        , m_fonts { { text_of(name_of(style.face)), style.size, style.color } }
    {
    }

    void listen_to(XML_Parser parser);

private:
    struct FontStyle {
        juce::String face;
        int32_t size;
        t_jrgba color;
        std::optional<juce::Font> fonts[2][2][2] {};      // by bold, italic and underlined; each made when first needed
    };

    void characters(std::string_view chunk);
    void start(const std::string& name, const char** attributes);
    void end(const std::string& name);

    void start_link();
    void start_anchor(const char** attributes);
    void start_link_element(const char** attributes);
    void start_font(const char** attributes);
    void start_user_element(const std::string& name);
    void end_link();
    void end_user_element();
    void change_depths(const t_markup_element& element, int step);

    void flush();
    void append_run(const juce::String& text) { m_hypertext.appendText(text, font(m_bold > 0, m_underline > 0), colour(false)); }
    const juce::Font& font(bool is_bold, bool is_underlined);
    juce::Colour colour(bool is_link) const;

    HypertextComponent& m_hypertext;
    const MarkupStyle& m_style;
    t_hashtab* m_elements;
    std::vector<FontStyle> m_fonts;      // of the open "font" elements, each with what it inherits; the initial one first
    int m_bold = 0, m_italic = 0, m_underline = 0, m_links = 0;      // how many such elements are open
    const t_markup_element* m_user_element = nullptr;                // they don't nest: an inner one replaces the outer
    BoundedText m_pending;                                           // plain text since the last tag
    BoundedText m_element_text;                                      // of the open link or user element
    BoundedText m_action;                                            // an anchor without "href" repeats the last one
    BoundedText m_title;
};

void RunWriter::listen_to(XML_Parser parser)
{
    XML_SetUserData(parser, this);
    XML_SetElementHandler(
        parser,
        [](void* x, const char* name, const char** attributes) {
            static_cast<RunWriter*>(x)->start(lower_case_name(name), attributes);
        },
        [](void* x, const char* name) { static_cast<RunWriter*>(x)->end(lower_case_name(name)); });
    XML_SetCharacterDataHandler(parser, [](void* x, const char* text, int length) {
        static_cast<RunWriter*>(x)->characters({ text, size_t(length) });
    });
}

// Expat delivers whole characters, but a run of whitespace may come in several chunks.
void RunWriter::characters(std::string_view chunk)
{
    auto& target = m_links > 0 || m_user_element ? m_element_text : m_pending;
    for (juce::CharPointer_UTF8 next(chunk.data()); next.getAddress() < chunk.data() + chunk.size();) {
        const char* start = next.getAddress();
        if (!juce::CharacterFunctions::isWhitespace(next.getAndAdvance()))
            target.append({ start, size_t(next.getAddress() - start) });
        else if (!target.ends_with_space())
            target.append(" ");
    }
}

void RunWriter::flush()
{
    if (!m_pending.empty())
        append_run(std::exchange(m_pending, {}).string());
}

void RunWriter::start(const std::string& name, const char** attributes)
{
    flush();
    if (name == "b")
        ++m_bold;
    else if (name == "i")
        ++m_italic;
    else if (name == "u")
        ++m_underline;
    else if (name == "a")
        start_anchor(attributes);
    else if (name == "link")
        start_link_element(attributes);
    else if (name == "font")
        start_font(attributes);
    else
        start_user_element(name);
}

// Expat has checked that every end has its start.
void RunWriter::end(const std::string& name)
{
    flush();
    if (name == "b")
        --m_bold;
    else if (name == "i")
        --m_italic;
    else if (name == "u")
        --m_underline;
    else if (name == "a" || name == "link")
        end_link();
    else if (name == "br")
        append_run("\r");
    else if (name == "font")
        m_fonts.pop_back();
    else if (m_user_element && name == name_of(m_user_element->name))
        end_user_element();
}

// ---- links ----------------------------------------------------------------------------------------------------------------

void RunWriter::start_link()
{
    ++m_links;
    m_element_text = {};
    m_title = {};
}

void RunWriter::start_anchor(const char** attributes)
{
    start_link();
    for (; *attributes; attributes += 2) {
        if (lower_case_name(attributes[0]) == "href")
            m_action = { attributes[1] };
        else if (std::strcmp(attributes[0], "title") == 0)
            m_title = { attributes[1] };
    }
}

void RunWriter::start_link_element(const char** attributes)
{
    start_link();
    m_action = { "link " };
    for (; *attributes; attributes += 2)
        for (const char* piece : { attributes[0], " ", mayquote(attributes[1]), " " })
            m_action.append(piece);
}

void RunWriter::end_link()
{
    --m_links;
    m_hypertext.appendLink(m_element_text.string(), m_action.string(), m_title.string(),
        font(m_style.link_is_bold, m_style.link_is_underlined), colour(true));
}

// ---- user elements --------------------------------------------------------------------------------------------------------

void RunWriter::change_depths(const t_markup_element& element, int step)
{
    m_bold += element.bold ? step : 0;
    m_italic += element.italic ? step : 0;
    m_underline += element.underline ? step : 0;
}

void RunWriter::start_user_element(const std::string& name)
{
    t_markup_element* element = nullptr;
    if (!m_elements || hashtab_lookup(m_elements, gensym(name.c_str()), &element) != 0 || !element)
        return;
    m_user_element = element;
    m_element_text = {};
    m_title = {};
    change_depths(*element, 1);
}

// Only the format's first "%s" is replaced; the rest of it is plain text.
juce::String action_of(std::string_view format, std::string_view text)
{
    size_t place = format.find("%s");
    BoundedText action(format.substr(0, place));
    if (place != format.npos) {
        action.append(text);
        action.append(format.substr(place + 2));
    }
    return action.string();
}

void RunWriter::end_user_element()
{
    auto text = m_element_text.string();
    if (m_user_element->link)
        m_hypertext.appendLink(text, action_of(name_of(m_user_element->format), m_element_text.view()), {},
            font(m_bold > 0, m_underline > 0), colour(false));
    else
        append_run(text.trimCharactersAtEnd(" "));
    change_depths(*std::exchange(m_user_element, nullptr), -1);
}

// ---- fonts and colours ----------------------------------------------------------------------------------------------------

void RunWriter::start_font(const char** attributes)
{
    constexpr int32_t inherited_size = -1;
    auto& outer = m_fonts.back();
    FontStyle style { outer.face, outer.size, outer.color };
    for (; *attributes; attributes += 2) {
        std::string_view name = attributes[0];
        const char* value = attributes[1];
        if (name == "face" && *value)
            style.face = text_of(value);
        else if (int32_t size = text_of(value).getIntValue(); name == "size" && size != inherited_size)
            style.size = size;
        else if (name == "color")
            style.color = markup_readcolor(value);
    }
    m_fonts.push_back(style);
}

// Runs in the same style share one font.
const juce::Font& RunWriter::font(bool is_bold, bool is_underlined)
{
    constexpr int32_t largest_size = 1000;      // JUCE keeps the picture of every letter that it has drawn
    auto& style = m_fonts.back();
    auto& font = style.fonts[is_bold][m_italic > 0][is_underlined];
    if (!font) {
        font = make_font(style.face, is_bold, m_italic > 0, float(std::clamp(style.size, 1, largest_size)));
        font->setUnderline(is_underlined);
    }
    return *font;
}

juce::Colour RunWriter::colour(bool is_link) const
{
    if (m_user_element && is_set(m_user_element->color))
        return color_of(m_user_element->color);
    return color_of(is_link || m_user_element ? m_style.link_color : m_fonts.back().color);
}

}

// ---- the interface --------------------------------------------------------------------------------------------------------

std::optional<MarkupError> markup_layout(
    MarkupComponent* component, std::string_view text, const MarkupStyle& style, t_hashtab* elements)
{
    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate(nullptr), XML_ParserFree);
    auto document = markup_document(text);
    if (!parser || document.size() > INT_MAX)
        return MarkupError { 1, XML_ErrorString(XML_ERROR_NO_MEMORY) };
    std::optional<RunWriter> writer;
    if (component) {
        component->scrollToTop();
        component->getHypertext().clear();
        writer.emplace(component->getHypertext(), style, elements).listen_to(parser.get());
    }
    auto status = XML_Parse(parser.get(), document.data(), int(document.size()), XML_TRUE);
    if (component)
        component->getHypertext().updateLayout();
    if (status == XML_STATUS_OK)
        return std::nullopt;
    return MarkupError { int(XML_GetCurrentLineNumber(parser.get())), XML_ErrorString(XML_GetErrorCode(parser.get())) };
}

void markup_setjustification(MarkupComponent& component, int32_t justification)
{
    using J = juce::Justification;
    component.getHypertext().setJustification(justification == 1 ? J::centred : justification == 2 ? J::right : J::left);
}

t_markup_element* markup_newrun(
    const t_jrgba* color, t_symbol* name, t_symbol* format, int32_t link, int32_t bold, int32_t italic, int32_t underline)
{
    auto* element = static_cast<t_markup_element*>(sysmem_newptr(sizeof(t_markup_element)));
    if (element)
        *element = { name, format, link, bold, underline, italic, color ? *color : t_jrgba {} };
    return element;
}

std::string markup_escape(std::string_view text)
{
    std::string escaped;
    for (char c : text) {
        if (const char* entity = c == '&' ? "&#0038;" : c == '<' ? "&#0060;" : c == '>' ? "&#0062;" : nullptr)
            escaped += entity;
        else
            escaped += c;
    }
    return escaped;
}

std::string markup_document(std::string_view text) { return "<foo>" + std::string(text) + "</foo>"; }

t_jrgba markup_readcolor(std::string_view text)
{
    if (text.starts_with('#'))
        text.remove_prefix(1);
    if (text.size() != 6)
        return { 0, 0, 0, 1 };
    auto digit = [&](size_t i) { return std::max(0, juce::CharacterFunctions::getHexDigitValue(juce::uint8(text[i]))); };
    auto channel = [&](size_t i) { return (digit(i) * 16 + digit(i + 1)) / 255.0; };
    return { channel(0), channel(2), channel(4), 1 };
}
