// XML documents as trees of objects, read with Expat and written again. A document owns the nodes that are in its tree;
// a node that was never appended belongs to the code that made it. Attributes are nodes, too, but not children.
#pragma once

#include <kiv/box.h>
#include <kiv/linklist.h>
#include <kiv/path.h>

#include <string>
#include <string_view>
#include <vector>

struct t_xmltree_document;

struct t_xmltree_node : kiv::Object {
    t_xmltree_node(t_xmltree_document* document, t_symbol* name);
    void closed();
    std::string text() const;      // the node's own text, or all the text inside it

    t_symbol* name;
    t_xmltree_document* document;
    t_xmltree_node* parent = nullptr;
    std::vector<t_xmltree_node*> children;
    std::vector<t_xmltree_node*> attributes;
    std::string value;              // of text
    std::vector<t_atom> atoms;      // of an attribute
};

struct t_xmltree_element : t_xmltree_node {
    using t_xmltree_node::t_xmltree_node;
};
struct t_xmltree_attribute : t_xmltree_node {
    using t_xmltree_node::t_xmltree_node;
};
struct t_xmltree_text : t_xmltree_node {
    using t_xmltree_node::t_xmltree_node;
};

struct t_xmltree_document : t_xmltree_node {
    t_xmltree_document();
    int32_t readbuffer(const char* text);
    t_linklist* getelementsbytagname(t_symbol* name);      // null without any; the caller frees the list

    std::string encoding = "utf-8";
    std::string instruction_target, instruction;      // "<?target instruction?>"
    std::string file_name;
    t_pathid path = 0;
};

void xmltree_init();

t_xmltree_document* xmltree_document_new();
int32_t xmltree_document_read(t_xmltree_document* x, void* unused, int32_t by_name, const t_atom* name);
int32_t xmltree_document_writefile(const t_atom* name, t_xmltree_document* x, int32_t by_name);
void xmltree_document_createheader(t_xmltree_document* x, t_symbol* encoding);
t_xmltree_element* xmltree_document_createelement(t_xmltree_document* x, t_symbol* name);
t_xmltree_attribute* xmltree_document_createattribute(t_xmltree_document* x, t_symbol* name);

bool read_xml(t_xmltree_document* x, std::string_view text);      // the old tree stays when it can't be read
std::string xml_text(const t_xmltree_document* x);

int32_t xmltree_node_appendchild(t_xmltree_node* parent, t_xmltree_node* child);
void xmltree_node_setnodevalasstring(t_xmltree_node* x, const char* text);
void xmltree_node_collectbytagname(t_xmltree_node* x, t_symbol* name, t_linklist** list);

// Gets an attribute's value as atoms, which the caller frees.
int32_t xmltree_element_getattribute(t_xmltree_element* x, t_symbol* name, int32_t* argc, t_atom** argv);
int32_t xmltree_element_setattribute(t_xmltree_element* x, t_symbol* name, int32_t argc, const t_atom* argv);
int32_t xmltree_element_setattributenode(t_xmltree_element* x, t_xmltree_attribute* attribute);

// New text that the caller frees with sysmem_freeptr, or null when nothing had to change.
char* xmltree_escape(const char* text, int32_t* length);
char* xmltree_unescape(const char* text, int32_t* length);
