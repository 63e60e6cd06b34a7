// A project's document, NAME.kivproj in its folder. The program reads it and never saves it.
#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/containers/dictionary.h"
#include "docs/project_files/document_values.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/listed_files.h"
#include "docs/project_files/relative_path.h"
#include "docs/project_files/users_folders.h"
#include "docs/projects/devices.h"
#include "docs/projects/project.h"
#include "docs/projects/window.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

constexpr int32_t document_version = 1;

// ---- writing --------------------------------------------------------------------------------------------------------

t_dictionary* append_dictionary(t_dictionary* d, t_symbol* key)
{
    auto* inner = dictionary_new();
    dictionary_appenddictionary(d, key, inner);
    return inner;
}

// The seconds have passed 2^31, and only a 32-bit integer comes back exactly from a document.
void write_date(t_dictionary* d, t_symbol* key, const t_datetime& date)
{
    dictionary_appendlong(d, key, int32_t(systime_datetoseconds(&date)));
}

void write_folder(t_dictionary* d, t_pathid folder, t_pathid project_folder)
{
    auto name = full_name_in(folder, "");
    if (name.empty())
        return;
    dictionary_appendstring(d, sym::bootpath, name.c_str());
    char relative[name_size];
    if (project_folder != 0 && project_relativepath(full_name_in(project_folder, "").c_str(), name.c_str(), relative) == 0)
        dictionary_appendstring(d, sym::projectrelativepath, relative);
}

void write_item(t_dictionary* d, const t_projectitem& item, t_pathid project_folder)
{
    dictionary_appendsym(d, sym::kind, item.kind);
    if (item.is_local)
        dictionary_appendlong(d, sym::local, 1);
    if (item.is_toplevel)
        dictionary_appendlong(d, sym::toplevel, 1);
    if (item.path != 0)
        write_folder(append_dictionary(d, sym::singleton), item.path, project_folder);
}

void write_contents(t_project* x, t_dictionary* d, t_pathid project_folder)
{
    for (auto& category : project_categories()) {
        if (x->items().in(category).empty())
            continue;
        auto* listed = append_dictionary(d, gensym(category.folder_name));
        for (auto* item : x->items().in(category))
            if (item->is_explicit && item->path != embedded_path)
                write_item(append_dictionary(listed, item->name), *item, project_folder);
    }
}

void write_search_entries(t_project* x, t_dictionary* d, t_pathid project_folder)
{
    for (auto& entry : x->search_entries().all()) {
        if (entry.is_fixed || entry.path == 0)
            continue;
        auto* written = append_dictionary(d, gensym(std::to_string(dictionary_getentrycount(d)).c_str()));
        write_folder(written, entry.path, project_folder);
        dictionary_appendsym(written, sym::label, entry.label);
        dictionary_appendlong(written, sym::recursive, entry.is_recursive);
        dictionary_appendlong(written, sym::enabled, entry.is_enabled);
    }
}

// ---- reading --------------------------------------------------------------------------------------------------------

bool read_flag(t_dictionary* d, t_symbol* key, char& flag)
{
    auto value = number_in(d, key);
    if (value)
        flag = *value != 0;
    return value.has_value();
}

void read_date(t_dictionary* d, t_symbol* key, t_datetime& date)
{
    if (auto seconds = number_in(d, key); seconds && std::isfinite(*seconds))
        systime_secondstodate(uint32_t(int64_t(std::fmod(*seconds, 0x1p32))), &date);
}

}

bool t_project::read_name(t_dictionary* d)
{
    if (is_device()) {
        m_name = project_devicename(m_device_patcher);
        if (m_name == sym::empty)
            post("bad name");
    } else if (auto* name = composed_text_in(d, sym::name); dictionary_hasentry(d, sym::name) && name != composed(m_name)) {
        object_error(this, "wrong name");
        post_warn("%s names its project '%s'. Give the file that name, or write its own into it.",
            project_documentname(m_name).c_str(), name->name);
        return false;
    }
    if (m_name == sym::empty)
        post_warn("project has invalid name (project_deserialize()): what went wrong?");
    return true;
}

void t_project::read_search_entries(t_dictionary* d)
{
    m_search_entries = search_entries_in(d, m_path);
    rebuild_search();
}

