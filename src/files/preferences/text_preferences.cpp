#include <kiv/object.h>
#include <kiv/preferences.h>

#include <cstdarg>
#include <string>

#include "core/atoms/atom.h"
#include "core/text/binbuf.h"

static void add_line(t_binbuf* text, AtomList& line, const char* format, va_list values)
{
    append_values(line, format, values);
    line.append({ ATOM_SEMICOLON, { 0 } });
    text->atoms.insert(text->atoms.end(), line.begin(), line.end());
}

t_binbuf* textpreferences_open() noexcept { return binbuf_new(); }

void textpreferences_add(t_binbuf* text, const char* format, ...) noexcept
{
    AtomList line;
    line.append(as_atom(sym::kiv));
    va_list values;
    va_start(values, format);
    add_line(text, line, format, values);
    va_end(values);
}

void textpreferences_addraw(t_binbuf* text, const char* format, ...) noexcept
{
    AtomList line;
    va_list values;
    va_start(values, format);
    add_line(text, line, format, values);
    va_end(values);
}

int32_t textpreferences_close(t_binbuf* text, const char* name, t_pathid path) noexcept
{
    int32_t result = binbuf_write(text, name, path, 0);
    object_free(text);
    return result;
}

int32_t textpreferences_read(const char* name, t_pathid path, int32_t) noexcept
{
    if (path == 0 && preferences_getfolder(nullptr, 0, &path) != 0)
        return -1;
    if (!path_fileexists(name, path))      // as at the first start: nothing to complain about
        return -1;
    auto* text = binbuf_new();
    int32_t result = binbuf_read(text, name, path, 0);
    if (result == 0)
        binbuf_eval(text, 0, nullptr, nullptr);
    object_free(text);
    return result;
}
