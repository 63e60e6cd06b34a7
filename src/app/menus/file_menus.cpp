#include "app/menus/file_menus.h"

#include <kiv/attribute.h>
#include <kiv/filewatcher.h>
#include <kiv/hashtab.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "app/loading/loader.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"

namespace {

struct MenuRefresher : kiv::Object {
    explicit MenuRefresher(t_symbol* command)
        : command(command)
    {
    }
    void filechanged(const char*, int32_t) { refill_command(jcommand_lookup(command)); }

    t_symbol* command;
};

t_pathid own_extras()
{
    t_pathid patches, extras;
    auto* translation = object_attr_getsym(sym::kiv->thing, sym::translation);
    if (std::strstr(translation ? translation->name : "", "(en)") && nameinpath("patches", &patches) == 0
        && path_subfolderid(patches, "extras", &extras) == 0)
        return extras;
    return nameinpath("extras", &extras) == 0 ? extras : 0;
}

t_word is_no_patcher(uint32_t, const char* name, int16_t) { return !std::strstr(name, ".kivpat"); }

t_pathid own_clippings()
{
    t_pathid folder;
    return path_sysnameinpath("clippings", &folder) == 0 ? folder : 0;
}

FileMenu extras("extras", own_extras, is_no_patcher);
FileMenu clippings("clippings", own_clippings);
FileMenu templates("templates", []() -> t_pathid { return 0; });

}

void FileMenu::find_folders()
{
    m_folders.clear();
    if (t_pathid own = m_own())
        m_folders.push_back(own);
    auto* list = packages_getsubpathlist(m_folder, 0);
    for (int32_t i = 0; i < linklist_getsize(list); ++i)
        if (auto folder = t_pathid(reinterpret_cast<t_word>(linklist_getindex(list, i))); !std::ranges::count(m_folders, folder))
            m_folders.push_back(folder);      // a program without such a folder has found that of a package as its own
    object_free(list);
}

// Another menu may show the same files, so the table is not made anew.
void FileMenu::forget_old_files(const t_jcommand* command)
{
    int32_t count = 0;
    t_symbol** ids = nullptr;
    hashtab_getkeys(m_files, &count, &ids);
    for (auto* id : std::span(ids, size_t(count)))
        if (jcommand_fromid(int32_t(reinterpret_cast<t_word>(id))) != command)
            hashtab_delete(m_files, id);
    sysmem_freeptr(ids);
}

void FileMenu::fill(t_jmenu* menu, t_jcommand* command)
{
    if (!m_files) {
        find_folders();
        m_files = hashtab_new(0);
    }
    jmenu_clearenums(menu, command);
    forget_old_files(command);
    for (auto folder : m_folders)
        jmenu_enumerate_path(
            menu, command, folder, JMENU_PATH_SUBFOLDERS | JMENU_PATH_STRIP | JMENU_PATH_APPEND, m_filter, 1, m_files);
}

void FileMenu::watch(t_jcommand* command)
{
    if (std::exchange(m_is_watched, true))
        return;
    if (!kiv::class_of<MenuRefresher>)
        kiv::Class<MenuRefresher>("menurefresher", sym::nobox).raw<&MenuRefresher::filechanged>("filechanged");
    auto* refresher = kiv::make<MenuRefresher>(command->name);
    for (auto folder : m_folders)
        filewatcher_start(filewatcher_new(refresher, folder, ""));
}

// ---- clippings -----------------------------------------------------------------------------------------------------------

void list_clippings(t_jmenu* menu, t_jcommand* command)
{
    clippings.fill(menu, command);
    sym::clippings_table->thing = reinterpret_cast<t_object*>(clippings.files());
    clippings.watch(command);
}

void list_templates(t_jmenu* menu, t_jcommand* command)
{
    templates.fill(menu, command);
    templates.watch(command);
}

// ---- extras --------------------------------------------------------------------------------------------------------------

void list_extras(t_jmenu* menu, t_jcommand* command) { extras.fill(menu, command); }

void extras_refresh()
{
    extras.find_folders();
    refill_command(jcommand_lookup(sym::extra));
}

// An extra is a tool, not a document: the window menu doesn't list it.
static void open_extra(const t_jenum* file)
{
    AwaitedDocument awaited;
    auto* patcher = file ? onecopy_fileload(file->name->name, file->path) : nullptr;
    if (!patcher || object_classname(patcher) != sym::jpatcher)
        return;
    if (auto* view = object_attr_getobj(patcher, sym::firstview))
        object_attr_setchar(view, sym::listwindow, 0);
}

void extras_open(int32_t id) { open_extra(enumerated_file(extras.files(), id)); }
void extras_openbyname(t_symbol* name) { open_extra(enumerated_file(extras.files(), name)); }
