#include "docs/projects/opening.h"

#include <kiv/binbuf.h>
#include <kiv/dialogs.h>
#include <kiv/filedialog.h>
#include <kiv/post.h>
#include <kiv/texteditor.h>

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

#include "app/lifecycle/waiting.h"
#include "app/loading/loader.h"
#include "app/services/to_shown.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/translation.h"
#include "docs/project_files/folder_rules.h"
#include "docs/project_files/lookup.h"
#include "files/formats/file_formats.h"
#include "files/paths/names.h"
#include "objects/control/opened.h"
#include "patcher/model/patcher.h"
#include "patcher/model/project_link.h"
#include "patcher/model/unsaved.h"
#include "system/events/later.h"
#include "ui/editor/text_editor.h"
#include "ui/windows/window_object.h"

namespace {

using kiv::file_type;

bool is_loaded_as_patcher(uint32_t type) { return std::ranges::count(document_types.first(3), type) != 0; }

// A patcher file without contents is a new one, which the user is going to fill.
t_object* load_patcher(const FoundFile& file, uint32_t type)
{
    if (type != file_type("JSON") || !is_empty_file(file))
        return fileload_type(file.name.c_str(), file.path, type);
    auto* empty = t_jpatcher::create({});
    empty->set_file(file.name.c_str(), file.path, 0);
    empty->locked = 0;
    return empty;
}

// The user may refuse. A patcher without a window has nobody to ask. One that has asked is freed only later.
bool close_patcher(t_object* patcher)
{
    OthersAtWork its_end;
    if (is_object(patcher))
        static_cast<t_jpatcher*>(patcher)->close_window();
    if (!has_closed(patcher) && static_cast<t_jpatcher*>(patcher)->window_view_count() == 0)
        object_free(patcher);
    return has_closed(patcher);
}

void save_device(t_object* patcher)
{
    if (int32_t is_saved = 0; object_attr_getlong(patcher, sym::dirty))
        to_shown::rawsave(object_attr_getobj(patcher, sym::firstview), &is_saved);
}

t_projectitem* find_again(t_project* x, t_symbol* name) { return is_object(x) ? x->find_item(name->name) : nullptr; }

void run_open_actions(t_project* x)
{
    t_pathid folder = x->has_path() ? x->project_folder() : t_pathid(0);
    if (folder == 0 || !path_fileexists(open_actions_name, folder))
        return;
    EventContext context(EVENTCONTEXT_QUEUE, x);
    auto* text = binbuf_new();
    if (binbuf_read(text, open_actions_name, folder, 0) == 0)
        binbuf_eval(text, 0, nullptr, nullptr);
    object_free(text);
}

// The user has confirmed the name, so a file that has it is emptied.
bool create_file(const char* name, t_pathid folder)
{
    if (write_file(name, folder, "") == 0)
        return true;
    error("could not create file %s", name);
    return false;
}

bool create_patcher(const char* name, t_pathid folder)
{
    if (path_fileexists(name, folder))
        return create_file(name, folder);
    auto* empty = t_jpatcher::create({});
    bool is_made = jpatcher_saveto(empty, name, folder) == 0;
    object_free(empty);
    return is_made;
}

}

// ---- items ----------------------------------------------------------------------------------------------------------

bool is_empty_file(const FoundFile& file)
{
    int32_t size = 0;
    return path_getfilesize(file.name.c_str(), file.path, &size) == 0 && size == 0;
}

t_object* t_project::let_go(t_projectitem* item)
{
    auto* patcher = std::exchange(item->open_patcher, nullptr);
    if (!patcher)
        return nullptr;
    --m_open_patchers;
    refresh();
    if (is_object(patcher))
        object_detach_byptr(this, patcher);
    return patcher;
}

void t_project::adopt_patcher(t_projectitem* item, t_object* patcher)
{
    jpatcher_setproject(static_cast<t_jpatcher*>(patcher), this);
    object_attach_byptr_register(this, patcher, sym::nobox);
    item->open_patcher = patcher;
    ++m_open_patchers;
    refresh();
}

void t_project::forget_patcher(t_object* patcher)
{
    if (m_device_patcher == patcher)
        m_device_patcher = nullptr;
    for (auto* item : m_items.all()) {
        if (item->embedded_patcher == patcher)
            item->embedded_patcher = nullptr;
        if (item->open_patcher != patcher)
            continue;
        let_go(item);
        free_when_unused();
    }
}

