#include "files/formats/collective.h"

#include <kiv/binbuf.h>
#include <kiv/post.h>

#include <algorithm>
#include <mutex>
#include <unordered_set>
#include <utility>

#include "core/atoms/known_symbols.h"
#include "core/messages/to_patcher.h"
#include "core/plugins/classic.h"
#include "core/plugins/plugin.h"
#include "core/text/binbuf.h"
#include "files/formats/file_types.h"
#include "files/formats/plugin_properties.h"
#include "files/hooks.h"
#include "files/io/bytes.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/paths/places.h"
#include "system/os/sysfile.h"

namespace {

constexpr uint32_t directory_type = kiv::file_type("dire");
constexpr t_pathid first_path = 10, last_path = 32766;
constexpr int64_t chunk_head_size = 8;

// Guards the list of open collectives, since files are looked for on any thread. A collective's contents never change.
std::mutex open_lock;
std::vector<t_collective*> open_ones;
t_pathid next_path = first_path;
thread_local t_collective* loading = nullptr;

// Chunks of one collective, read from the file.
class Chunks {
public:
    explicit Chunks(t_sysfile* f)
        : m_file(f)
    {
        if (sysfile_geteof64(f, &m_size) != 0)
            m_size = 0;
    }

    // Reads a chunk's type and length; false when the chunk does not end before `limit`.
    bool head(int64_t offset, int64_t limit, uint32_t& type, uint32_t& length) const
    {
        std::string bytes;
        if (!read(offset, chunk_head_size, bytes))
            return false;
        ByteReader reader(bytes);
        type = reader.big32();
        length = reader.big32();
        return offset + chunk_head_size + length <= limit;
    }

    bool read(int64_t offset, uint32_t length, std::string& bytes) const
    {
        if (offset < 0 || offset + length > m_size || sysfile_setabspos64(m_file, offset) != 0)
            return false;
        bytes.resize(length);
        return sysfile_read(m_file, &length, bytes.data()) == 0 && length == bytes.size();
    }

    int64_t size() const { return m_size; }

private:
    t_sysfile* m_file;
    int64_t m_size;
};

bool read_entry(ByteReader& entries, const Chunks& chunks, int64_t directory, CollectiveFile& file)
{
    uint32_t offset = entries.big32(), length = 0;
    file.part = entries.big16();
    file.name = entries.text(entries.big16());
    file.key = name_key(file.name);
    if (!entries.is_good() || file.part > TOP_PATCHER || !is_own_name(file.name) || offset < chunk_head_size
        || !chunks.head(offset, directory, file.type, length))
        return false;
    file.offset = uint32_t(offset + chunk_head_size);
    file.size = length;
    return true;
}

t_collective* collective_of(t_pathid path)
{
    std::lock_guard guard(open_lock);
    auto found = std::find_if(open_ones.begin(), open_ones.end(), [=](auto* x) { return x->path == path; });
    return found == open_ones.end() ? nullptr : *found;
}

bool find_in(const t_collective* x, std::string_view name, Types types, FoundFile& found)
{
    auto* file = x->find(name, types);
    if (!file)
        return false;
    found = { x->path, file->name, file->type };
    return true;
}

}

std::vector<CollectiveFile> read_collective(t_sysfile* f)
{
    Chunks chunks(f);
    uint32_t type, length;
    std::string bytes;
    if (!chunks.head(0, chunks.size(), type, length) || type != collective_type || length != 4
        || !chunks.read(chunk_head_size, 4, bytes))
        return {};
    int64_t directory = ByteReader(bytes).big32();
    if (!chunks.head(directory, chunks.size(), type, length) || type != directory_type
        || !chunks.read(directory + chunk_head_size, length, bytes))
        return {};

    std::vector<CollectiveFile> files;
    std::unordered_set<std::string> keys;
    for (ByteReader entries(bytes); entries.left() > 0;) {
        CollectiveFile file;
        if (!read_entry(entries, chunks, directory, file) || !keys.insert(file.key).second)
            return {};
        files.push_back(std::move(file));
    }
    return files;
}

void t_collective::closed()
{
    if (loading == this)
        loading = nullptr;
    std::lock_guard guard(open_lock);
    std::erase(open_ones, this);
}

// Finds a file by the name itself, or by the name with a suffix of the types, in their order.
const CollectiveFile* t_collective::find(std::string_view name, Types types) const
{
    auto with_key = [&](const std::string& key) -> const CollectiveFile* {
        auto found = std::find_if(files.begin(), files.end(), [&](auto& f) { return f.key == key; });
        bool fits = found != files.end() && typelist_contains(int32_t(types.size()), types.data(), found->type);
        return fits ? &*found : nullptr;
    };
    auto key = name_key(name);
    if (auto* file = with_key(key))
        return file;
    for (uint32_t type : types)
        for (auto* format : formats_of_type(type))
            if (!(format->flags & FORMAT_HIDDEN))
                if (auto* file = with_key(key + format->suffix->name))
                    return file;
    return nullptr;
}

void xpcoll_init()
{
    if (kiv::class_of<t_collective>)
        return;
    kiv::Class<t_collective>("xpcoll", sym::nobox);
    constexpr int16_t beginning[] = { 'k', 'v', '@', 'c' };
    fileformat_installsniffer(collective_type, nullptr, beginning);
}

