#include "ui/input/text_clipboard.h"

#include <kiv/charset.h>
#include <kiv/post.h>

#include "graphics/drawing/convert.h"
#include "graphics/drawing/display.h"

// Without a display.
static SelectionKind own_kind;
static std::string own_bytes;

// Many programs would see an empty line behind each line that ends in CR LF.
static void end_lines_in_lf(std::string& text)
{
    size_t kept = 0;
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] != '\r' || i + 1 == text.size() || text[i + 1] != '\n')
            text[kept++] = text[i];
    text.resize(kept);
}

bool copy_bytes_to_clipboard(SelectionKind kind, std::string bytes)
{
    if (kind == SelectionKind::TEXT)
        end_lines_in_lf(bytes);
    if (!has_display()) {
        own_kind = kind;
        own_bytes = std::move(bytes);
    } else if (!own_selection(kind, std::move(bytes))) {
        error("could not copy to the clipboard");
        return false;
    }
    return true;
}

std::string clipboard_bytes(SelectionKind kind)
{
    if (!has_display())
        return kind == own_kind ? own_bytes : std::string();
    if (is_selection_owned_by_juce())
        return kind == SelectionKind::TEXT ? juce::SystemClipboard::getTextFromClipboard().toStdString() : std::string();
    return read_selection(kind);
}

bool copy_to_clipboard(const juce::String& text) { return copy_bytes_to_clipboard(SelectionKind::TEXT, text.toStdString()); }

juce::String clipboard_text()
{
    auto bytes = clipboard_bytes(SelectionKind::TEXT);
    return charset_isvalidutf8(bytes.c_str(), -1, nullptr) ? text_of(bytes) : juce::String();
}
