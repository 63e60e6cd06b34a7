#include "docs/projects/devices.h"

#include <kiv/post.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "files/paths/path_table.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"

namespace {

bool is_in_host() { return t_word(sym::host_flag->thing) == 1; }

// The patcher may also have the project of whoever was at work when it was made. That one is not its own, and stays.
void embed(t_project* x, t_jpatcher* patcher)
{
    auto* former = object_attr_getobj(patcher, sym::project);
    if (is_project(former) && static_cast<t_project*>(former)->device_patcher() == patcher) {
        cpost("existing project found while embedding project in patcher. freeing, but this should be investigated.\n");
        object_free(former);
    }
    jpatcher_embedproject(patcher, x);
    if (auto* namesake = x->find_item(x->name()->name))
        x->remove_item(namesake, true);
    auto item = std::make_unique<t_projectitem>(
        ItemSettings { .name = x->name(), .kind = sym::patcher, .path = embedded_path, .is_local = true, .is_toplevel = true });
    item->embedded_patcher = patcher;
    x->adopt_patcher(x->list_item(std::move(item)), patcher);
}

t_project* new_project_of(t_object* patcher, t_symbol* name)
{
    auto* x = project_new(name, embedded_path, ProjectUse::UNOPENED);
    if (x)
        x->set_device_patcher(patcher);
    return x;
}

}

std::string without_device_suffix(const std::string& name)
{
    return name.ends_with(device_suffix) ? name.substr(0, name.rfind('.')) : name;
}

t_symbol* project_devicename(t_object* patcher)
{
    t_object* name = nullptr;
    object_obex_lookup(patcher, sym::device_name_binding, &name);
    return name ? reinterpret_cast<t_symbol*>(name) : sym::empty;
}

t_object* project_newfromdevice(t_symbol* name, t_jpatcher* device_patcher) noexcept
{
    auto* x = is_in_host() && device_patcher ? new_project_of(device_patcher, name) : nullptr;
    if (!x)
        return nullptr;
    x->hideprojectwindow = 1;
    embed(x, device_patcher);
    return x;
}

t_project* project_newdeviceproject(t_object* device_patcher, t_dictionary* document)
{
    if (!is_in_host() || !device_patcher || !document)
        return nullptr;
    auto* name = project_devicename(device_patcher);
    if (name == sym::empty) {
        post_warn("device project: device patcher has no name!");
        return nullptr;
    }
    auto* x = new_project_of(device_patcher, name);
    if (!x)
        return nullptr;
    x->deserialize(document);
    x->refresh();
    embed(x, static_cast<t_jpatcher*>(device_patcher));
    x->run_open_actions_later();
    return x;
}

// Each chunk begins with its name and its size, the lowest byte first.
std::optional<std::string> t_project::device_bytes()
{
    constexpr size_t head_size = 8, longest_header = 128;
    auto folder = t_pathid(object_attr_getlong(m_device_patcher, sym::vol));
    std::string bytes;
    if (folder == 0 || read_file(m_name->name, folder, bytes) != 0)
        return std::nullopt;
    for (size_t place = 0; place + head_size <= std::min(longest_header, bytes.size());) {
        size_t size = 0;
        for (size_t i = head_size - 1; i >= 4; --i)
            size = size << 8 | uint8_t(bytes[place + i]);
        size_t end = place + head_size + size;
        if (end <= bytes.size() && std::string_view(bytes).substr(place).starts_with("ptch"))
            return bytes.substr(0, end);
        place = end;
    }
    return std::nullopt;
}
