#include "patcher/classes/object_data.h"

#include <kiv/post.h>
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "files/paths/folder_walk.h"
#include "files/preferences/languages.h"
#include "files/search/search_path.h"
#include "patcher/classes/to_source.h"
#include "patcher/settings/interface_file.h"

namespace {

constexpr const char* file_name = "obj-qlookup.json";

struct Record {
    ObjectEntry entry;
    std::vector<t_symbol*> listed_in;      // the categories in which queries find it
};

struct ObjectData {
    t_dictionary* all = nullptr;
    std::vector<Record> records;      // in the order of their names
    std::unordered_map<t_symbol*, size_t> places;
    std::unordered_map<t_symbol*, std::unordered_set<t_symbol*>> members;      // by category
};

ObjectData& known = *new ObjectData;
auto& badges = *new std::vector<std::pair<t_symbol*, t_symbol*>>;      // categories and their pictures

bool goes_before(const ObjectEntry& a, const ObjectEntry& b) { return strcasecmp(a.name->name, b.name->name) < 0; }
bool contains(t_symbol* text, const char* part) { return std::strstr(text->name, part); }

Record* record_of(t_symbol* name)
{
    auto found = known.places.find(name);
    return found == known.places.end() ? nullptr : &known.records[found->second];
}

void list_in(Record& record, t_symbol* category)
{
    if (category != sym::Unlisted && std::ranges::find(record.listed_in, category) == record.listed_in.end())
        record.listed_in.push_back(category);
}

// ---- loading ----------------------------------------------------------------------------------------------------------------

// Membership ends at a name that contains "Unlisted", while queries only pass over that very name.
void register_categories(Record& record, kiv::Atoms categories)
{
    bool has_ended = false;
    for (auto& atom : categories) {
        auto* category = atom.type == ATOM_SYMBOL || atomisstring(&atom) ? gensym(plain_text(atom)) : sym::empty;
        if (category == sym::empty) {
            if (!has_ended)
                cpost("%s has an empty category\n", record.entry.name->name);
            continue;
        }
        list_in(record, category);
        if (has_ended)
            continue;
        if (contains(category, "Yrm") || contains(category, "Audio"))
            record.entry.flags |= OBJDATA_AUDIO;
        if (contains(category, "Prastle"))
            record.entry.flags |= OBJDATA_VIDEO;
        has_ended = contains(category, "Unlisted");
        if (!has_ended)
            known.members[category].insert(record.entry.name);
    }
}

void copy_symbol(t_dictionary* from, t_symbol* key, t_dictionary* to, t_symbol* new_key, t_symbol* fallback = nullptr)
{
    if (auto* value = symbol_in(from, key, fallback))
        dictionary_appendsym(to, new_key, value);
}

Record read_record(t_symbol* name, t_dictionary* d)
{
    auto* palette = dictionary_in(d, sym::palette);
    dictionary_appendsym(d, sym::name, name);
    if (palette) {
        copy_symbol(palette, sym::action, d, sym::palette_action);
        copy_symbol(palette, sym::caption, d, sym::palette_caption, name);
        copy_symbol(palette, sym::pic, d, sym::pic);
    }
    auto* action = symbol_in(d, sym::palette_action, name);
    Record record { { .name = name,
                        .digest = symbol_in(d, sym::digest, nullptr),
                        .flags = palette ? OBJDATA_PALETTE : 0,
                        .action = action,
                        .caption = symbol_in(d, sym::palette_caption, action),
                        .picture = symbol_in(d, sym::pic, nullptr),
                        .rolename = sym::object },
        {} };
    register_categories(record, entry_atoms(palette ? palette : d, sym::category));
    dictionary_appendlong(d, sym::flags, record.entry.flags);
    return record;
}

void merge_packages(t_dictionary* all)
{
    for (auto folder : folders_of_packages("interfaces", 0))
        for (auto& file : entries_of_folder(folder)) {
            t_dictionary* more = nullptr;
            if (file.name.find(file_name) != std::string::npos && dictionary_read(file.name.c_str(), folder, &more) == 0 && more)
                dictionary_copyunique(all, more);
            object_free(more);
        }
}

// ---- queries ----------------------------------------------------------------------------------------------------------------

t_objdata_category query_source(t_object* source, objdata_filterproc filter, void* data)
{
    int32_t count = 0;
    t_symbol **names = nullptr, **kinds = nullptr;
    t_objdata_category found { sym::empty, {} };
    to_source::execute(source, &count, &names, &kinds);
    to_source::getlabel(source, &found.name);
    for (int32_t i = 0; names && i < count; ++i) {
        auto *name = names[i], *kind = kinds ? kinds[i] : nullptr;
        if (name && (!filter || filter(data, name, nullptr, OBJDATA_QUERIED, kind)))
            found.entries.push_back({ name, nullptr, OBJDATA_QUERIED, name, name, nullptr, kind });
    }
    sysmem_freeptr(names);
    sysmem_freeptr(kinds);
    std::ranges::stable_sort(found.entries, goes_before);
    return found;
}

}

