#include "docs/project_files/default_folders.h"

#include <kiv/accessor.h>
#include <kiv/preferences.h>

#include <unistd.h>

#include <mutex>
#include <string_view>
#include <utility>

#include "docs/project_files/document_values.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"

namespace {

constexpr const char* own_names[] { "Projects", "Kiv for Ostrin Devices" };
constexpr std::string_view former_name = "Kiv 6 Projects";

std::mutex& lock = *new std::mutex;      // of what follows
std::string remembered[2];               // full names; empty until somebody asks

std::string remember(DefaultFolder which, std::string name)      // answers the former one
{
    std::lock_guard guard(lock);
    return std::exchange(remembered[size_t(which)], std::move(name));
}

const char* own_name(DefaultFolder which) { return own_names[size_t(which)]; }

// Makes nothing: the preferences ask for this name in every run.
std::string usual_folder(DefaultFolder which)
{
    auto product_folder = documents_folder() + "/Kiv";
    correct_case(product_folder);
    return product_folder + '/' + own_name(which);
}

// The default folder that a user means who names this place.
std::string meant_folder(const FilePlace& place, DefaultFolder which)
{
    auto folder = full_name_in(place.path, "");
    if (place.name.empty()) {
        auto last = last_component(folder);
        if (last == own_name(which) || (which == DefaultFolder::PROJECTS && last == former_name))
            return folder;
    } else if (place.name == former_name || (place.name == own_name(DefaultFolder::DEVICES) && folder == documents_folder())) {
        return usual_folder(which);
    }
    return full_name_in(place.path, own_name(which));
}

template<DefaultFolder Which> int32_t get_preference(int32_t* argc, t_atom** argv)
{
    return kiv::accessor::answer(gensym(project_getprojectsfolder(Which).c_str()), argc, argv);
}

template<DefaultFolder Which> int32_t set_preference(int32_t argc, t_atom* argv)
{
    if (argc > 0)
        project_getdevicesfolder(atom_getsym(argv)->name, Which);
    return 0;
}

template<DefaultFolder Which> void define_preference(const char* name, const char* label)
{
    preferences_define(name, "symbol", label, "filefolder", "Files", 0, get_preference<Which>, set_preference<Which>, 0);
}

}

std::string project_getprojectsfolder(DefaultFolder which)
{
    std::lock_guard guard(lock);
    auto& name = remembered[size_t(which)];
    if (name.empty())
        name = usual_folder(which);
    return name;
}

void project_getdevicesfolder(const char* name, DefaultFolder which)
{
    FilePlace place;
    if (!*name || !place_of(with_slashes(name), place))
        return;
    auto meant = meant_folder(place, which);
    if (auto previous = remember(which, meant); previous != meant)
        rmdir(previous.c_str());
}

t_pathid project_defaultfolder(DefaultFolder which)
{
    for (auto name : { project_getprojectsfolder(which), usual_folder(which) }) {
        correct_case(name);
        if (!make_folders(name))
            continue;
        remember(which, name);
        return folder_named(name.c_str());
    }
    return 0;
}

void project_definepreferences()
{
    define_preference<DefaultFolder::PROJECTS>("defaultprojectsfolder", "Default Folder for Projects");
    define_preference<DefaultFolder::DEVICES>("defaulttolmdevicesfolder", "Default Folder for Device Projects");
}

void project_removeemptydefaultfolders()
{
    for (auto& name : remembered)
        rmdir(name.c_str());
}
