#include "files/database/database.h"

#include <kiv/filedialog.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/util.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/string.h"
#include "core/containers/dictionary.h"
#include "files/database/records.h"
#include "files/markup/json.h"
#include "files/paths/names.h"
#include "files/paths/path_table.h"
#include "files/search/search_path.h"
#include "system/os/sysfile.h"
#include "system/threads/threads.h"

namespace {

constexpr const char* metadata_file = "exported-metadata.json";
constexpr const char* tables[] = { "docs", "environment", "files", "metadata", "objects", "paths", "roles", "types" };

// Column names are unique where queries join their tables. The pages of a database of another version are read again.
constexpr const char* schema = R"(
    BEGIN;
    CREATE TABLE IF NOT EXISTS files (file_id INTEGER PRIMARY KEY, filename TEXT, folder TEXT, moddate TEXT,
        UNIQUE (filename, folder));
    CREATE TABLE IF NOT EXISTS roles (role_id INTEGER PRIMARY KEY, rolename TEXT UNIQUE);
    CREATE TABLE IF NOT EXISTS objects (object_id INTEGER PRIMARY KEY, file_id_ext INTEGER, role_id_ext INTEGER,
        name TEXT, flags INTEGER DEFAULT 0, validity INTEGER DEFAULT 1, typed INTEGER DEFAULT 0, tags TEXT,
        description TEXT,
        UNIQUE (name, file_id_ext, role_id_ext));
    CREATE TABLE IF NOT EXISTS metadata (metadata_id INTEGER PRIMARY KEY, object_id_ext INTEGER, class TEXT, data TEXT);
    DROP TABLE IF EXISTS docs;
    CREATE TABLE docs (object_id_ext INTEGER PRIMARY KEY, doc_content TEXT, title TEXT);
    UPDATE files SET moddate = '';
    CREATE TABLE IF NOT EXISTS environment (key TEXT, value TEXT);
    CREATE TABLE IF NOT EXISTS paths (path_id INTEGER PRIMARY KEY, pathname TEXT);
    CREATE TABLE IF NOT EXISTS types (type_id INTEGER PRIMARY KEY, typename TEXT);
    INSERT OR IGNORE INTO roles (rolename) VALUES ('vignette'), ('tutorial'), ('reffile'), ('helpfile'), ('patcher'),
        ('object');
    PRAGMA user_version = 2;
    COMMIT;
)";

t_object* database = nullptr;
std::thread& updater = *new std::thread;                            // never destroyed: it may still run at the very end
std::map<std::string, std::map<t_symbol*, t_symbol*>> filters;      // by folder and key

bool is_outdated = false;            // the search path or its files have changed since the last update began
bool has_update_failed = false;      // the updater writes it; read it only after pathcache_wait

bool means_damage(int32_t result)
{
    constexpr int32_t corrupt = 11, no_database = 26;      // SQLite's codes
    return result == corrupt || result == no_database;
}

int32_t make_anew()
{
    object_method(database, sym::erase);
    return db_execute(database, schema);
}

// The version number tells that the tables are there, so a usual start writes nothing.
int32_t make_missing_tables()
{
    DatabaseRows version;
    int32_t result = db_readrows(database, version, "PRAGMA user_version");
    if (result == 0 && version != DatabaseRows { { "2" } })
        result = db_execute(database, schema);
    return means_damage(result) ? make_anew() : result;
}

void move_into_memory()
{
    auto arguments = atoms_of(sym::at_filename, sym::database_in_memory);
    object_free(database);
    database = static_cast<t_object*>(object_new_typed(sym::nobox, sym::sqlite, 2, arguments.data()));
    db_execute(database, schema);
    pathcache_update();
    pathcache_wait();
}

std::string given_text(const t_atom& a)
{
    return atomisstring(&a) ? reinterpret_cast<t_string*>(a.o)->c_str() : atom_getsym(&a)->name;
}

DatabaseRows rows_of(const char* query)
{
    DatabaseRows rows;
    pathcache_wait();
    db_readrows(database, rows, query);
    return rows;
}

