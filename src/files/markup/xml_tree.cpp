#include "files/markup/xml_tree.h"

#include <kiv/filedialog.h>
#include <kiv/post.h>
#include <kiv/util.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/text/atom_text.h"
#include "files/markup/xml_text.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

t_xmltree_node::t_xmltree_node(t_xmltree_document* document, t_symbol* name)
    : name(name)
    , document(document)
{
}

void t_xmltree_node::closed()
{
    for (auto* owned : { &children, &attributes })
        for (auto* node : std::exchange(*owned, {})) {
            node->parent = nullptr;
            object_free(node);
        }
    if (parent) {
        std::erase(parent->children, this);
        std::erase(parent->attributes, this);
    }
}

std::string t_xmltree_node::text() const
{
    std::string result = value;
    for (auto* child : children)
        result += child->text();
    return result;
}

t_xmltree_document::t_xmltree_document()
    : t_xmltree_node(this, sym::empty)
{
}

int32_t t_xmltree_document::readbuffer(const char* text) { return read_xml(this, text) ? 0 : -1; }

t_linklist* t_xmltree_document::getelementsbytagname(t_symbol* wanted)
{
    t_linklist* found = nullptr;
    xmltree_node_collectbytagname(this, wanted, &found);
    return found;
}

void xmltree_init()
{
    kiv::Class<t_xmltree_document>("xmltree_document", sym::nobox)
        .raw<&t_xmltree_document::readbuffer>("readbuffer")
        .raw<&t_xmltree_document::getelementsbytagname>("getelementsbytagname");
    kiv::Class<t_xmltree_element>("xmltree_element", sym::nobox).raw<xmltree_element_getattribute>("getattribute");
    kiv::Class<t_xmltree_attribute>("xmltree_attribute", sym::nobox);
    kiv::Class<t_xmltree_text>("xmltree_text", sym::nobox);
}

// ---- documents ---------------------------------------------------------------------------------------------------
t_xmltree_document* xmltree_document_new() { return kiv::make<t_xmltree_document>(); }

void xmltree_document_createheader(t_xmltree_document* x, t_symbol* encoding)
{
    constexpr const char* usual = "utf-8";      // the only one that holds every text, and that every reader knows
    x->encoding = strcmp_nocase(encoding->name, usual) == 0 ? encoding->name : usual;
}

t_xmltree_element* xmltree_document_createelement(t_xmltree_document* x, t_symbol* name)
{
    return kiv::make<t_xmltree_element>(x, name);
}

t_xmltree_attribute* xmltree_document_createattribute(t_xmltree_document* x, t_symbol* name)
{
    return kiv::make<t_xmltree_attribute>(x, name);
}

int32_t xmltree_document_read(t_xmltree_document* x, void*, int32_t by_name, const t_atom* given)
{
    constexpr uint32_t text[] = { kiv::file_type("TEXT") };
    char name[name_size] = "";
    t_pathid path = 0;
    bool has_name = by_name && given && given->type == ATOM_SYMBOL;
    if (has_name && !put_name(name, given->s->name))
        return -1;
    if ((has_name ? kiv::locate_file(name, &path, nullptr, text) : open_dialog(name, &path, nullptr, text, 1)) != 0)
        return -1;
    std::string bytes;
    if (read_file(name, path, bytes) != 0 || !read_xml(x, bytes))
        return -1;
    x->file_name = name;
    x->path = path;
    return 0;
}

int32_t xmltree_document_writefile(const t_atom* given, t_xmltree_document* x, int32_t by_name)
{
    uint32_t type = kiv::file_type("TEXT");
    char name[name_size] = "untitled.xml";
    t_pathid path = x->path;
    if (by_name && given && given->type == ATOM_SYMBOL) {
        if (path_frompotentialpathname(given->s->name, &path, name) != 0)
            return 0;
    } else if (saveasdialog_extended(name, &path, &type, &type, 1) != 0) {
        return 0;
    }
    t_sysfile* f;
    if (path_createsysfile(name, path, type, &f) != 0) {
        error("xmltree_document_write: could not open file %s", name);
        return 0;
    }
    x->file_name = name;
    x->path = path;
    auto text = xml_text(x);
    auto count = uint32_t(text.size());
    int32_t result = sysfile_write(f, &count, text.data()), closed = sysfile_close(f);
    if (result != 0 || closed != 0)
        error("xmltree_document_write: error %d writing %s", result ? result : closed, name);
    return result ? result : closed;
}

