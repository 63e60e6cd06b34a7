// Operations on the contents of a data view, which its client supplies cell by cell: sorting, copying as text, finding the
// row that begins with the typed letters.
#include <strings.h>

#include <algorithm>
#include <cstring>

#include "core/atoms/atom.h"
#include "dataview/model/dataview.h"

static void get_text(t_jdataview* dv, t_jcolumn* column, void* id, char (&text)[cell_text_size])
{
    *text = 0;
    to_client::getcelltext(dv->client, column->name, id, text, int32_t(sizeof text));
}

// ---- sorting ------------------------------------------------------------------------------------------------------------

// A merge sort; of two equal rows the later comes first. std::stable_sort is not used, since it goes astray when a client's
// comparison contradicts itself.
template<class T, class Order> static void merge_sort(std::span<T> rows, std::span<T> buffer, const Order& is_before)
{
    if (rows.size() < 2)
        return;
    size_t half = rows.size() / 2;
    merge_sort(rows.first(half), buffer.first(half), is_before);
    merge_sort(rows.subspan(half), buffer.subspan(half), is_before);
    std::move(rows.begin(), rows.end(), buffer.begin());
    for (size_t left = 0, right = half, next = 0; next < rows.size(); ++next) {
        bool takes_left = right == rows.size() || (left < half && is_before(buffer[left], buffer[right]));
        rows[next] = std::move(buffer[takes_left ? left++ : right++]);
    }
}

template<class T, class Order> static void sort_rows(std::vector<T>& rows, const Order& is_before)
{
    std::vector<T> buffer(rows.size());
    merge_sort(std::span(rows), std::span(buffer), is_before);
}

// Sorts by a key that is read once for each row, not at each comparison.
template<class Key, class Read, class Order> static void sort_by_key(IndexMap& rows, const Read& read, const Order& is_before)
{
    struct Row {
        Key key;
        void* id;
    };
    std::vector<Row> sorted;
    for (auto* id : rows.ids())
        sorted.push_back({ read(id), id });
    sort_rows(sorted, [&](const Row& a, const Row& b) { return is_before(a.key, b.key); });
    std::vector<void*> ids;
    for (auto& row : sorted)
        ids.push_back(row.id);
    rows.reorder(ids);
}

// A client's comparison takes two rows and no object.
static t_method own_order(t_jdataview* dv, t_jcolumn* column)
{
    auto function = object_method_target(dv->client, column->customsortmsg).function;
    return function != reinterpret_cast<t_method>(method_false) ? function : nullptr;
}

static void sort_by_client(t_jdataview* dv, IndexMap& rows, t_jcolumn* column, int32_t direction)
{
    t_jdataview_sort record { column, direction, dv->client, dv };
    to_client::sortdata(dv->client, column->name, &record);
    if (column->overridesort)
        return;
    auto compare = own_order(dv, column);
    auto ids = rows.ids();
    sort_rows(ids, [&](void* a, void* b) { return kiv::call(compare, a, b) != 0; });
    rows.reorder(ids);
}

static void sort_by_number(t_jdataview* dv, IndexMap& rows, t_jcolumn* column, bool is_ascending)
{
    auto read = [&](void* id) {
        t_atom value[1] = {};
        int32_t count = 1;
        to_client::getcellvalue(dv->client, column->name, id, &count, value);
        return count > 0 ? atom_getfloat(value) : 0.0;
    };
    sort_by_key<double>(rows, read, [&](double a, double b) { return is_ascending ? a < b : a >= b; });
}

static void sort_by_text(t_jdataview* dv, IndexMap& rows, t_jcolumn* column, bool is_ascending)
{
    auto read = [&](void* id) {
        char text[cell_text_size];
        get_text(dv, column, id, text);
        return std::string(text);
    };
    auto compare = column->casesensitive ? strcmp : strcasecmp;
    sort_by_key<std::string>(rows, read, [&](auto& a, auto& b) {
        int order = compare(a.c_str(), b.c_str());
        return is_ascending ? order <= 0 : order >= 0;
    });
}

