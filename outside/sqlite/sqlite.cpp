// The class "sqlite", which opens SQLite databases: "@db name" opens the one of that name in the user's preferences
// folder, "@filename file" any other. Text from outside belongs among the values of "execbound", never into the query.
#include <kiv/box.h>
#include <kiv/post.h>
#include <kiv/preferences.h>
#include <kiv/string.h>

#include <sqlite3.h>

#include <cstring>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

// The rows that a query has found, as text.
class Result : public kiv::Object {
public:
    static void set_up()
    {
        kiv::Class<Result>("sqliteresult", sym::nobox)
            .raw<&Result::numrecords>("numrecords")
            .raw<&Result::nextrecord>("nextrecord")
            .raw<&Result::valuebyindex>("valuebyindex");
    }

    void add(sqlite3_stmt* statement)
    {
        auto& row = m_rows.emplace_back();
        for (int i = 0; i < sqlite3_column_count(statement); ++i) {
            auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement, i));
            row.emplace_back(text ? text : "");
        }
    }

private:
    int32_t numrecords() { return int32_t(m_rows.size()); }

    // The columns of the next row, valid until the next call; null after the last row.
    const char** nextrecord()
    {
        if (m_next == m_rows.size())
            return nullptr;
        m_columns.clear();
        for (auto& text : m_rows[m_next++])
            m_columns.push_back(text.c_str());
        m_columns.push_back(nullptr);
        return m_columns.data();
    }

    const char* valuebyindex(int32_t row, int32_t column)
    {
        bool is_there = row >= 0 && size_t(row) < m_rows.size() && column >= 0 && size_t(column) < m_rows[size_t(row)].size();
        return is_there ? m_rows[size_t(row)][size_t(column)].c_str() : nullptr;
    }

    std::vector<std::vector<std::string>> m_rows;
    std::vector<const char*> m_columns;
    size_t m_next = 0;
};

class Database : public kiv::Object {
public:
    static Database* create(kiv::Atoms atoms);
    static void set_up()
    {
        kiv::Class<Database>("sqlite", sym::nobox)
            .raw<&Database::execute>("execstring")
            .raw<&Database::execute>("execstring_safe")
            .raw<&Database::execute_bound>("execbound")
            .raw<&Database::erase>("erase")
            .attribute<&Database::m_logs>("log");
    }

    explicit Database(sqlite3* database)
        : m_database(database)
    {
    }
    void closed() { sqlite3_close_v2(std::exchange(m_database, nullptr)); }

private:
    int32_t execute(const char* query, t_object** result) { return execute_bound(query, 0, nullptr, result); }
    int32_t execute_bound(const char* query, int32_t count, const t_atom* values, t_object** result);
    int32_t run(sqlite3_stmt* statement, Result* rows);
    int32_t erase();

    sqlite3* m_database;
    int32_t m_logs = 0;
};

const char* value_of(kiv::Atoms atoms, const char* name)
{
    for (size_t i = 0; i + 1 < atoms.size(); ++i)
        if (std::strcmp(atom_getsym(&atoms[i])->name, name) == 0 && atoms[i + 1].type == ATOM_SYMBOL)
            return atoms[i + 1].s->name;
    return nullptr;
}

std::optional<std::string> file_for(const char* database)
{
    t_pathid folder;
    char full_name[2048];
    if (!database || std::strchr(database, '/') || preferences_getfolder(nullptr, 1, &folder) != 0
        || path_topotentialname(folder, (std::string(database) + ".db3").c_str(), full_name, 0) != 0)
        return {};
    return full_name;
}

void bind(sqlite3_stmt* statement, int place, const t_atom& value)
{
    if (value.type == ATOM_LONG) {
        sqlite3_bind_int(statement, place, value.l);
    } else if (value.type == ATOM_FLOAT) {
        sqlite3_bind_double(statement, place, value.f);
    } else {
        const char* text = atomisstring(&value) ? string_getptr(reinterpret_cast<t_string*>(value.o)) : atom_getsym(&value)->name;
        sqlite3_bind_text(statement, place, text, -1, SQLITE_TRANSIENT);
    }
}

Database* Database::create(kiv::Atoms atoms)
{
    const char* given = value_of(atoms, "@filename");
    auto file = given ? std::string(given) : file_for(value_of(atoms, "@db"));
    sqlite3* database = nullptr;
    if (!file || sqlite3_open(file->c_str(), &database) != SQLITE_OK) {
        sqlite3_close(database);
        return nullptr;
    }
    sqlite3_busy_timeout(database, 2000);
    sqlite3_db_config(database, SQLITE_DBCONFIG_DQS_DML, 1, nullptr);      // older queries have text in double quotes
    sqlite3_exec(database, "PRAGMA synchronous = OFF", nullptr, nullptr, nullptr);      // the databases are caches
    return kiv::make<Database>(database);
}

int32_t Database::run(sqlite3_stmt* statement, Result* rows)
{
    int state;
    while ((state = sqlite3_step(statement)) == SQLITE_ROW)
        if (rows)
            rows->add(statement);
    return state == SQLITE_DONE ? 0 : state;
}

// Leaves an empty database, however damaged the file was.
int32_t Database::erase()
{
    sqlite3_exec(m_database, "ROLLBACK", nullptr, nullptr, nullptr);
    sqlite3_db_config(m_database, SQLITE_DBCONFIG_RESET_DATABASE, 1, nullptr);
    int32_t state = sqlite3_exec(m_database, "VACUUM", nullptr, nullptr, nullptr);
    sqlite3_db_config(m_database, SQLITE_DBCONFIG_RESET_DATABASE, 0, nullptr);
    return state;
}

// Runs the statements in turn, each with the same values. Without an error there is a result, perhaps an empty one.
int32_t Database::execute_bound(const char* query, int32_t count, const t_atom* values, t_object** result)
{
    if (result)
        *result = nullptr;
    if (!query)
        return -1;
    auto* rows = result ? kiv::make<Result>() : nullptr;
    int32_t state = 0;
    while (state == 0 && *query) {
        sqlite3_stmt* statement = nullptr;
        state = sqlite3_prepare_v2(m_database, query, -1, &statement, &query);
        if (state != 0 || !statement)
            continue;
        for (int i = 0; i < count && i < sqlite3_bind_parameter_count(statement); ++i)
            bind(statement, i + 1, values[i]);
        if (m_logs)
            cpost("%s", sqlite3_sql(statement));
        state = run(statement, rows);
        sqlite3_finalize(statement);
    }
    if (state == 0) {
        if (result)
            *result = rows;
        return 0;
    }
    cpost("sqlite: %s", sqlite3_errmsg(m_database));
    object_free(rows);
    return state;
}

}

int kiv_main(void*)
{
    Result::set_up();
    Database::set_up();
    return 0;
}
