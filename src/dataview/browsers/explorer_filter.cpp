#include "dataview/browsers/explorer_filter.h"

#include <kiv/preferences.h>
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/search_path.h"
#include "patcher/classes/object_data.h"

static bool lies_among_examples(const std::string& full_name)
{
    return std::ranges::any_of(search_paths().search.folders, [&](t_pathid folder) {
        auto* entry = path_indexlookup(folder);
        return entry
            && (entry->name.ends_with("/examples") || entry->name.ends_with("/docs") || entry->name.ends_with("/interfaces"))
            && full_name.starts_with(entry->name + '/');
    });
}

static bool is_example(t_symbol* name)
{
    static auto& known = *new std::unordered_map<t_symbol*, bool>;
    auto [place, is_new] = known.try_emplace(name, false);
    char file[name_size];
    t_pathid folder = 0;
    if (is_new && put_name(file, name->name) && locatefile_extended(file, &folder, nullptr, nullptr, 0) == 0)
        place->second = lies_among_examples(full_name_in(folder, file));
    return place->second;
}

static bool is_of_kind(const ExplorerFilter& filter, t_symbol* name, t_word flags)
{
    using enum ExplorerFilter::Kind;
    auto& on = filter.kinds;
    return on[ALL] || (on[FACES] && flags & OBJDATA_PALETTE) || (on[AUDIO] && flags & OBJDATA_AUDIO)
        || (on[VIDEO] && flags & OBJDATA_VIDEO) || (on[MESSAGES] && !(flags & (OBJDATA_QUERIED | OBJDATA_AUDIO | OBJDATA_VIDEO)))
        || (on[PATCHERS] && flags & OBJDATA_QUERIED && (preferences_getlong("explorer_listexamples") || !is_example(name)));
}

// One letter finds only the names that begin with it, and those that go on with it after their first dot.
static bool matches(const std::string& text, t_symbol* name, t_symbol* digest)
{
    auto holds = [wanted = name_key(text)](t_symbol* shown) { return name_key(shown->name).find(wanted) != std::string::npos; };
    if (text.size() != 1)
        return holds(name) || (digest && holds(digest));
    auto* dot = std::strchr(name->name, '.');
    return strncasecmp(name->name, text.c_str(), 1) == 0 || (dot && dot[1] == text[0]);
}

t_word ExplorerFilter::accepts(void* data, t_symbol* name, t_symbol* digest, t_word flags, t_symbol*)
{
    auto& filter = *static_cast<ExplorerFilter*>(data);
    return is_of_kind(filter, name, flags) && matches(filter.text, name, digest);
}

void ExplorerFilter::choose(Kind kind, bool keeps_others)
{
    if (kind == ALL || !keeps_others)
        kinds.reset();
    kinds.set(kind);
}