void jdataview_sort(t_jdataview* dv, t_symbol* name, int32_t direction) noexcept
{
    auto* column = dv->column(name);
    if (!column || !column->sortable)
        return;
    for (auto& section : dv->sections) {
        if (own_order(dv, column))
            sort_by_client(dv, section->rows, column, direction);
        else if (column->numeric)
            sort_by_number(dv, section->rows, column, direction != 0);
        else
            sort_by_text(dv, section->rows, column, direction != 0);
    }
    column->sortdirection = direction;
    dv->sortedcolumn = name;
    dv->notify_rows();
}

// ---- rows as text -------------------------------------------------------------------------------------------------------

std::string jdataview_rowstotext(t_jdataview* dv, std::span<void* const> ids)
{
    std::vector<t_jcolumn*> columns;
    for (int32_t i = 0; i < jdataview_getnumcolumns(dv); ++i)
        if (auto* column = jdataview_getnthcolumn(dv, i); column && !column->hidden)
            columns.push_back(column);
    std::string all;
    for (auto* id : ids) {
        size_t start = all.size();
        for (auto* column : columns) {
            char text[cell_text_size];
            get_text(dv, column, id, text);
            if (*text)
                all.append(all.size() > start ? ": " : "").append(text);
        }
        if (all.size() > start)
            all += "\r\n";
    }
    return all;
}

// ---- typed letters ------------------------------------------------------------------------------------------------------

static char upper(char c) { return c >= 'a' && c <= 'z' ? char(c - 'a' + 'A') : c; }

static std::string upper(std::string text)
{
    std::transform(text.begin(), text.end(), text.begin(), [](char c) { return upper(c); });
    return text;
}

static std::vector<t_jdataview::SearchEntry> make_index(t_jdataview* dv)
{
    std::vector<t_jdataview::SearchEntry> entries;
    for (auto& section : dv->sections) {
        if (!section->open)
            continue;
        for (auto* id : section->rows.ids()) {
            char text[cell_text_size];
            get_text(dv, dv->searchcolumn, id, text);
            entries.push_back({ upper(std::string(text, strnlen(text, 31))), id });
        }
    }
    std::stable_sort(entries.begin(), entries.end(), [](auto& a, auto& b) { return a.text < b.text; });
    return entries;
}

static size_t shared_length(const std::string& a, const std::string& b)
{
    return size_t(std::mismatch(a.begin(), a.end(), b.begin(), b.end()).first - a.begin());
}

// Finds the first entry that shares the most letters with the typed text; else the place of its first letter.
static void* find_typed(const std::vector<t_jdataview::SearchEntry>& entries, const std::string& typed)
{
    auto text = upper(typed);
    const t_jdataview::SearchEntry* best = nullptr;
    size_t most = 0;
    for (auto& entry : entries) {
        size_t length = shared_length(entry.text, text);
        if (length < most)
            break;
        if (length > most) {
            most = length;
            best = &entry;
        }
    }
    if (best)
        return best->id;
    auto first = [](const std::string& s) { return s.empty() ? '\0' : s[0]; };
    for (size_t i = 1; i < entries.size(); ++i)
        if (first(entries[i].text) >= text[0] && first(entries[i - 1].text) <= text[0])
            return entries[i].id;
    return (typed[0] <= first(entries.back().text) ? entries.front() : entries.back()).id;
}

void jdataview_typeahead(t_jdataview* dv, const std::string& typed)
{
    if (!dv->searchcolumn)
        return;
    if (typed.empty()) {
        dv->searchindex.reset();
        return;
    }
    if (!dv->searchindex)
        dv->searchindex = make_index(dv);
    if (dv->searchindex->empty())
        return;
    auto* id = find_typed(*dv->searchindex, typed);
    if (!dv->section_of(id)) {      // removed since the first letter was typed
        dv->searchindex.reset();
        return jdataview_typeahead(dv, typed);
    }
    auto* column = dv->searchcolumn->name;
    jdataview_forcecellvisible(dv, column, id);
    jdataview_selectcell(dv, column, id);
}
