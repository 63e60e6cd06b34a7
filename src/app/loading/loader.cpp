#include "app/loading/loader.h"

#include <kiv/box.h>
#include <kiv/classic.h>
#include <kiv/console.h>
#include <kiv/fileformat.h>
#include <kiv/post.h>
#include <kiv/translation.h>
#include <kiv/util.h>
#include <kiv/window.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/base/memory.h"
#include "core/base/thread_state.h"
#include "core/classes/class.h"
#include "core/messages/dispatch.h"
#include "core/object/object_range.h"
#include "core/text/atom_text.h"
#include "core/text/binbuf.h"
#include "core/text/evaluate.h"
#include "files/formats/binary_atoms.h"
#include "files/formats/collective.h"
#include "files/formats/file_formats.h"
#include "files/formats/file_types.h"
#include "files/hooks.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/object_names.h"
#include "graphics/drawing/display.h"
#include "objects/control/opened.h"
#include "patcher/document/contents.h"
#include "patcher/document/old_format.h"
#include "patcher/hooks.h"
#include "patcher/model/edit.h"
#include "patcher/model/patcher.h"
#include "patcher/model/to_document.h"
#include "system/events/later.h"

namespace {

using kiv::file_type;

constexpr Types all_documents = openable_types;
constexpr Types loadable_documents = all_documents.first(6);
constexpr Types plain_documents = all_documents.first(4);

struct File {
    const char* name;
    t_pathid path;
    uint32_t type;
    t_pathid default_folder = 0;      // until it was opened, and again when it has only been shown
};

using TenAtoms = std::array<t_atom, 10>;

TenAtoms unreplaced_arguments()
{
    TenAtoms atoms;
    crosshatch(atoms.data());
    return atoms;
}

// The files that are being loaded, the innermost last. A folder may hold a link to itself, so each has its real name.
std::vector<std::string> files_in_progress;

struct FileInProgress {
    explicit FileInProgress(const std::string& full_name) { files_in_progress.push_back(full_name); }
    ~FileInProgress() { files_in_progress.pop_back(); }
};

// The format of a file: how it is read, and what its patcher notes about it.
enum Format { CURRENT = 0, MESSAGES = 0, BINARY_MESSAGES = 1, BINARY_PATCHER = 2 };

bool holds_dictionary(const File& file)
{
    constexpr uint32_t current[] = { file_type("JSON") };
    return file.type == file_type("JSON")
        || (file.type == file_type("TEXT") && type_of_suffix(suffix_of(file.name), current) != 0);
}

// Evaluating a text gives the answer to its last message, which may be any number and no object.
t_object* as_object(t_word answer, OldPatcherText& text)
{
    if (auto* made = text.finish())
        return made;
    auto* x = reinterpret_cast<void*>(answer);
    return is_object(x) ? static_cast<t_object*>(x) : nullptr;
}

bool read_old_text(t_binbuf* text, const File& file, bool is_binary)
{
    OldPatcherRules rules;
    return binbuf_read(text, file.name, file.path, is_binary) == 0;
}

void show_documentation(const File& file)
{
    char full_name[name_size];
    if (path_topotentialname(file.path, file.name, full_name, 0) != 0)
        return;
    t_atom name = as_atom(gensym(full_name));
    typedmess(sym::kiv->thing, sym::showdoc, 1, &name);
}

// A note may begin like messages do: "kiv startup ideas". But whoever is named first knows the first message.
bool holds_messages(const t_binbuf* text)
{
    auto& atoms = text->atoms;
    return binbuf_firstsym_issystem(text) && atoms.size() > 1 && atoms[1].type == ATOM_SYMBOL
        && find_entry(atoms[0].s->thing, atoms[1].s, true);
}

int32_t errors_of_others = 0;      // also those that were posted while texts ran, which had been opened by then
int32_t windows_of_others = 0;

// Nobody writes hundreds of megabytes of messages, but an archive of a few bytes can hold them.
bool is_too_large(const File& file)
{
    constexpr int64_t largest = int64_t(1) << 28;
    t_sysfile* f;
    int64_t size = 0;
    if (path_opensysfile(file.name, file.path, &f, 1) == 0) {
        sysfile_geteof64(f, &size);
        sysfile_close(f);
    }
    return size > largest;
}

t_object* run_messages(const File& file, std::span<const t_atom> arguments, bool shows_text, Format& format)
{
    if (is_too_large(file)) {
        path_setdefault(file.default_folder);
        error("%s: can't open, it is too large", file.name);
        return nullptr;
    }
    bool is_binary = file.type == old_patcher_type;
    OldPatcherText reading(file.path);
    if (int32_t is_newer = 1; is_binary) {
        if (bf_checkfile(file.path, file.name, &is_newer) != 0)
            return nullptr;
        if (!is_newer) {
            format = BINARY_PATCHER;
            return as_object(bf_readfile(file.path, file.name, int32_t(arguments.size()), arguments.data()), reading);
        }
        format = BINARY_MESSAGES;
    }
    bool is_documentation = !is_binary && suffix_of(file.name).starts_with(".xml");
    if (is_documentation)
        show_documentation(file);
    auto* text = binbuf_new();
    t_object* made = nullptr;
    bool is_read = read_old_text(text, file, is_binary);
    if (is_read && !is_documentation && holds_messages(text)) {
        g_kiv_memislow = 0;
        int32_t errors = this_thread.errors;
        made = as_object(binbuf_eval_unlesstable(text, int32_t(arguments.size()), arguments.data()), reading);
        errors_of_others += this_thread.errors - errors;
    } else {
        path_setdefault(file.default_folder);
        if (is_read && shows_text && is_binary)
            loader_hooks.edit_messages(text, file.name);
        else if (is_read && shows_text && !is_documentation)
            loader_hooks.edit_text(file.name, file.path);
    }
    object_free(text);
    return made;
}

t_object* refuse_when_memory_is_low(t_object* made, const File& file)
{
    if (!made || !g_kiv_memislow)
        return made;
    object_free(made);
    if (g_kiv_memislow == 1)
        error("%s: can't load, out of memory", file.name);
    return nullptr;
}

t_jpatcher* shown_patcher_of(const char* name, t_pathid path)
{
    auto* file_name = gensym(name);
    auto found = std::find_if(
        shown_patchers.begin(), shown_patchers.end(), [=](auto* p) { return p->filename == file_name && p->vol == path; });
    return found == shown_patchers.end() ? nullptr : *found;
}

// A document has no patcher around it, whatever is being edited meanwhile.
t_object* load(const File& file, std::span<const t_atom> arguments, bool shows_text = false, t_object* around = nullptr)
{
    if (std::find(plain_documents.begin(), plain_documents.end(), file.type) == plain_documents.end())
        return nullptr;
    auto full_name =
        is_collective(file.path) ? std::to_string(file.path) + ' ' + file.name : real_name(full_name_in(file.path, file.name));
    if (std::find(files_in_progress.begin(), files_in_progress.end(), full_name) != files_in_progress.end()) {
        error("patcher attempting to load itself: %s", file.name);
        error("perhaps you have mistakenly named a patcher file the same name as an object it contains. this is not permitted.");
        return nullptr;
    }
    Binding patcher(sym::hash_P, around), box(sym::hash_B, sym::hash_B->thing);
    Loading loading;
    FileInProgress guard(full_name);
    Format format = CURRENT;
    std::optional<CopyingBoxes> again;      // the document is open, and what it has stored since stays
    if (!around && shown_patcher_of(file.name, file.path))
        again.emplace(CopyingBoxes::ANOTHER_PATCHER);
    auto* made = holds_dictionary(file) ? jpatcher_load(file.name, file.path, int32_t(arguments.size()), arguments.data())
                                        : run_messages(file, arguments, shows_text, format);
    again.reset();
    made = refuse_when_memory_is_low(made, file);
    if (!around && is_patcher(made) && strcmp_nocase(std::string(suffix_of(file.name)).c_str(), ".kivhelp") == 0)
        object_attr_setchar(made, sym::ishelpfile, 1);
    to_document::filename(made, file.name, file.path, format);
    loading.has_made(made);
    return made;
}

// What is opened runs only if its name may be a program's. The patchers in boxes were chosen by whoever typed their names.
t_object* open_document(const File& file, std::span<const t_atom> arguments, bool shows_text)
{
    if (may_be_program(file.name, file.type))
        return load(file, arguments, shows_text);
    path_setdefault(file.default_folder);
    if (shows_text && (file.type == file_type("JSON") || file.type == file_type("TEXT")))
        loader_hooks.edit_text(file.name, file.path);
    return nullptr;
}

void show(t_object* x)
{
    if (x && zgetfn(x, sym::vis))
        object_method(x, sym::vis);
}

// A file's name in a buffer of its own, since the search completes and corrects it there.
struct SearchedFile {
    SearchedFile(const char* wanted, Types types, const File& known = {})
        : path(known.path)
        , type(known.type)
    {
        put_name(name, wanted);
        is_found = known.type != 0 || kiv::locate_file(name, &path, &type, types) == 0;
    }
    char name[name_size];
    t_pathid path;
    uint32_t type;
    bool is_found;
};

}