// Writes a file, but replaces only one with the same beginning: the name comes in a message, from any document.
int32_t write_over_its_like(const FilePlace& place, std::string_view text, std::string_view beginning)
{
    auto full_name = full_name_in(place.path, place.name);
    std::string old;
    read_file(full_name, old);
    return old.empty() || old.starts_with(beginning) ? write_file(full_name, text) : EEXIST;
}

int32_t write_over_its_like(const FilePlace& place, t_dictionary* d, const char* key)
{
    auto* writer = jsonwriter_new();
    int32_t result = jsonwriter_writedictionary(writer, d);
    if (result == 0)
        result = write_over_its_like(place, writer->text, std::string("{\r\n\t\"") + key + '"');
    object_free(writer);
    return result;
}

// The file that a message names, or the usual one among the preferences.
bool place_for(int32_t argc, const t_atom* argv, FilePlace& place)
{
    if (argc > 0)
        return place_of(with_slashes(given_text(*argv)), place);
    place.name = metadata_file;
    return preferences_getfolder(nullptr, 1, &place.path) == 0;
}

}

void pathcache_new()
{
    pathcache_wait();
    if (!is_database_enabled || db_open(sym::kiv5db, nullptr, &database) != 0)
        return;
    if (make_missing_tables() == 0)
        pathcache_update();
    else
        object_free(std::exchange(database, nullptr));
}

bool pathcache_read(DatabaseRows& rows, const char* query, std::initializer_list<t_atom> values)
{
    if (is_outdated)
        pathcache_update();
    pathcache_wait();
    if (is_database_enabled && (!database || has_update_failed))
        move_into_memory();
    int32_t result = db_readrows(database, rows, query, values);
    if (means_damage(result) && make_anew() == 0) {
        pathcache_update();
        pathcache_wait();
        result = db_readrows(database, rows, query, values);
    }
    return database && result == 0;
}

void pathcache_wait()
{
    if (updater.joinable())
        updater.join();
}

void pathcache_markoutdated() { is_outdated = true; }

void pathcache_update()
{
    if (!database)
        return;
    pathcache_wait();
    is_outdated = false;
    std::vector<std::string> folders;
    for (auto path : path_getsearchlist()->folders)
        folders.push_back(path_indexlookup(path)->name);
    static bool is_installed = false;
    if (!std::exchange(is_installed, true))
        quittask_install([](void*) { pathcache_wait(); }, nullptr);
    updater = start_thread([folders = std::move(folders)] {
        int32_t result = record_files(database, folders);
        if (means_damage(result) && make_anew() == 0)
            result = record_files(database, folders);
        has_update_failed = result != 0;
    });
}

void pathcache_filter(int32_t argc, const t_atom* argv)
{
    if (argc == 3)
        filters[with_slashes(given_text(argv[1]))][atom_getsym(&argv[2])] = atom_getsym(&argv[0]);
}

void pathcache_flushorphans()
{
    pathcache_wait();
    db_execute(database, R"(
        DELETE FROM metadata WHERE object_id_ext NOT IN (SELECT object_id FROM objects WHERE validity >= 1);
        DELETE FROM docs WHERE object_id_ext NOT IN (SELECT object_id FROM objects WHERE validity >= 1);
        DELETE FROM objects WHERE validity < 1;
        DELETE FROM files WHERE file_id NOT IN (SELECT file_id_ext FROM objects WHERE file_id_ext IS NOT NULL);
    )");
}

void pathcache_reset()
{
    pathcache_wait();
    for (auto* table : tables)
        db_execute(database, (std::string("DROP TABLE IF EXISTS ") + table).c_str());
    db_execute(database, schema);
    pathcache_update();
}

void pathcache_addinternal(int32_t argc, const t_atom* argv)
{
    if (!is_database_enabled || argc < 1)
        return;
    auto atoms = atoms_of(sym::internal, argv[0]);
    pathcache_addvirtual(2, atoms.data());
}

void pathcache_addvirtual(int32_t argc, const t_atom* argv)
{
    if (!is_database_enabled || argc < 2)
        return;
    db_execute(database, R"(
        INSERT OR IGNORE INTO files (filename, folder) VALUES (?1, '');
        INSERT OR REPLACE INTO objects (file_id_ext, role_id_ext, name, flags)
            SELECT file_id, role_id, ?2, 2 FROM files, roles
                WHERE filename = ?1 AND folder = '' AND rolename = 'object';
    )",
        { argv[0], argv[1] });
}

