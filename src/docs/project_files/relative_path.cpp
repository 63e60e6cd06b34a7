#include "docs/project_files/relative_path.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "files/paths/names.h"
#include "files/paths/path_table.h"

static std::string_view volume_of(std::string_view name) { return name.substr(0, name.find('/')); }

static void end_folder_with_slash(std::string& name)
{
    if (!name.ends_with('/') && is_full_name(name) && is_folder(existing_name_in(0, name)))
        name += '/';
}

int32_t project_relativepath(const char* base_name, const char* target_name, char* result)
{
    auto base = with_slashes(base_name), target = with_slashes(target_name);
    *result = 0;
    if (base.empty() || target.empty())
        return -1;
    if (volume_of(base) != volume_of(target)) {
        put_name(result, target);
        return -1;
    }
    end_folder_with_slash(base);
    end_folder_with_slash(target);
    if (base == target)
        return put_name(result, ".") ? 0 : -1;

    auto agreed = std::string_view(base.begin(), std::ranges::mismatch(base, target).in1);
    size_t common = agreed.rfind('/') + 1;      // 0 without a slash
    std::string way;
    for (char c : std::string_view(base).substr(common))
        if (c == '/')
            way += "../";
    way = (way.empty() ? "./" : way) + target.substr(common);
    if (way.ends_with('/'))
        way.pop_back();
    return put_name(result, way) ? 0 : -1;
}

int32_t project_resolverelativepath(const char* relative, t_pathid base, char* name, t_pathid* path)
{
    if (base >= 0 || path_getseparator(relative) == ':')
        return -1;
    auto folder = full_name_in(base, "");
    return folder.empty() ? -1 : path_frompathname((folder + '/' + with_slashes(relative)).c_str(), path, name);
}
