#include "files/preferences/languages.h"

#include <kiv/accessor.h>
#include <kiv/dictionary.h>
#include <kiv/post.h>
#include <kiv/preferences.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/atoms/known_symbols.h"
#include "core/attributes/attribute.h"
#include "core/containers/dictionary.h"
#include "files/paths/folder_walk.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "files/preferences/preferences.h"
#include "files/preferences/translations.h"
#include "files/search/search_path.h"

namespace {

constexpr const char* english = "English (en)";
constexpr const char* choice_file = "translation.kivpref";

struct Language {
    t_symbol* code;      // the folder's name
    t_pathid folder;
    int32_t version;
};

std::vector<Language> installed;
std::optional<Language> in_use;      // none: English
t_symbol* chosen;

t_pathid translated_interfaces = 0;
std::unordered_set<std::string> translated_interface_files;      // their keys

// ---- names --------------------------------------------------------------------------------------------------------------

constexpr struct {
    char code[3];
    const char* name;
    // clang-format off
} native_names[] = {
    { "ar", "العربية" }, { "bg", "Български" }, { "ca", "Català" }, { "cs", "Čeština" }, { "da", "Dansk" }, { "de", "Deutsch" },
    { "el", "Ελληνικά" }, { "en", "English" }, { "es", "Español" }, { "et", "Eesti" }, { "eu", "Euskara" }, { "fa", "فارسی" },
    { "fi", "Suomi" }, { "fr", "Français" }, { "ga", "Gaeilge" }, { "gl", "Galego" }, { "he", "עברית" }, { "hi", "हिन्दी" },
    { "hr", "Hrvatski" }, { "hu", "Magyar" }, { "id", "Indonesia" }, { "is", "Íslenska" }, { "it", "Italiano" }, { "ja", "日本語" },
    { "ko", "한국어" }, { "lt", "Lietuvių" }, { "lv", "Latviešu" }, { "nb", "Norsk bokmål" }, { "nl", "Nederlands" },
    { "pl", "Polski" }, { "pt", "Português" }, { "ro", "Română" }, { "ru", "Русский" }, { "sk", "Slovenčina" },
    { "sl", "Slovenščina" }, { "sr", "Српски" }, { "sv", "Svenska" }, { "th", "ไทย" }, { "tr", "Türkçe" }, { "uk", "Українська" },
    { "vi", "Tiếng Việt" }, { "zh", "中文" },
};
// clang-format on

const char* native_name(std::string_view code)
{
    for (auto& language : native_names)
        if (code == language.code)
            return language.name;
    return nullptr;
}

std::string shown_name(t_symbol* code)
{
    auto* name = native_name(code->name);
    return name ? std::string(name) + " (" + code->name + ")" : code->name;
}

bool names(t_symbol* name, t_symbol* code)
{
    if (name == code)
        return true;
    auto* in_parentheses = std::strchr(name->name, '(');
    return in_parentheses && *code->name && std::strncmp(in_parentheses + 1, code->name, 2) == 0;
}

std::optional<Language> find(t_symbol* name)
{
    auto found = std::find_if(installed.begin(), installed.end(), [=](auto& language) { return names(name, language.code); });
    return found == installed.end() ? std::nullopt : std::optional(*found);
}

// ---- files --------------------------------------------------------------------------------------------------------------

template<class Function> void each_folder_in(t_pathid path, Function function)
{
    for (auto& entry : entries_of_folder(path))
        if (t_pathid inner; entry.is_folder && path_subfolderid(path, entry.name.c_str(), &inner) == 0)
            function(entry.name, inner);
}

void find_installed()
{
    if (t_pathid folder; path_subfolderid(path_system(), "translations", &folder) == 0)
        each_folder_in(folder, [](const std::string& name, t_pathid inner) {
            installed.push_back({ gensym(name.c_str()), inner, translation_version(inner) });
        });
}

t_symbol* read_choice()
{
    t_pathid folder;
    t_dictionary* file = nullptr;
    t_symbol* choice = nullptr;
    if (preferences_getfolder(nullptr, 0, &folder) != 0 || !path_fileexists(choice_file, folder)
        || dictionary_read(choice_file, folder, &file) != 0)
        return nullptr;
    dictionary_getsym(file, sym::current_translation, &choice);
    object_free(file);
    return choice;
}

void write_choice()
{
    t_pathid folder;
    if (preferences_getfolder(nullptr, 1, &folder) != 0)
        return;
    auto* file = dictionary_new();
    dictionary_appendsym(file, sym::current_translation, chosen);
    dictionary_write(file, choice_file, folder);
    object_free(file);
}

Translation read_tables(t_pathid folder)
{
    Translation translation;
    for (auto& [name, type, is_folder] : entries_of_folder(folder)) {
        bool is_csv = name.find(".csv") != name.npos;
        std::string text;
        if ((is_csv || type == kiv::file_type("TEXT")) && read_file(name.c_str(), folder, text) == 0)
            (is_csv ? translation_parsecsv : translation_parsestrings)(text, translation);
    }
    return translation;
}

// Puts a translated folder into the search path in place of the English folder of that name.
void replace_folder(const std::string& name, t_pathid translated, bool with_subfolders = true)
{
    t_pathid folder;
    if (nameinpath(name.c_str(), &folder) == 0 && folder != translated)
        path_searchlist_remove(folder, with_subfolders);
    path_build(translated, true);
}

// ---- the preference -----------------------------------------------------------------------------------------------------

int32_t get_choice(int32_t* argc, t_atom** argv) { return kiv::accessor::answer(chosen, argc, argv); }

int32_t set_choice(int32_t argc, t_atom* argv)
{
    if (argc > 0)
        translation_choose(atom_getsym(argv));
    return 0;
}

}