// ---- arguments ------------------------------------------------------------------------------------------------------

void argpad(int32_t argc, const t_atom* argv, int32_t* padded_argc, t_atom* padded) noexcept
{
    auto atoms = argpad(atoms_given(argc, argv));
    std::copy(atoms.begin(), atoms.end(), padded);
    *padded_argc = int32_t(atoms.size());
}

t_atom* crosshatch(t_atom* atoms) noexcept
{
    for (char digit = '0'; digit <= '9'; ++digit) {
        char text[] = { '#', digit, 0 };
        *atoms++ = as_atom(gensym(text));
    }
    return atoms;
}

// ---- documents ------------------------------------------------------------------------------------------------------

t_object* fileload_extended(
    const char* name, t_pathid path, uint32_t type, int32_t argc, const t_atom* argv, int32_t* flags) noexcept
{
    if (flags)
        *flags = 0;
    auto default_folder = path_getdefault();
    path_setdefault(path);
    t_fileinfo info { type, 0 };
    if (type == 0 && path_extendedfileinfo(name, path, &info, plain_documents.data(), int32_t(plain_documents.size()), 0) != 0)
        return nullptr;
    return open_document({ name, path, info.type, default_folder }, atoms_given(argc, argv), true);
}

t_object* fileload(const char* name, t_pathid path) noexcept { return fileload_type(name, path, 0); }