t_collective* xpcoll_open(const char* name, t_pathid path, uint32_t, bool loads, int32_t argc, const t_atom* argv)
{
    t_sysfile* f;
    auto full_name = existing_name_in(path, name);
    if (next_path > last_path || full_name.empty() || sysfile_open(full_name, 1, &f) != 0)
        return nullptr;
    auto files = read_collective(f);
    sysfile_close(f);
    if (files.empty()) {
        error("%s: not a collective, or a damaged one", name);
        return nullptr;
    }
    auto* x = kiv::make<t_collective>();
    x->full_name = full_name;
    x->path = next_path++;
    x->files = std::move(files);
    {
        std::lock_guard guard(open_lock);
        open_ones.push_back(x);
    }
    if (traces_collectives)
        for (auto& file : x->files)
            post("%s: %s, %u bytes at %u", name, file.name.c_str(), file.size, file.offset);
    if (loads)
        xpcoll_load(x, argc, argv);
    return x;
}

CollectiveLoading::CollectiveLoading(t_collective* x)
    : m_outer(std::exchange(loading, x))
{
}

CollectiveLoading::~CollectiveLoading() { loading = m_outer; }

int32_t xpcoll_load(t_collective* x, int32_t argc, const t_atom* argv)
{
    CollectiveLoading is_loading(x);
    int32_t result = 0;
    t_pathid path = x->path;
    auto files = x->files;      // what is loaded may close the collective
    for (int32_t part : { LIBRARY, STARTUP_TEXT, TOP_PATCHER }) {
        for (auto& file : files) {
            if (file.part != part)
                continue;
            if (part == LIBRARY) {
                auto plain_name = file.name.substr(0, file.name.size() - suffix_of(file.name).size());
                t_symbol* class_name = gensym(plain_name.c_str());
                result = xpcoll_loadexternal(path, file.name.c_str(), class_name) != 0 ? -1 : result;
            } else if (part == STARTUP_TEXT) {
                auto* text = binbuf_new();
                if (binbuf_read(text, file.name.c_str(), path, 0) == 0)
                    binbuf_eval(text, 0, nullptr, nullptr);
                object_free(text);
            } else if (auto* patcher = file_hooks.load_file(file.name.c_str(), path, file.type, argc, argv)) {
                to_patcher::frontcoll(patcher, is_standalone && file_hooks.keeps_top_patchers_open);
            }
        }
    }
    return result;
}

int32_t xpcoll_loadexternal(t_pathid path, const char* file_name, t_symbol* class_name)
{
    t_pathid folder;
    char name[name_size];
    if (path_copytotempfile(path, file_name, &folder, name) != 0
        || !load_plugin(full_name_in(folder, name).c_str(), class_name, path))
        return -1;
    external_checkversion(path, file_name, class_name->name, true);
    return 0;
}

int32_t xpcoll_locatefileincontext(const char* name, t_pathid* path, uint32_t* type, const uint32_t* types, int32_t count)
{
    FoundFile found;
    if (!loading || !find_in(loading, name, types_of(types, count), found))
        return -1;
    *path = found.path;
    *type = found.type;
    return 0;
}

bool collectives_find(std::string_view name, Types types, FoundFile& found)
{
    if (loading && find_in(loading, name, types, found))
        return true;
    std::lock_guard guard(open_lock);
    return std::any_of(open_ones.begin(), open_ones.end(), [&](auto* x) { return find_in(x, name, types, found); });
}

bool collective_find(t_pathid path, std::string_view name, Types types, FoundFile& found)
{
    auto* x = collective_of(path);
    return x && find_in(x, name, types, found);
}

t_pathid collective_folder(t_pathid path)
{
    FilePlace place;
    auto* x = collective_of(path);
    return x && place_of(x->full_name, place) ? place.path : t_pathid(0);
}

std::string collective_unpacked(t_pathid path)
{
    static std::mutex lock;
    std::lock_guard guard(lock);
    auto* x = collective_of(path);
    if (!x || !x->unpacked.empty())
        return x ? x->unpacked : "";
    FilePlace place;
    auto folder = make_private_folder("collective");
    if (folder.empty() || !place_of(folder, place))
        return "";
    for (auto& file : x->files)
        if (file.part == PLAIN_FILE && file.type != plugin_type
            && path_copyfile(path, file.name.c_str(), place.path, file.name.c_str()) != 0)
            error("%s: can't copy %s to the disk", x->full_name.c_str(), file.name.c_str());
    return x->unpacked = folder;
}

uint32_t collective_typeof(t_pathid path, const char* name)
{
    auto* x = collective_of(path);
    auto* file = x ? x->find(name) : nullptr;
    return file ? file->type : 0;
}

int32_t collective_opensysfile(t_pathid path, const char* name, t_sysfile** file)
{
    auto* x = collective_of(path);
    auto* entry = x ? x->find(name) : nullptr;
    if (!entry)
        return -1;
    if (int32_t result = sysfile_open(x->full_name, 1, file); result != 0)
        return result;
    return sysfile_setwindow(*file, entry->offset, entry->size);
}