void translation_init()
{
    chosen = gensym(english);
    find_installed();
    auto* choice = read_choice();
    if (!choice || names(choice, sym::en))
        return;
    in_use = find(choice);
    if (!in_use)
        return;
    chosen = choice;
    set_translation(read_tables(in_use->folder));
}

void translation_initpaths()
{
    if (!in_use)
        return;
    path_buildcache();      // the English folders can only be taken out of it
    t_pathid folder;
    for (auto* part : { "help", "docs", "content", "extras" })
        if (path_subfolderid(in_use->folder, part, &folder) == 0)
            each_folder_in(folder, [](const std::string& name, t_pathid inner) { replace_folder(name, inner); });
    if (path_subfolderid(in_use->folder, "extras", &folder) == 0)
        replace_folder("extras", folder, false);
    if (path_subfolderid(in_use->folder, "interfaces", &translated_interfaces) == 0)
        for (auto& entry : entries_of_folder(translated_interfaces))
            if (!entry.is_folder)
                translated_interface_files.insert(name_key(entry.name));
}

void translation_choose(t_symbol* name)
{
    if (name == sym::empty || names(name, sym::en))
        name = gensym(english);
    else if (!find(name))
        return error("%s: no such translation", name->name);
    if (std::exchange(chosen, name) != name)
        write_choice();
}

int32_t translation_getinterfacepath(const char* file_name, t_pathid* folder)
{
    if (!translated_interface_files.contains(name_key(file_name)))
        return path_sysnameinpath("interfaces", folder);
    *folder = translated_interfaces;
    return 0;
}

void translation_definepreferences()
{
    preferences_define(
        "translation", "symbol", "Language", "enum", "Language", 0, get_choice, set_choice, PREFERENCE_KEPT_ELSEWHERE);
    std::string choices = std::string("\"") + english + '"';
    for (auto& language : installed)
        choices += " \"" + shown_name(language.code) + '"';
    auto* marks = installed.empty() ? "invisible" : "basic";      // without a translation there is nothing to choose
    class_attr_describe(object_class(sym::kiv->thing), "translation", { .choices = choices.c_str(), .marks = marks });
}

SystemLanguage translation_getpreferredlanguage()
{
    const char* locale = "";
    for (auto* variable : { "LC_ALL", "LC_MESSAGES", "LANG" })      // the first that is set counts
        if (const char* value = std::getenv(variable); value && *value) {
            locale = value;
            break;
        }
    SystemLanguage language { "en", nullptr };
    if (std::isalpha(static_cast<unsigned char>(locale[0])) && std::isalpha(static_cast<unsigned char>(locale[1]))
        && !std::isalpha(static_cast<unsigned char>(locale[2])))
        std::copy_n(locale, 2, language.code);
    language.name = native_name(language.code);
    return language;
}

int32_t translation_version(t_pathid folder, std::optional<int32_t> given)
{
    constexpr const char* file_name = "versioninfo.json";
    int32_t version = given.value_or(0);
    t_dictionary* file = nullptr;
    if (given) {
        file = dictionary_new();
        dictionary_appendlong(file, sym::version, version);
        if (dictionary_write(file, file_name, folder) != 0)
            error("%s: could not be saved", file_name);
    } else if (path_fileexists(file_name, folder) && dictionary_read(file_name, folder, &file) == 0) {
        dictionary_getlong(file, sym::version, &version);
    }
    object_free(file);
    return version;
}
