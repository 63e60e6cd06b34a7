#include "docs/project_items/category.h"

#include <kiv/fileformat.h>

#include <algorithm>
#include <string>

#include "files/paths/names.h"

namespace {

constexpr const char* patchers[] { "patcher", "helpfile", "clipping" };
constexpr const char* media[] { "audiofile", "moviefile", "imagefile", "vectorimagefile" };
constexpr const char* code[] { "javascript", "shader", "java", "lua", "dwixprastle", "dwixdsp" };
constexpr const char* data[] { "textfile", "xmlfile", "json", "material", "model" };
constexpr const char* externals[] { "object" };
constexpr const char* not_other[] { "patcher", "helpfile", "dwixprastle", "dwixdsp", "audiofile", "moviefile", "imagefile",
    "vectorimagefile", "javascript", "shader", "java", "lua", "textfile", "xmlfile", "json", "material", "model", "collective",
    "object" };

constexpr t_projectcategory categories[project_category_count] {
    { "patchers", patchers, {} },
    { "media", media, {} },
    { "code", code, {} },
    { "data", data, {} },
    { "externals", externals, {} },
    { "other", {}, not_other },
};

}

bool t_projectcategory::holds(t_symbol* kind) const
{
    auto is_kind = [name = std::string_view(kind->name)](const char* listed) { return name == listed; };
    return (included.empty() || std::ranges::any_of(included, is_kind)) && std::ranges::none_of(excluded, is_kind);
}

size_t t_projectcategory::index() const { return size_t(this - categories); }

std::span<const t_projectcategory> project_categories() { return categories; }
const t_projectcategory& project_patchercategory() { return categories[0]; }

const t_projectcategory* project_categoryforkind(t_symbol* kind)
{
    auto* found = std::ranges::find_if(categories, [=](auto& category) { return category.holds(kind); });
    return found == std::end(categories) ? nullptr : found;
}

const t_projectcategory* project_categoryforname(std::string_view file)
{
    t_symbol* kind = nullptr;
    return filekind_forfile(std::string(file).c_str(), 0, &kind) == 0 ? project_categoryforkind(kind) : nullptr;
}

const t_projectcategory* project_categorynamed(std::string_view name)
{
    auto* found =
        std::ranges::find_if(categories, [key = name_key(name)](auto& category) { return key == category.folder_name; });
    return found == std::end(categories) ? nullptr : found;
}
