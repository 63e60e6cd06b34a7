// The box "refbar": the categories of a dictionary and their entries as a list. The reference bar shows operators in it.
#include <kiv/convenience.h>
#include <kiv/linklist.h>
#include <kiv/refpage.h>
#include <kiv/translation.h>

#include <string>
#include <string_view>

#include "core/containers/dictionary.h"
#include "core/text/atom_text.h"
#include "docs/reference/entry_list.h"
#include "docs/reference/page_folders.h"
#include "docs/reference/reference.h"
#include "docs/reference/to_reference_list.h"
#include "files/database/database.h"
#include "files/markup/xml_tree.h"

namespace {

// The file of an entry that stands for a page; null for any other.
t_symbol* page_of(const ListEntry& entry)
{
    auto suffix = entry.kind == sym::tutorial ? tutorial_suffix : entry.kind == sym::vignette ? vignette_suffix : "";
    return suffix.empty() ? nullptr : gensym((entry.name->name + std::string(suffix)).c_str());
}

// ---- entries ----------------------------------------------------------------------------------------------------------------

t_symbol* kind_of_see_also(t_symbol* name)
{
    if (std::string_view(name->name).find("chapter") != std::string_view::npos)
        return sym::tutorial;
    DatabaseRows roles;
    bool is_read = pathcache_read(roles, R"(
        SELECT rolename FROM objects JOIN roles ON role_id_ext = role_id
            WHERE name = ? AND rolename IN ('vignette', 'tutorial') ORDER BY rolename DESC
    )",
        { as_atom(name) });
    return !is_read ? sym::empty : roles.empty() ? sym::object : gensym(roles[0][0].c_str());
}

t_symbol* kind_in(t_symbol* category, t_symbol* name)
{
    if (category == sym::attributes)
        return sym::attribute;
    if (category == sym::methods)
        return sym::message;
    if (category == sym::objargs)
        return sym::argument;
    return category == sym::seealsos ? kind_of_see_also(name) : sym::object;
}

t_symbol* title_of_page(t_symbol* file, t_symbol* element)
{
    t_symbol* title = nullptr;
    t_atom name = as_atom(file);
    auto* document = xmltree_document_new();
    if (auto* found =
            xmltree_document_read(document, nullptr, 1, &name) == 0 ? document->getelementsbytagname(element) : nullptr) {
        ReceivedAtoms words;
        if (xmltree_element_getattribute(
                static_cast<t_xmltree_element*>(linklist_getindex(found, 0)), sym::name, &words.argc, &words.argv)
            == 0)
            title = gensym(atoms_text({ words.argv, size_t(words.argc) }, ATOM_TEXT_PLAIN).c_str());
        object_free(found);
    }
    object_free(document);
    return title;
}

ListEntry read_entry(t_symbol* category, t_symbol* name, const t_atom& value)
{
    ListEntry entry { name, kind_in(category, name) };
    if (atomisdictionary(&value))
        dictionary_getsym(static_cast<t_dictionary*>(value.o), sym::digest, &entry.description);
    if (std::string_view digest = name_of(entry.description); digest.empty() || digest == "TEXT HERE" || digest == "TEXT_HERE")
        entry.description = nullptr;
    if (auto* page = page_of(entry); page && !entry.description)
        entry.description = title_of_page(page, entry.kind == sym::tutorial ? sym::chapter : sym::vignette);
    return entry;
}

// ---- the box ----------------------------------------------------------------------------------------------------------------

class t_refbar : public EntryListBox {
public:
    t_refbar()
        : EntryListBox(m_contents)
    {
    }
    static void set_up();
    void ready();
    void closed();

    void add_view(t_object* view);
    void filter_contains(std::string_view text);

    t_symbol* class_namespace = sym::box;

private:
    void take_categories(t_dictionary* categories);

    ListContents m_contents;
    t_symbol* m_object_name = sym::empty;
    t_atom m_selected_item[2] { as_atom(sym::empty), as_atom(sym::empty) };
};

class ReferenceListModel : public EntryListModel {
public:
    using EntryListModel::EntryListModel;

private:
    void entrySelected(t_symbol* section, ListEntry entry) override
    {
        object_attr_setvalueof(&m_box, sym::selecteditem, 2, atoms_of(section, entry.name).data());
    }

    void entryActivated(ListEntry entry) override
    {
        if (auto* space = static_cast<t_refbar&>(m_box).class_namespace; space != sym::box && space != sym::empty)
            return;
        if (t_atom page = as_atom(page_of(entry)); page.s)
            object_method_typed(sym::kiv->thing, sym::showdoc, 1, &page, nullptr);
        else if (entry.kind == sym::object)
            classname_openhelp(entry.name->name);
    }
};

void t_refbar::ready()
{
    if (class_namespace == sym::empty)
        class_namespace = sym::box;
}

void t_refbar::closed()
{
    m_contents.views.clear();
    EntryListBox::closed();
}

void t_refbar::add_view(t_object* view) { add_list(view, std::make_unique<ReferenceListModel>(*this)); }

void t_refbar::filter_contains(std::string_view text)
{
    auto holds_text = [=](t_symbol* s) { return std::string_view(name_of(s)).find(text) != text.npos; };
    m_contents.filter([&](auto& entry) { return holds_text(entry.name) || holds_text(entry.description); });
}

void t_refbar::take_categories(t_dictionary* categories)
{
    std::vector<ListSection> sections;
    for (DictionaryWalk walk(categories); auto* category = walk.next();) {
        auto& section = sections.emplace_back(ListSection { category->key, symbol_tr(category->key), true });
        if (!atomisdictionary(&category->value))
            continue;
        for (DictionaryWalk inner(static_cast<t_dictionary*>(category->value.o)); auto* entry = inner.next();)
            if (entry->key != sym::objarg_name)
                section.entries.push_back(read_entry(category->key, entry->key, entry->value));
    }
    m_contents.sections = std::move(sections);
    filter_contains("");
}

void t_refbar::set_up()
{
    kiv::BoxClass<t_refbar> c("refbar");
    add_list_messages(c);
    c.on<&t_refbar::take_categories>(to_reference_list::dictionary_categories)
        .attribute<&t_refbar::m_object_name>("objectname")
        .attribute<&t_refbar::class_namespace>("classnamespace")
        .attribute<&t_refbar::m_selected_item>("selecteditem");
}

}

void refbar_initclass() { t_refbar::set_up(); }