void t_project::read_item(const ItemSettings& settings)
{
    auto* item = find_item(settings.name->name);
    bool is_new = !item || item->is_missing;
    if (is_new && item)
        remove_item(item, true);
    if (is_new)
        item = list_item(make_item(settings));
    else
        item->is_local = settings.is_local;
    if (!item)
        return;
    item->is_explicit = true;
    item->is_toplevel = settings.is_toplevel;
    if (item->is_toplevel && item->is_patcher_like() && m_use == ProjectUse::ORDINARY)
        open_item_later(item->name);
    if (is_new)
        scan_dependencies(item);
}

void t_project::read_contents(t_dictionary* d)
{
    for (auto* category : keys_of(dictionary_in(d, sym::contents)))
        if (!project_categorynamed(category->name))
            post_warn("invalid category %s in project %s", category->name, m_name->name);
    for (auto& settings : items_in(d, m_path))
        read_item(settings);
}

std::string project_documentname(t_symbol* name) { return name->name + std::string(project_suffix); }

t_dictionary* t_project::serialize()
{
    auto* d = dictionary_new();
    t_pathid folder = project_folder();
    if (!is_device())
        dictionary_appendsym(d, sym::name, m_name);
    dictionary_appendlong(d, sym::version, document_version);
    write_date(d, sym::creationdate, creation_date);
    write_date(d, sym::modificationdate, modification_date);
    m_window->take_rect();
    dictionary_appendtrect(d, sym::viewrect, &view_rect);
    dictionary_appendlong(d, sym::autoorganize, autoorganize || m_waits_to_organize);
    dictionary_appendlong(d, sym::hideprojectwindow, hideprojectwindow);
    dictionary_appendlong(d, sym::showdependencies, showdependencies);
    dictionary_appendlong(d, sym::autolocalize, autolocalize);
    write_contents(this, append_dictionary(d, sym::contents), folder);
    append_dictionary(d, sym::layout);
    write_search_entries(this, append_dictionary(d, sym::searchpath), folder);
    dictionary_appendlong(d, sym::detailsvisible, detailsvisible);
    return d;
}

void t_project::deserialize(t_dictionary* d)
{
    if (!d || !read_name(d))
        return;
    m_path = project_folder();
    if (number_in(d, sym::version) > document_version)
        post_warn("project %s created with a newer version of Kiv", m_name->name);
    read_date(d, sym::creationdate, creation_date);
    read_date(d, sym::modificationdate, modification_date);
    dictionary_gettrect(d, sym::viewrect, &view_rect);
    bool says_whether_to_organize = read_flag(d, sym::autoorganize, autoorganize);
    m_waits_to_organize = autoorganize
        && !(m_path != 0 && may_tidy_unasked(m_path, is_device() ? DefaultFolder::DEVICES : DefaultFolder::PROJECTS));
    autoorganize &= !m_waits_to_organize;
    read_flag(d, sym::preferlocal, preferlocal);
    read_flag(d, sym::hideprojectwindow, hideprojectwindow);
    read_flag(d, sym::showdependencies, showdependencies);
    read_flag(d, sym::autolocalize, autolocalize);
    read_flag(d, sym::detailsvisible, detailsvisible);
    read_search_entries(d);
    read_contents(d);
    if (says_whether_to_organize)
        keep_organized(Organizing::ANY_FILE);
    if (says_whether_to_organize && m_waits_to_organize && m_use != ProjectUse::COPY && may_move_files(false))
        post_warn("The project '%s' moves no files until \"Keep Project Folder Organized\" is switched on.", m_name->name);
}

void t_project::read_document()
{
    t_pathid folder = project_folder();
    if (folder == 0)
        return;
    auto name = project_documentname(m_name);
    t_dictionary* read = nullptr;
    file_time(full_name_in(folder, name), m_document_time);
    if (dictionary_read(name.c_str(), folder, &read) != 0) {
        if (path_fileexists(name.c_str(), folder))
            error("project: can't read %s", name.c_str());
        return;
    }
    OwnedDictionary document(read);
    free_items(m_items.all());
    deserialize(read);
    refresh();
    if (m_use != ProjectUse::COPY)
        run_open_actions_later();
}