t_object* fileload_type(const char* name, t_pathid path, uint32_t type) noexcept
{
    auto arguments = unreplaced_arguments();
    return fileload_extended(name, path, type, int32_t(arguments.size()), arguments.data(), nullptr);
}

t_object* intload(const char* name, t_pathid path, t_word, int32_t argc, const t_atom* argv, int32_t shows_text) noexcept
{
    t_fileinfo info;
    auto types = loadable_documents;
    if (g_kiv_memislow || path_extendedfileinfo(name, path, &info, types.data(), int32_t(types.size()), 0) != 0)
        return nullptr;
    return open_document({ name, path, info.type }, argpad(atoms_given(argc, argv)), shows_text);
}

t_object* stringload(const char* name) noexcept
{
    SearchedFile file(name, loadable_documents);
    auto* made = file.is_found ? fileload_type(file.name, file.path, file.type) : nullptr;
    show(made);
    return made;
}

t_object* nameload(const char* name, int32_t argc, const t_atom* argv, int32_t show) noexcept
{
    return nameload_unique(name, argc, argv, show, 0);
}

t_object* nameload_unique(const char* name, int32_t argc, const t_atom* argv, int32_t show, int32_t reuse) noexcept
{
    SearchedFile file(name, all_documents);
    return file.is_found ? nameload_unique_internal(file.name, file.path, file.type, argc, argv, show, reuse) : nullptr;
}

