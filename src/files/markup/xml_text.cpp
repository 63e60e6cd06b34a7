#include "files/markup/xml_text.h"

#include <expat.h>

#include <algorithm>

#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "files/markup/xml_tree.h"

namespace {

struct {
    char character;
    std::string_view entity;
} constexpr entities[] = { { '"', "&quot;" }, { '&', "&amp;" }, { '<', "&lt;" }, { '>', "&gt;" } };

// Builds a tree beside the document's own. External entities are never looked at, and Expat bounds what internal ones
// grow to.
class Builder {
public:
    explicit Builder(t_xmltree_document* document)
        : m_document(document)
        , m_root(xmltree_document_new())
        , m_parent(m_root)
        , m_parser(XML_ParserCreate(nullptr))
    {
        XML_SetUserData(m_parser, this);
        XML_SetElementHandler(m_parser, begin, end);
        XML_SetCharacterDataHandler(m_parser, characters);
        XML_SetProcessingInstructionHandler(m_parser, instruction);
    }
    ~Builder()
    {
        XML_ParserFree(m_parser);
        object_free(m_root);
    }
    Builder(const Builder&) = delete;
    Builder& operator=(const Builder&) = delete;

    bool parse(std::string_view text)
    {
        if (text.size() > INT32_MAX || XML_Parse(m_parser, text.data(), int(text.size()), 1) != XML_STATUS_OK)
            return false;
        std::swap(m_document->children, m_root->children);      // the old tree goes with the new one's root
        std::swap(m_document->instruction_target, m_root->instruction_target);
        std::swap(m_document->instruction, m_root->instruction);
        for (auto* node : m_document->children)
            adopt(node, m_document);
        for (auto* node : m_root->children)
            node->parent = m_root;
        return true;
    }

private:
    static Builder& self(void* x) { return *static_cast<Builder*>(x); }

    void adopt(t_xmltree_node* node, t_xmltree_node* parent)
    {
        node->parent = parent;
        node->document = m_document;
        for (auto* attribute : node->attributes)
            attribute->document = m_document;
        for (auto* child : node->children)
            adopt(child, node);
    }

    static void begin(void* x, const char* name, const char** attributes)
    {
        auto& b = self(x);
        if (++b.m_depth > deepest_nesting) {
            XML_StopParser(b.m_parser, XML_FALSE);
            return;
        }
        auto* element = xmltree_document_createelement(b.m_root, gensym(name));
        xmltree_node_appendchild(b.m_parent, element);
        for (; *attributes; attributes += 2) {
            t_atom value;
            if (!read_number(attributes[1], value))
                atom_setsym(&value, gensym(attributes[1]));
            xmltree_element_setattribute(element, gensym(attributes[0]), 1, &value);
        }
        b.m_parent = element;
    }

    static void end(void* x, const char*)
    {
        auto& b = self(x);
        --b.m_depth;
        b.m_parent = b.m_parent->parent;
    }

    static void characters(void* x, const char* text, int length)
    {
        auto& b = self(x);
        if (b.m_text == nullptr || b.m_parent->children.empty() || b.m_parent->children.back() != b.m_text) {
            b.m_text = kiv::make<t_xmltree_text>(b.m_root, sym::empty);
            xmltree_node_appendchild(b.m_parent, b.m_text);
        }
        b.m_text->value.append(text, size_t(length));
    }

    static void instruction(void* x, const char* target, const char* data)
    {
        self(x).m_root->instruction_target = target;
        self(x).m_root->instruction = data;
    }

    t_xmltree_document* m_document;
    t_xmltree_document* m_root;
    t_xmltree_node* m_parent;
    t_xmltree_text* m_text = nullptr;
    XML_Parser m_parser;
    int m_depth = 0;
};

bool holds_text(const t_xmltree_node* node)
{
    return std::any_of(node->children.begin(), node->children.end(), [](auto* child) { return !child->value.empty(); });
}

// Elements stand on lines of their own, but for those among text, where white space would count.
void write_node(std::string& out, const t_xmltree_node* node, int depth, bool is_among_text)
{
    if (node->name == sym::empty) {
        out += xml_escaped(node->value);
        return;
    }
    auto new_line = [&](int tabs) { out.append("\n").append(size_t(tabs), '\t'); };
    if (!is_among_text && !out.ends_with('\n'))
        new_line(depth);
    out.append("<").append(node->name->name);
    for (auto* attribute : node->attributes) {
        auto value = xml_escaped(atoms_text(attribute->atoms, ATOM_TEXT_PLAIN));
        out.append(" ").append(attribute->name->name).append("=\"").append(value).append("\"");
    }
    if (node->children.empty()) {
        out += "/>";
        return;
    }
    out += '>';
    bool has_text = is_among_text || holds_text(node);
    for (auto* child : node->children)
        write_node(out, child, depth + 1, has_text);
    if (!has_text)
        new_line(depth);
    out.append("</").append(node->name->name).append(">");
}

}

std::string xml_escaped(std::string_view text)
{
    std::string result;
    for (char c : text) {
        auto found = std::find_if(std::begin(entities), std::end(entities), [=](auto& e) { return e.character == c; });
        if (found == std::end(entities))
            result += c;
        else
            result += found->entity;
    }
    return result;
}

std::string xml_unescaped(std::string_view text)
{
    std::string result;
    while (!text.empty()) {
        auto found = std::find_if(std::begin(entities), std::end(entities), [=](auto& e) { return text.starts_with(e.entity); });
        bool is_entity = found != std::end(entities);
        result += is_entity ? found->character : text[0];
        text.remove_prefix(is_entity ? found->entity.size() : 1);
    }
    return result;
}

bool read_xml(t_xmltree_document* x, std::string_view text) { return Builder(x).parse(text); }

std::string xml_text(const t_xmltree_document* x)
{
    std::string text = "<?xml version=\"1.0\" encoding=\"" + x->encoding + "\"?>\n";
    if (!x->instruction_target.empty())
        text += "<?" + x->instruction_target + " " + x->instruction + "?>\n";
    for (auto* node : x->children)
        write_node(text, node, 0, false);
    return text += '\n';
}