// ---- nodes -------------------------------------------------------------------------------------------------------
int32_t xmltree_node_appendchild(t_xmltree_node* parent, t_xmltree_node* child)
{
    Locked lock(t_critical {});
    for (auto* node = parent; node; node = node->parent)
        if (node == child)
            return -1;
    if (child->parent)
        std::erase(child->parent->children, child);
    child->parent = parent;
    child->document = parent->document;
    parent->children.push_back(child);
    return 0;
}

void xmltree_node_setnodevalasstring(t_xmltree_node* x, const char* text)
{
    if (object_classname_compare(x, sym::xmltree_element)) {
        for (auto* child : std::exchange(x->children, {})) {
            child->parent = nullptr;
            object_free(child);
        }
        auto* inner = kiv::make<t_xmltree_text>(x->document, sym::empty);
        inner->value = text;
        xmltree_node_appendchild(x, inner);
        return;
    }
    x->value = text;
    x->atoms = { as_atom(gensym(text)) };
}

void xmltree_node_collectbytagname(t_xmltree_node* x, t_symbol* name, t_linklist** list)
{
    if (x->name == name) {
        if (!*list) {
            *list = linklist_new();
            linklist_flags(*list, OBJPTR_DATA);
        }
        linklist_append(*list, x);
    }
    for (auto* child : x->children)
        xmltree_node_collectbytagname(child, name, list);
}

static t_xmltree_node* attribute_of(t_xmltree_element* x, t_symbol* name)
{
    auto found = std::find_if(x->attributes.begin(), x->attributes.end(), [=](auto* a) { return a->name == name; });
    return found == x->attributes.end() ? nullptr : *found;
}

int32_t xmltree_element_getattribute(t_xmltree_element* x, t_symbol* name, int32_t* argc, t_atom** argv)
{
    *argc = 0;
    *argv = nullptr;
    auto* attribute = x ? attribute_of(x, name) : nullptr;
    return attribute ? atoms_copyout(argc, argv, int32_t(attribute->atoms.size()), attribute->atoms.data()) : -1;
}

int32_t xmltree_element_setattribute(t_xmltree_element* x, t_symbol* name, int32_t argc, const t_atom* argv)
{
    auto* attribute = xmltree_document_createattribute(x->document, name);
    attribute->atoms.assign(argv, argv + std::max(argc, 0));
    return xmltree_element_setattributenode(x, attribute);
}

int32_t xmltree_element_setattributenode(t_xmltree_element* x, t_xmltree_attribute* attribute)
{
    if (auto* old = attribute_of(x, attribute->name); old == attribute)
        return 0;
    else if (old)
        object_free(old);
    attribute->parent = x;
    x->attributes.push_back(attribute);
    return 0;
}

// ---- text --------------------------------------------------------------------------------------------------------
static char* new_text(std::string_view before, const std::string& after, int32_t* length)
{
    if (before == after)
        return nullptr;
    *length = int32_t(after.size());
    auto* text = static_cast<char*>(sysmem_newptr(after.size() + 1));
    std::memcpy(text, after.c_str(), after.size() + 1);
    return text;
}

char* xmltree_escape(const char* text, int32_t* length)
{
    std::string_view given(text, size_t(std::max(*length, 0)));
    return new_text(given, xml_escaped(given), length);
}

char* xmltree_unescape(const char* text, int32_t* length)
{
    std::string_view given(text, size_t(std::max(*length, 0)));
    return new_text(given, xml_unescaped(given), length);
}
