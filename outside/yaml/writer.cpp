#include <kiv/atomarray.h>
#include <yaml.h>

#include <charconv>
#include <cmath>

#include "yamltext.h"

namespace {

// Writes YAML text. Every step answers whether it worked, and nothing follows one that didn't.
class Writer {
public:
    Writer()
    {
        yaml_emitter_initialize(&m_emitter);
        yaml_emitter_set_output(&m_emitter, append, &m_text);
        yaml_emitter_set_unicode(&m_emitter, true);
        yaml_emitter_set_width(&m_emitter, -1);
    }
    ~Writer() { yaml_emitter_delete(&m_emitter); }
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    bool document(t_dictionary* d);
    std::string& text() { return m_text; }

private:
    static int append(void* text, unsigned char* bytes, size_t size)
    {
        static_cast<std::string*>(text)->append(reinterpret_cast<char*>(bytes), size);
        return 1;
    }
    bool emit(int is_made) { return is_made && yaml_emitter_emit(&m_emitter, &m_event); }
    bool scalar(std::string_view text, yaml_scalar_style_t style)
    {
        auto* bytes = reinterpret_cast<unsigned char*>(const_cast<char*>(text.data()));
        auto length = static_cast<int>(text.size());
        return emit(yaml_scalar_event_initialize(&m_event, nullptr, nullptr, bytes, length, true, true, style));
    }

    bool dictionary(t_dictionary* d);
    bool array(t_atomarray* array);
    bool value(const t_atom& value);
    bool string(std::string_view text);
    bool number(float number);

    yaml_emitter_t m_emitter;
    yaml_event_t m_event;
    std::string m_text;
    int m_depth = 0;
};

bool Writer::document(t_dictionary* d)
{
    return emit(yaml_stream_start_event_initialize(&m_event, YAML_UTF8_ENCODING))
        && emit(yaml_document_start_event_initialize(&m_event, nullptr, nullptr, nullptr, true)) && dictionary(d)
        && emit(yaml_document_end_event_initialize(&m_event, true)) && emit(yaml_stream_end_event_initialize(&m_event));
}

bool Writer::dictionary(t_dictionary* d)
{
    if (m_depth == deepest_nesting
        || !emit(yaml_mapping_start_event_initialize(&m_event, nullptr, nullptr, true, YAML_BLOCK_MAPPING_STYLE)))
        return false;
    ++m_depth;
    struct Walk {
        Writer* writer;
        bool is_working = true;
    } walk { this };
    dictionary_funall(
        d,
        [](t_dictionary_entry* entry, void* argument) -> t_word {
            auto& walk = *static_cast<Walk*>(argument);
            walk.is_working = walk.is_working && walk.writer->string(entry->key->name) && walk.writer->value(entry->value);
            return 0;
        },
        &walk);
    --m_depth;
    return walk.is_working && emit(yaml_mapping_end_event_initialize(&m_event));
}

bool Writer::array(t_atomarray* array)
{
    int32_t count = 0;
    t_atom* atoms = nullptr;
    atomarray_getatoms(array, &count, &atoms);
    bool is_flat = true;
    for (int32_t i = 0; i < count; ++i)
        is_flat &= atoms[i].type != ATOM_OBJECT || atomisstring(&atoms[i]);
    auto style = is_flat ? YAML_FLOW_SEQUENCE_STYLE : YAML_BLOCK_SEQUENCE_STYLE;
    if (m_depth == deepest_nesting || !emit(yaml_sequence_start_event_initialize(&m_event, nullptr, nullptr, true, style)))
        return false;
    ++m_depth;
    for (int32_t i = 0; i < count; ++i)
        if (!value(atoms[i]))
            return false;
    --m_depth;
    return emit(yaml_sequence_end_event_initialize(&m_event));
}

bool Writer::value(const t_atom& value)
{
    if (value.type == ATOM_LONG)
        return scalar(std::to_string(value.l), YAML_PLAIN_SCALAR_STYLE);
    if (value.type == ATOM_FLOAT)
        return number(value.f);
    if (atomisdictionary(&value))
        return dictionary(object_dictionaryarg(1, &value));
    if (atomisatomarray(&value))
        return array(reinterpret_cast<t_atomarray*>(value.o));
    if (value.type == ATOM_OBJECT && !atomisstring(&value))
        return scalar("null", YAML_PLAIN_SCALAR_STYLE);
    return string(atom_getsym(&value)->name);
}

// Writes a string, between quotes when it would otherwise read as something else.
bool Writer::string(std::string_view text)
{
    return scalar(text, plain_value(text) ? YAML_DOUBLE_QUOTED_SCALAR_STYLE : YAML_ANY_SCALAR_STYLE);
}

bool Writer::number(float number)
{
    if (std::isnan(number))
        return scalar(".nan", YAML_PLAIN_SCALAR_STYLE);
    if (std::isinf(number))
        return scalar(number < 0 ? "-.inf" : ".inf", YAML_PLAIN_SCALAR_STYLE);
    char digits[32];
    std::string text(digits, std::to_chars(digits, std::end(digits), number).ptr);
    return scalar(text.find_first_of(".e") == text.npos ? text + ".0" : text, YAML_PLAIN_SCALAR_STYLE);
}

}

std::optional<std::string> write_yaml(t_dictionary* d)
{
    Writer writer;
    if (!writer.document(d))
        return std::nullopt;
    return std::move(writer.text());
}
