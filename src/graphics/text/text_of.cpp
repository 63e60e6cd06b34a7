// What JUCE is given to show, draw and open.
#include <kiv/charset.h>
#include <kiv/memory.h>

#include <algorithm>

#include "graphics/drawing/convert.h"

juce::String text_of(std::string_view text)
{
    if (text.empty())
        return {};
    if (std::ranges::all_of(text, [](char c) { return (c & 0x80) == 0; }))
        return { juce::CharPointer_UTF8(text.data()), juce::CharPointer_UTF8(text.data() + text.size()) };
    auto* units = charset_utf8tounicode(std::string(text).c_str(), nullptr);
    juce::String result(juce::CharPointer_UTF16(reinterpret_cast<int16_t*>(units)));
    sysmem_freeptr(units);
    return result;
}
