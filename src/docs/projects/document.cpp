#include "docs/projects/document.h"

#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/base/post.h"
#include "core/containers/dictionary.h"
#include "docs/project_files/organizing.h"
#include "docs/project_files/relative_path.h"
#include "docs/project_files/search_entries.h"
#include "docs/project_window/window.h"
#include "docs/projects/dependencies.h"
#include "docs/projects/document_values.h"
#include "docs/projects/items.h"
#include "docs/projects/opening.h"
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
        if (x->items.in(category).empty())
            continue;
        auto* listed = append_dictionary(d, gensym(category.folder_name));
        for (auto* item : x->items.in(category))
            if (item->is_explicit && item->path != embedded_path)
                write_item(append_dictionary(listed, item->name), *item, project_folder);
    }
}

void write_search_entries(t_project* x, t_dictionary* d, t_pathid project_folder)
{
    for (auto& entry : x->search_entries) {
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

std::vector<t_symbol*> keys_of(t_dictionary* d)
{
    int32_t count = 0;
    t_symbol** keys = nullptr;
    if (!d || dictionary_getkeys(d, &count, &keys) != 0)
        return {};
    std::vector<t_symbol*> copy(keys, keys + count);
    dictionary_freekeys(d, count, keys);
    return copy;
}

bool is_set(t_dictionary* d, t_symbol* key) { return number_in(d, key).value_or(0) != 0; }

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

// A folder by its full name under the key, or else by its way from the project folder; 0 when neither is there.
t_pathid read_folder(t_dictionary* d, t_symbol* key, t_pathid project_folder)
{
    if (t_pathid folder = folder_named(composed_text_in(d, key)->name); folder != 0)
        return folder;
    auto* relative = composed_text_in(d, sym::projectrelativepath);
    char file[name_size];
    t_pathid folder = 0;
    bool is_found = relative != sym::empty && project_resolverelativepath(relative->name, project_folder, file, &folder) == 0;
    return is_found && !*file ? folder : t_pathid(0);
}

bool read_name(t_project* x, t_dictionary* d)
{
    if (project_isdevice(x)) {
        x->name = project_devicename(x->device_patcher);
        if (x->name == sym::empty)
            post("bad name");
    } else if (dictionary_hasentry(d, sym::name) && composed_text_in(d, sym::name) != composed(x->name)) {
        object_error(x, "wrong name");
        return false;
    }
    if (x->name == sym::empty)
        post_warn("project has invalid name (project_deserialize()): what went wrong?");
    return true;
}

void read_search_entries(t_project* x, t_dictionary* entries, t_pathid project_folder)
{
    x->search_entries.clear();
    for (auto* key : keys_of(entries)) {
        auto* entry = dictionary_in(entries, key);
        auto* folder_key = composed_text_in(entry, sym::path) != sym::empty ? sym::path : sym::bootpath;
        if (t_pathid folder = read_folder(entry, folder_key, project_folder); folder != 0)
            project_addsearchpath(x, gensym(full_name_in(folder, "").c_str()), is_set(entry, sym::recursive), -1,
                is_set(entry, sym::enabled), composed_text_in(entry, sym::label));
    }
    project_addfolderentry(x);
    project_rebuildcache(x);
}

void read_item(t_project* x, t_symbol* name, t_dictionary* d, t_pathid project_folder)
{
    ItemSettings settings { .name = name,
        .kind = composed_text_in(d, sym::kind),
        .path = read_folder(dictionary_in(d, sym::singleton), sym::bootpath, project_folder),
        .is_local = is_set(d, sym::local),
        .is_toplevel = is_set(d, sym::toplevel) };
    auto* item = project_finditem(x, name->name);
    bool is_new = !item || item->is_missing;
    if (is_new && item)
        project_removeitem(x, item, true);
    if (is_new)
        item = project_fileitem(x, project_makelocateditem(x, settings));
    else
        item->is_local = settings.is_local;
    if (!item)
        return;
    item->is_explicit = true;
    item->is_toplevel = settings.is_toplevel;
    if (item->is_toplevel && item->is_patcher_like() && x->use == ProjectUse::ORDINARY)
        project_openitemlater(x, item->name);
    if (is_new)
        project_scandependencies(x, item);
}

void read_contents(t_project* x, t_dictionary* contents, t_pathid project_folder)
{
    for (auto* category : keys_of(contents)) {
        if (!project_categorynamed(category->name))
            post_warn("invalid category %s in project %s", category->name, x->name->name);
        auto* listed = dictionary_in(contents, category);
        for (auto* name : keys_of(listed))
            read_item(x, composed(name), dictionary_in(listed, name), project_folder);
    }
}

}

std::string project_documentname(t_symbol* name) { return name->name + std::string(project_suffix); }

t_dictionary* project_serialize(t_project* x)
{
    auto* d = dictionary_new();
    t_pathid folder = project_getprojectfolder(x);
    if (!project_isdevice(x))
        dictionary_appendsym(d, sym::name, x->name);
    dictionary_appendlong(d, sym::version, document_version);
    write_date(d, sym::creationdate, x->creation_date);
    write_date(d, sym::modificationdate, x->modification_date);
    project_takewindowrect(x);
    dictionary_appendtrect(d, sym::viewrect, &x->view_rect);
    dictionary_appendlong(d, sym::autoorganize, x->autoorganize);
    dictionary_appendlong(d, sym::hideprojectwindow, x->hideprojectwindow);
    dictionary_appendlong(d, sym::showdependencies, x->showdependencies);
    dictionary_appendlong(d, sym::autolocalize, x->autolocalize);
    write_contents(x, append_dictionary(d, sym::contents), folder);
    append_dictionary(d, sym::layout);
    write_search_entries(x, append_dictionary(d, sym::searchpath), folder);
    dictionary_appendlong(d, sym::detailsvisible, x->detailsvisible);
    return d;
}

void project_deserialize(t_project* x, t_dictionary* d)
{
    if (!d || !read_name(x, d))
        return;
    t_pathid folder = x->path = project_getprojectfolder(x);
    if (number_in(d, sym::version) > document_version)
        post_warn("project %s created with a newer version of Kiv", x->name->name);
    read_date(d, sym::creationdate, x->creation_date);
    read_date(d, sym::modificationdate, x->modification_date);
    dictionary_gettrect(d, sym::viewrect, &x->view_rect);
    bool says_whether_to_tidy = read_flag(d, sym::autoorganize, x->autoorganize);
    x->autoorganize &= project_isinprojectsfolder(x);
    read_flag(d, sym::preferlocal, x->preferlocal);
    read_flag(d, sym::hideprojectwindow, x->hideprojectwindow);
    read_flag(d, sym::showdependencies, x->showdependencies);
    read_flag(d, sym::autolocalize, x->autolocalize);
    read_flag(d, sym::detailsvisible, x->detailsvisible);
    read_search_entries(x, dictionary_in(d, sym::searchpath), folder);
    read_contents(x, dictionary_in(d, sym::contents), folder);
    if (says_whether_to_tidy)
        project_autoorganize(Organizing::ANY_FILE, x);
}

void project_load(t_project* x)
{
    t_pathid folder = project_getprojectfolder(x);
    if (folder == 0)
        return;
    auto name = project_documentname(x->name);
    t_dictionary* read = nullptr;
    file_time(full_name_in(folder, name), x->document_time);
    if (dictionary_read(name.c_str(), folder, &read) != 0) {
        if (path_fileexists(name.c_str(), folder))
            error("project: can't read %s", name.c_str());
        return;
    }
    OwnedDictionary document(read);
    project_freeitems(x);
    project_deserialize(x, read);
    x->refresh.set();
    if (x->use != ProjectUse::COPY)
        project_runopenactionslater(x);
}
