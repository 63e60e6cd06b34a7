#include "files/markup/named_tag.h"

#include <charconv>

#include "files/markup/xml_text.h"

// The text between the next two double quotes behind a word. `tag` then begins at the second of them.
static bool take_value(std::string_view& tag, std::string_view word, std::string_view& value)
{
    auto opening = tag.find('"', tag.find(word));
    auto closing = opening == tag.npos ? tag.npos : tag.find('"', opening + 1);
    if (closing == tag.npos)
        return false;
    value = tag.substr(opening + 1, closing - opening - 1);
    tag.remove_prefix(closing);
    return true;
}

NamedTag read_named_tag(std::string_view text, std::string_view element)
{
    auto start = text.find(element), end = text.find('>', start);
    if (end == text.npos)
        return {};
    std::string_view tag = text.substr(start, end - start), name, mark;
    if (!take_value(tag, "name", name))
        return {};
    int is_private = 0;
    if (take_value(tag, "private", mark))
        std::from_chars(mark.data(), mark.data() + mark.size(), is_private);
    return { gensym(xml_unescaped(name).c_str()), is_private != 0 };
}
