#include "docs/projects/archives.h"
#include "docs/project_files/consolidation.h"

#include <kiv/dialogs.h>
#include <kiv/filedialog.h>
#include <kiv/post.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/object/object_range.h"
#include "core/text/translation.h"
#include "docs/project_files/default_folders.h"
#include "docs/project_files/document_values.h"
#include "docs/project_files/own_folders.h"
#include "docs/projects/devices.h"
#include "docs/projects/opening.h"
#include "docs/projects/project.h"
#include "files/formats/file_types.h"
#include "files/paths/directory.h"
#include "files/paths/folder_copy.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "graphics/drawing/display.h"
#include "patcher/model/patcher.h"
#include "system/events/event_context.h"

namespace fs = std::filesystem;

namespace {

template<class... Args> bool ask_archiver(t_symbol* message, Args... args)
{
    auto* archiver = object_new(sym::nobox, sym::kivzlib);
    bool is_done = archiver && object_method(archiver, message, args...) == 0;
    object_free(archiver);
    return is_done;
}

constexpr const char* snapshot_prefix = "snapshot-";

// A folder for the length of one snapshot. It is on a disk: the temporary folder may be in memory, which sound files would fill.
class SnapshotFolder {
public:
    SnapshotFolder()
    {
        auto name = data_folder() + '/' + snapshot_prefix + "XXXXXX";
        if (make_folders(data_folder()) && mkdtemp(name.data())) {
            m_work.emplace(name);
            if (!m_work->name().empty())
                place_of(m_work->name(), m_place);
        }
    }
    ~SnapshotFolder()
    {
        if (!m_work || m_work->name().empty())
            return;
        std::error_code ignored;
        for (auto& entry : fs::directory_iterator(m_work->name(), ignored))
            fs::remove_all(entry.path(), ignored);
    }
    SnapshotFolder(const SnapshotFolder&) = delete;

    t_pathid path() const { return m_place.path; }      // 0 when it could not be made

private:
    std::optional<WorkFolder> m_work;
    FilePlace m_place;
};

// ---- the copy of a project -------------------------------------------------------------------------------------------------

// The copy's links lead where the original's do, also those that name their way from the folder they lie in.
bool repair_links(const fs::path& original, const fs::path& copy)
{
    try {
        std::vector<fs::path> links;
        for (auto& entry : fs::recursive_directory_iterator(copy))
            if (entry.is_symlink())
                links.push_back(entry.path());
        for (auto& link : links) {
            auto target = fs::canonical(original / link.lexically_relative(copy));
            fs::remove(link);
            fs::create_symlink(target, link);
        }
        return true;
    } catch (const fs::filesystem_error&) {
        return false;
    }
}

// Folders in the project folder are found by their way from there, or those of the original would be meant.
void forget_full_names(t_dictionary* d)
{
    for (auto* entry = d->first(); entry; entry = entry->next)
        for (auto& atom : entry->atoms())
            if (atomisdictionary(&atom))
                forget_full_names(reinterpret_cast<t_dictionary*>(atom.o));
    std::string_view way = composed_text_in(d, sym::projectrelativepath)->name;
    if (way.starts_with('.') && !way.starts_with(".."))
        dictionary_deleteentry(d, sym::bootpath);
}

// Gives the copy's document its name, and the items and search folders that a project has at this moment. The project folder is
// not among those.
bool update_document(t_pathid copy, t_symbol* name, t_project* source)
{
    auto file = project_documentname(name);
    t_dictionary *document = nullptr, *present = source->serialize();
    forget_full_names(present);
    bool is_done = dictionary_read(file.c_str(), copy, &document) == 0 && document;
    if (is_done) {
        t_symbol* keys[] { sym::contents, sym::searchpath, nullptr };
        dictionary_copyentries(present, document, keys);
        dictionary_appendsym(document, sym::name, name);
        is_done = dictionary_write(document, file.c_str(), copy) == 0;
    }
    object_free(document);
    object_free(present);
    return is_done;
}

// An archive would hold all earlier ones that lie in the project's folder, if nobody left them out. One that the project lists is its own.
bool is_earlier_archive(t_project* x, const std::string& file)
{
    return name_key(suffix_of(file)) == ".kivzip" && !x->find_item(last_component(file));
}

// The original's document won't do as it is: it lacks what was added since it was read, and its relative paths lead nowhere from here.
t_project* copy_project(t_project* x, t_pathid destination, t_symbol* new_name)
{
    auto original = full_name_in(x->project_folder(), ""), folder = full_name_in(destination, new_name->name);
    auto is_unwanted = [x](const std::string& file) { return is_earlier_archive(x, file); };
    t_pathid copy = 0;
    bool is_copied = path_makefolder(destination, &copy, new_name->name, 0) == 0
        && copy_folder(original, folder, true, is_unwanted) == 0 && repair_links(original, folder)
        && path_movefile(copy, project_documentname(x->name()).c_str(), project_documentname(new_name).c_str(), copy) == 0
        && update_document(copy, new_name, x);
    return is_copied ? project_new(new_name, copy, ProjectUse::COPY) : nullptr;
}

// ---- snapshots -------------------------------------------------------------------------------------------------------------

struct SnapshotName {
    std::string archive;      // a full name
    std::string stem;         // of what is in it
};

std::optional<SnapshotName> ask_for_name(t_project* x, bool is_device)
{
    std::string stem = is_device ? without_device_suffix(x->name()->name) : x->name()->name,
                suffix = is_device ? ".zip" : ".kivzip";
    t_datetime now;
    systime_datetime(&now);
    char name[name_size];
    std::snprintf(name, sizeof name, "%s_%4d%02d%02d_%02d%02d%02d%s%s", stem.c_str(), now.year, now.month, now.day, now.hour,
        now.minute, now.second, is_device ? device_suffix : "", suffix.c_str());
    t_pathid folder = 0;
    uint32_t wanted = is_device ? kiv::file_type("zip ") : project_archive_type, type = wanted;
    if (saveasdialog_extended(name, &folder, &type, &wanted, 1) != 0)
        return std::nullopt;
    stem = name;
    if (name_key(suffix_of(stem)) == suffix)
        return SnapshotName { full_name_in(folder, stem), stem.substr(0, stem.rfind('.')) };
    if (path_fileexists((stem + suffix).c_str(), folder)) {      // the dialog has not asked about this name
        error("%s%s exists already; no snapshot was written", name, suffix.c_str());
        return std::nullopt;
    }
    return SnapshotName { full_name_in(folder, stem + suffix), stem };
}

// False when the user would rather save the patchers' text first.
bool may_lack_changes(t_project* x)
{
    auto names = has_display() ? changed_patchers(x) : std::set<std::string>();
    if (names.empty())
        return true;
    constexpr int32_t take_it = 1;
    char question[name_size];
    std::snprintf(question, sizeof question,
        translated_format(names.size() == 1
                ? "Take the snapshot without the changes of %s, which are in no file yet?"
                : "Take the snapshot without the changes of these patchers, which are in no file yet: %s?"),
        listed_names(names).c_str());
    int32_t answer = advise_explain(question,
        str_tr("To keep a patcher's changes, close it and choose \"Show Text\". That text can be saved."),
        str_tr("Take Snapshot"), str_tr("Cancel"), nullptr);
    return answer == take_it && is_object(x);
}

// In the end the document lists every item as local, so that the snapshot uses its own files even where the originals still are.
bool write_project_snapshot(t_project* x, t_pathid work, const SnapshotName& name)
{
    auto* copy = copy_project(x, work, gensym(name.stem.c_str()));
    bool is_complete = copy && copy->consolidate(Consolidation::SNAPSHOT) && update_document(copy->path(), copy->name(), copy);
    object_free(copy);
    return is_complete && ask_archiver(sym::kivzip, full_name_in(work, name.stem).c_str(), name.archive.c_str());
}

bool project_devicesnapshot(t_project* x, t_pathid work, const SnapshotName& name)
{
    auto file = name.stem.ends_with(device_suffix) ? name.stem : name.stem + device_suffix;
    auto bytes = x->device_bytes();
    return bytes && write_file(file.c_str(), work, *bytes) == 0
        && ask_archiver(sym::zip, full_name_in(work, file).c_str(), name.archive.c_str());
}

}

