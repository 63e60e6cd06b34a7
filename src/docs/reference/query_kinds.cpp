#include "docs/reference/query_kinds.h"

#include <kiv/box.h>
#include <kiv/memory.h>
#include <kiv/translation.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "core/atoms/known_symbols.h"
#include "dataview/browsers/explorer.h"
#include "docs/reference/reference.h"
#include "patcher/classes/to_source.h"

namespace {

// The objects of a role that have both tags. What is empty is not asked for.
struct Question {
    const char* role;
    const char* tag = "";
    const char* other_tag = "";
};

struct Kind {
    const char* label;
    std::string_view name;
    Question question;
};

constexpr Kind kinds[] = {
    { "Patchers", "patcher", { "patcher" } },
    { "Bpatchers", "bpatchers", { "patcher", "bpatcher" } },
    { "Abstractions", "abstractions", { "patcher", "abstraction" } },
    { "pfft~ Abstractions", "pfft_abstractions", { "patcher", "pfft" } },
    { "poly~ Abstractions", "poly_abstractions", { "patcher", "poly" } },
    { "MIDI Abstractions", "midi_abstractions", { "patcher", "midi", "abstraction" } },
    { "Audio Abstractions", "yrm_abstractions", { "patcher", "yrm", "abstraction" } },
    { "Prastle Abstractions", "prastle_abstractions", { "patcher", "prastle", "abstraction" } },
    { "dwix~ Patchers", "dsp_dwix", { "", "dsp", "dwix" } },
    { "prastle.dwix Patchers", "prastle_dwix", { "", "prastle", "dwix" } },
};

bool ask(const Question& question, DatabaseRows& rows)
{
    return pathcache_read(rows, R"(
        SELECT DISTINCT name, rolename FROM objects
            JOIN files ON objects.file_id_ext = files.file_id JOIN roles ON objects.role_id_ext = roles.role_id
            WHERE flags < 8 AND (validity > -1 OR flags & 2) AND (rolename = ?1 OR (?1 = '' AND ?2 != ''))
                AND (?2 = '' OR object_id IN (SELECT object_id_ext FROM metadata WHERE class = 'tag' AND data LIKE ?2))
                AND (?3 = '' OR object_id IN (SELECT object_id_ext FROM metadata WHERE class = 'tag' AND data LIKE ?3))
            ORDER BY name ASC
    )",
        { QueryText(question.role), QueryText(question.tag), QueryText(question.other_tag) });
}

// A plug-in's kind has a query of its own, which stores a result of the database and answers 0.
using Query = int32_t (*)(t_object* kind, t_object** result);

class t_querykind : public kiv::Object {
public:
    static t_querykind* create(t_symbol* name, t_symbol* label, Query query, t_symbol* extra)
    {
        return kiv::make<t_querykind>(name, label, query, extra);
    }
    t_querykind(t_symbol* name, t_symbol* label, Query query, t_symbol* extra)
        : m_name(name)
        , m_label(label)
        , m_extra(extra)
        , m_query(query)
    {
    }
    explicit t_querykind(const Kind* kind)
        : m_name(gensym(std::string(kind->name).c_str()))
        , m_label(gensym_tr(kind->label))
        , m_question(&kind->question)
    {
    }
    static void set_up()
    {
        kiv::Class<t_querykind>("querykind", sym::nobox)
            .on<&t_querykind::execute>(to_source::execute)
            .on<&t_querykind::get_label>(to_source::getlabel);
    }

private:
    void get_label(t_symbol** label) const { *label = m_label ? m_label : sym::empty; }

    bool read(DatabaseRows& rows)
    {
        if (m_question)
            return ask(*m_question, rows);
        t_object* result = nullptr;
        if (!m_query || m_query(this, &result) != 0 || !result)
            return false;
        while (auto* columns = reinterpret_cast<const char**>(object_method(result, sym::nextrecord)))
            if (columns[0])
                rows.push_back({ columns[0], columns[1] ? columns[1] : "" });
        object_free(result);
        return true;
    }

    // The caller frees the arrays, and may do without the second.
    void execute(int32_t* count, t_symbol*** names, t_symbol*** roles)
    {
        DatabaseRows rows;
        *count = read(rows) ? int32_t(rows.size()) : 0;
        auto column = [&](size_t index) {
            auto* symbols = static_cast<t_symbol**>(sysmem_newptr(rows.size() * sizeof(t_symbol*)));
            std::ranges::transform(rows, symbols, [=](auto& row) { return gensym(row[index].c_str()); });
            return symbols;
        };
        if (*count > 0)
            *names = column(0);
        if (*count > 0 && roles)
            *roles = column(1);
    }

    t_symbol* m_name;
    t_symbol* m_label;
    [[maybe_unused]] t_symbol* m_extra = nullptr;      // of its maker, and read by nobody else
    Query m_query = nullptr;
    const Question* m_question = nullptr;      // in place of a query
};

void offer_kinds_to_explorer()
{
    static t_linklist* offered = nullptr;      // explorers keep the kinds for good; they ask again only while there are none
    object_free(offered);
    querylist_initkinds(&offered);
    for (int32_t i = 0; i < linklist_getsize(offered); ++i)
        explorer_addquerykind(static_cast<t_object*>(linklist_getindex(offered, i)));
}

}

void querylist_initkinds(t_linklist** list)
{
    *list = linklist_new();
    if (is_database_enabled)
        for (auto& kind : kinds)
            linklist_append(*list, kiv::make<t_querykind>(&kind));
}

int32_t querylist_rolequery(DatabaseRows& rows, const char* name, bool by_kind)
{
    auto* kind = by_kind ? std::ranges::find(kinds, name, &Kind::name) : std::end(kinds);
    return ask(kind != std::end(kinds) ? kind->question : Question { name }, rows) ? 0 : -1;
}

void querykind_initclass()
{
    t_querykind::set_up();
    explorer_gather_querykinds = offer_kinds_to_explorer;
}
