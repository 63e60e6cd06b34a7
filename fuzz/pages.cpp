// The text of a page from anywhere: its title is read, and its excerpt is UTF-8 with no markup but the emphasis.
#include <kiv/charset.h>

#include <cstdlib>
#include <string>

#include "docs/reference/search_page.h"
#include "files/database/records.h"
#include "files/markup/named_tag.h"
#include "support/support.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    start_core();
    std::string page(reinterpret_cast<const char*>(data), size);
    read_named_tag(page, "chapter");
    std::string text = plain_text_of(page).c_str();      // the database hands out C strings
    auto excerpt = search_excerpt(text, size % 2 ? "<a" : "ж");
    if (int32_t is_ascii = 0; !excerpt.empty() && !charset_isvalidutf8(excerpt.data(), int32_t(excerpt.size()), &is_ascii))
        std::abort();
    for (size_t at = 0; (at = excerpt.find('<', at)) != excerpt.npos; ++at)
        if (excerpt.compare(at, 8, "<strong>") != 0 && excerpt.compare(at, 9, "</strong>") != 0)
            std::abort();
    return 0;
}
