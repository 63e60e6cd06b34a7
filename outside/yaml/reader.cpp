#include <kiv/atomarray.h>
#include <kiv/string.h>
#include <yaml.h>

#include <charconv>
#include <cmath>
#include <vector>

#include "yamltext.h"

std::optional<t_atom> plain_value(std::string_view text)
{
    constexpr std::pair<std::string_view, int32_t> words[] = { { "true", 1 }, { "false", 0 }, { "null", 0 }, { "~", 0 },
        { "", 0 } };
    auto integer = [](int32_t number) {
        t_atom value;
        atom_setlong(&value, number);
        return value;
    };
    auto floating = [](double number) {
        t_atom value;
        atom_setfloat(&value, number);
        return value;
    };
    for (auto [word, meaning] : words)
        if (text == word)
            return integer(meaning);
    if (text == ".nan")
        return floating(NAN);
    if (text == ".inf" || text == "-.inf")
        return floating(text[0] == '-' ? -INFINITY : INFINITY);

    const char* end = text.data() + text.size();
    if (text.find_first_not_of("0123456789.eE+-") != text.npos)
        return std::nullopt;
    int32_t whole;
    if (auto result = std::from_chars(text.data(), end, whole); result.ptr == end && result.ec == std::errc())
        return integer(whole);
    double real;
    if (auto result = std::from_chars(text.data(), end, real); result.ptr == end && result.ec == std::errc())
        return floating(real);
    return std::nullopt;
}

namespace {

struct Event {
    Event() = default;
    ~Event() { yaml_event_delete(&event); }
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    yaml_event_t* operator->() { return &event; }
    std::string_view text() const
    {
        auto& scalar = event.data.scalar;
        return { reinterpret_cast<const char*>(scalar.value), scalar.length };
    }

    yaml_event_t event {};
};

class Reader {
public:
    explicit Reader(const std::string& text)
    {
        yaml_parser_initialize(&m_parser);
        yaml_parser_set_input_string(&m_parser, reinterpret_cast<const unsigned char*>(text.data()), text.size());
    }
    ~Reader() { yaml_parser_delete(&m_parser); }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;

    t_dictionary* document();

private:
    bool next(Event& event) { return yaml_parser_parse(&m_parser, &event.event); }
    bool pass(yaml_event_type_t type)
    {
        Event event;
        return next(event) && event->type == type;
    }

    // These readers leave nothing allocated when they fail.
    bool value(Event& event, t_atom& value, int depth);
    bool scalar(Event& event, t_atom& value);
    t_dictionary* mapping(int depth);
    t_atomarray* sequence(int depth);

    yaml_parser_t m_parser;
};

t_dictionary* Reader::document()
{
    Event first;
    t_atom value {};
    if (!pass(YAML_STREAM_START_EVENT) || !pass(YAML_DOCUMENT_START_EVENT) || !next(first)
        || first->type != YAML_MAPPING_START_EVENT || !this->value(first, value, 0))
        return nullptr;
    if (pass(YAML_DOCUMENT_END_EVENT) && pass(YAML_STREAM_END_EVENT))
        return object_dictionaryarg(1, &value);
    object_free(value.o);
    return nullptr;
}

bool Reader::value(Event& event, t_atom& value, int depth)
{
    void* made = nullptr;
    if (event->type == YAML_SCALAR_EVENT)
        return scalar(event, value);
    if (depth == deepest_nesting)
        return false;
    if (event->type == YAML_MAPPING_START_EVENT && !event->data.mapping_start.tag && !event->data.mapping_start.anchor)
        made = mapping(depth + 1);
    if (event->type == YAML_SEQUENCE_START_EVENT && !event->data.sequence_start.tag && !event->data.sequence_start.anchor)
        made = sequence(depth + 1);
    atom_setobj(&value, made);
    return made;
}

bool Reader::scalar(Event& event, t_atom& value)
{
    auto& scalar = event->data.scalar;
    if (scalar.tag || scalar.anchor)
        return false;
    if (auto plain = scalar.plain_implicit ? plain_value(event.text()) : std::nullopt)
        value = *plain;
    else
        atom_setobj(&value, string_new(event.text().data()));
    return true;
}

t_dictionary* Reader::mapping(int depth)
{
    auto* d = dictionary_new();
    for (;;) {
        Event key, member;
        t_atom value;
        if (next(key) && key->type == YAML_MAPPING_END_EVENT)
            return d;
        if (key->type != YAML_SCALAR_EVENT || key->data.scalar.tag || key->data.scalar.anchor || !next(member)
            || !this->value(member, value, depth)) {
            object_free(d);
            return nullptr;
        }
        dictionary_appendatom(d, gensym(key.text().data()), &value);
    }
}

t_atomarray* Reader::sequence(int depth)
{
    auto* array = atomarray_new(0, nullptr);
    atomarray_flags(array, ATOMARRAY_FLAG_OWNER);
    for (;;) {
        Event element;
        t_atom value;
        if (next(element) && element->type == YAML_SEQUENCE_END_EVENT)
            return array;
        if (!this->value(element, value, depth)) {
            object_free(array);
            return nullptr;
        }
        atomarray_appendatom(array, &value);
    }
}

}

t_dictionary* read_yaml(const std::string& text) { return Reader(text).document(); }