void objdata_load(t_dictionary* all)
{
    object_free(known.all);
    known = { all, {}, {}, {} };
    DictionaryWalk walk(all);
    while (auto* entry = walk.next())
        if (atomisdictionary(&entry->value))
            known.records.push_back(read_record(entry->key, reinterpret_cast<t_dictionary*>(entry->value.o)));
    std::ranges::stable_sort(known.records, goes_before, &Record::entry);
    for (size_t i = 0; i < known.records.size(); ++i)
        known.places[known.records[i].entry.name] = i;
}

int32_t objdata_init()
{
    t_pathid folder = 0;
    t_dictionary* all = nullptr;
    if (translation_getinterfacepath(file_name, &folder) != 0)
        return -1;
    if (dictionary_read(file_name, folder, &all) != 0 || !all) {
        cpost("no obj-qlookup.json in your interfaces folder\n");
        return -1;
    }
    merge_packages(all);
    objdata_load(all);
    gensym("objdata_ismemberofcategory")->thing = reinterpret_cast<t_object*>(objdata_ismemberofcategory);
    gensym("objdata_getcategorybadge")->thing = reinterpret_cast<t_object*>(objdata_getcategorybadge);
    return 0;
}

const ObjectEntry* objdata_entry(t_symbol* name)
{
    auto* record = record_of(name);
    return record ? &record->entry : nullptr;
}

t_dictionary* objdata_dictionary(t_symbol* name) { return record_of(name) ? dictionary_in(known.all, name) : nullptr; }

bool objdata_comparecategories(const t_objdata_category& a, const t_objdata_category& b)
{
    auto* first = sym::Basic;
    return b.name != first && (a.name == first || std::strcmp(a.name->name, b.name->name) < 0);
}

std::vector<t_objdata_category> objdata_filtercategories(
    objdata_filterproc filter, void* data, int32_t flags, std::span<t_object* const> sources)
{
    std::unordered_map<t_symbol*, std::vector<ObjectEntry>> found;
    for (auto& [entry, listed_in] : known.records)
        if (!filter || filter(data, entry.name, entry.digest, entry.flags, sym::object))
            for (auto* category : listed_in)
                found[category].push_back(entry);
    for (auto* source : sources)
        if (known.all && flags & OBJDATA_QUERIED && is_object(source))
            if (auto files = query_source(source, filter, data); files.name && !files.entries.empty())
                found[files.name] = std::move(files.entries);
    std::vector<t_objdata_category> categories;
    for (auto& [name, entries] : found)
        categories.push_back({ name, std::move(entries) });
    std::ranges::sort(categories, objdata_comparecategories);
    return categories;
}

// ---- membership and badges --------------------------------------------------------------------------------------------------

int32_t objdata_ismemberofcategory(t_symbol* name, t_symbol* category)
{
    auto found = known.members.find(category);
    return found != known.members.end() && found->second.contains(name);
}

// Only a box with a face is listed in the further category, too.
void objdata_addobjecttocategory(t_symbol* name, t_symbol* category)
{
    auto* record = record_of(name);
    auto found = known.members.find(category);
    if (!record || found == known.members.end())
        return;
    found->second.insert(name);
    if (record->entry.flags & OBJDATA_PALETTE)
        list_in(*record, category);
}

void objdata_setcategorybadge(t_symbol* category, t_symbol* picture)
{
    std::erase_if(badges, [=](auto& badge) { return badge.first == category; });
    badges.emplace_back(category, picture);
}

t_symbol* objdata_getcategorybadge(t_symbol* category)
{
    auto found = std::ranges::find_if(badges, [=](auto& badge) { return badge.first == category; });
    return found == badges.end() ? nullptr : found->second;
}

t_symbol* objdata_getbadgeforobject(t_symbol* name)
{
    auto found = std::ranges::find_if(badges, [=](auto& badge) { return objdata_ismemberofcategory(name, badge.first); });
    return found == badges.end() ? nullptr : found->second;
}

// ---- boxes ------------------------------------------------------------------------------------------------------------------

t_dictionary* objdata_boxforname(t_symbol* name)
{
    auto* d = dictionary_new();
    auto* entry = objdata_entry(name);
    bool is_class_of_box = name == sym::newobj || (entry && entry->flags & OBJDATA_PALETTE);
    dictionary_appendsym(d, sym::kivclass, is_class_of_box ? name : sym::newobj);
    if (is_class_of_box)
        return d;
    std::string word = name->name;
    if (!entry)
        fileformat_stripsuffixfortypes(word.data(), patcher_types, int32_t(std::size(patcher_types)), 0);
    t_atom atom = as_atom(gensym(word.c_str()));
    auto text = atoms_text({ &atom, 1 });
    if (auto* arguments = entry ? symbol_in(objdata_dictionary(name), sym::arguments) : sym::empty; arguments != sym::empty)
        text += std::string(" ") + arguments->name;
    dictionary_appendstring(d, sym::text, text.c_str());
    return d;
}
