#include "graphics/images/svg.h"

#include <kiv/post.h>

#include <expat.h>

#include <ranges>
#include <span>

#include "core/base/number.h"
#include "files/paths/names.h"
#include "files/search/search_path.h"
#include "graphics/drawing/context.h"

struct t_jsvg {
    std::unique_ptr<juce::Drawable> drawable;      // null when the document holds no drawing
};

namespace {

constexpr const char* dash_array = "stroke-dasharray";

using XmlElements = std::vector<std::unique_ptr<juce::XmlElement>>;

// Only at the front is there a place that needs no search.
void adopt(juce::XmlElement& parent, std::span<std::unique_ptr<juce::XmlElement>> members)
{
    for (auto& member : std::views::reverse(members))
        parent.prependChildElement(member.release());
}

// JUCE measures a group anew with each of its members. So long runs of shapes get groups of their own, which change nothing else.
XmlElements in_groups(XmlElements members)
{
    constexpr size_t most = 64;
    static const juce::StringArray drawn { "g", "path", "rect", "circle", "ellipse", "line", "polyline", "polygon", "text",
        "use" };
    auto is_drawn = [](auto& member) { return drawn.contains(member->getTagNameWithoutNamespace()); };
    for (size_t before = 0; members.size() > most && members.size() != before;) {
        before = members.size();
        XmlElements grouped;
        for (size_t i = 0; i < before;) {
            size_t end = i;
            while (end < std::min(before, i + most) && is_drawn(members[end]))
                ++end;
            if (end <= i + 1) {
                grouped.push_back(std::move(members[i++]));
                continue;
            }
            grouped.push_back(std::make_unique<juce::XmlElement>("g"));
            adopt(*grouped.back(), std::span(members).subspan(i, end - i));
            i = end;
        }
        members = std::move(grouped);
    }
    return members;
}

// Parses the text into juce::XmlElements with Expat. JUCE's own parser follows nesting and entities without limit.
class DocumentReader {
public:
    static std::unique_ptr<juce::XmlElement> read(std::string_view text)
    {
        DocumentReader reader;
        std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate(nullptr), XML_ParserFree);
        reader.m_parser = parser.get();
        XML_SetUserData(parser.get(), &reader);
        XML_SetElementHandler(parser.get(), begin, end);
        XML_SetCharacterDataHandler(parser.get(), characters);
        if (text.size() > INT_MAX || XML_Parse(parser.get(), text.data(), int(text.size()), XML_TRUE) != XML_STATUS_OK)
            return nullptr;
        return std::move(reader.m_document);
    }

private:
    static constexpr size_t deepest = 512;

    struct OpenElement {
        std::unique_ptr<juce::XmlElement> element;
        XmlElements members;
    };

    static DocumentReader& self(void* reader) { return *static_cast<DocumentReader*>(reader); }

    static void begin(void* reader, const char* name, const char** attributes)
    {
        auto& r = self(reader);
        if (r.m_open.size() == deepest) {
            XML_StopParser(r.m_parser, XML_FALSE);
            return;
        }
        r.add_text();
        auto element = std::make_unique<juce::XmlElement>(text_of(name));
        for (; *attributes; attributes += 2)
            element->setAttribute(text_of(attributes[0]), text_of(attributes[1]));
        r.m_open.push_back({ std::move(element), {} });
    }

    static void end(void* reader, const char*)
    {
        auto& r = self(reader);
        r.add_text();
        auto [element, members] = std::move(r.m_open.back());
        r.m_open.pop_back();
        if (element->hasTagNameIgnoringNamespace("svg") || element->hasTagNameIgnoringNamespace("g")) {
            std::erase_if(members, [](auto& member) { return member->isTextElement(); });      // the space between shapes
            members = in_groups(std::move(members));
        }
        adopt(*element, members);
        if (r.m_open.empty())
            r.m_document = std::move(element);
        else
            r.m_open.back().members.push_back(std::move(element));
    }

    static void characters(void* reader, const char* text, int length) { self(reader).m_text.append(text, size_t(length)); }

