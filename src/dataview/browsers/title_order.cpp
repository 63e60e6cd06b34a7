#include "dataview/browsers/title_order.h"

#include <charconv>
#include <cstring>
#include <optional>
#include <string_view>

namespace {

struct Numbering {
    std::string_view series;
    int number;
};

// The words and the number that stand before the first colon.
std::optional<Numbering> numbering_of(std::string_view title)
{
    auto colon = title.find(':'), blank = title.rfind(' ', colon);
    int number = 0;
    if (colon == title.npos || blank == title.npos || std::from_chars(&title[blank + 1], &title[colon], number).ec != std::errc())
        return std::nullopt;
    return Numbering { title.substr(0, blank), number };
}

}

bool doctitle_compare(t_symbol* first, t_symbol* second)
{
    if (!first || !second)
        return second != nullptr;
    auto a = numbering_of(first->name), b = numbering_of(second->name);
    if (a && b && b->series.starts_with(a->series))
        return a->number < b->number;
    return std::strcmp(first->name, second->name) <= 0;
}
