#include "files/preferences/translations.h"

#include <optional>
#include <string>
#include <vector>

#include <kiv/symbol.h>

namespace {

void add(Translation& translation, const std::string& english, const std::string& translated)
{
    if (!english.empty() && !translated.empty())
        translation[gensym(english.c_str())] = gensym(translated.c_str());
}

// Takes the next field, and finds whether the line goes on behind it.
std::string take_field(std::string_view& text, bool& has_more)
{
    std::string field;
    bool is_quoted = text.starts_with('"');
    size_t i = is_quoted ? 1 : 0;
    for (; i < text.size(); ++i) {
        if (is_quoted && text[i] == '"') {
            if (text.substr(i + 1, 1) != "\"") {
                is_quoted = false;
                continue;
            }
            ++i;
        } else if (!is_quoted && (text[i] == ',' || text[i] == '\n')) {
            break;
        }
        if (text[i] != '\r')
            field += text[i];
    }
    has_more = i < text.size() && text[i] == ',';
    text.remove_prefix(std::min(i + 1, text.size()));
    return field;
}

// Takes the next text between quotes, with \" and \n as in program text.
std::optional<std::string> take_quoted(std::string_view& text)
{
    size_t begin = text.find('"');
    std::string result;
    for (size_t i = begin; begin != text.npos && ++i < text.size();) {
        if (text[i] == '"') {
            text.remove_prefix(i + 1);
            return result;
        }
        bool is_escaped = text[i] == '\\' && i + 1 < text.size();
        if (is_escaped)
            ++i;
        result += is_escaped && text[i] == 'n' ? '\n' : text[i];
    }
    return {};
}

}

void translation_parsecsv(std::string_view text, Translation& translation)
{
    while (!text.empty()) {
        bool has_more;
        auto english = take_field(text, has_more);
        if (!has_more)
            continue;
        add(translation, english, take_field(text, has_more));
        while (has_more)
            take_field(text, has_more);
    }
}

void translation_parsestrings(std::string_view text, Translation& translation)
{
    for (;;) {
        auto english = take_quoted(text);
        auto translated = english ? take_quoted(text) : std::nullopt;
        if (!translated)
            return;
        add(translation, *english, *translated);
    }
}
