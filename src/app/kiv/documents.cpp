// Messages that open and close documents, some under names by which their senders find them again.
#include <kiv/console.h>
#include <kiv/convenience.h>
#include <kiv/filedialog.h>
#include <kiv/loader.h>
#include <kiv/post.h>

#include <map>
#include <set>
#include <vector>

#include "app/kiv/kiv_messages.h"
#include "app/loading/device_file.h"
#include "app/loading/loader.h"
#include "app/services/export_image.h"
#include "core/atoms/known_symbols.h"
#include "core/base/critical.h"
#include "core/base/post.h"
#include "core/messages/dispatch.h"
#include "core/object/object.h"
#include "core/object/object_range.h"
#include "files/formats/file_types.h"
#include "files/paths/names.h"
#include "files/preferences/languages.h"
#include "patcher/model/patcher.h"

using kiv::file_type;

namespace {

// ---- patchers under names ---------------------------------------------------------------------------------------------------

std::map<t_symbol*, t_jpatcher*> named;              // the things of their names, until they are closed
std::map<t_symbol*, t_jpatcher*> kept_in_front;      // found by "openfilefront" alone

void watch(t_object* patcher) { object_attach_byptr_register(sym::kiv->thing, patcher, sym::nobox); }

// Opens the file in the folder, or without one looks for it. A project has no patcher of its own.
t_jpatcher* open_file(t_symbol* file, t_pathid path, bool reuses_window)
{
    constexpr uint32_t types[] = { old_patcher_type, file_type("TEXT"), file_type("JSON"), project_type, project_archive_type };
    char name[name_size];
    uint32_t type = 0;
    bool is_found = put_name(name, file->name) && (path != 0 || kiv::locate_file(name, &path, &type, types) == 0);
    if (!is_found) {
        error("openfile: %s: file not found", file->name);
        return nullptr;
    }
    if (type == project_type || type == project_archive_type) {
        open_file_bytype(name, path);
        return nullptr;
    }
    auto* opened = reuses_window ? onecopy_fileload(name, path) : fileload(name, path);
    return as_patcher(opened);
}

// A patcher that was closed needs its names no more, also while it is kept for the message that has closed it.
void give_back_names()
{
    for (auto& [name, patcher] : named)
        if (name->thing == patcher && has_ended(patcher))
            name->thing = nullptr;
    std::erase_if(kept_in_front, [](auto& entry) { return has_ended(entry.second); });
}

t_jpatcher* open_under_name(t_symbol* name, t_symbol* file, int32_t path, bool reuses_window = false)
{
    static std::set<t_symbol*> names_in_progress;      // a patcher may ask for itself while it loads
    if (name->thing || !names_in_progress.insert(name).second) {
        error("openfile: %s: symbol in use", name->name);
        return nullptr;
    }
    auto* patcher = open_file(file, t_pathid(path), reuses_window);
    names_in_progress.erase(name);
    if (!patcher)
        return nullptr;
    patcher->vis();
    return is_object(patcher) ? patcher : nullptr;
}

// The names that were ever given to a document, or soon will be.
class DocumentNames {
public:
    void add(t_symbol* name)
    {
        Locked lock(m_region);
        m_names.insert(name);
    }
    bool has(t_symbol* name)
    {
        Locked lock(m_region);
        return m_names.contains(name);
    }

private:
    CriticalRegion m_region;
    std::set<t_symbol*> m_names;
};
DocumentNames& document_names = *new DocumentNames;

void openfile(t_symbol* name, t_symbol* file, kiv::Optional<int32_t> path)
{
    give_back_names();
    document_names.add(name);
    auto* patcher = open_under_name(name, file, path);
    if (!patcher || name->thing)      // its own loadbang may have taken the name
        return;
    name->thing = named[name] = patcher;
    watch(patcher);
}

// With the file's own name, as the pages of the documentation send it, a window that shows the file already comes to the front.
void openfilefront(t_symbol* name, t_symbol* file, kiv::Optional<int32_t> path)
{
    give_back_names();
    if (auto found = kept_in_front.find(name); found != kept_in_front.end()) {
        found->second->vis();
        return;
    }
    auto* patcher = open_under_name(name, file, path, name == file);
    if (!patcher)
        return;
    kept_in_front[name] = patcher;
    if (!object_attr_get(patcher, sym::openfrontname))
        object_addattr(patcher, attribute_new("openfrontname", sym::symbol, ATTR_FLAG_USER_NOSET, nullptr, nullptr));
    object_attr_setsym(patcher, sym::openfrontname, name);
    watch(patcher);
}

void closefile(t_symbol* name)
{
    auto* patcher = name->thing;
    if (!is_object(patcher) || !ispatcher(patcher))
        return error("closefile: no patcher associated with %s", name->name);
    jpatcher_set_dirty(static_cast<t_jpatcher*>(patcher), 0);
    object_free(patcher);
    if (name->thing == patcher)
        name->thing = nullptr;
}

// The user may close what was opened by name.
void notify(t_symbol*, t_symbol* message, t_object* sender, void*)
{
    if (message != sym::free)
        return;
    std::erase_if(kept_in_front, [=](auto& entry) { return entry.second == sender; });
    std::erase_if(named, [=](auto& entry) {
        bool is_gone = entry.second == sender;
        if (is_gone && entry.first->thing == sender)
            entry.first->thing = nullptr;
        return is_gone;
    });
}

// The boxes with these names in a patcher that "openfilefront" opened.
std::vector<void*> named_boxes(kiv::Atoms atoms)
{
    std::vector<void*> boxes;
    auto found = atoms.empty() ? kept_in_front.end() : kept_in_front.find(atom_getsym(&atoms[0]));
    if (found == kept_in_front.end())
        return boxes;
    for (auto& name : atoms.subspan(1))
        if (name.type == ATOM_SYMBOL)
            if (auto* box = found->second->box_by_name(name.s))
                boxes.push_back(box);
    return boxes;
}

void showtinge(t_symbol*, kiv::Atoms atoms)
{
    if (auto boxes = named_boxes(atoms); !boxes.empty())
        object_show(int32_t(boxes.size()), boxes.data(), nullptr);
}

void tinge(t_symbol*, kiv::Atoms atoms)
{
    auto boxes = named_boxes(atoms);
    if (auto* view = boxes.empty() ? nullptr : object_reveal(boxes[0], 0))
        object_tingeobjects(int32_t(boxes.size()), boxes.data(), view, nullptr);
}

// ---- documents that the user chooses ------------------------------------------------------------------------------------

void choose_document(void*, t_symbol*, int32_t, t_atom*)
{
    char name[name_size] = "";
    t_pathid path = 0;
    uint32_t type = 0;
    dialog_setkey(file_type("mopn"));
    if (open_dialog(name, &path, &type, openable_types, std::size(openable_types)) == 0)
        open_chosen_file(name, path);
}

void open_chosen(t_symbol*, kiv::Atoms) { defer_question(sym::kiv->thing, choose_document, nullptr, 0, nullptr); }

void show_welcome(t_symbol*, kiv::Atoms)
{
    constexpr const char* file = "kiv_welcome.kivpat";
    t_pathid folder;
    if (translation_getinterfacepath(file, &folder) == 0 && path_fileexists(file, folder))
        nameload_unique_internal(file, folder, file_type("JSON"), 0, nullptr, 1, 1);
}

void refuse_table(t_symbol*, kiv::Atoms) { post_bug("kiv_newtable: no longer supported"); }

// Takes and ignores messages for what this edition doesn't make.
void accept(t_symbol*, kiv::Atoms) { }
void accept_name(t_symbol*) { }
void accept_collective(t_symbol*, kiv::Optional<t_symbol*>) { }

constexpr KivMessage messages[] = {
    on_main_thread<openfile>("openfile", DOCUMENTED),
    on_main_thread<openfilefront>("openfilefront"),
    for_code<notify>("notify"),
    on_main_thread<closefile>("closefile", DOCUMENTED),
    on_main_thread<tinge>("tinge"),
    on_main_thread<showtinge>("showtinge"),
    for_everybody<open_chosen>("open"),
    for_everybody<open_chosen>("jopen"),
    on_main_thread<refuse_table>("newtable"),
    on_main_thread<show_welcome>("showwelcomescreen"),
    on_main_thread<kiv_makeakvd>("makeakvd"),
    on_main_thread<kiv_exportimage>("exportimage"),
    for_everybody<accept_name>("openhelp"),
    for_everybody<accept_collective>("buildcollective", DOCUMENTED),
    for_everybody<accept>("newpatcher"),
    for_everybody<accept>("newjpatcher"),
    for_everybody<accept>("newproj"),
    for_everybody<accept>("newtimeline"),
    for_everybody<accept>("template"),
    for_everybody<accept>("templatebyname"),
    for_everybody<accept>("newfromclipboard"),
    for_everybody<accept>("refgen"),
    for_everybody<accept>("ref_generate"),
    for_everybody<accept_name>("openrefbar"),
};

}

std::span<const KivMessage> document_messages() { return messages; }

bool opens_or_changes_document(t_symbol* receiver, std::span<const t_atom> message)
{
    if (receiver == sym::kiv) {
        auto* selector = message.empty() ? nullptr : atom_getsym(&message[0]);
        if (selector == sym::openfile && message.size() > 1 && message[1].type == ATOM_SYMBOL)
            document_names.add(message[1].s);
        return selector == sym::openfile || selector == sym::openfilefront;
    }
    auto* x = receiver->thing;
    return x ? is_patcher(x) || is_object_maker(x) : document_names.has(receiver);      // the next one may just be opening
}