    // Text comes in pieces, and is one element when the next one begins or its own ends.
    void add_text()
    {
        if (!m_text.empty())
            m_open.back().members.emplace_back(juce::XmlElement::createTextElement(text_of(m_text.c_str())));
        m_text.clear();
    }

    XML_Parser m_parser;
    std::unique_ptr<juce::XmlElement> m_document;
    std::vector<OpenElement> m_open;
    std::string m_text;
};

// Removes what JUCE would follow blindly: an element that uses itself, by whatever detours; pictures of any size, and
// other files of this machine.
class LinkGuard {
public:
    explicit LinkGuard(juce::XmlElement& document)
    {
        collect(document);
        for (auto* element : m_links)
            if (element->hasTagNameIgnoringNamespace("image") ? !holds_picture(*element) : !ends(*element))
                element->removeAttribute(link);
    }

private:
    static constexpr const char* link = "xlink:href";
    static constexpr int longest_chain = 32;

    void collect(juce::XmlElement& element)
    {
        // Where a name is taken already, JUCE might go on to the next element that has it.
        auto id = element.getStringAttribute("id");
        if (id.isNotEmpty() && (element.hasTagName("defs") || !m_by_id.emplace(id, &element).second))
            element.removeAttribute("id");
        if (element.hasAttribute(link))
            m_links.push_back(&element);
        if (element.hasTagNameIgnoringNamespace("clipPath"))
            leave_only_shapes(element);
        for (auto* child : element.getChildIterator())
            collect(*child);
    }

    // Groups have no place in a clip path, and what is in them could be clipped by the same one again.
    static void leave_only_shapes(juce::XmlElement& clip_path)
    {
        std::vector<juce::XmlElement*> groups;
        for (auto* child : clip_path.getChildIterator()) {
            child->setAttribute(dash_array, "none");
            for (auto* name : { "g", "svg", "switch", "a" })
                if (child->hasTagNameIgnoringNamespace(name))
                    groups.push_back(child);
        }
        for (auto* group : groups)
            clip_path.removeChildElement(group, true);
    }

    bool ends(const juce::XmlElement& first) const
    {
        auto* element = &first;
        for (int i = 0; i < longest_chain; i++) {
            auto found = m_by_id.find(element->getStringAttribute(link).substring(1));
            if (found == m_by_id.end() || !found->second->hasAttribute(link))
                return true;
            element = found->second;
        }
        return false;
    }

    // JUCE will make the picture as large as the element says.
    static bool holds_picture(const juce::XmlElement& element)
    {
        auto data = element.getStringAttribute(link);
        juce::MemoryOutputStream bytes;
        if (!data.startsWith("data:")
            || !juce::Base64::convertFromBase64(bytes, data.fromFirstOccurrenceOf(",", false, false).removeCharacters("\t\n\r ")))
            return false;
        auto image = read_image(bytes.getData(), bytes.getDataSize());
        auto length = [&](const char* side, int own) { return to_int(element.getDoubleAttribute(side, own)); };
        return image.isValid() && can_be_held(length("width", image.getWidth()), length("height", image.getHeight()));
    }

    std::map<juce::String, juce::XmlElement*> m_by_id;
    std::vector<juce::XmlElement*> m_links;
};

// The length of the finest dashes in a drawing, wherever they are written; infinite when there are none.
double finest_dashes(const juce::XmlElement& element)
{
    double finest = std::numeric_limits<double>::infinity();
    auto look_at = [&](const juce::String& dashes) {
        auto numbers = juce::StringArray::fromTokens(dashes, " ,:\t\n\r", "");
        numbers.removeEmptyStrings();
        double length = 0;
        for (auto& number : numbers)
            length += std::max(number.getDoubleValue(), 0.0);
        if (length > 0 || numbers.size() > 1)      // else it says "none"
            finest = std::min(finest, std::max(length, 0.001));
    };
    if (element.hasAttribute(dash_array))
        look_at(element.getStringAttribute(dash_array));
    auto style = (element.isTextElement() ? element.getText() : element.getStringAttribute("style")).toStdString();
    for (size_t at = 0; (at = style.find(dash_array, at)) != style.npos;) {
        at += strlen(dash_array);
        look_at(style.substr(at, style.find_first_of(";}", at) - at));
    }
    for (auto* child : element.getChildIterator())
        finest = std::min(finest, finest_dashes(*child));
    return finest;
}

