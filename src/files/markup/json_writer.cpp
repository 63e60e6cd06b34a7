#include <kiv/memory.h>

#include <charconv>
#include <cmath>
#include <cstring>
#include <string_view>
#include <utility>

#include "core/atoms/atomarray.h"
#include "core/atoms/string.h"
#include "core/containers/dictionary.h"
#include "core/text/to_json.h"
#include "files/markup/json.h"

namespace {

// Appends a value, one entry a line and indented by its depth. What JSON has no form for, an object that is neither
// text nor a container, is left out of a dictionary and null in an array. False when the values are nested too deep.
class Printer {
public:
    explicit Printer(std::string& text)
        : m_text(text)
    {
    }

    bool dictionary(t_dictionary& d);
    bool array(t_atomarray& array);
    void new_line();

private:
    bool value(const t_atom& value, const t_symbol* class_name);
    void number(int32_t number);
    void number(float number);
    void string(std::string_view string);

    std::string& m_text;
    int m_depth = 0;
};

// The class of an object in the value, looked up once for all the questions about it; null without one.
const t_symbol* class_name_of(const t_atom& value) { return value.type == ATOM_OBJECT ? object_classname(value.o) : nullptr; }

bool has_form(const t_symbol* class_name)
{
    return !class_name || class_name == sym::string || class_name == sym::atomarray || class_name == sym::dictionary;
}

void Printer::new_line()
{
    m_text += "\r\n";
    m_text.append(m_depth, '\t');
}

bool Printer::dictionary(t_dictionary& d)
{
    if (m_depth == deepest_nesting)
        return false;
    Access access(&d);
    m_text += '{';
    ++m_depth;
    bool is_first = true;
    for (auto* entry = d.first(); entry; entry = entry->next) {
        auto* class_name = class_name_of(entry->value);
        if (!has_form(class_name))
            continue;
        if (!std::exchange(is_first, false))
            m_text += ',';
        new_line();
        string(entry->key->name);
        m_text += " : ";
        if (!value(entry->value, class_name))
            return false;
    }
    --m_depth;
    new_line();
    m_text += '}';
    return true;
}

bool Printer::array(t_atomarray& array)
{
    if (m_depth == deepest_nesting)
        return false;
    m_text += "[ ";
    ++m_depth;
    bool is_first = true;
    for (const auto& atom : array.atoms) {
        if (!std::exchange(is_first, false))
            m_text += ", ";
        if (!value(atom, class_name_of(atom)))
            return false;
    }
    --m_depth;
    m_text += " ]";
    return true;
}

bool Printer::value(const t_atom& value, const t_symbol* class_name)
{
    if (class_name == sym::dictionary) {
        Nesting nesting;
        return dictionary(*static_cast<t_dictionary*>(value.o));
    }
    if (class_name == sym::atomarray)
        return array(*static_cast<t_atomarray*>(value.o));
    if (class_name == sym::string)
        string(static_cast<t_string*>(value.o)->c_str());
    else if (class_name)
        m_text += "null";
    else if (value.type == ATOM_LONG)
        number(value.l);
    else if (value.type == ATOM_FLOAT)
        number(value.f);
    else
        string(plain_text(value));
    return true;
}

void Printer::number(int32_t number)
{
    char digits[16];
    m_text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

// The shortest text that reads back as the same float. JSON knows no infinity, but every reader makes one of 1e999.
void Printer::number(float number)
{
    if (std::isnan(number)) {
        m_text += "null";
        return;
    }
    if (std::isinf(number)) {
        m_text += number < 0 ? "-1e999" : "1e999";
        return;
    }
    char digits[32];
    std::string_view text(digits, std::to_chars(digits, std::end(digits), number).ptr - digits);
    m_text += text;
    if (text.find_first_of(".e") == text.npos)
        m_text += ".0";
}

void Printer::string(std::string_view string)
{
    constexpr std::string_view names = "btn?fr";      // of the characters from 8 to 13
    m_text += '"';
    size_t start = 0;
    for (size_t i = 0; i < string.size(); ++i) {
        auto c = static_cast<unsigned char>(string[i]);
        if (c >= ' ' && c != '"' && c != '\\')
            continue;
        m_text.append(string, start, i - start);
        start = i + 1;
        m_text += '\\';
        if (c >= ' ')
            m_text += char(c);
        else if (c >= 8 && c <= 13 && c != 11)
            m_text += names[c - 8];
        else
            m_text.append("u00").append({ "01"[c >> 4], "0123456789abcdef"[c & 15] });
    }
    m_text.append(string, start);
    m_text += '"';
}

// Prints into the writer's output. What a failed attempt has written is taken back.
int32_t write(t_jsonwriter* writer, auto print)
{
    size_t length = writer->text.size();
    Printer printer(writer->text);
    if (!print(printer)) {
        writer->text.resize(length);
        return -1;
    }
    return 0;
}

}

t_jsonwriter::~t_jsonwriter()
{
    if (output && !is_detached)
        sysmem_freehandle(output);
}

t_jsonwriter* jsonwriter_new() { return t_jsonwriter::create(); }

int32_t jsonwriter_writedictionary(t_jsonwriter* writer, t_dictionary* d)
{
    if (!writer || !d)
        return -1;
    return write(writer, [&](Printer& printer) {
        bool is_printed = printer.dictionary(*d);
        printer.new_line();
        return is_printed;
    });
}

int32_t jsonwriter_writeatomarray(t_jsonwriter* writer, t_atomarray* array)
{
    if (!writer || !array)
        return -1;
    return write(writer, [&](Printer& printer) { return printer.array(*array); });
}

int32_t jsonwriter_getoutput(t_jsonwriter* writer, t_handle* text)
{
    if (!writer || !text)
        return -1;
    size_t size = writer->text.size() + 1;
    if (!writer->output)
        writer->output = sysmem_newhandle(size);
    if (!writer->output || sysmem_resizehandle(writer->output, size) != 0)
        return -1;
    std::memcpy(writer->output->data, writer->text.c_str(), size);
    *text = writer->output;
    return 0;
}

void jsonwriter_initclass()
{
    if (kiv::class_of<t_jsonwriter>)      // the object system has asked before the step of this name
        return;
    kiv::Class<t_jsonwriter>("jsonwriter", sym::nobox)
        .on<&jsonwriter_writedictionary>(to_jsonwriter::writedictionary)
        .on<&jsonwriter_writeatomarray>(to_jsonwriter::writeatomarray)
        .on<&jsonwriter_getoutput>(to_jsonwriter::getoutput)
        .on<&t_jsonwriter::detach>(to_jsonwriter::detachoutput);
}
