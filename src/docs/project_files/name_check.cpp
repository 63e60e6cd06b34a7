#include "docs/project_files/name_check.h"

#include <algorithm>

#include "docs/project_files/own_folders.h"
#include "docs/project_files/safe_files.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/asking.h"

static Types type_of(const AskedName& asked) { return { &asked.type, size_t(asked.type != 0) }; }

bool may_mean(const AskedName& asked, const std::string& file)
{
    auto key = name_key(file), suffix = std::string(suffix_of(key)), name = name_key(asked.name);
    auto has_type = [&](auto* format) { return format->type == asked.type; };
    return asked.type == 0 ? key == name : key == name + suffix && std::ranges::any_of(formats_of_suffix(suffix), has_type);
}

t_pathid asking_place(const std::string& project_folder, const std::string& folder)
{
    return is_inner_projects(project_folder, folder) ? t_pathid(0) : path_newid(folder);
}

// A name that meant nothing may mean something now.
static bool is_same_file(const std::string& before, const std::string& after)
{
    return before.empty() || before == after || have_same_bytes(before, after);
}

NameCheck::NameCheck(
    const ProjectFiles& present, const ItemList& items, t_pathid project_folder, const std::vector<FileMove>& moves)
    : m_present(present)
    , m_planned_cache(present.search_cache, moves)
    , m_planned { items, m_planned_cache, present.device, true }
    , m_project_folder(project_folder)
{
    for (auto& [from, to] : moves) {
        m_sources[to] = from;
        for (auto& file : { from, to }) {
            auto key = name_key(last_component(file));
            m_touched.insert(key.substr(0, key.size() - suffix_of(key).size()));
            m_touched.insert(std::move(key));
        }
    }
}

std::string NameCheck::present_name(const FoundFile& file, bool is_planned) const
{
    auto name = full_name_in(file.path, file.name);
    auto source = is_planned ? m_sources.find(name) : m_sources.end();
    return source == m_sources.end() ? name : source->second;
}

// As `locate` in files/search/search_path.cpp asks: a patcher of the project has the files beside itself first, and one from elsewhere
// those of the document before its own.
std::string NameCheck::file_for(const AskedName& asked, t_pathid document, t_pathid part, bool is_planned)
{
    auto& files = is_planned ? m_planned : m_present;
    auto root = full_name_in(m_project_folder, "");
    auto is_own = [&](t_pathid folder) { return folder == 0 || is_in_folder(root, full_name_in(folder, "")); };
    auto lies_beside = [&](t_pathid folder, FoundFile& found) {
        return is_own(folder) ? files.search_cache.find_beside(folder, asked.name, type_of(asked), found)
                              : find_beside(folder, asked.name, type_of(asked), found, take_folder_reports());
    };
    FoundFile found;
    if ((part != 0 && part != document && is_own(part) && lies_beside(part, found))
        || (!is_own(document) && lies_beside(document, found)))
        return present_name(found, is_planned);
    if (auto own = project_ownfile(files, { document, m_project_folder }, asked.name, type_of(asked)))
        return present_name(*own, is_planned);
    if (!is_own(part) && lies_beside(part, found))
        return present_name(found, is_planned);
    auto global = project_globallookup(asked.name, type_of(asked));
    return global ? present_name(*global, is_planned) : std::string();
}

std::string NameCheck::lost_file(
    const AskedName& asked, const std::vector<PatcherPlace>& documents, const std::vector<PatcherPlace>& parts)
{
    bool is_untouched = &m_planned.items == &m_present.items && !m_touched.contains(name_key(asked.name));
    auto lost = [&](const PatcherPlace& document, const PatcherPlace& part) {
        if (is_untouched && document.before == document.after && part.before == part.after)
            return std::string();      // a project may have a folder for each of its instruments
        auto before = file_for(asked, document.before, part.before, false);
        return is_same_file(before, file_for(asked, document.after, part.after, true)) ? std::string() : before;
    };
    for (auto& document : documents) {
        if (auto file = lost(document, { 0, 0 }); !file.empty())
            return file;
        for (auto& part : parts)
            if (auto file = lost(document, part); !file.empty())
                return file;
    }
    return {};
}