void t_project::abandon_patcher(t_projectitem* item, bool closes)
{
    if (auto* patcher = let_go(item); patcher && closes && !item->embedded_patcher)
        close_patcher(patcher);
}

bool t_project::close_item(t_projectitem* item)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    auto* name = item->name;
    auto* patcher = let_go(item);
    if (!patcher || close_patcher(patcher))
        return true;
    if ((item = find_again(this, name)))
        adopt_patcher(item, patcher);
    return false;
}

bool t_project::close_patchers(std::vector<t_symbol*>& closed)
{
    std::vector<t_symbol*> open;
    for (auto* item : m_items.all())
        if (item->open_patcher)
            open.push_back(item->name);
    for (auto* name : open) {
        auto* item = find_item(name->name);
        if (item && item->embedded_patcher)
            save_device(item->embedded_patcher);
        else if (item && close_item(item))
            closed.push_back(name);
        else if (item)
            return false;
        if (!is_object(this))
            return false;
        if ((item = find_item(name->name)))
            rescan_dependencies(item);
    }
    return true;
}

int32_t t_project::open_item(t_projectitem* item)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, this);
    if (item->open_patcher) {
        static_cast<t_jpatcher*>(item->open_patcher)->vis();
        return 1;
    }
    auto* name = item->name;
    auto file = locate(item);
    if (!file)
        return 0;
    t_object* made = item->embedded_patcher;
    if (!made) {
        t_fileinfo info;
        if (path_extendedfileinfo(file->name.c_str(), file->path, &info, document_types.data(), document_types.size(), 0) != 0)
            return 0;
        if (!is_loaded_as_patcher(info.type))
            return open_file_bytype(file->name.c_str(), file->path);
        if (!(made = load_patcher(*file, info.type)))
            opened_notifyfile(file->name.c_str(), file->path, info.type);
    }
    if (!is_object(made))
        return 1;
    if ((item = find_again(this, name)) && !item->open_patcher && is_patcher(made))
        adopt_patcher(item, made);
    if (zgetfn(made, sym::vis))
        object_method(made, sym::vis);
    return 1;
}

void open_chosen_item(t_project* x, t_projectitem* item)
{
    AwaitedDocument awaited;
    auto* name = item->name->name;
    if (x->open_item(item))
        return;
    if (is_object(x) && (item = x->find_item(name)) && x->locate(item))
        error("%s: can't open this kind of document", name);
    else
        error("unable to locate %s", name);
}

static void open_named_item(t_project* x, t_symbol* name)
{
    AwaitedDocument awaited;      // with the project
    if (auto* item = x->find_item(name->name))
        x->open_item(item);
}

void t_project::open_item_later(t_symbol* name) { later<open_named_item>(this, name); }

FilesOfProject::FilesOfProject(t_project* x)
    : m_folder(real_name(full_name_in(x->project_folder(), "")))
{
    for (auto* item : x->items().all())
        if (auto file = x->locate(item))
            m_items.emplace(real_name(full_name_in(file->path, file->name)), item->name);
}

bool FilesOfProject::contains(const char* full_name) const
{
    return item_of(full_name) || (is_full_name(full_name) && is_in_folder(m_folder, real_name(full_name)));
}

t_symbol* FilesOfProject::item_of(const char* full_name) const
{
    auto found = is_full_name(full_name) ? m_items.find(real_name(full_name)) : m_items.end();
    return found == m_items.end() ? nullptr : found->second;
}

OpenItems::OpenItems(t_project* x)
    : m_project(x)
{
    FilesOfProject files(x);
    for (auto* text : all_texts())
        if (auto* item = files.item_of(text->file_to_save()->name))
            m_texts.emplace_back(item, text);
    auto visit = [](t_jpatcher* p, void* data) {
        auto& [open, files] = *static_cast<std::pair<OpenItems*, FilesOfProject&>*>(data);
        auto* item =
            jpatcher_getproject(jpatcher_get_toppatcher(p)) == open->m_project ? files.item_of(p->filepath->name) : nullptr;
        if (item)
            open->m_patchers.emplace_back(item, p);
        return 0;
    };
    std::pair<OpenItems*, FilesOfProject&> search(this, files);
    patcher_eachdo(visit, &search);
}

