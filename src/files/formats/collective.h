// Collectives: a program and every file it needs, in one file. Its chunks are {four characters, 32-bit length n, n
// bytes}, all numbers with the highest byte first. The first chunk, "kv@c", holds the offset of the last, "dire"; that
// one has an entry for each file: {32-bit offset of its chunk, 16-bit part, 16-bit length of the name, the name}. A
// collective is refused as a whole unless every offset, length and name in it is sound. Nothing writes one.
#pragma once

#include <kiv/box.h>
#include <kiv/path.h>

#include <string>
#include <vector>

#include "files/search/file_index.h"

enum CollectivePart { PLAIN_FILE, LIBRARY, STARTUP_TEXT, TOP_PATCHER };

struct CollectiveFile {
    std::string name;
    std::string key;      // the name as it is looked up
    uint32_t type;
    int32_t part;
    uint32_t offset;
    uint32_t size;
};

// The directory of a collective; empty when the file is no collective, or a damaged one.
std::vector<CollectiveFile> read_collective(t_sysfile* f);

struct t_collective : kiv::Object {
    void closed();
    const CollectiveFile* find(std::string_view name, Types types = {}) const;

    std::string full_name;
    t_pathid path = 0;
    std::vector<CollectiveFile> files;
    std::string unpacked;      // the folder with copies of its plain files, once there is one
};

void xpcoll_init();

// Opens a collective; null when it can't be read. It is loaded at once, or later by xpcoll_load: its libraries, then its
// texts, then its patchers.
t_collective* xpcoll_open(const char* name, t_pathid path, uint32_t type, bool loads, int32_t argc, const t_atom* argv);
int32_t xpcoll_load(t_collective* x, int32_t argc, const t_atom* argv);
int32_t xpcoll_loadexternal(t_pathid path, const char* file_name, t_symbol* class_name);

// A scope in which this thread loads a collective; with null, none.
class CollectiveLoading {
public:
    explicit CollectiveLoading(t_collective* x);
    ~CollectiveLoading();
    CollectiveLoading(const CollectiveLoading&) = delete;
    CollectiveLoading& operator=(const CollectiveLoading&) = delete;

private:
    t_collective* m_outer;
};

// Looks for a file in the collective that this thread is loading.
int32_t xpcoll_locatefileincontext(const char* name, t_pathid* path, uint32_t* type, const uint32_t* types, int32_t count);

// Files in open collectives.
bool collectives_find(std::string_view name, Types types, FoundFile& found);
bool collective_find(t_pathid path, std::string_view name, Types types, FoundFile& found);      // in this one
t_pathid collective_folder(t_pathid path);                        // in which the collective itself lies
uint32_t collective_typeof(t_pathid path, const char* name);      // 0: there is none
std::string collective_unpacked(t_pathid path);      // for other programs: a web page needs its pictures; empty: impossible
int32_t collective_opensysfile(t_pathid path, const char* name, t_sysfile** file);

inline bool traces_collectives = false;
