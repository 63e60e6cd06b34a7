#include "dataview/tree/dictionary_rows.h"

#include <kiv/atomarray.h>

#include <algorithm>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"

namespace {

bool is_plain(const t_atom& a) { return a.type == ATOM_LONG || a.type == ATOM_FLOAT || a.type == ATOM_SYMBOL; }

class RowWriter {
public:
    void add_entries(t_dictionary* d);

    std::vector<DictionaryRow> rows;
    std::vector<const void*> way_down;      // the dictionaries and arrays that are being written; the first is no row

private:
    void add_leaf(std::string name, std::string value);
    template<class Fill> void add_branch(std::string name, const void* container, Fill fill);
    void add_dictionary(std::string name, t_object* d);
    void add_array(std::string name, t_object* array, std::span<t_atom> atoms);
    void add_element(std::string name, const t_atom& atom);
};

void RowWriter::add_leaf(std::string name, std::string value)
{
    rows.push_back({ std::move(name), std::move(value), int(way_down.size()) - 1, false, rows.size() + 1 });
}

template<class Fill> void RowWriter::add_branch(std::string name, const void* container, Fill fill)
{
    size_t index = rows.size();
    add_leaf(std::move(name), {});
    if (way_down.size() < deepest_nesting && std::ranges::find(way_down, container) == way_down.end()) {
        Nesting nesting;
        way_down.push_back(container);
        fill();
        way_down.pop_back();
    }
    rows[index].is_branch = true;
    rows[index].end = rows.size();
}

void RowWriter::add_dictionary(std::string name, t_object* d)
{
    add_branch(std::move(name), d, [&] { add_entries(reinterpret_cast<t_dictionary*>(d)); });
}

void RowWriter::add_array(std::string name, t_object* array, std::span<t_atom> atoms)
{
    if (std::ranges::none_of(atoms, [](auto& a) { return a.type == ATOM_OBJECT; }))
        return add_leaf(std::move(name), atoms_text(atoms));
    add_branch(name + " (" + std::to_string(atoms.size()) + ")", array, [&] {
        for (size_t i = 0; i < atoms.size(); ++i)
            add_element(std::to_string(i + 1), atoms[i]);
    });
}

void RowWriter::add_element(std::string name, const t_atom& atom)
{
    constexpr size_t longest_string = 255;
    if (is_plain(atom))
        return add_leaf(std::move(name), atoms_text({ &atom, 1 }));
    if (atom.type != ATOM_OBJECT)
        return;
    if (!is_object(atom.o))
        return add_leaf(std::move(name), "<empty>");
    if (atomisdictionary(&atom))
        return add_dictionary(std::move(name), atom.o);
    if (atomisstring(&atom))
        return add_leaf(std::move(name), std::string(plain_text(atom)).substr(0, longest_string));
    if (!atomisatomarray(&atom))
        return add_leaf(std::move(name), std::string("<") + object_classname(atom.o)->name + ">");
    ReceivedAtoms inner(
        [&](int32_t* argc, t_atom** argv) { atomarray_copyatoms(reinterpret_cast<t_atomarray*>(atom.o), argc, argv); });
    add_array(std::move(name), atom.o, { inner.argv, size_t(inner.argc) });
}

void RowWriter::add_entries(t_dictionary* d)
{
    Access access(d);      // others may remove the inner dictionaries
    int32_t count = 0;
    t_symbol** keys = nullptr;
    dictionary_getkeys_ordered(d, &count, &keys);
    for (auto* key : std::span(keys, size_t(count))) {
        t_atom value;
        if (dictionary_getatom(d, key, &value) != 0)
            continue;
        if (AtomList atoms; atomisatomarray(&value) && read_atoms(d, key, atoms))
            add_array(key->name, value.o, atoms);
        else if (is_plain(value) || atomisdictionary(&value))
            add_element(key->name, value);
        else if (value.type == ATOM_OBJECT && is_object(value.o))
            post_warn("unknown dictionary element type %s", object_classname(value.o)->name);
    }
    dictionary_freekeys(d, count, keys);
}

}

std::vector<DictionaryRow> rows_of_dictionary(t_dictionary* d)
{
    RowWriter writer;
    writer.way_down = { d };
    writer.add_entries(d);
    return std::move(writer.rows);
}
