#include <kiv/path.h>
#include <kiv/post.h>

#include <cstdarg>
#include <string>
#include <utility>

#include "core/atoms/atom.h"
#include "core/atoms/known_symbols.h"
#include "core/atoms/string.h"
#include "files/database/database.h"
#include "files/paths/names.h"

namespace {

constexpr size_t longest_query = 4095;

// Appends a text that stands between quotes of this kind; 0: between none.
void append_quoted(std::string& query, const char* text, char quote)
{
    for (; *text; ++text) {
        if (quote && *text == quote)
            query += quote;
        query += *text;
    }
}

std::string query_from(const char* format, va_list values)
{
    std::string query;
    char quote = 0;
    for (; *format; ++format) {
        if (*format != '%') {
            if (quote ? *format == quote : *format == '\'' || *format == '"')
                quote = quote ? 0 : *format;
            query += *format;
            continue;
        }
        bool is_long = *++format == 'l';
        format += is_long;
        switch (*format) {
        case 's': append_quoted(query, va_arg(values, const char*), quote); break;
        case 'd': query += std::to_string(is_long ? va_arg(values, long) : va_arg(values, int)); break;
        case 'f': query += std::to_string(va_arg(values, double)); break;
        case '%': query += '%'; break;
        default: return query;
        }
    }
    return query;
}

}

int32_t db_open(t_symbol* database, const char* file_name, t_object** slot)
{
    if (*slot)
        object_free(std::exchange(*slot, nullptr));
    AtomList arguments;
    if (file_name) {
        char conformed[name_size];
        path_nameconform(file_name, conformed, 1, 1);
        for (auto& a : atoms_of(sym::at_rambased, 1, sym::at_filename, gensym(conformed)))
            arguments.append(a);
    }
    for (auto& a : atoms_of(sym::at_db, database))
        arguments.append(a);
    *slot = static_cast<t_object*>(object_new_typed(sym::nobox, sym::sqlite, arguments.size(), arguments.data()));
    return *slot ? 0 : -1;
}

int32_t db_query(t_object* database, t_object** result, const char* format, ...)
{
    va_list values;
    va_start(values, format);
    auto query = query_from(format, values);
    va_end(values);
    if (query.size() > longest_query) {
        cpost("DB: Query Overrun!\n");
        return -1;
    }
    return database ? int32_t(object_method(database, sym::execstring, query.c_str(), result)) : 0;
}

int32_t db_execute(t_object* database, const char* query, std::initializer_list<t_atom> values, t_object** result)
{
    if (!database)
        return 0;
    return int32_t(object_method(database, sym::execbound, query, int32_t(values.size()), values.begin(), result));
}

int32_t db_result_numrecords(t_object* result) { return result ? int32_t(object_method(result, sym::numrecords)) : 0; }

int32_t db_readrows(t_object* database, DatabaseRows& rows, const char* query, std::initializer_list<t_atom> values)
{
    t_object* result = nullptr;
    if (int32_t failure = db_execute(database, query, values, &result); failure != 0 || !result)
        return failure;
    while (auto* columns = reinterpret_cast<const char**>(object_method(result, sym::nextrecord))) {
        auto& row = rows.emplace_back();
        for (; *columns; ++columns)
            row.push_back(*columns);
    }
    object_free(result);
    return 0;
}

QueryText::QueryText(const std::string& text)
    : m_string(string_new(text.c_str()))
{
}
