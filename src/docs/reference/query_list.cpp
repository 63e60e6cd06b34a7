// The box "querylist": what the database knows of objects and patchers, in a section for each kind. All boxes of the class show
// the same sections, with one filter.
#include <string_view>

#include "docs/reference/entry_list.h"
#include "docs/reference/query_kinds.h"
#include "docs/reference/reference.h"

namespace {

struct SectionSource {
    const char* name;
    const char* query = nullptr;           // a query kind or a role; without one the section is empty
    const char* entry_kind = nullptr;      // in place of each entry's role
};

constexpr SectionSource sources[] = {
    { "objects", "object" },
    { "abstractions", "abstractions" },
    { "dsp code generator", "dsp_dwix" },
    { "prastle code generator", "prastle_dwix" },
    { "prastle abstractions", "prastle_abstractions" },
    { "yrm abstractions", "yrm_abstractions" },
    { "poly abstractions", "poly_abstractions", "poly_patcher" },
    { "pfft abstractions", "pfft_abstractions", "pfft_patcher" },
    { "clippings" },
    { "patchers", "patcher" },
    { "live" },
    { "midi", "midi_abstractions" },
    { "audio" },
};

// There are no sections while there is no database.
std::vector<ListSection> read_sections()
{
    std::vector<ListSection> sections;
    for (auto& source : sources) {
        DatabaseRows rows;
        if (source.query && querylist_rolequery(rows, source.query, true) != 0)
            return {};
        auto& section = sections.emplace_back(ListSection { gensym(source.name), gensym(source.name), false });
        for (auto& row : rows)
            section.entries.push_back({ gensym(row[0].c_str()), gensym(source.entry_kind ? source.entry_kind : row[1].c_str()) });
    }
    return sections;
}

ListContents& shared_contents()
{
    static auto& contents = *new ListContents;
    if (contents.sections.empty())
        contents.sections = read_sections();
    return contents;
}

// A double click counts as dragging the entry into the patcher.
class QueryList : public EntryListModel {
public:
    using EntryListModel::EntryListModel;

private:
    void entryActivated(ListEntry entry) override { object_notify(&m_box, sym::fakedrag, m_box.drag_of(entry)); }
};

class t_querylist : public EntryListBox {
public:
    t_querylist()
        : EntryListBox(shared_contents())
    {
    }
    static void set_up()
    {
        kiv::BoxClass<t_querylist> c("querylist");
        add_list_messages(c);
    }

    void add_view(t_object* view) { add_list(view, std::make_unique<QueryList>(*this)); }
    void filter_contains(std::string_view text)
    {
        contents.filter([=](auto& entry) { return std::string_view(entry.name->name).find(text) != text.npos; });
    }
};

}

void querylist_initclass() { t_querylist::set_up(); }