void project_removeunfinished()
{
    std::vector<std::string> folders;
    auto add_from = [&](const std::string& folder, std::string_view prefix) {
        for (Directory directory(folder); auto* entry = directory.next();)
            if (std::string_view(entry->d_name).starts_with(prefix))
                folders.push_back(folder + '/' + entry->d_name);
    };
    add_from(data_folder(), snapshot_prefix);
    add_from(project_getprojectsfolder(DefaultFolder::PROJECTS), ".kivzlib-");      // in which the archiver unpacks
    for (auto& folder : folders)
        WorkFolder::clean(folder, "");
}

void t_project::take_snapshot()
{
    bool is_device = this->is_device();
    if (!has_path() || (!is_device && !may_move_files(true)))
        return;
    EventContext keeps_readable(EVENTCONTEXT_UI, nullptr);
    if (!is_device
        && (!offer_to_save_texts(this) || !may_lack_changes(this)))      // an archive can't hold what is only in a window
        return;
    auto name = ask_for_name(this, is_device);
    if (!name || !is_object(this))      // the project may be closed while the dialog is open
        return;
    if (auto link = is_device ? std::string() : lost_link_in(full_name_in(project_folder(), "")); !link.empty())
        error("The link %s leads nowhere, so the snapshot lacks what it led to.", link.c_str());
    remove_unfinished_copies();
    project_removeunfinished();
    SnapshotFolder work;
    auto write = is_device ? project_devicesnapshot : write_project_snapshot;
    if (work.path() == 0 || !is_own_name(name->stem) || !write(this, work.path(), *name))
        error(is_device ? "%s: could not create device project snapshot" : "%s: could not create project snapshot", m_name->name);
}

t_project* project_openzip(const char* name, t_pathid path)
{
    auto archive = existing_name_in(path, name);
    t_pathid destination = archive.empty() ? t_pathid(0) : project_defaultfolder(DefaultFolder::PROJECTS);
    char document[name_size] = "";
    t_pathid folder = 0;
    if (destination == 0
        || !ask_archiver(sym::unkivzip, archive.c_str(), path_indexlookup(destination)->name.c_str(), document, &folder))
        return nullptr;
    return *document && object_attr_getlong(sym::kiv->thing, sym::openkivzip) ? project_open(document, folder) : nullptr;
}
