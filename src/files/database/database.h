// The database of all files in the search path and of what is said about them: roles, tags, and the text of
// documentation. It is kept through an object of the outside class "sqlite", and everything works without one. Text
// from outside goes into a query as a value, or through db_query's "%s".
#pragma once

#include <kiv/object.h>

#include <initializer_list>
#include <string>
#include <vector>

// Opens a database into the slot, freeing the old one; the file may be null. -1 without the class, or when opening fails.
int32_t db_open(t_symbol* database, const char* file_name, t_object** slot);

// Inside the quotes that surround a "%s", the text's own quotes are doubled, so it can't end them. Besides there are
// %d, %ld, %f and %%.
int32_t db_query(t_object* database, t_object** result, const char* format, ...) KIV_FORMAT(3, 4);
int32_t db_execute(t_object* database, const char* query, std::initializer_list<t_atom> values = {}, t_object** result = nullptr);
int32_t db_result_numrecords(t_object* result);

using DatabaseRows = std::vector<std::vector<std::string>>;

// Appends the rows of a query; without a database there are none. Answers as db_execute does.
int32_t db_readrows(t_object* database, DatabaseRows& rows, const char* query, std::initializer_list<t_atom> values = {});

// A text as a value for a query; it need not become a symbol.
class QueryText {
public:
    explicit QueryText(const std::string& text);
    ~QueryText() { object_free(m_string); }
    QueryText(const QueryText&) = delete;
    QueryText& operator=(const QueryText&) = delete;
    operator t_atom() const { return { ATOM_OBJECT, { .o = m_string } }; }

private:
    t_object* m_string;
};

inline bool is_database_enabled = false;      // nothing is opened or recorded until this is set

void pathcache_new();
void pathcache_update();                                                           // updates the database on a thread of its own
void pathcache_wait();                                                             // waits for that update
void pathcache_markoutdated();                                                     // the next read updates it first
void pathcache_forgetfolder(const std::string& folder, bool with_subfolders);      // the folder has left the search path

// Reads from the complete database: it waits for the update, makes a damaged database anew, and works with one in memory when
// the file can't be written. False when there is no database or the query fails. Main thread only.
bool pathcache_read(DatabaseRows& rows, const char* query, std::initializer_list<t_atom> values = {});

// The messages of the kiv object whose names begin with "db.".
void pathcache_filter(int32_t argc, const t_atom* argv);
void pathcache_flushorphans();
void pathcache_reset();
void pathcache_addinternal(int32_t argc, const t_atom* argv);
void pathcache_addvirtual(int32_t argc, const t_atom* argv);
void pathcache_incrementusage(t_symbol* name);
void pathcache_addobjectmetadata(int32_t argc, const t_atom* argv);
void pathcache_addmetadata(int32_t argc, const t_atom* argv);
void pathcache_updatemetadata(int32_t object_id);
void pathcache_exportmetadata(int32_t argc, const t_atom* argv);
void pathcache_importmetadata(int32_t argc, const t_atom* argv);
void pathcache_setlog(int32_t argc, const t_atom* argv);
void pathcache_dumptables(int32_t argc, const t_atom* argv);
int32_t pathcache_dbsearch(void* unused, void* unused_too, int32_t argc, const t_atom* argv);
void pathcache_dump();