void pathcache_forgetfolder(const std::string& folder, bool with_subfolders)
{
    pathcache_wait();
    db_execute(database, R"(
        UPDATE objects SET validity = -1 WHERE file_id_ext IN
            (SELECT file_id FROM files WHERE folder = ?1 OR (?2 AND substr(folder, 1, length(?1) + 1) = ?1 || '/'))
    )",
        { QueryText(folder), as_atom(int32_t(with_subfolders)) });
}

void pathcache_incrementusage(t_symbol* name)
{
    if (is_database_enabled)
        db_execute(database, "UPDATE objects SET typed = typed + 1 WHERE name = ?", { as_atom(name) });
}

void pathcache_addobjectmetadata(int32_t argc, const t_atom* argv)
{
    if (argc != 3) {
        error("wrong number of args for addobjectmetadata");
        return;
    }
    auto atoms = atoms_of(sym::object, argv[0], argv[1], argv[2]);
    pathcache_addmetadata(4, atoms.data());
}

// The arguments: what is described, its name, and the class and text of the description.
void pathcache_addmetadata(int32_t argc, const t_atom* argv)
{
    pathcache_wait();      // the object may not be recorded yet
    if (argc >= 4)
        db_execute(database, R"(
            INSERT INTO metadata (object_id_ext, class, data) SELECT object_id, ?2, ?3 FROM objects WHERE name = ?1
        )",
            { argv[1], argv[2], argv[3] });
}

void pathcache_updatemetadata(int32_t object_id)
{
    db_execute(database, R"(
        UPDATE objects SET
            tags = (SELECT group_concat(data, ', ') FROM metadata WHERE object_id_ext = ?1 AND class = 'tag'),
            description = (SELECT data FROM metadata WHERE object_id_ext = ?1 AND class = 'description')
        WHERE object_id = ?1
    )",
        { as_atom(object_id) });
}

void pathcache_exportmetadata(int32_t argc, const t_atom* argv)
{
    FilePlace place;
    if (!place_for(argc, argv, place))
        return;
    std::vector<t_atom> entries;
    for (auto& row : rows_of("SELECT name, class, data FROM metadata JOIN objects ON object_id_ext = object_id "
                             "ORDER BY metadata_id")) {
        auto* entry = dictionary_new();
        dictionary_appendstring(entry, sym::name, row[0].c_str());
        dictionary_appendstring(entry, sym::class_, row[1].c_str());
        dictionary_appendstring(entry, sym::data, row[2].c_str());
        entries.push_back(as_atom(entry));
    }
    auto* d = dictionary_new();
    dictionary_appendatoms(d, sym::metadata, int32_t(entries.size()), entries.data());
    if (int32_t result = write_over_its_like(place, d, "metadata"); result != 0)
        error("error %d writing %s", result, place.name.c_str());
    object_free(d);
}

void pathcache_importmetadata(int32_t argc, const t_atom* argv)
{
    FilePlace place;
    t_dictionary* d = nullptr;
    if (!place_for(argc, argv, place) || dictionary_read(place.name.c_str(), place.path, &d) != 0)
        return;
    int32_t count = 0;
    t_atom* entries = nullptr;
    dictionary_getatoms(d, sym::metadata, &count, &entries);
    for (auto& entry : std::span(entries, size_t(count))) {
        if (!atomisdictionary(&entry))
            continue;
        auto* values = static_cast<t_dictionary*>(entry.o);
        t_atom atoms[3] {};
        if (dictionary_getatom(values, sym::name, &atoms[0]) == 0 && dictionary_getatom(values, sym::class_, &atoms[1]) == 0
            && dictionary_getatom(values, sym::data, &atoms[2]) == 0)
            pathcache_addobjectmetadata(3, atoms);
    }
    object_free(d);
}

void pathcache_setlog(int32_t argc, const t_atom* argv)
{
    if (database)
        object_attr_setlong(database, sym::log, argc > 0 ? atom_getlong(argv) : 1);
}

