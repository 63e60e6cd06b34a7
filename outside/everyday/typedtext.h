// What is being typed into a box that has no text field: it is entered with Return or Tab, and dropped with Escape. Shortcuts and
// function keys go on to whoever they are for. A press that ends about where it began is a click, after which the box is typed into.
#pragma once

#include <kiv/charset.h>
#include <kiv/memory.h>
#include <kiv/screen.h>

#include <cmath>
#include <string>
#include <utility>

class TypedText {
public:
    enum Result { PASSED_ON, TAKEN, ENTERED };

    // The old text is shown as selected: the first character takes its place.
    void begin(std::string old_text = {})
    {
        m_text = std::move(old_text);
        m_is_open = m_is_untouched = true;
    }
    bool close() { return std::exchange(m_is_open, false) && !m_is_untouched; }      // whether there is something to enter

    bool is_open() const { return m_is_open; }
    bool is_untouched() const { return m_is_untouched; }
    const std::string& text() const { return m_text; }

    void press() { m_way = 0; }
    bool is_click() const { return std::abs(m_way) <= 3; }
    // The way that the box's value follows. While something is typed a slip changes nothing; a real drag drops the text, and counts whole.
    double drag(double way)
    {
        m_way += way;
        if (!m_is_open)
            return way;
        m_is_open = is_click();
        return m_is_open ? 0 : m_way;
    }

    static bool is_shortcut(int32_t modifiers) { return modifiers & (MODIFIER_COMMAND | MODIFIER_ALT); }

    Result take(int32_t modifiers, int32_t character)
    {
        enum { NONE = 0, BACKSPACE = 8, TAB = 9, RETURN = 13, FUNCTION_KEY = 16, ESCAPE = 27, DELETE = 127 };
        if (!m_is_open || is_shortcut(modifiers) || character == FUNCTION_KEY || character == NONE)
            return PASSED_ON;
        if (character == RETURN || character == TAB)
            return ENTERED;
        if (character == ESCAPE)
            m_is_open = false;
        else if (character == BACKSPACE)
            remove_last();
        else if (character >= ' ' && character != DELETE && character <= 0xffff)
            add(uint16_t(character));
        return TAKEN;
    }

private:
    void add(uint16_t character)
    {
        if (std::exchange(m_is_untouched, false))
            m_text.clear();
        char* bytes = charset_unicodetoutf8(&character, 1, nullptr);
        m_text.append(bytes ? bytes : "");
        sysmem_freeptr(bytes);
    }

    void remove_last()
    {
        m_is_untouched = false;
        while (!m_text.empty()) {
            bool is_within_character = (uint8_t(m_text.back()) & 0xc0) == 0x80;
            m_text.pop_back();
            if (!is_within_character)
                return;
        }
    }

    std::string m_text;
    double m_way = 0;      // that the last press has gone down, in pixels
    bool m_is_open = false;
    bool m_is_untouched = false;
};
