#include "core/text/one_line.h"

#include <utf8proc.h>

#include <algorithm>

static bool is_blank(int category)
{
    return category == UTF8PROC_CATEGORY_ZS || category == UTF8PROC_CATEGORY_ZL || category == UTF8PROC_CATEGORY_ZP
        || category == UTF8PROC_CATEGORY_CC;
}

std::string on_one_line(std::string_view text)
{
    std::string line;
    while (!text.empty()) {
        utf8proc_int32_t c;
        auto size = utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(text.data()), utf8proc_ssize_t(text.size()), &c);
        auto sign = text.substr(0, size_t(std::max<utf8proc_ssize_t>(size, 1)));      // a byte that is no UTF-8 stays
        text.remove_prefix(sign.size());
        auto* look = utf8proc_get_property(c);
        if (is_blank(look->category))
            line += line.ends_with(' ') ? "" : " ";
        else if (!look->ignorable)
            line += sign;
    }
    return line;
}