void remove_dashes(juce::XmlElement& element)
{
    if (!element.isTextElement())
        element.setAttribute(dash_array, "none");
    for (auto* child : element.getChildIterator())
        remove_dashes(*child);
}

double length_of_lines(const juce::Component& drawing)
{
    auto* path = dynamic_cast<const juce::DrawablePath*>(&drawing);
    double length = path ? path->getPath().getLength() : 0;
    for (auto* child : drawing.getChildren())
        length += length_of_lines(*child);
    return length;
}

// JUCE makes all dashes at once, however many there are, so it gets to see them only when their number is bounded.
std::unique_ptr<juce::Drawable> make_drawable(const juce::XmlElement& document)
{
    constexpr double most_dashes = 100000;
    double finest = finest_dashes(document);
    if (std::isinf(finest))
        return juce::Drawable::createFromSVG(document);
    auto plain = document;
    remove_dashes(plain);
    auto drawable = juce::Drawable::createFromSVG(plain);
    return drawable && length_of_lines(*drawable) / finest < most_dashes ? juce::Drawable::createFromSVG(document)
                                                                         : std::move(drawable);
}

t_jsvg* make_svg(std::string_view text)
{
    auto document = DocumentReader::read(text);
    if (!document)
        return nullptr;
    LinkGuard guard(*document);
    return new t_jsvg { make_drawable(*document) };
}

}

t_jsvg* jsvg_create_from_xmlstring(const char* text) noexcept { return text ? make_svg(text) : nullptr; }

t_jsvg* jsvg_create_from_file(const char* name, t_pathid path) noexcept
{
    std::string text;
    if (read_drawing_file("jsvg_create_from_file", name, path, text))
        return make_svg(text);
    char full_name[name_size];
    if (path <= 0 && name && path_topotentialname(path, name, full_name, 0) != 0)
        error("jsvg_create_from_file: can't get pathname");
    return nullptr;
}

juce::Drawable* jsvg_getcached(t_symbol* name)
{
    static auto& drawings = *new std::map<t_symbol*, std::unique_ptr<juce::Drawable>>;
    if (auto found = drawings.find(name); found != drawings.end())
        return found->second.get();
    constexpr uint32_t types[] = { kiv::file_type("svg ") };
    FoundFile file;
    if (!locate_own_file_first(name->name, types, file))
        return nullptr;
    std::unique_ptr<t_jsvg> svg(jsvg_create_from_file(file.name.c_str(), file.path));
    return svg && svg->drawable ? (drawings[name] = std::move(svg->drawable)).get() : nullptr;
}

t_jsvg* jsvg_create_from_resource(const t_resource* module, const char* name) noexcept
{
    const void* data = nullptr;
    size_t size = 0;
    jgraphics_get_resource_data(module, name, 0, 0, &data, &size);
    return data ? jsvg_create_from_xmlstring(std::string(static_cast<const char*>(data), size).c_str()) : nullptr;
}

void jsvg_destroy(t_jsvg* svg) noexcept { delete svg; }

void jsvg_get_size(const t_jsvg* svg, double* width, double* height) noexcept
{
    auto bounds =
        svg && svg->drawable ? svg->drawable->getDrawableBounds().getSmallestIntegerContainer() : juce::Rectangle<int>();
    if (width)
        *width = bounds.getRight();
    if (height)
        *height = bounds.getBottom();
}

void jsvg_render(t_jsvg* svg, t_jgraphics* g) noexcept
{
    auto* target = svg && svg->drawable && g ? g->graphics() : nullptr;
    if (!target)
        return;
    auto transform = g->state.to_device();
    auto bounds = svg->drawable->getDrawableBounds().transformedBy(transform);
    if (is_within_reach(bounds.getTopLeft()) && is_within_reach(bounds.getBottomRight()))
        svg->drawable->draw(*target, 1.0f, transform);
}
