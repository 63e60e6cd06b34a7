// Reads the name of one tag without parsing the document around it, as for the title of a page.
#pragma once

#include <kiv/symbol.h>

#include <string_view>

// What a tag says of itself: its attributes "name" and "private". The tag is where the element's name first stands in the text.
struct NamedTag {
    t_symbol* name = nullptr;
    bool is_private = false;
};
NamedTag read_named_tag(std::string_view text, std::string_view element);
