#include "docs/project_files/name_pattern.h"

#include <algorithm>

namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }
bool is_letter_or_digit(char c) { return is_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c < 0; }

// How long the placeholder is with which the text begins; 0 without one. An argument stands at the beginning of a word.
size_t placeholder_length(std::string_view text, bool begins_word)
{
    if (text.size() > 1 && (text[0] == '#' || text[0] == '$'))
        return begins_word && is_digit(text[1]) ? 2 : 0;
    if (text.empty() || text[0] != '%')
        return 0;
    size_t end = std::min(text.find_first_not_of("-+ #.0123456789hl", 1), text.size());
    return end < text.size() && std::string_view("dixXfgcs").find(text[end]) != std::string_view::npos ? end + 1 : 0;
}

}

NamePattern::NamePattern(std::string_view text)
    : m_parts(1)
{
    bool says_something = false;
    for (size_t whole = text.size(); !text.empty();) {
        if (size_t length = placeholder_length(text, text.size() == whole)) {
            m_parts.emplace_back();
            text.remove_prefix(length);
            continue;
        }
        says_something |= is_letter_or_digit(text[0]);
        m_parts.back() += text[0];
        text.remove_prefix(1);
    }
    if (!says_something)
        m_parts.clear();
}

bool NamePattern::fits(std::string_view name) const
{
    if (!has_gaps() || !name.starts_with(m_parts.front()))
        return false;
    name.remove_prefix(m_parts.front().size());
    if (!name.ends_with(m_parts.back()))
        return false;
    name.remove_suffix(m_parts.back().size());
    return std::all_of(m_parts.begin() + 1, m_parts.end() - 1, [&](auto& part) {
        size_t found = name.find(part);
        if (found != name.npos)
            name.remove_prefix(found + part.size());
        return found != name.npos;
    });
}