OpenItems::~OpenItems()
{
    auto file_of = [this](t_symbol* name) {
        auto* item = m_project->find_item(name->name);
        return item ? m_project->locate(item) : std::nullopt;
    };
    for (auto& [name, text] : m_texts)
        if (auto file = file_of(name))
            text->follow_file(file->name.c_str(), file->path);
    for (auto& [name, p] : m_patchers)
        if (auto file = file_of(name); file && full_name_in(file->path, file->name) != p->filepath->name)
            has_changed_file(p) ? jpatcher_followfile(p, file->name.c_str(), file->path)
                                : p->set_file(file->name.c_str(), file->path, 0);      // with the date of the copy
}

std::string listed_names(const std::set<std::string>& names)
{
    constexpr size_t most_names = 20;
    std::string list;
    for (auto& name : std::views::take(names, most_names))
        list += (list.empty() ? "" : ", ") + name;
    return names.size() > most_names ? list + " and " + std::to_string(names.size() - most_names) + " more" : list;
}

std::set<std::string> changed_patchers(t_project* x)
{
    struct Search {
        FilesOfProject files;
        std::set<std::string> names;
    } search { FilesOfProject(x), {} };
    auto visit = [](t_jpatcher* p, void* data) {
        auto* search = static_cast<Search*>(data);
        if (p->dirty && search->files.contains(p->filepath->name))
            search->names.insert(p->filename->name);
        return 0;
    };
    patcher_eachdo(visit, &search);
    return std::move(search.names);
}

static bool has_changes(const t_jed* text, const FilesOfProject& files)
{
    return text->dirty && files.contains(text->file_to_save()->name);
}

bool has_unsaved_work(t_project* x)
{
    FilesOfProject files(x);
    return !changed_patchers(x).empty() || std::ranges::any_of(all_texts(), [&](auto* text) { return has_changes(text, files); });
}

bool offer_to_save_texts(t_project* x)
{
    FilesOfProject files(x);
    for (auto* text : all_texts()) {
        if (!is_object(text) || !has_changes(text, files))
            continue;
        constexpr int32_t save_it = 1, cancel = 3;
        std::string name(last_component(text->file_to_save()->name));
        int32_t answer = wind_advise(text->wind, translated_format("Save changes to %s first?"), name.c_str());
        if (answer == cancel || (answer == save_it && is_object(text) && text->wind->save() != 0))
            return false;
    }
    return is_object(x);
}

// ---- files that the user chooses ------------------------------------------------------------------------------------

void t_project::add_existing_file()
{
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    char name[name_size] = "";
    t_pathid folder = 0;
    if (open_dialog(name, &folder, nullptr, nullptr, 0) == 0 && is_object(this))
        add_file(name, folder);
}

// A new patcher is opened as one only with its suffix. False when a file has that name: the dialog has not asked about it.
static bool complete_patcher_name(char* name, t_pathid folder)
{
    if (!formats_of_suffix(suffix_of(name)).empty())
        return true;
    put_name(name, name + std::string(".kivpat"));
    if (!path_fileexists(name, folder))
        return true;
    error("%s exists already; no new file was made", name);
    return false;
}

void t_project::add_new_file(const t_projectcategory* category)
{
    EventContext context(EVENTCONTEXT_UNKNOWN, nullptr);
    constexpr uint32_t types[] { file_type("JSON"), file_type("TEXT") };
    char name[name_size] = "New File.kivpat";
    uint32_t type = types[0];
    t_pathid folder = category ? category_folder(*category) : project_folder();
    dialog_setfolder(folder);
    if (saveasdialog_extended(name, &folder, &type, types, std::size(types)) != 0 || !is_object(this))
        return;
    bool is_patcher = type == file_type("JSON");
    if ((is_patcher && !complete_patcher_name(name, folder)) || !(is_patcher ? create_patcher : create_file)(name, folder))
        return;
    rebuild_search();
    add_file(name, folder);
    keep_organized(Organizing::ITEMS);
    refresh();
    if (auto* item = find_again(this, gensym(name)))
        open_item(item);
}

// ---- open actions ---------------------------------------------------------------------------------------------------

void t_project::run_open_actions_later() { later<run_open_actions>(this); }

void t_project::show_open_actions()
{
    t_pathid folder = project_folder();
    if (folder != 0 && (path_fileexists(open_actions_name, folder) || create_file(open_actions_name, folder)))
        jed_openfile(open_actions_name, folder);
}