void pathcache_dumptables(int32_t argc, const t_atom* argv)
{
    auto beginning = argc > 0 ? std::string(tables[0]) + "\r\n" : std::string();      // the dialog asks the user
    char name[name_size] = "database.txt";
    t_pathid path = 0;
    uint32_t type = kiv::file_type("TEXT");
    int32_t result = argc > 0 ? path_frompotentialpathname(given_text(*argv).c_str(), &path, name)
                              : saveasdialog_extended(name, &path, &type, &type, 1);
    if (result != 0 && argc < 1)
        return;      // cancelled
    std::string text;
    for (auto* table : tables) {
        text.append(table).append("\r\n");
        for (auto& row : rows_of((std::string("SELECT * FROM ") + table).c_str())) {
            for (auto& column : row)
                text.append("\t").append(column);
            text += "\r\n";
        }
    }
    if (result != 0 || write_over_its_like({ path, name }, text, beginning) != 0)
        error("kiv cannot create file for database dump");
}

void pathcache_dump()
{
    for (auto& row : rows_of("SELECT name, rolename, filename FROM objects JOIN roles ON role_id_ext = role_id "
                             "LEFT JOIN files ON file_id_ext = file_id ORDER BY name"))
        post("%s (%s): %s", row[0].c_str(), row[1].c_str(), row[2].c_str());
}

// ---- searching the documentation ----------------------------------------------------------------------------------
namespace {

std::string query_without_quotes(std::string query)
{
    constexpr size_t longest = 4095;
    bool is_quoted = query.size() > 1 && query.front() == query.back() && (query[0] == '\'' || query[0] == '"');
    return (is_quoted ? query.substr(1, query.size() - 2) : query).substr(0, longest);
}

// The results of a search as a dictionary; null when the query fails.
t_dictionary* search_results(const std::string& query)
{
    QueryText wanted(query);
    auto* results = dictionary_new();
    bool is_read = true;
    for (auto* role : { "reffile", "tutorial", "vignette", "helpfile" }) {
        DatabaseRows rows;
        is_read = is_read
            && pathcache_read(rows, R"(
                 SELECT DISTINCT name, filename, doc_content, title FROM docs JOIN objects ON docs.object_id_ext = object_id
                 JOIN files ON file_id_ext = file_id JOIN roles ON role_id_ext = role_id
                 WHERE rolename = ?2 AND validity = 1
                     AND (instr(lower(doc_content), lower(?1)) OR instr(lower(name), lower(?1)) OR instr(lower(title), lower(?1)))
                 ORDER BY name)",
                { wanted, as_atom(gensym(role)) });
        std::vector<t_atom> entries;
        for (auto& row : rows) {
            auto* entry = dictionary_new();
            dictionary_appendstring(entry, sym::name, row[0].c_str());
            dictionary_appendstring(entry, sym::filename, row[1].c_str());
            dictionary_appendstring(entry, sym::text, std::strcmp(role, "helpfile") == 0 ? "" : row[2].c_str());
            dictionary_appendstring(entry, sym::title, row[3].c_str());
            entries.push_back(as_atom(entry));
        }
        if (!entries.empty())
            dictionary_appendatoms(results, gensym(role), int32_t(entries.size()), entries.data());
    }
    if (is_read || !database)
        return results;
    object_free(results);
    return nullptr;
}

}

int32_t pathcache_dbsearch(void*, void*, int32_t argc, const t_atom* argv)
{
    if (argc != 2)
        return 0;
    FilePlace place;
    if (!place_of(with_slashes(given_text(argv[0])), place) || place.name.empty()) {
        error("error with db.search getting a proper path/name combination");
        return 0;
    }
    auto* results = search_results(query_without_quotes(given_text(argv[1])));
    if (!results) {
        error("error with db.search query");
        return 0;
    }
    auto* d = dictionary_new();
    dictionary_appenddictionary(d, sym::results, results);
    if (int32_t result = write_over_its_like(place, d, "results"); result != 0)
        error("error with db.search: %s - error %d creating temp file", place.name.c_str(), result);
    object_free(d);
    return 0;
}