t_object* nameload_unique_internal(
    const char* name, t_pathid path, uint32_t type, int32_t argc, const t_atom* argv, int32_t is_shown, int32_t reuse) noexcept
{
    if (auto* p = reuse ? shown_patcher_of(name, path) : nullptr) {
        if (is_shown)
            p->vis();
        return p;
    }
    if (type == collective_type) {
        xpcoll_open(name, path, type, true, argc, argv);
        return nullptr;
    }
    if (g_kiv_memislow || type == code_patcher_type)
        return nullptr;
    if (!may_be_program(name, type)) {      // a patcher may have been told to load what the user chose
        error("%s: the name isn't a patcher's", name);
        return nullptr;
    }
    auto* made = load({ name, path, type }, argpad(atoms_given(argc, argv)));
    if (is_shown && is_patcher(made))
        show(made);
    return made;
}

t_object* onecopy_fileload(const char* name, t_pathid path) noexcept
{
    t_object* made = shown_patcher_of(name, path);
    if (!made)
        made = fileload_type(name, path, 0);
    show(made);
    return made;
}

t_object* lowload_jpatcher_frombuffer(const char* text, int32_t length) noexcept
{
    Loading loading;
    auto* made = jpatcher_load_frombuffer(nullptr, 0, text, length, 0, nullptr);
    loading.has_made(made);
    return made;
}

t_object* lowload_jpatcher_frombuffer_withobexprototype(const char* text, int32_t length, void* prototype) noexcept
{
    Binding bound(sym::obex_prototype, static_cast<t_object*>(prototype));
    return lowload_jpatcher_frombuffer(text, length);
}

bool open_file_bytype(const char* name, t_pathid path)
{
    t_fileinfo info;
    std::vector types { plugin_type };
    types.insert(types.end(), all_documents.begin(), all_documents.end());
    if (path_extendedfileinfo(name, path, &info, types.data(), int32_t(types.size()), 0) != 0)
        return path_extendedfileinfo(name, path, &info, nullptr, 0, 0) == 0 && !(info.flags & FILEINFO_FOLDER)
            && opened_notifyfile(name, path, info.type);
    if (info.type == old_patcher_type && !may_be_program(name, info.type))      // data that happens to begin like an old patcher
        return opened_notifyfile(name, path, info.type);
    switch (info.type) {
    case collective_type: {
        path_setdefault(path);
        auto arguments = unreplaced_arguments();
        xpcoll_open(name, path, info.type, true, int32_t(arguments.size()), arguments.data());
        return true;
    }
    case plugin_type: {
        t_symbol* class_name;
        nametab_namefromfilename(name, &class_name);
        loader_loadexternal(name, path, class_name);
        return true;
    }
    case file_type("JSON"):
    case file_type("TEXT"):
    case old_patcher_type:
        if (auto* made = fileload_type(name, path, info.type))
            show(made);
        else
            opened_notifyfile(name, path, info.type);
        return true;
    case project_type: loader_hooks.open_project(name, path); return true;
    case project_archive_type: loader_hooks.open_project_archive(name, path); return true;
    default: return opened_notifyfile(name, path, info.type);
    }
}

// ---- what people ask for --------------------------------------------------------------------------------------------

static int32_t count_errors() { return this_thread.errors - errors_of_others; }
static int32_t count_windows() { return jwind_getcount() - windows_of_others; }

AwaitedDocument::AwaitedDocument()
    : m_errors(count_errors())
    , m_windows(count_windows())
{
    ++s_count;
}

AwaitedDocument::~AwaitedDocument()
{
    --s_count;
    if (count_errors() == m_errors || count_windows() > m_windows || !has_display())
        return;
    jkivwindow_showfromactivewindow();
    later<jkivwindow_showfromactivewindow>();      // in front of what is opened again
}

OthersAtWork::OthersAtWork()
    : m_errors(count_errors())
    , m_windows(count_windows())
    , m_awaited(std::exchange(AwaitedDocument::s_count, 0))
{
}

OthersAtWork::~OthersAtWork()
{
    errors_of_others += count_errors() - m_errors;
    windows_of_others += count_windows() - m_windows;
    AwaitedDocument::s_count += m_awaited;
}

void open_chosen_file(const char* name, t_pathid path)
{
    AwaitedDocument awaited;
    if (!open_file_bytype(name, path))
        error("%s: can't open this kind of document", *name ? name : std::string(last_component(full_name_in(path, ""))).c_str());
}

// ---- what boxes ask for ---------------------------------------------------------------------------------------------

