#include "files/io/file_dialogs.h"

#include <kiv/preferences.h>

#include <map>
#include <string>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "files/formats/file_formats.h"
#include "files/formats/file_types.h"
#include "files/hooks.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"

namespace {

constexpr const char* file_name = "kivdialogpaths.txt";
constexpr uint32_t saved_documents = kiv::file_type("msav");

std::map<uint32_t, std::string> remembered;      // folders, by key

// Settings that hold for the next dialog only.
struct {
    std::string prompt;
    uint32_t key = 0;
    t_pathid folder = 0;
} next;

uint32_t usual_key(const FileQuestion& question)
{
    if (question.kind == FileQuestion::FOLDER)
        return folder_type;
    return question.types.empty() ? kiv::file_type("file") : question.types[0];
}

// The first dialog of its kind begins where a document was saved last, and so does one whose folder has gone.
std::string usual_folder(uint32_t key)
{
    for (uint32_t known : { key, saved_documents })
        if (auto found = remembered.find(known); found != remembered.end() && is_folder(found->second))
            return found->second;
    return {};
}

bool ask(FileQuestion question, FilePlace& place)
{
    auto given = std::exchange(next, {});
    if (suppresses_dialogs || !file_hooks.ask_for_file)
        return false;
    question.prompt = given.prompt;
    uint32_t key = given.key ? given.key : usual_key(question);
    if (given.folder != 0)
        question.folder = full_name_in(given.folder, "");
    else if (question.folder.empty())
        question.folder = usual_folder(key);
    std::string choice;
    if (!file_hooks.ask_for_file(question, choice) || !place_of(choice, place))
        return false;
    if (question.kind != FileQuestion::FOLDER && place.name.empty())
        return false;
    remembered[key] = path_indexlookup(place.path)->name;
    return true;
}

}

int32_t open_dialog(char* name, t_pathid* path, uint32_t* type, const uint32_t* types, int32_t count) noexcept
{
    FilePlace place;
    auto wanted = types_of(types, count);
    if (!ask({ FileQuestion::OPEN, {}, {}, {}, wanted }, place))
        return 1;
    put_name(name, place.name);
    *path = place.path;
    if (type)
        *type = type_of_file(full_name_in(place.path, place.name), wanted);
    return 0;
}

int32_t saveasdialog_extended(char* name, t_pathid* path, uint32_t* type, const uint32_t* types, int32_t count) noexcept
{
    FilePlace place;
    auto wanted = types_of(types, count);
    if (!ask({ FileQuestion::SAVE, {}, *path < 0 ? full_name_in(*path, "") : std::string(), name, wanted }, place))
        return 1;
    put_name(name, place.name);
    *path = place.path;
    if (uint32_t chosen = type_of_suffix(suffix_of(place.name), wanted); type && chosen != 0)
        *type = chosen;
    else if (type && !wanted.empty() && !typelist_contains(count, types, *type))
        *type = wanted[0];
    return 0;
}

int32_t saveas_dialog(char* name, t_pathid* path, uint32_t* type) noexcept
{
    return saveasdialog_extended(name, path, type, type, type && *type ? 1 : 0);
}

int32_t getfolder(t_pathid* path) noexcept
{
    FilePlace place;
    bool is_chosen = ask({ FileQuestion::FOLDER, {}, {}, {}, {} }, place);
    *path = is_chosen ? place.path : t_pathid(0);
    return is_chosen ? 0 : -1;
}

void saveas_promptset(const char* text) noexcept { next.prompt = text ? text : ""; }
void dialog_setkey(uint32_t key) noexcept { next.key = key; }
void dialog_setfolder(t_pathid path) noexcept { next.folder = path; }

void fileutils_setdialogpath(t_symbol* folder, t_symbol* type)
{
    uint32_t key;
    fileformat_symtotype(type, &key);
    if (auto name = with_slashes(folder->name); is_folder(name))
        remembered[key] = name;
}

void fileutils_init()
{
    gensym("dialog_setkey")->thing = reinterpret_cast<t_object*>(dialog_setkey);
    textpreferences_read(file_name, 0, 0);
}

void fileutils_write()
{
    t_pathid folder;
    if (preferences_getfolder(nullptr, 1, &folder) != 0)
        return;
    auto* text = textpreferences_open();
    for (auto& [key, name] : remembered) {
        t_symbol* type;
        fileformat_typetosym(key, &type);
        textpreferences_add(text, "sss", sym::setdialogpath, gensym(name.c_str()), type);
    }
    textpreferences_close(text, file_name, folder);
}
