// Patchers from current documents. While the outermost one loads, each file is read and parsed once, however many boxes ask
// for it.
#include <kiv/loader.h>
#include <kiv/post.h>

#include <limits>
#include <map>
#include <string_view>

#include "app/loading/loader.h"
#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/containers/dictionary.h"
#include "core/containers/to_dictionary.h"
#include "core/text/translation.h"
#include "files/markup/json.h"

namespace {

class ParsedFiles {
public:
    ParsedFiles()
        : m_is_first(!s_files)
    {
        if (m_is_first)
            s_files = &m_files;
    }
    ~ParsedFiles()
    {
        if (m_is_first)
            s_files = nullptr;
        for (auto& [file, contents] : m_files)
            object_free(contents);
    }
    bool is_first() const { return m_is_first; }
    ParsedFiles(const ParsedFiles&) = delete;
    ParsedFiles& operator=(const ParsedFiles&) = delete;

    static t_dictionary* find(const char* name, t_pathid path)
    {
        if (!s_files || !name)
            return nullptr;
        auto found = s_files->find({ path, name });
        return found == s_files->end() ? nullptr : found->second;
    }

    // Keeps the contents, or frees them when nobody will ask for them.
    static void take(const char* name, t_pathid path, t_dictionary* contents)
    {
        if (!s_files || !name || !s_files->emplace(std::pair(path, name), contents).second)
            object_free(contents);
    }

private:
    using Files = std::map<std::pair<t_pathid, std::string>, t_dictionary*>;
    Files m_files;
    bool m_is_first;
    static inline Files* s_files = nullptr;
};

const char* text_of(const char* name) { return name ? name : ""; }

// What was copied in a patcher and saved as a text lacks only the frame of a document, which is shown.
void complain_of_missing_patcher(const char* name, void* contents)
{
    error("patcher file %s missing patcher!", text_of(name));
    if (object_classname_compare(contents, sym::dictionary)
        && dictionary_hasentry(reinterpret_cast<t_dictionary*>(contents), sym::boxes))
        post("Copied text needs a frame: { \"patcher\" : { \"fileversion\" : 1, \"locked\" : 0, \"boxes\" : ... } }");
}

struct OpenFile {
    ~OpenFile()
    {
        if (file)
            sysfile_close(file);
    }
    t_sysfile* file = nullptr;
};

struct Text {
    ~Text() { sysmem_freehandle(handle); }
    t_handle handle = sysmem_newhandle(0);
};

}

t_object* jpatcher_load_fromdictionary_namespace(
    const char* name, t_pathid path, void* owner, int32_t argc, const t_atom* argv, t_symbol* name_space) noexcept
{
    t_dictionary* d = nullptr;
    if (to_dictionary::getdictionary(owner, sym::patcher, &d) != 0 || !d) {
        complain_of_missing_patcher(name, owner);
        return nullptr;
    }
    dictionary_deleteentry(d, sym::arguments);
    if (argc > 0) {
        AtomList arguments(argc, argv);
        dictionary_appendatoms(d, sym::arguments, arguments.size(), arguments.data());
    }
    if (name && path != 0) {
        dictionary_appendsym(d, sym::filename, gensym(name));
        dictionary_appendlong(d, sym::vol, path);
    }
    dictionary_appendsym(d, sym::classnamespace, name_space && name_space != sym::empty ? name_space : sym::box);
    t_atom contents = as_atom(static_cast<t_object*>(d));
    return static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 1, &contents));
}

t_object* jpatcher_load_fromdictionary(const char* name, t_pathid path, void* owner, int32_t argc, const t_atom* argv) noexcept
{
    return jpatcher_load_fromdictionary_namespace(name, path, owner, argc, argv, sym::box);
}

static t_object* parse(const char* name, const char* text, int32_t length)
{
    auto* reader = jsonreader_new();
    t_atom result = as_atom(0);
    if (jsonreader_parse(reader, text, length, &result) != 0) {
        char reason[2048] = "";
        jsonreader_errorstring(reader, text, reason);
        error(translated_format("error parsing patcher file %s"), text_of(name));
        error("%s", reason);
    } else if (result.type != ATOM_OBJECT) {
        error("patcher file %s missing patcher!", text_of(name));
    }
    object_free(reader);
    return result.type == ATOM_OBJECT ? result.o : nullptr;
}

t_object* jpatcher_load_frombuffer_namespace(const char* name, t_pathid path, const char* text, int32_t length, int32_t argc,
    const t_atom* argv, t_symbol* name_space) noexcept
{
    auto* contents = parse(name, text, length);
    if (!contents)
        return nullptr;
    if (!object_classname_compare(contents, sym::dictionary)) {
        error("patcher file %s missing patcher!", text_of(name));
        object_free(contents);
        return nullptr;
    }
    auto* made = jpatcher_load_fromdictionary_namespace(name, path, contents, argc, argv, name_space);
    ParsedFiles::take(name, path, reinterpret_cast<t_dictionary*>(contents));
    return made;
}

t_object* jpatcher_load_frombuffer(
    const char* name, t_pathid path, const char* text, int32_t length, int32_t argc, const t_atom* argv) noexcept
{
    if (text && length != 0)
        return jpatcher_load_frombuffer_namespace(name, path, text, length, argc, argv, sym::box);
    return static_cast<t_object*>(object_new_typed(sym::nobox, sym::jpatcher, 0, nullptr));
}

t_object* jpatcher_load_namespace(
    const char* name, t_pathid path, int32_t argc, const t_atom* argv, t_symbol* name_space) noexcept
{
    if (auto* contents = ParsedFiles::find(name, path))
        return jpatcher_load_fromdictionary_namespace(name, path, contents, argc, argv, name_space);
    ParsedFiles files;
    Text text;
    {
        OpenFile document;
        if (int32_t result = path_opensysfile(name, path, &document.file, 1); result != 0) {
            error(translated_format("can't load patcher: error %d opening %s"), result, name);
            return nullptr;
        }
        if (int64_t size = 0; sysfile_geteof64(document.file, &size) == 0 && size > std::numeric_limits<int32_t>::max()) {
            error("jpatcher_load_namespace: patcher [%s] is too big!", name);
            return nullptr;
        }
        sysfile_readtextfile(document.file, text.handle, 0, 0);
    }
    std::string_view document(text.handle->data, text.handle->length);
    if (document.find_first_not_of(std::string_view(" \t\r\n\0", 5)) == document.npos) {
        // It may be a new file, or all that a full disk has left of a song. Whoever waits for that must hear of it.
        if (files.is_first() && AwaitedDocument::is_any()) {
            error("%s is empty: it holds no patcher", name);
            return nullptr;
        }
        document = R"({"patcher": {}})";
    }
    return jpatcher_load_frombuffer_namespace(name, path, document.data(), int32_t(document.size()), argc, argv, name_space);
}

t_object* jpatcher_load(const char* name, t_pathid path, int32_t argc, const t_atom* argv) noexcept
{
    return jpatcher_load_namespace(name, path, argc, argv, sym::box);
}