static bool is_reference_page(const SearchedFile& file)
{
    t_symbol* kind = nullptr;
    return file.type == file_type("TEXT") && filekind_getname(file.name, file.path, &kind) == 0 && kind == sym::reffile;
}

// A class that goes by another name than the one asked for: by that of its plug-in's file, or by the same in other letters.
static t_object* make_by_other_name(t_class* c, t_symbol* asked, std::span<t_atom> arguments)
{
    return c && c->name != asked && !class_is_ui(c)
        ? static_cast<t_object*>(object_new_typed(sym::box, c->name, int32_t(arguments.size()), arguments.data()))
        : nullptr;
}

// The file that somebody has found already for the next object that is made by its name.
static File known_file {};

uint32_t loader_setpath(uint32_t type, t_pathid path) noexcept
{
    known_file = { nullptr, path, type };
    return type;
}

static t_object* load_abstraction(t_symbol* name, std::span<t_atom> arguments)
{
    auto known = std::exchange(known_file, File {});
    if (g_kiv_memislow)
        return nullptr;
    char file_name[name_size];
    if (nametab_filename(file_name, name) && maker_entry_of(gensym(file_name))) {      // another name for an older class
        void* made = newinstance(gensym(file_name), int32_t(arguments.size()), arguments.data());
        return is_object(made) ? static_cast<t_object*>(made) : nullptr;
    }
    SearchedFile file(file_name, patcher_types, known);
    if (!file.is_found || is_reference_page(file))
        return make_by_other_name(class_namespace_lookup_nocase(name, sym::box), name, arguments);
    if (file.type == plugin_type) {
        t_symbol* file_class;
        nametab_namefromfilename(file.name, &file_class);
        return make_by_other_name(file_class == name ? nullptr : class_findbyname(sym::box, file_class), name, arguments);
    }
    PatcherToCome coming(file.name, file.path);
    auto* made = load({ file.name, file.path, file.type }, ContentsToCome::arguments(arguments), false, sym::hash_P->thing);
    if (is_patcher(made))
        static_cast<t_jpatcher*>(made)->set_class();
    return made;
}

t_object* newobject_loadbyname(t_symbol* name, int32_t argc, t_atom* argv)
{
    Binding patcher(sym::hash_P, sym::hash_P->thing);
    if (g_kiv_memislow) {
        known_file = {};
        return nullptr;
    }
    if (auto* c = class_findbyname(sym::box, name)) {
        known_file = {};
        return class_is_ui(c) && !is_patcher(sym::hash_P->thing)
            ? nullptr
            : static_cast<t_object*>(object_new_typed(sym::box, name, argc, argv));
    }
    auto* made = load_abstraction(name, { argv, size_t(std::max(argc, 0)) });
    if (!made)
        object_error(sym::hash_B->thing, "%s: %s", name->name, gensym_tr("No such object")->name);
    return made;
}

// The class "table" is a plug-in.
static t_object* make_table(t_symbol*, int32_t argc, t_atom* argv) { return newobject_loadbyname(sym::table, argc, argv); }

void classic_classes_init()
{
    auto* maker = object_class(sym::hash_N->thing);
    class_addmethod(maker, reinterpret_cast<t_method>(newobject_loadbyname), "anything", ATOM_GIMME, 0);
    class_addmethod(maker, reinterpret_cast<t_method>(make_table), "vtable", ATOM_GIMME, 0);
    oldpatcher_init();
}

static t_object* load_named(const char* name, int32_t argc, const t_atom* argv, int32_t is_shown, int32_t reuses)
{
    SearchedFile file(name, all_documents);
    if (file.is_found)
        return nameload_unique_internal(file.name, file.path, file.type, argc, argv, is_shown, reuses);
    error("%s: can't find this patcher", name);
    return nullptr;
}

void loader_init()
{
    classic_classes_init();
    patcher_hooks.load_abstraction = load_abstraction;
    patcher_hooks.load_file = fileload;
    patcher_hooks.load_named = load_named;
    file_hooks.load_file = [](const char* name, t_pathid path, uint32_t type, int32_t argc, const t_atom* argv) {
        return load({ name, path, type }, atoms_given(argc, argv));
    };
}
