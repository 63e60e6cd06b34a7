#include "patcher/settings/user_history.h"

#include <kiv/dictionary.h>
#include <kiv/preferences.h>

#include <algorithm>
#include <ctime>
#include <map>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "patcher/model/patcher.h"

namespace {

constexpr const char* file_name = "userhistory.kivpref";

struct Entry {
    t_symbol* text;
    t_symbol* kind;
    t_symbol* other_text;
    uint32_t date;      // written to the file as a signed number
};

using Histories = std::map<t_symbol*, std::vector<Entry>>;

// Seconds of local time since the beginning of 1904.
uint32_t now()
{
    constexpr uint32_t between_epochs = 2082844800;
    std::time_t seconds = std::time(nullptr);
    std::tm local {};
    localtime_r(&seconds, &local);
    return uint32_t(seconds + local.tm_gmtoff + between_epochs);
}

t_symbol* symbol_in(t_dictionary* d, t_symbol* key)
{
    auto atoms = entry_atoms(d, key);
    return atoms.size() == 1 && atoms[0].type == ATOM_SYMBOL ? atoms[0].s : sym::empty;
}

Histories read()
{
    Histories histories;
    t_pathid folder;
    t_dictionary* file = nullptr;
    if (preferences_getfolder(nullptr, 0, &folder) != 0 || !path_fileexists(file_name, folder)
        || dictionary_read(file_name, folder, &file) != 0)
        return histories;
    int32_t count = 0;
    t_symbol** keys = nullptr;
    dictionary_getkeys(file, &count, &keys);
    for (int32_t i = 0; i < count; ++i)
        for (auto& atom : entry_atoms(file, keys[i])) {
            if (!atomisdictionary(&atom))
                continue;
            auto* d = reinterpret_cast<t_dictionary*>(atom.o);
            auto date = entry_atoms(d, sym::date);
            histories[keys[i]].push_back({ symbol_in(d, sym::text), symbol_in(d, sym::kind), symbol_in(d, sym::othertext),
                date.empty() ? 0 : uint32_t(atom_getlong(date.data())) });
        }
    dictionary_freekeys(file, count, keys);
    object_free(file);
    return histories;
}

Histories* known = nullptr;      // read on first use

Histories& histories()
{
    if (!known)
        known = new Histories(read());
    return *known;
}

t_dictionary* as_dictionary(const Entry& entry)
{
    auto* d = dictionary_new();
    dictionary_appendsym(d, sym::kind, entry.kind);
    if (entry.other_text != sym::empty)
        dictionary_appendsym(d, sym::othertext, entry.other_text);
    dictionary_appendlong(d, sym::date, int32_t(entry.date));
    dictionary_appendsym(d, sym::text, entry.text);
    return d;
}

}

void userhistory_addentry(t_symbol* history, t_symbol* text, t_symbol* kind, t_symbol* other_text)
{
    auto& entries = histories()[history];
    std::erase_if(entries, [=](auto& entry) { return entry.text == text; });
    entries.insert(entries.begin(), { text, kind, other_text, now() });
}

std::vector<HistoryMatch> userhistory_getmatches(t_symbol* history, std::string_view part)
{
    std::vector<HistoryMatch> matches;
    if (auto found = histories().find(history); found != histories().end())
        for (auto& entry : found->second)
            if (std::string_view(entry.text->name).find(part) != std::string_view::npos)
                matches.push_back({ entry.text, entry.kind });
    return matches;
}

void userhistory_write()
{
    t_pathid folder;
    if (!known || known->empty() || preferences_getfolder(nullptr, 1, &folder) != 0)
        return;
    auto* file = dictionary_new();
    for (auto& [history, entries] : *known) {
        std::vector<t_atom> atoms;
        for (auto& entry : entries)
            atoms.push_back(as_atom(reinterpret_cast<t_object*>(as_dictionary(entry))));
        dictionary_appendatoms(file, history, int32_t(atoms.size()), atoms.data());
    }
    dictionary_write(file, file_name, folder);
    object_free(file);
}
