// Finding a file for a project: among its items, then in its own folders, then in the search path. For any thread.
#pragma once

#include <kiv/jpatcher.h>

#include <optional>
#include <string_view>

#include "docs/project_files/search_cache.h"
#include "docs/project_items/item_list.h"
#include "files/hooks.h"
#include "files/search/planned_view.h"

struct LocatedFile : FoundFile {
    bool is_local = false;      // found in the project's own scope, not through the search path
};

// The scope that is preferred; a file is found in the other one all the same.
enum class ProjectScope { ANY, LOCAL, GLOBAL };
inline ProjectScope scope_of(bool is_local) { return is_local ? ProjectScope::LOCAL : ProjectScope::GLOBAL; }

// What a project knows of its files, whether it is open or not.
struct ProjectFiles {
    const ItemList& items;
    SearchCache& search_cache;
    t_jpatcher* device = nullptr;      // of a device project
    t_object* project = nullptr;       // itself, when it is open
};

// As long as this lives, the look-ups of its thread see the project as it will be when a plan for its folder has been carried out.
class PlannedProject {
public:
    PlannedProject(const ProjectFiles& present, const ItemList& items, SearchCache& search_cache);
    ~PlannedProject();
    PlannedProject(const PlannedProject&) = delete;
    PlannedProject& operator=(const PlannedProject&) = delete;

    static ProjectFiles of(const ProjectFiles& present);      // the same when there is no plan for them

private:
    const SearchCache& m_present;
    const ItemList& m_items;
    SearchCache& m_search_cache;
    PlannedView m_view;
    const PlannedProject* m_outer;
    static constinit thread_local const PlannedProject* s_current;
};

enum { PROJECT_LOOKUP_ITEM_FIRST = 1 };      // an item answers whatever its scope and type

std::optional<LocatedFile> project_locatefile_extended(
    const ProjectFiles& files, std::string_view name, Types types, ProjectScope wanted = ProjectScope::ANY, int32_t flags = 0);

// The two halves by themselves.
std::optional<LocatedFile> project_cachelookup(const ProjectFiles& files, std::string_view name, Types types = {});
std::optional<LocatedFile> project_globallookup(std::string_view name, Types types = {});

// A file of the project's own for a patcher that lies in its folder. Among files of one name, those beside that patcher come right
// after the folder of their category. There is none when the user has listed the item as one of the search path.
std::optional<LocatedFile> project_ownfile(const ProjectFiles& files, const Place& asker, std::string_view name, Types types);

// Whether the project folder or one of its subfolders holds a file of this name. For the main thread.
bool project_treeholds(const ProjectFiles& files, t_pathid folder, std::string_view name);
